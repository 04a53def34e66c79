// Writes the attachments of an outgoing message for a request. Requests contain no bytes, only where the
// server finds them.

import type { ProviderKind } from '#shared/mail/account-ids.ts'
import { filledText, finiteNumber, recordOf, textOrNull, type WireRecord } from '#shared/read-fields.ts'
import type { ComposeAttachmentRef, ReconciledAttachment } from '#shared/types/compose.ts'

type WireOptions = Readonly<{
  /** Without it, the list has its older form, in which pictures are sent as addresses in the body. */
  platform?: ProviderKind | undefined
  /** The draft's own id, which owns the attachments that have an `id`. */
  messageId?: string | null | undefined
}>

/**
 * These prefixes form the keys of the request, so an IMAP source is sent as `source_message_id`
 * and `source_attachment_id`.
 */
const SOURCE_KEY_PREFIXES = { gmail: 'gmail', outlook: 'outlook', imap: 'source' } as const

/**
 * A ref without a `status` counts as finished, and a missing list gives an empty one. `is_inline`
 * and `attachment_id` are sent only when the platform is known.
 */
export const attachmentsToWire = (
  refs: readonly ComposeAttachmentRef[] = [],
  options: WireOptions = {},
): readonly WireRecord[] =>
  refs
    .filter(({ status }) => status !== 'uploading' && status !== 'failed')
    .filter(({ isInline }) => options.platform || !isInline)
    .map(ref => ({
      filename: ref.filename,
      content_type: ref.mimeType,
      size: ref.size,
      ...byteSourceOf(ref, options),
      ...(ref.contentId && { content_id: ref.contentId }),
      ...(ref.orvistoFileId && { orvisto_file_id: ref.orvistoFileId }),
      ...(ref.orvistoPath && { orvisto_file_path: ref.orvistoPath }),
      ...(options.platform && { is_inline: ref.isInline === true, ...(ref.id && { attachment_id: ref.id }) }),
    }))

/** Returns undefined when the server has sent no list. */
export const parseReconciledAttachments = (value: unknown): readonly ReconciledAttachment[] | undefined => {
  // An empty array stays an empty array, so callers can tell a message without attachments from an
  // answer without a list.
  if (!Array.isArray(value)) return undefined
  return value.map(recordOf).flatMap(entry => {
    const id = filledText(entry.id)
    // An entry without an id is skipped, as nothing could refer to it later. Thus [null, { id: ''
    // }, { id: 'a' }] gives one attachment.
    if (!id) return []
    return {
      id,
      contentId: textOrNull(entry.content_id),
      storageUrl: textOrNull(entry.storage_url),
      isInline: Boolean(entry.is_inline),
      filename: textOrNull(entry.filename),
      mimeType: textOrNull(entry.content_type),
      size: finiteNumber(entry.size) ?? null,
    }
  })
}

/**
 * The first source that is complete wins: a stored address, then the message that the file came
 * from, then the draft itself. With the origin m/a and the own id i, a Gmail ref points to m/a.
 * Without any source the result is empty, and the attachment is sent with its description only.
 */
const byteSourceOf = (ref: ComposeAttachmentRef, { platform, messageId }: WireOptions): WireRecord => {
  const storageUrl = ref.storageUrl || ref.pageUrl
  if (storageUrl) return { storage_url: storageUrl }
  if (!platform) return {}
  // Half an origin is not enough. With only one of the two ids, the draft's own id is tried.
  if (ref.originMessageId && ref.originAttachmentId)
    return {
      ...sourceFields(platform, ref.originMessageId, ref.originAttachmentId),
      ...(platform === 'outlook' && groupPostFields(ref)),
    }
  return ref.id && messageId ? sourceFields(platform, messageId, ref.id) : {}
}

const sourceFields = (platform: ProviderKind, messageId: string, attachmentId: string): WireRecord => {
  const prefix = SOURCE_KEY_PREFIXES[platform]
  return { [`${prefix}_message_id`]: messageId, [`${prefix}_attachment_id`]: attachmentId }
}

/**
 * Spread after the general fields, so the post's id replaces `outlook_message_id` while
 * `outlook_attachment_id` stays. If one of the three ids is missing, nothing is replaced.
 */
const groupPostFields = (ref: ComposeAttachmentRef): WireRecord => {
  const { originGroupId, originGroupConversationId, originGroupPostId } = ref
  if (!originGroupId || !originGroupConversationId || !originGroupPostId) return {}
  return {
    outlook_message_id: originGroupPostId,
    outlook_group_id: originGroupId,
    outlook_conversation_id: originGroupConversationId,
  }
}
