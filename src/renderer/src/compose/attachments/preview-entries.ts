import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { PreviewedAttachment } from '#shared/types/window-start.ts'

/** Describes the composer's files for the preview window. */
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

/** The message that holds the file. Null for the draft's own files, because the window is opened for that message. */
const previewMessageScopeOf = (
  { id, originAttachmentId, originMessageId }: ComposeAttachmentRef,
  quotedMessageId: string | null | undefined,
): string | null => (id || !originAttachmentId ? null : originMessageId || quotedMessageId || null)
