// Converts a cached message between its record and its row. Fields without a column of their own are stored
// together in `extras_json`.

import { isRecord, listOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { serializeError } from '../../serialize-error.ts'
import { storedRecord } from './stored-json.ts'

/** A record as it arrives: its fields may have the server's names and any value. */
export type IncomingEmail = Readonly<Record<string, unknown>>

export type NormalisedEmail = IncomingEmail & Readonly<{ from: string | null; date: string | null }>

/** A row of `emails`, with the columns that a read joins to it. */
export type EmailTableRow = Readonly<{
  id: string
  account_id: string
  thread_id: string | null
  conversation_id: string | null
  subject: string | null
  snippet: string | null
  from_addr: string | null
  date: string
  unread: number
  is_starred: number
  is_draft: number
  has_attachments: number | null
  platform: string | null
  draft_id: string | null
  message_id: string | null
  reply_to_message_id: string | null
  has_full_body: number
  cached_at: string | null
  expires_at: string | null
  provider_category: string | null
  unified_category: string | null
  draft_state: 'editing' | 'sending' | 'send_failed' | 'discarded' | null
  sending_since: string | null
  extras_json: string
  /** The account through whose folder the message was read, since two accounts may share a message. */
  membership_account_id?: string | null
  list_sort_ts?: number | null
  /** A JSON list, since the path of an IMAP folder may contain any separator. */
  folder_ids_json?: string | null
}>

export type EmailBodyRow = Readonly<{ html_body: string | null; text_body: string | null }>

export const EMAIL_COLUMN_FIELDS: ReadonlySet<string> = new Set([
  'id',
  'accountId',
  'folderId',
  'threadId',
  'conversationId',
  'subject',
  'snippet',
  'from',
  'date',
  'unread',
  'isStarred',
  'isDraft',
  'hasAttachments',
  'platform',
  'draftId',
  'messageId',
  'replyToMessageId',
  'hasFullBody',
  'cachedAt',
  'expiresAt',
  'providerCategory',
  'unifiedCategory',
  'draftState',
  'sendingSince',
])

/**
 * Fields that never go into `extras_json`: bodies, which have a table of their own, names of the server,
 * hints for the write, and fields of earlier versions.
 */
export const BODY_AND_INTERNAL_FIELDS: ReadonlySet<string> = new Set([
  'body',
  'htmlBody',
  'html_body',
  'textBody',
  'text_body',
  'bodyFetched',
  'hasFullContent',
  'lastAccessedAt',
  'lastUpdatedAt',
  'lastSyncedAt',
  'imapRelayRewritesId',
  'account_id',
  'account_email',
  'folder_id',
  'folder_name',
  'parent_folder_id',
  'thread_id',
  'conversation_id',
  'received_time',
  'has_attachment',
  'is_read',
  'is_unread',
  'is_starred',
  'is_draft',
  'provider_category',
  'unified_category',
  'is_flagged',
  'flag_color',
  'isFlagged',
  'flagColor',
  'draft_id',
  'message_id',
  'google_draft_id',
  'in_reply_to',
  'sender',
  'receivedAt',
])

/**
 * Fields that a read adds, and a hint for one write. A row that is read, changed and written back must not
 * keep them: with the hint its unread flag would stay for good.
 */
const PASSING_FIELDS: ReadonlySet<string> = new Set([
  'folders',
  'listSortTs',
  'folderReadMasked',
  'unreadUntrusted',
])

/** Other names of a field. When the field is empty, the first of them that is not is taken. */
const OTHER_NAMES = Object.entries({
  accountId: ['account_id'],
  accountEmail: ['account_email'],
  folderId: ['folder_id', 'parentFolderId', 'parent_folder_id'],
  folderName: ['folder_name'],
  threadId: ['thread_id', 'conversationId', 'conversation_id'],
  conversationId: ['conversation_id'],
  messageId: ['message_id'],
  providerCategory: ['provider_category'],
  unifiedCategory: ['unified_category'],
  draftId: ['draft_id', 'google_draft_id'],
  inReplyTo: ['in_reply_to'],
  from: ['sender'],
  date: ['receivedAt', 'received_time', 'timestamp'],
})

/** Other names of flags. False is a value here, so only a missing flag takes the other one. */
const OTHER_FLAGS = Object.entries({
  isStarred: 'is_starred',
  isDraft: 'is_draft',
  hasAttachments: 'has_attachment',
})

const DEFAULT_FOLDER = 'INBOX'

export const normaliseEmail = (raw: IncomingEmail): NormalisedEmail => {
  const email: Record<string, unknown> = { ...raw }
  for (const [field, names] of OTHER_NAMES) {
    if (email[field]) continue
    const name = names.find(other => raw[other])
    if (name) email[field] = raw[name]
  }
  for (const [field, name] of OTHER_FLAGS) {
    if (email[field] == null && raw[name] != null) email[field] = Boolean(raw[name])
  }
  if (email.unread == null && raw.is_unread != null) email.unread = Boolean(raw.is_unread)
  if (email.unread == null && raw.is_read != null) email.unread = !raw.is_read
  return Object.assign(email, {
    folderId: email.folderId || DEFAULT_FOLDER,
    from: coerceFromField(email.from),
    date: toIsoDate(email.date),
  })
}

/** Returns the sender as one header text. Servers send a text, a record or a list. */
export const coerceFromField = (value: unknown): string | null => {
  if (value === null || value === undefined) return null
  if (Array.isArray(value)) return coerceFromField(value[0])
  if (!isRecord(value)) return String(value)
  if (value.emailAddress) return coerceFromField(value.emailAddress)
  const address = value.email || value.address
  if (value.name && address) return `${value.name} <${address}>`
  const known = address ?? value.name
  return known === null || known === undefined ? null : String(known)
}

/** Returns ISO text. A text that is no date stays as it is. */
export const toIsoDate = (value: unknown): string | null => {
  if (!value) return null
  if (typeof value === 'string') return isoTextOf(Date.parse(value.trim())) ?? (value.trim() || null)
  if (typeof value === 'number') return isoTextOf(value)
  return value instanceof Date ? isoTextOf(value.getTime()) : null
}

const isoTextOf = (milliseconds: number): string | null => {
  const date = new Date(milliseconds)
  return Number.isNaN(date.getTime()) ? null : date.toISOString()
}

const FIELDS_STORED_ELSEWHERE = EMAIL_COLUMN_FIELDS.union(BODY_AND_INTERNAL_FIELDS).union(PASSING_FIELDS)

/** Loops because it runs for every row of every list: `Object.entries` would take three times as long. */
const extrasOf = (email: IncomingEmail): IncomingEmail => {
  const extras: Record<string, unknown> = {}
  for (const field of Object.keys(email)) {
    const value = email[field]
    if (value !== undefined && !FIELDS_STORED_ELSEWHERE.has(field)) extras[field] = value
  }
  return extras
}

export const buildExtrasJson = (email: IncomingEmail): string => JSON.stringify(extrasOf(email))

/**
 * Merges the extras. When a record brings nothing new, the result is exactly the stored text, so that the
 * write can be skipped.
 */
export const mergeExtrasJson = (existingJson: string | null | undefined, newEmail: IncomingEmail): string =>
  JSON.stringify({ ...storedRecord(existingJson), ...extrasOf(newEmail) })

const isSameAttachment = (stored: IncomingEmail, incoming: IncomingEmail): boolean =>
  stored.contentId && incoming.contentId
    ? stored.contentId === incoming.contentId
    : stored.filename === incoming.filename && stored.size === incoming.size

/**
 * Keeps the known ids of attachments, by which the UI and the attachment cache find them. A message that is
 * fetched again may come without them.
 */
export const preserveEmptyAttachmentIds = (
  incoming: unknown,
  existingJson: string | null | undefined,
): unknown => {
  const lacksId = (attachment: unknown): attachment is IncomingEmail => isRecord(attachment) && !attachment.id
  if (!Array.isArray(incoming) || !incoming.some(lacksId)) return incoming
  const unused = listOf(storedRecord(existingJson).attachments as readonly unknown[])
    .filter(isRecord)
    .filter(({ id }) => id)
  if (unused.length === 0) return incoming
  return incoming.map(attachment => {
    if (!lacksId(attachment)) return attachment
    const match = unused.findIndex(stored => isSameAttachment(stored, attachment))
    const [stored] = match === -1 ? [] : unused.splice(match, 1)
    return stored ? { ...attachment, id: stored.id } : attachment
  })
}

export const rowToEmail = (row: EmailTableRow, body?: EmailBodyRow | null, folderId = ''): EmailRow => ({
  // Filtered again, since earlier versions also stored fields that only a read can tell.
  ...(extrasOf(storedRecord(row.extras_json)) as Partial<EmailRow>),
  id: row.id,
  accountId: row.membership_account_id ?? row.account_id,
  ...(typeof row.list_sort_ts === 'number' && { listSortTs: row.list_sort_ts }),
  folderId,
  ...(row.folder_ids_json && { folders: JSON.parse(row.folder_ids_json) as readonly string[] }),
  threadId: row.thread_id,
  conversationId: row.conversation_id,
  subject: row.subject ?? '',
  snippet: row.snippet ?? '',
  from: row.from_addr,
  date: row.date,
  unread: row.unread === 1,
  isStarred: row.is_starred === 1,
  isDraft: row.is_draft === 1,
  hasAttachments: row.has_attachments === 1,
  platform: row.platform,
  draftId: row.draft_id,
  messageId: row.message_id,
  replyToMessageId: row.reply_to_message_id,
  hasFullBody: row.has_full_body === 1,
  cachedAt: row.cached_at,
  expiresAt: row.expires_at,
  providerCategory: row.provider_category,
  unifiedCategory: row.unified_category,
  draftState: row.draft_state,
  sendingSince: row.sending_since,
  ...(typeof body?.html_body === 'string' && { htmlBody: body.html_body }),
  ...(typeof body?.text_body === 'string' && { textBody: body.text_body }),
})

/**
 * Returns true only when the key is taken. A missing neighbour or value violates another kind of constraint.
 */
export const isUniqueConstraintError = (error: unknown): boolean => {
  if (typeof error !== 'object' || error === null) return false
  const { code, message } = serializeError(error)
  return code?.startsWith('SQLITE_CONSTRAINT')
    ? code === 'SQLITE_CONSTRAINT_PRIMARYKEY' || code === 'SQLITE_CONSTRAINT_UNIQUE'
    : /unique constraint failed/i.test(message)
}
