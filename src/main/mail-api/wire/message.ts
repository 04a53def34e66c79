// Turns one message of the backend's JSON into the application's record. Fields that the server does not
// mention stay absent, and the cache keeps its value. Fields that the server sets to null are cleared there.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { stripDirectionMarks } from '#shared/mail/direction-marks.ts'
import { shortenReferences } from '#shared/mail/message-ids.ts'
import { isRecord } from '#shared/outside-values.ts'
import {
  filledText,
  firstOf,
  omitUndefined,
  textOrNull,
  type WireRecord,
  wireBoolean,
  wireNumber,
  wireText,
} from '#shared/read-fields.ts'
import { decodeCharacters } from '#shared/text/html-characters.ts'
import type { EmailAttachment, EmailRow } from '#shared/types/email.ts'
import { readHtmlBody } from '../html-body.ts'
import { parseCalendarInvitation } from './invitation.ts'
import { readDate, readDraft, readUnread } from './message-fields.ts'
import {
  contactsToText,
  contactToString,
  readEmptiedRecipients,
  readRecipients,
  toStringList,
} from './recipients.ts'

/** A message that was read without its body may have no preview. */
export type ParsedEmail = Omit<EmailRow, 'snippet'> & Partial<Pick<EmailRow, 'snippet'>>

const OPTIONAL_FIELDS = {
  accountEmail: ['account_email', 'accountEmail'],
  conversationId: ['conversation_id', 'conversationId'],
  groupId: ['group_id', 'groupId'],
  platform: ['platform'],
  draftId: ['draft_id', 'draftId'],
  messageId: ['message_id', 'messageId'],
  replyTo: ['reply_to', 'replyTo'],
  replyToMessageId: ['reply_to_message_id', 'replyToMessageId'],
  inReplyTo: ['in_reply_to', 'inReplyTo'],
  senderPhotoUrl: ['sender_photo_url', 'senderPhotoUrl'],
} as const satisfies { [Field in keyof EmailRow]?: readonly string[] }

const BODY_FIELDS = {
  htmlBody: ['html_body', 'htmlBody'],
  textBody: ['text_body', 'textBody'],
} as const

type TextFields<Table> = { [Field in keyof Table]?: string | null }

const readOptionalStrings = <Table extends Readonly<Record<string, readonly string[]>>>(
  message: WireRecord,
  table: Table,
): TextFields<Table> => {
  const fields = Object.entries(table).flatMap(([field, keys]) => {
    const value = firstOf(message, ...keys)
    if (typeof value === 'string') return [[field, value]]
    return keys.some(key => message[key] === null) && value === undefined ? [[field, null]] : []
  })
  return Object.fromEntries(fields)
}

export const parseAttachment = (value: unknown): EmailAttachment | null => {
  if (!isRecord(value)) return null
  const read = (...keys: readonly string[]): unknown => firstOf(value, ...keys)
  return {
    id: wireText(value.id),
    filename: stripDirectionMarks(wireText(value.filename)),
    mimeType: filledText(read('mime_type', 'mimeType')) ?? 'application/octet-stream',
    size: wireNumber(value.size),
    contentId: textOrNull(read('content_id', 'contentId')),
    isInlineFromApi: read('is_inline', 'isInline') === true,
    postId: textOrNull(read('post_id', 'postId')),
    downloadUrl: textOrNull(read('download_url', 'downloadUrl')),
    storageUrl: textOrNull(read('storage_url', 'storageUrl')),
    orvistoFileId: textOrNull(read('orvisto_file_id', 'orvistoFileId')),
    orvistoPath: textOrNull(read('orvisto_file_path', 'orvistoPath')),
  }
}

/** Returns undefined when no list was sent. */
const readStringList = (value: unknown): readonly string[] | undefined =>
  Array.isArray(value) ? value.filter(entry => typeof entry === 'string') : undefined

/**
 * Reads a message of a list or a change feed. Returns null for a value that is no message, which would be
 * stored without an id.
 */
export const parseEmail = (value: unknown, accountId?: string): EmailRow | null => {
  if (!isRecord(value) || !filledText(value.id)) return null
  const read = (...keys: readonly string[]): unknown => firstOf(value, ...keys)
  const attachments = Array.isArray(value.attachments)
    ? value.attachments.flatMap(attachment => parseAttachment(attachment) ?? [])
    : undefined
  const references = toStringList(value.references)
  const ownerId = accountId ?? wireText(read('account_id', 'accountId'))
  const snippet = wireText(value.snippet)
  const replyTo = contactsToText(read('reply_to', 'replyTo'))
  return omitUndefined({
    id: wireText(value.id),
    accountId: ownerId,
    folderId: wireText(read('folder_id', 'folderId')),
    threadId: filledText(read('thread_id', 'threadId')) ?? null,
    subject: wireText(value.subject),
    // Gmail writes previews as HTML, such as "Don&#39;t".
    snippet: providerKindFromAccountId(ownerId) === 'gmail' ? decodeCharacters(snippet) : snippet,
    from: contactToString(value.from) || null,
    to: readRecipients(value, 'to'),
    cc: readRecipients(value, 'cc'),
    bcc: readRecipients(value, 'bcc'),
    date: readDate(value),
    unread: readUnread(value),
    isStarred: read('is_starred', 'isStarred') === true,
    isDraft: readDraft(value),
    hasAttachments: wireBoolean(read('has_attachments', 'hasAttachments')),
    attachments,
    labelIds: readStringList(read('labelIds', 'label_ids')),
    labels: readStringList(value.labels),
    references: references && shortenReferences(references),
    providerCategory: filledText(read('provider_category', 'providerCategory')),
    unifiedCategory: filledText(read('unified_category', 'unifiedCategory')),
    unsubscribe: isRecord(value.unsubscribe) || value.unsubscribe === true || undefined,
    ...readOptionalStrings(value, OPTIONAL_FIELDS),
    ...(replyTo && { replyTo }),
  })
}

/** Reads a whole message with its body. */
export const parseEmailDetail = (value: unknown, accountId?: string): EmailRow | null => {
  const email = parseEmail(value, accountId)
  if (!email || !isRecord(value)) return null
  const invitation = parseCalendarInvitation(firstOf(value, 'calendar_invitation', 'calendarInvitation'))
  const body = readOptionalStrings(value, BODY_FIELDS)
  return {
    ...(email.isDraft && readEmptiedRecipients(value)),
    ...email,
    ...body,
    ...(body.htmlBody && { htmlBody: readHtmlBody(body.htmlBody, body.textBody) }),
    ...(invitation && { calendarInvitation: invitation }),
  }
}

/**
 * Change feeds, threads and lists without bodies often cannot see attachments. Their "none" is therefore
 * dropped, and the cache keeps its own value.
 */
export const stripUntrustedHasAttachmentsFalse = <Email extends ParsedEmail>(
  email: Email,
): Email | Omit<Email, 'hasAttachments'> => {
  if (email.hasAttachments !== false) return email
  const { hasAttachments: _, ...rest } = email
  return rest
}

/**
 * Members of a thread may be reported as unread although they are not, so the cache keeps the state of those
 * it knows.
 */
export const markUnreadUntrusted = (email: EmailRow): EmailRow =>
  email.unread ? { ...email, unreadUntrusted: true } : email

/**
 * Drops what an IMAP message without its body cannot tell. Whether it has files is part of its structure,
 * but their exact sizes and some of their names are not.
 */
export const stripHeaderOnlyImapFields = (email: ParsedEmail): ParsedEmail => {
  const {
    snippet: _snippet,
    attachments: _attachments,
    htmlBody: _htmlBody,
    textBody: _textBody,
    calendarInvitation: _calendarInvitation,
    calendarData: _calendarData,
    ...rest
  } = email
  return rest
}
