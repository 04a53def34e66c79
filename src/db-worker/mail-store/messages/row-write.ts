// Writes whole messages into the database: row, body, folders and search entry. Every such write goes this
// way.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { listOf } from '#shared/outside-values.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import {
  buildExtrasJson,
  type EmailTableRow,
  type IncomingEmail,
  mergeExtrasJson,
  type NormalisedEmail,
  normaliseEmail,
  preserveEmptyAttachmentIds,
} from '../core/email-record.ts'
import { _normaliseFolderIdList, calculateExpiryIso, columnText, parseDateMs } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { storedRecord } from '../core/stored-json.ts'
import {
  _readCounterRowState,
  type CounterRowState,
  deferCounterTransition,
  hasCounters,
} from '../folders/folder-counters.ts'
import {
  _folderMembershipMatches,
  _withRestorePins,
  _writeFolderMembership,
} from '../folders/folder-membership.ts'
import { _refreshEmailFts } from '../search/full-text-index.ts'

export type WriteOptions = Readonly<{
  /**
   * "preserve" merges the record into what is stored. "overwrite" is for a record that is known to be
   * complete.
   */
  extrasMode?: 'preserve' | 'overwrite'
  /** The stored row, if the caller has read it already. Null for a new message. */
  existingRow?: EmailTableRow | null
}>

/**
 * Columns of a write, without those that only a read adds, and without the state of a draft, which has
 * operations of its own.
 */
type RowValues = Omit<
  EmailTableRow,
  'draft_state' | 'sending_since' | 'membership_account_id' | 'list_sort_ts' | 'folder_ids_json'
>

const REPLACED_COLUMNS = [
  'account_id',
  'thread_id',
  'conversation_id',
  'subject',
  'snippet',
  'from_addr',
  'date',
  'is_starred',
  'is_draft',
  'platform',
  'draft_id',
  'message_id',
  'reply_to_message_id',
  'cached_at',
  'expires_at',
  'extras_json',
] as const satisfies readonly (keyof RowValues)[]

/** Columns that keep their stored value when a record does not know them. */
const KEPT_WHEN_NULL = ['has_attachments', 'provider_category', 'unified_category'] as const

const COLUMNS = ['id', 'unread', 'has_full_body', ...REPLACED_COLUMNS, ...KEPT_WHEN_NULL] as const

/**
 * Binds the columns in their order, then whether the unread flag is untrusted: binding so many values by
 * name would take a quarter of the whole write. Never replaces the row: the search entry refers to its id,
 * and deleting it would delete body and folders.
 */
const UPSERT_SQL = `
  INSERT INTO emails (${COLUMNS.join(', ')}) VALUES (${COLUMNS.map(() => '?').join(', ')})
  ON CONFLICT (id) DO UPDATE SET
    ${REPLACED_COLUMNS.map(column => `${column} = excluded.${column}`).join(', ')},
    ${KEPT_WHEN_NULL.map(column => `${column} = coalesce(excluded.${column}, ${column})`).join(', ')},
    has_full_body = max(has_full_body, excluded.has_full_body),
    unread = CASE WHEN ? THEN unread ELSE excluded.unread END`

type Body = Readonly<{ html: string | null; text: string | null }>

/** Returns null when the record has no body. */
const bodyOf = (email: IncomingEmail): Body | null => {
  const html = columnText(email.htmlBody || email.html_body)
  const text = columnText(email.textBody || email.text_body || email.body)
  return html || text ? { html, text } : null
}

/**
 * Whether the user has deleted the text of a draft. Other records without a text may only have come without
 * it.
 */
const isEmptiedDraft = ({ isDraft, hasFullBody }: IncomingEmail): boolean =>
  isDraft === true && hasFullBody === true

export const _emailCarriesBody = (email: IncomingEmail): boolean => bodyOf(email) !== null

/** Returns null for an empty text, which says as little as a missing value. */
const nonEmptyText = (value: unknown): string | null => columnText(value) || null

const flag = (value: unknown): number => (value ? 1 : 0)

const knownFlag = (value: unknown): number | null => (typeof value === 'boolean' ? flag(value) : null)

/** Columns that a record shares with its stored row. */
const coreValues = (email: NormalisedEmail) => ({
  thread_id: columnText(email.threadId),
  conversation_id: columnText(email.conversationId),
  subject: columnText(email.subject),
  snippet: columnText(email.snippet),
  from_addr: email.from,
  unread: flag(email.unread),
  is_starred: flag(email.isStarred),
  is_draft: flag(email.isDraft),
  platform: columnText(email.platform),
})

const valuesWhenKnown = (email: NormalisedEmail) => ({
  message_id: nonEmptyText(email.messageId),
  draft_id: columnText(email.draftId),
  reply_to_message_id: columnText(email.replyToMessageId),
  has_attachments: knownFlag(email.hasAttachments),
})

export const storedEmailRow = (store: StoreContext, emailId: string): EmailTableRow | undefined =>
  store.get<EmailTableRow>('SELECT * FROM emails WHERE id = ?', emailId)

/** Returns the rows in no particular order. */
export const storedEmailRows = (store: StoreContext, emailIds: readonly string[]): readonly EmailTableRow[] =>
  store.all<EmailTableRow>(
    'SELECT e.* FROM json_each(?) asked CROSS JOIN emails e ON e.id = asked.value',
    JSON.stringify([...new Set(emailIds)]),
  )

/** Keeps stored ids that lists and change feeds do not always send. Only an explicit null removes one. */
const keepMissingIds = (email: NormalisedEmail, stored: EmailTableRow): NormalisedEmail => ({
  ...email,
  messageId: email.messageId || stored.message_id,
  ...(email.isDraft === true && {
    draftId: email.draftId === undefined ? stored.draft_id : email.draftId,
    replyToMessageId:
      email.replyToMessageId === undefined ? stored.reply_to_message_id : email.replyToMessageId,
  }),
})

/** Fills in what the stored row knows and the record does not. */
const fillFromStoredRow = (
  email: NormalisedEmail,
  accountId: string,
  hasBody: boolean,
  stored: EmailTableRow | undefined,
): NormalisedEmail => {
  if (!stored) return email
  // A record of headers alone has no preview of the text.
  const keepsSnippet = isImapAccountId(accountId) && !email.snippet && !hasBody
  return {
    ...email,
    ...(keepsSnippet && { snippet: stored.snippet }),
    ...(email.unreadUntrusted === true && { unread: stored.unread === 1 }),
    ...(isImapAccountId(accountId) && !email.isDraft && keepBccRecipients(email, stored)),
    ...('attachments' in email && {
      attachments: preserveEmptyAttachmentIds(email.attachments, stored.extras_json),
    }),
  }
}

/**
 * Keeps the Bcc recipients of a sent message: the server's copy does not name them, so only this device
 * knows them.
 */
const keepBccRecipients = (
  { bcc }: IncomingEmail,
  { extras_json: extras }: EmailTableRow,
): Readonly<{ bcc?: unknown }> =>
  listOf(bcc as readonly unknown[]).length === 0 && extras.includes('"bcc":["')
    ? { bcc: storedRecord(extras).bcc }
    : {}

/**
 * Writes one message. `syncFolders` replaces all folders that this account has of it; when it names none
 * they stay. Must run inside a transaction of `inCountedTransaction`. Returns the normalised record, or null
 * when it could not be written.
 */
export const _putEmail = (
  store: StoreContext,
  raw: IncomingEmail,
  syncFolders: readonly string[] | null,
  { extrasMode = 'preserve', existingRow }: WriteOptions = {},
): NormalisedEmail | null => {
  const received = normaliseEmail(raw)
  const id = nonEmptyText(received.id)
  const accountId = nonEmptyText(received.accountId)
  if (!id || !accountId) {
    store.log.warn(`[OfflineCache] _putEmail SKIP id:${id ?? '?'} accountId:${shortHash(accountId) ?? '?'}`)
    return null
  }
  const named = _normaliseFolderIdList(syncFolders)
  const folders = named.length > 0 ? _withRestorePins(store, id, accountId, named) : null
  const isRowKnown = existingRow !== undefined || extrasMode === 'overwrite'
  const stored = isRowKnown ? (existingRow ?? undefined) : storedEmailRow(store, id)
  const isEmptied = extrasMode === 'overwrite' && isEmptiedDraft(received)
  const body = bodyOf(received) ?? (isEmptied ? { html: null, text: null } : null)
  const told = stored && extrasMode === 'preserve' ? keepMissingIds(received, stored) : received
  const email = fillFromStoredRow(told, accountId, body !== null, stored)
  const now = new Date(store.now()).toISOString()
  const date = email.date ?? now
  const before = hasCounters(store) ? _readCounterRowState(store, id) : undefined

  const values: RowValues = {
    id,
    account_id: accountId,
    ...coreValues(email),
    ...valuesWhenKnown(email),
    date,
    has_full_body: flag(body),
    cached_at: nonEmptyText(email.cachedAt) ?? now,
    expires_at: nonEmptyText(email.expiresAt) ?? calculateExpiryIso(email, store.now()),
    provider_category: typeof email.providerCategory === 'string' ? email.providerCategory || null : null,
    unified_category: typeof email.unifiedCategory === 'string' ? email.unifiedCategory || null : null,
    extras_json:
      extrasMode === 'overwrite' ? buildExtrasJson(email) : mergeExtrasJson(stored?.extras_json, email),
  }
  store.run(UPSERT_SQL, ...COLUMNS.map(column => values[column]), flag(email.unreadUntrusted))
  if (folders) _writeFolderMembership(store, id, accountId, folders, date)
  if (before !== undefined) {
    const isUnread = email.unreadUntrusted && before ? before.unread : values.unread === 1
    const memberships = membershipsAfter(before, accountId, folders, date)
    deferCounterTransition(store, before, { unread: isUnread, isDraft: values.is_draft === 1, memberships })
  }
  if (body) putBody(store, id, body)
  _refreshEmailFts(store, { ...email, id }, stored, body)
  return received
}

export const putBody = (store: StoreContext, emailId: string, { html, text }: Body): void => {
  store.run(
    `INSERT INTO email_bodies (email_id, html_body, text_body, fetched_at) VALUES (?, ?, ?, ?)
    ON CONFLICT (email_id) DO UPDATE SET
      html_body = excluded.html_body, text_body = excluded.text_body, fetched_at = excluded.fetched_at`,
    emailId,
    html,
    text,
    new Date(store.now()).toISOString(),
  )
}

const membershipsAfter = (
  before: CounterRowState | null,
  accountId: string,
  folders: readonly string[] | null,
  date: string,
): CounterRowState['memberships'] => {
  const earlier = before?.memberships ?? []
  if (!folders) return earlier
  const written = new Set(_normaliseFolderIdList(folders))
  return [
    ...earlier.filter(({ account_id }) => account_id !== accountId),
    ...[...written].map(folder_id => ({ account_id: accountId, folder_id, date_ts: parseDateMs(date) })),
  ]
}

const hasSameValues = (values: Readonly<Record<string, unknown>>, row: EmailTableRow): boolean =>
  Object.entries(values).every(([column, value]) => row[column as keyof EmailTableRow] === value)

const withoutUnknown = (values: Readonly<Record<string, unknown>>): Readonly<Record<string, unknown>> =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => value !== null))

export const _emailCoreMatchesRow = (email: NormalisedEmail, row: EmailTableRow): boolean =>
  email.accountId === row.account_id &&
  email.date === row.date &&
  hasSameValues(coreValues(email), row) &&
  hasSameValues(withoutUnknown(valuesWhenKnown(email)), row)

/**
 * Whether a write would change nothing that is shown. Servers repeat themselves at every turn, and writing
 * all of that again would be most of the work.
 */
export const _canSkipEmailWrite = (
  store: StoreContext,
  raw: IncomingEmail,
  folders: readonly string[] | null,
  { extrasMode = 'preserve' }: WriteOptions,
  existingRow: EmailTableRow,
): boolean => {
  const received = normaliseEmail(raw)
  const { id, accountId } = received
  if (extrasMode !== 'preserve' || typeof id !== 'string' || typeof accountId !== 'string') return false
  if (bodyOf(received)) return false
  const email = fillFromStoredRow(received, accountId, false, existingRow)
  return (
    _emailCoreMatchesRow(email, existingRow) &&
    mergeExtrasJson(existingRow.extras_json, email) === existingRow.extras_json &&
    _folderMembershipMatches(store, id, accountId, folders)
  )
}
