// Converts the files of a draft for its cached row.

import type { ComposeAttachmentRef, ReconciledAttachment } from '#shared/types/compose.ts'
import type { EmailAttachment } from '#shared/types/email.ts'

const UNKNOWN_MIME_TYPE = 'application/octet-stream'

/** Returns the files like a full read of the draft, so its pictures show without one. */
export const _reconciledToCacheAttachments = (
  attachments: readonly ReconciledAttachment[],
): readonly EmailAttachment[] =>
  attachments.map(file => ({
    ...describeFile(file),
    id: file.id,
    contentId: file.contentId,
    isInlineFromApi: file.isInline,
    storageUrl: file.storageUrl,
  }))

/** Keeps every lasting way to the bytes: a signed address expires, and the draft may be sent days later. */
export const _composeRefsToCacheAttachments = (
  attachments: readonly ComposeAttachmentRef[],
): readonly EmailAttachment[] =>
  attachments.map(file => ({
    ...describeFile(file),
    id: file.id ?? '',
    contentId: file.contentId ?? null,
    isInlineFromApi: file.isInline === true,
    storageUrl: file.storageUrl ?? null,
    orvistoFileId: file.orvistoFileId ?? null,
    orvistoPath: file.orvistoPath ?? null,
    ...(file.originAttachmentId && {
      originMessageId: file.originMessageId ?? null,
      originAttachmentId: file.originAttachmentId,
      originRfcMessageId: file.originRfcMessageId ?? null,
      originGroupId: file.originGroupId ?? null,
      originGroupConversationId: file.originGroupConversationId ?? null,
      originGroupPostId: file.originGroupPostId ?? null,
    }),
  }))

const describeFile = (file: Pick<ReconciledAttachment, 'filename' | 'mimeType' | 'size'>) => ({
  filename: file.filename ?? '',
  mimeType: file.mimeType || UNKNOWN_MIME_TYPE,
  size: file.size ?? 0,
})
