import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { PreviewedAttachment } from '#shared/types/window-start.ts'

/** The composer's files as the preview window takes them. */
export const buildComposerPreviewEntries = (
  entries: readonly ComposeAttachmentRef[],
  quotedMessageId?: string | null,
): readonly PreviewedAttachment[] =>
  entries.map(entry => ({
    id: entry.id || entry.originAttachmentId || '',
    filename: entry.filename,
    mimeType: entry.mimeType,
    size: entry.size || 0,
    storageUrl: entry.storageUrl || entry.pageUrl || null,
    messageId: previewMessageScopeOf(entry, quotedMessageId),
  }))

/** Null for the draft's own files: the window was opened for that message. */
const previewMessageScopeOf = (
  { id, originAttachmentId, originMessageId }: ComposeAttachmentRef,
  quotedMessageId: string | null | undefined,
): string | null => (id || !originAttachmentId ? null : originMessageId || quotedMessageId || null)
