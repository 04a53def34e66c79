// Finds cached mail by words and people, and lists the newest of it, without a server.

import { selfIdentityAddresses } from '#shared/mail/identities.ts'
import { segmentFtsText } from '#shared/mail/index-words.ts'
import type { SendAsIdentity } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { CorpusRow, MailSearchFilters } from '#shared/types/mail-search.ts'
import { serializeError } from '../../serialize-error.ts'
import { recipientParticipantClause, senderIs } from '../core/address-matching.ts'
import { type EmailTableRow, rowToEmail } from '../core/email-record.ts'
import { OP_TYPES } from '../core/op-types-sql.ts'
import { _applyOverlayBatch } from '../core/overlay-rows.ts'
import { OVERLAY_ACTIVE_STATUSES } from '../core/overlay-sql.ts'
import { HELD_BY_ACCOUNT } from '../core/query-conditions.ts'
import { clamp } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { storedValue } from '../core/stored-json.ts'
import {
  type Condition,
  NOT_SENDING,
  NOT_TAKEN_OUT,
  placeConditions,
  valuesOf,
  whereOf,
} from '../lists/list-statements.ts'
import { asPhotoUrl, LIST_USER_EMAILS_SQL, SENDER_PHOTO_URL_SQL } from '../records/contacts.ts'
import { _ftsMatchSource } from './full-text-index.ts'
import { escapeFtsQuery } from './search-text.ts'

export type SearchFilters = MailSearchFilters & Readonly<{ fromSender?: string }>

/** Limits a search. A folder counts only together with its account. */
type Scope = Readonly<{ accountId?: string; folderId?: string; filters?: SearchFilters }>

export type SearchOptions = Scope &
  Readonly<{
    limit?: number
    /** ISO date. Mail of exactly this time comes too, so that the next page misses none. */
    beforeDate?: string
    /**
     * Returns the same hits in the same order, but with ranks that mean nothing: ranking takes longer than
     * searching.
     */
    skipRanks?: boolean
  }>

export type SearchHit = Readonly<{
  email: EmailRow
  /** The best match has the lowest rank. 0 when no words were searched. */
  rank: number
}>

type StoredCorpusRow = Omit<CorpusRow, CorpusFlag> & Readonly<Record<CorpusFlag, number>>
type CorpusFlag = 'unread' | 'isDraft' | 'hasAttachments'

const DEFAULT_LIMIT = 50
const RECENT_DEFAULT_LIMIT = 40
const RECENT_MAXIMUM_LIMIT = 200

export const search = (store: StoreContext) => ({
  /** Returns hits, newest first. Without words it lists the mail of a person. */
  searchEmails(query: string, options: SearchOptions = {}): readonly SearchHit[] {
    const words = (query ?? '').trim()
    const { filters = {}, limit = DEFAULT_LIMIT } = options
    if (!words && !filters.fromSender && !filters.participant) return []
    return findOrWarn(store, words ? 'FTS search' : 'sender search', () =>
      hitsOf(store, options, limit, words ? escapeFtsQuery(words) : null),
    )
  },

  /** Returns how many messages a search covers. */
  countStoredEmails: (): number =>
    store.get<{ total: number }>('SELECT count(*) AS total FROM emails')?.total ?? 0,

  listRecentEmails({
    sinceMs,
    limit = RECENT_DEFAULT_LIMIT,
    accountId,
  }: Readonly<{ sinceMs: number; limit?: number; accountId?: string }>): readonly SearchHit[] {
    if (!Number.isFinite(sinceMs)) return []
    const scope = { ...(accountId && { accountId }), filters: { sinceMs } }
    return findOrWarn(store, 'recent list', () => hitsOf(store, scope, clamp(limit, 1, RECENT_MAXIMUM_LIMIT)))
  },

  /**
   * Returns only the fields that the assistant's search reads, for thousands of messages at once. Ignores
   * waiting changes.
   */
  listCorpusForSweep(limit: number, scope: Scope = {}): readonly CorpusRow[] {
    const found = planSearchSource(store, scope, null)
    if (!found) return []
    return store
      .all<StoredCorpusRow>(
        `SELECT e.id, e.account_id AS accountId, e.thread_id AS threadId, e.conversation_id AS conversationId,
          ifnull(e.subject, '') AS subject, ifnull(e.from_addr, '') AS "from", ifnull(e.snippet, '') AS snippet, e.date,
          e.unread, e.is_draft AS isDraft, e.has_attachments AS hasAttachments,
          ${SENDER_PHOTO_URL_SQL} AS senderPhotoUrl
        FROM ${found.source} WHERE ${whereOf(found.conditions)} ORDER BY e.date DESC LIMIT :limit`,
        { ...valuesOf(found.conditions), limit: clamp(limit, 0, Number.MAX_SAFE_INTEGER) },
      )
      .map(row => ({
        ...row,
        unread: row.unread === 1,
        isDraft: row.isDraft === 1,
        hasAttachments: row.hasAttachments === 1,
        senderPhotoUrl: asPhotoUrl(row.senderPhotoUrl),
      }))
  },
})

/** Returns no hits when a search fails, and logs why. */
const findOrWarn = (
  store: StoreContext,
  what: string,
  find: () => readonly SearchHit[],
): readonly SearchHit[] => {
  try {
    return find()
  } catch (error) {
    if (!store.isOpen) throw error
    store.log.warn(`[OfflineCache] ${what} failed`, { reason: serializeError(error).message })
    return []
  }
}

const hitsOf = (
  store: StoreContext,
  options: SearchOptions,
  limit: number,
  match: string | null = null,
): readonly SearchHit[] => {
  const { accountId, beforeDate, skipRanks = false } = options
  const found = planSearchSource(store, options, match)
  if (!found) return []
  const before = beforeDate ? [{ sql: 'e.date <= :before', values: { before: beforeDate } }] : []
  const messages = { ...found, conditions: [...found.conditions, ...before] }
  const most = clamp(limit, 0, Number.MAX_SAFE_INTEGER - 1)
  // Reads one message more than is shown: it may be as new as the last of them, and the better match.
  const newest = readNewest(store, messages, '0', most + 1)
  const hasRanks = match !== null && (!skipRanks || hasEqualDates(newest))
  const shown = hasRanks ? rankNewest(store, messages, newest, most) : newest.slice(0, most)
  // Reads whole rows last, since only a few of all matches are shown.
  const rows = store.all<EmailTableRow>(
    `SELECT e.*, ${accountId ? ':account AS membership_account_id,' : ''}
      (SELECT nullif(json_group_array(DISTINCT held.folder_id), '[]') FROM email_folders held
        WHERE held.email_id = e.id ${accountId ? 'AND held.account_id = :account' : ''}) AS folder_ids_json
    FROM json_each(:shown) place CROSS JOIN emails e ON e.rowid = place.value ORDER BY place.key`,
    { shown: JSON.stringify(shown.map(({ message }) => message)), ...(accountId && { account: accountId }) },
  )
  const emails = _applyOverlayBatch(
    store,
    rows.map(row => rowToEmail(row)),
  )
  return emails.map((email, index) => ({ email, rank: shown[index]?.rank ?? 0 }))
}

type FoundMessage = Readonly<{ message: number; date: string | null; rank: number }>

/** For equal dates the better match comes first. */
const readNewest = (
  store: StoreContext,
  { source, conditions }: Messages,
  rank: '0' | 'hit.rank',
  limit: number,
): readonly FoundMessage[] =>
  store.all<FoundMessage>(
    `SELECT e.rowid AS message, e.date, ${rank} AS rank FROM ${source}
    WHERE ${whereOf(conditions)} ORDER BY e.date DESC, rank LIMIT :limit`,
    { ...valuesOf(conditions), limit },
  )

const hasEqualDates = (newest: readonly FoundMessage[]): boolean =>
  newest.some(({ date }, index) => index > 0 && date === newest[index - 1]?.date)

/** Ranks only the newest matches. There can be a hundred thousand older ones. */
const rankNewest = (
  store: StoreContext,
  { source, conditions }: Messages,
  newest: readonly FoundMessage[],
  limit: number,
): readonly FoundMessage[] => {
  const oldest = newest.at(limit - 1)?.date
  const recent = oldest ? [{ sql: 'e.date >= :oldest', values: { oldest } }] : []
  return readNewest(store, { source, conditions: [...conditions, ...recent] }, 'hit.rank', limit)
}

type Messages = Readonly<{
  /** Tables of the query, in which each message is `e`, and its match `hit`. */
  source: string
  conditions: readonly Condition[]
}>

/**
 * Selects recent messages by their place in any folder, or by their own date if they are in none. Binds
 * `since` and `sinceIso`. Both indexes begin with the account, of which there are few, so that only the
 * recent part of each is read.
 */
const RECENT_IDS = `
  SELECT placed.email_id FROM email_folders placed INDEXED BY idx_ef_list WHERE placed.date_ts >= :since
  UNION SELECT lone.id FROM emails lone INDEXED BY idx_emails_account_date WHERE lone.date >= :sinceIso
    AND NOT EXISTS (SELECT 1 FROM email_folders held WHERE held.email_id = lone.id)`

/**
 * Hides messages that a waiting change deletes for good. SQLite lists them once a search, however much
 * matches.
 */
const NOT_DELETED: Condition = {
  sql: `e.id NOT IN (
    SELECT live.email_id FROM op_queue live
    WHERE live.op_type IN (${OP_TYPES.final}) AND live.status IN (${OVERLAY_ACTIVE_STATUSES})
      AND live.email_id IS NOT NULL)`,
}

/**
 * Plans the query from whatever leaves the fewest messages to examine. Returns null when nothing can match.
 */
const planSearchSource = (
  store: StoreContext,
  { accountId, folderId, filters = {} }: Scope,
  match: string | null,
): Messages | null => {
  const { sinceMs, fromSender } = filters
  const since = typeof sinceMs === 'number' && Number.isFinite(sinceMs) ? sinceMs : null
  const filterConditions = _appendScalarFilterClauses(store, filters)
  if (!filterConditions) return null
  const conditions = [...filterConditions, NOT_SENDING]

  const phrase = match ?? (fromSender ? senderPhrase(fromSender) : null)
  if (phrase !== null) conditions.push({ sql: 'true', values: { match: phrase } })
  const matches =
    phrase === null ? null : `${_ftsMatchSource(store)} hit CROSS JOIN emails e ON e.rowid = hit.rowid`

  if (accountId && folderId) {
    conditions.push(...placeConditions({ accountId, folderId }, since), NOT_TAKEN_OUT)
    const source = matches
      ? `${matches} CROSS JOIN email_folders ef ON ef.email_id = e.id`
      : 'email_folders ef CROSS JOIN emails e ON e.id = ef.email_id'
    return { source, conditions }
  }
  conditions.push(NOT_DELETED)
  if (accountId) conditions.push({ sql: HELD_BY_ACCOUNT, values: { account: accountId } })
  if (since === null) return { source: matches ?? 'emails e', conditions }
  const values = { since, sinceIso: new Date(since).toISOString() }
  return matches
    ? { source: matches, conditions: [...conditions, { sql: `e.id IN (${RECENT_IDS})`, values }] }
    : {
        source: `(${RECENT_IDS}) recent CROSS JOIN emails e ON e.id = recent.email_id`,
        conditions: [...conditions, { sql: 'true', values }],
      }
}

/**
 * Searches the sender's address in the text index, which is faster than comparing every message. The index
 * cuts an address into its words.
 */
const senderPhrase = (address: string): string | null =>
  /[\p{L}\p{N}]/u.test(address) && !/["\0]/.test(address) ? `from_addr : "${segmentFtsText(address)}"` : null

const PARTICIPANT = [
  senderIs(':participant'),
  ...['$.to', '$.cc', '$.bcc'].map(path => recipientParticipantClause(path, ':participant')),
].join(' OR ')

/** Adds a quick test of the whole text, since most messages do not name the person anywhere. */
const participantConditions = (participant: string): readonly Condition[] => [
  { sql: `(${PARTICIPANT})`, values: { participant } },
  ...(/^[ !#-[\]-~]+$/.test(participant)
    ? [{ sql: `instr(lower(ifnull(e.from_addr, '') || e.extras_json), :participant) > 0` }]
    : []),
]

/** Returns null when the user's own mail is searched and there is no account. */
const _appendScalarFilterClauses = (
  store: StoreContext,
  { hasAttachment, unread, platform, fromMe, fromSender, participant }: SearchFilters,
): Condition[] | null => {
  const own = fromMe ? _listUserEmailsLowercase(store) : []
  if (fromMe && own.length === 0) return null
  return [
    ...(hasAttachment ? [{ sql: 'e.has_attachments = 1' }] : []),
    ...(unread ? [{ sql: 'e.unread = 1' }] : []),
    ...(platform ? [{ sql: 'e.platform = :platform', values: { platform } }] : []),
    ...(fromMe
      ? [
          {
            sql: `EXISTS (SELECT 1 FROM json_each(:own) own WHERE ${senderIs('own.value')})`,
            values: { own: JSON.stringify(own) },
          },
        ]
      : []),
    ...(fromSender ? [{ sql: senderIs(':sender'), values: { sender: fromSender.toLowerCase() } }] : []),
    ...(participant ? participantConditions(participant.toLowerCase()) : []),
  ]
}

type OwnAccountRow = Readonly<Record<'email' | 'display_email' | 'send_as_json' | 'platform', string | null>>

/** Returns the user's own addresses, including those of other identities. */
const _listUserEmailsLowercase = (store: StoreContext): readonly string[] => {
  const accounts = store.all<OwnAccountRow>(LIST_USER_EMAILS_SQL)
  const addresses = accounts.flatMap(({ email, display_email, send_as_json, platform }) => {
    const sendAs = storedValue(send_as_json)
    return selfIdentityAddresses({
      ...(email !== null && { email }),
      displayEmail: display_email,
      ...(platform !== null && { platform }),
      ...(Array.isArray(sendAs) && { sendAs: sendAs as readonly SendAsIdentity[] }),
    })
  })
  return [...new Set(addresses)]
}
