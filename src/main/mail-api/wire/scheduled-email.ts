/*
 * Turns one untyped record of a scheduled message into a `ScheduledEmail`, looking up most fields
 * under several snake_case and camelCase keys. A record without an id is dropped whole and an
 * attachment without a filename on its own, while other gaps become null, an empty text or list,
 * or false. Attachments pass through a second mapper, which also notes the message a file comes
 * from. The preview text loses its tags and line breaks on the way.
 */
import { asAbsoluteIso } from '#main/foundation/absolute-time.ts'
import {
  filledText,
  firstOf,
  idText,
  recordOf,
  textOrNull,
  wireList,
  wireNumber,
  wireText,
} from '#shared/read-fields.ts'
import { decodeCharacters } from '#shared/text/html-characters.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { ScheduledEmail } from '#shared/types/scheduled-email.ts'
import { readRecipients, toStringList } from './recipients.ts'

/** Returns null without an id, since nobody could cancel the message. */
export const parseScheduledEmail = (value: unknown): ScheduledEmail | null => {
  const record = recordOf(value)
  const read = (...keys: readonly string[]): unknown => firstOf(record, ...keys)
  const scheduledActionId = idText(read('scheduled_action_id', 'scheduledActionId', 'action_id', 'id'))
  if (!scheduledActionId) return null
  // A null from the mapper becomes an empty list here, so three entries of which one has no
  // filename give two refs. `hasAttachments` below also accepts the server's own flag, so it can
  // be true while this list is empty.
  const attachments = wireList(record.attachments).flatMap(entry => _scheduledAttachmentToRef(entry) ?? [])
  const references = toStringList(record.references)
  // Flags need a literal `true`: the text "true" or the number 1 reads as false. The content type
  // is HTML unless its text contains "plain" in either case, so "text/PLAIN; charset=utf-8" gives
  // 'plain'. An empty `scheduledAt` means that no absolute time could be read. `threadId` also
  // accepts the conversation keys, so a record with only `conversation_id` fills both fields.
  return {
    scheduledActionId,
    accountId: textOrNull(read('account_id', 'accountId')),
    accountEmail: textOrNull(read('account_email', 'accountEmail', 'from_account')),
    fromAddress: filledText(read('from_address', 'fromAddress')) ?? null,
    platform: textOrNull(read('platform', 'provider')),
    scheduledAt: asAbsoluteIso(wireText(read('scheduled_at', 'scheduledAt', 'send_at', 'next_run_at'))) ?? '',
    status: filledText(record.status)?.toLowerCase() ?? null,
    subject: wireText(read('subject', 'title')),
    snippet: asOneLine(wireText(read('snippet', 'preview', 'summary'))),
    body: wireText(read('body', 'html_body', 'htmlBody', 'text_body', 'textBody')),
    contentType: /plain/i.test(wireText(read('content_type', 'contentType'))) ? 'plain' : 'html',
    to: readRecipients(record, 'to') ?? [],
    cc: readRecipients(record, 'cc') ?? [],
    bcc: readRecipients(record, 'bcc') ?? [],
    threadId: textOrNull(read('thread_id', 'threadId', 'conversation_id', 'conversationId')),
    conversationId: textOrNull(read('conversation_id', 'conversationId')),
    inReplyTo: textOrNull(read('in_reply_to', 'inReplyTo')),
    ...(references && { references }),
    replyToMessageId: textOrNull(read('reply_to_message_id', 'replyToMessageId')),
    forwardFromMessageId: textOrNull(read('forward_from_message_id', 'forwardFromMessageId')),
    isReplyAll: read('is_reply_all', 'isReplyAll') === true,
    attachments,
    hasAttachments:
      attachments.length > 0 || read('has_attachments', 'hasAttachment', 'hasAttachments') === true,
    hasError: read('has_error', 'hasError') === true,
    needsReauth: read('needs_reauth', 'needsReauth') === true,
    errorReason: filledText(read('error_reason', 'errorReason', 'error_message', 'error')) ?? null,
  }
}

const _scheduledAttachmentToRef = (value: unknown): ComposeAttachmentRef | null => {
  const read = (...keys: readonly string[]): unknown => firstOf(recordOf(value), ...keys)
  const filename = filledText(read('filename', 'name'))
  if (!filename) return null
  return {
    id: textOrNull(read('gmail_attachment_id', 'outlook_attachment_id', 'attachment_id', 'id')),
    filename,
    mimeType: filledText(read('content_type', 'contentType', 'mimeType')) ?? 'application/octet-stream',
    size: wireNumber(read('size')),
    storageUrl: textOrNull(read('storage_url', 'storageUrl')),
    contentId: textOrNull(read('content_id', 'contentId')),
    // The link to the cloud drive may expire before the message is sent or cancelled.
    orvistoFileId: textOrNull(read('orvisto_file_id', 'orvistoFileId')),
    orvistoPath: textOrNull(read('orvisto_file_path', 'orvistoPath')),
    isInline: read('is_inline', 'isInline') === true,
    ...readOrigin(read),
    status: 'uploaded',
  }
}

/** The source of a file that the server copies from another message when it sends this one. */
const readOrigin = (read: (...keys: readonly string[]) => unknown) => {
  // A copy needs both the message and the attachment within it, so one id without the other yields
  // no origin fields at all. The plain `attachment_id` and `id` keys, which the mapper accepts for
  // the ref's own id, do not count as an origin.
  const originMessageId = filledText(read('gmail_message_id', 'outlook_message_id', 'source_message_id'))
  const originAttachmentId = filledText(
    read('gmail_attachment_id', 'outlook_attachment_id', 'source_attachment_id'),
  )
  if (!originMessageId || !originAttachmentId) return {}
  // The group fields appear together and only with a group id; a conversation id alone adds
  // nothing. The message id then doubles as the id of the group post.
  const originGroupId = filledText(read('outlook_group_id'))
  const originGroupConversationId = filledText(read('outlook_conversation_id'))
  return {
    originMessageId,
    originAttachmentId,
    ...(originGroupId && { originGroupId, originGroupConversationId, originGroupPostId: originMessageId }),
  }
}

/** The server may cut its preview out of the HTML, even in the middle of a tag. */
const asOneLine = (snippet: string): string =>
  decodeCharacters(snippet.replace(/<\/?[a-z][a-z\d]*(?:[\s/][^<>]*)?(?:>|$)/gi, ' '))
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim()
