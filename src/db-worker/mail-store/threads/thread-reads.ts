// Reads whole conversations, and some facts about folders. Two accounts may share messages: each sees its own
// folders and waiting changes, whichever account has stored the messages last.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { NEW_MAIL_LEAD_MS } from '#shared/mail/limits.ts'
import { IMAP_MESSAGE_REF_PREFIX, isClientTempEmailId } from '#shared/mail/message-ids.ts'
import { listOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { type EmailBodyRow, type EmailTableRow, rowToEmail } from '../core/email-record.ts'
import { _applyOverlayBatch } from '../core/overlay-rows.ts'
import {
  bClassFolderOverlay,
  folderReadMaskForEmail,
  OVERLAY_ACTIVE_STATUSES,
  OVERLAY_PENDING_STATUSES,
  payloadValue,
  threadDeleteOverlay,
  unreadOverlayExpr,
} from '../core/overlay-sql.ts'
import { UP_TO_LIMIT } from '../core/queries.ts'
import { HELD_BY_ACCOUNT, SENDING_SUPPRESS } from '../core/query-conditions.ts'
import { clamp, parseDateMs, SERVER_SIDE_IMAP_ID } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { readSyncFloor } from '../folders/folder-cursors.ts'
import { _countFolderTotal } from '../folders/folder-totals.ts'
import { LIST_ORDER, LISTED_COLUMNS, LISTED_MESSAGES } from '../lists/folder-pages.ts'
import {
  type CategoryView,
  categoryConditions,
  NOT_SENDING,
  NOT_TAKEN_OUT,
  placeConditions,
  valuesOf,
  whereOf,
} from '../lists/list-statements.ts'

const THREAD_MEMBER_LIMIT = 100

export type ThreadView = Readonly<{
  includeTrash?: boolean
  includeSpam?: boolean
  /** The list from which the conversation is opened. Mail that is being deleted from there is hidden. */
  viewFolderId?: string | null
}>

export type ThreadCounts = Readonly<{
  messageCount: number
  unreadCount: number
  hasDraft: boolean
  hasAttachments: boolean
  replyMembers: readonly Readonly<{ from: string | null; date: string; isDraft: boolean }>[]
}>

export type AfterOptions = CategoryView &
  Readonly<{ beforeDate?: string | null; excludeId?: string | null; limit?: number }>

/**
 * Condition: the message has a place that is shown. One in the inbox shows even if a copy of it is in the
 * trash. Binds `account`, `trash` and `spam`.
 */
const HAS_SHOWN_PLACE = `(
  EXISTS (
    SELECT 1 FROM email_folders own
    LEFT JOIN folder_kinds kind ON kind.account_id = own.account_id AND kind.folder_id = own.folder_id
    WHERE own.account_id = :account AND own.email_id = e.id
      AND (:trash OR kind.is_trash IS NOT 1) AND (:spam OR kind.is_spam IS NOT 1))
  OR NOT EXISTS (SELECT 1 FROM email_folders own WHERE own.account_id = :account AND own.email_id = e.id))`

/**
 * Selects whether the user has last marked the message as no spam, until the cache says so itself. Null when
 * there is no such change. Binds `account`.
 */
const isCalledNoSpam = (statuses: string): string => `(
  SELECT live.op_type = 'not-spam' FROM op_queue live
  WHERE live.account_id = :account AND live.email_id = e.id AND live.status IN (${statuses})
    AND ${payloadValue('retired')} IS NULL AND live.op_type IN ('mark-spam', 'report-phishing', 'not-spam')
  ORDER BY live.created_at DESC, live.rowid DESC LIMIT 1)`

/** Whether the trash shows mail that was deleted elsewhere: seen from there, it has arrived. */
const showsDeletedElsewhere = ({ includeTrash, viewFolderId }: ThreadView): boolean =>
  includeTrash === true && Boolean(viewFolderId)

const shownMembers = (view: ThreadView): string => {
  const folder = showsDeletedElsewhere(view) ? ':view' : undefined
  return `${HELD_BY_ACCOUNT} AND ${SENDING_SUPPRESS}
    AND (${HAS_SHOWN_PLACE} OR ${isCalledNoSpam(OVERLAY_PENDING_STATUSES)} IS 1)
    ${view.viewFolderId ? `AND ${threadDeleteOverlay('e.id', ':account', folder)}` : ''}`
}

const THREAD_IDS_SQL = `
  SELECT e.id, e.thread_id FROM json_each(?) asked CROSS JOIN emails e ON e.id = asked.value
  WHERE e.thread_id IS NOT NULL`

/**
 * Selects conversations of which everything is in the trash or spam. A reminder that was sent to oneself is
 * in Gmail's Sent too, and may be all that the conversation has.
 */
const DISCARDED_THREADS_SQL = `
  WITH member AS (
    SELECT e.thread_id AS id,
      coalesce(${isCalledNoSpam(OVERLAY_ACTIVE_STATUSES)}, ${HAS_SHOWN_PLACE})
        AND ${threadDeleteOverlay('e.id', ':account')} AS is_shown,
      EXISTS (SELECT 1 FROM email_folders own WHERE own.account_id = :account AND own.email_id = e.id
        AND own.folder_id IN (SELECT value FROM json_each(:spared))) AS is_spared
    FROM emails e WHERE e.thread_id IN (SELECT value FROM json_each(:threads)) AND ${HELD_BY_ACCOUNT})
  SELECT id FROM member GROUP BY id
  HAVING max(is_shown AND NOT is_spared) = 0 AND (min(is_spared) = 0 OR max(is_shown) = 0)`

const bindView = (view: ThreadView) => ({
  trash: view.includeTrash === true ? 1 : 0,
  spam: view.includeSpam === true ? 1 : 0,
  ...(showsDeletedElsewhere(view) && { view: view.viewFolderId }),
})

/** Selects the folders as JSON, because the path of an IMAP folder may contain any separator. */
const foldersOfAccount = (account: string): string =>
  `(SELECT nullif(json_group_array(own.folder_id), '[]') FROM email_folders own
    WHERE own.account_id = ${account} AND own.email_id = e.id)`

const SHOWS_UNREAD = `(NOT ${folderReadMaskForEmail('e.id', ':account')}
  AND ${unreadOverlayExpr('e.id', ':account', 'e.unread')})`

export const threadReads = (store: StoreContext) => {
  const memberIds = (
    accountId: string,
    threadId: string,
    condition: string,
    limit: number,
    values: Readonly<{ folder?: string; seenUpTo?: number; latest?: number }> = {},
  ): readonly string[] =>
    store
      .all<{ id: string }>(
        `SELECT e.id FROM emails e WHERE e.thread_id = :thread AND ${condition} ORDER BY e.date DESC ${UP_TO_LIMIT}`,
        {
          account: accountId || null,
          thread: threadId || null,
          limit: clamp(limit, 0, Number.MAX_SAFE_INTEGER),
          ...values,
        },
      )
      .map(({ id }) => id)

  const countIn = (accountId: string, folderId: string): number =>
    _countFolderTotal(store, { accountId, folderId }, readSyncFloor(store, accountId, folderId))

  return {
    /** Returns the conversation of each message that is cached and has one. */
    getThreadIds: (emailIds: readonly string[]): ReadonlyMap<string, string> =>
      new Map(
        store
          .all<{ id: string; thread_id: string }>(THREAD_IDS_SQL, JSON.stringify(emailIds))
          .map(row => [row.id, row.thread_id]),
      ),

    /** Lists messages whose bodies can be fetched. Leaves out everything that the user may be writing. */
    listThreadMemberIds: (
      accountId: string,
      threadId: string,
      {
        bodilessOnly = false,
        limit = THREAD_MEMBER_LIMIT,
      }: Readonly<{ bodilessOnly?: boolean; limit?: number }> = {},
    ): readonly string[] =>
      memberIds(
        accountId,
        threadId,
        `${HELD_BY_ACCOUNT} AND e.draft_state IS NULL AND e.id NOT IN (SELECT email_id FROM draft_pending)
          ${bodilessOnly ? 'AND e.has_full_body = 0' : ''}`,
        limit,
      ),

    listThreadMembersInFolder: (
      accountId: string,
      threadId: string,
      folderId: string,
      limit = THREAD_MEMBER_LIMIT,
    ): readonly string[] =>
      memberIds(accountId, threadId, `${IN_FOLDER} AND e.is_draft = 0`, limit, { folder: folderId }),

    /**
     * Same as `listThreadMembersInFolder`, without messages that a waiting change takes out of the folder.
     */
    listShownThreadMembers: (
      accountId: string,
      threadId: string,
      folderId: string,
      limit = THREAD_MEMBER_LIMIT,
    ): readonly string[] =>
      memberIds(accountId, threadId, `${IN_FOLDER} AND ${IS_VISIBLE} AND e.is_draft = 0`, limit, {
        folder: folderId,
      }),

    /**
     * Lists the messages that a change of the conversation includes; on an IMAP server they are what it
     * names. A message that is being sent is among them, but not an unread one that has come after
     * `seenUpTo`.
     */
    listThreadActionMemberIds: (
      accountId: string,
      threadId: string,
      folderId: string,
      limit = Number.MAX_SAFE_INTEGER,
      seenUpTo = Infinity,
    ): readonly string[] =>
      memberIds(accountId, threadId, `${IN_FOLDER} AND ${IS_ON_SERVER} AND ${WAS_SEEN}`, limit, {
        folder: folderId,
        seenUpTo,
        latest: store.now() + NEW_MAIL_LEAD_MS,
      }),

    /** Returns the messages newest first, with their bodies unless `includeBodies` is false. */
    getEmailsForThread(
      accountId: string,
      threadId: string,
      options: ThreadView & Readonly<{ includeBodies?: boolean }> = {},
    ): readonly EmailRow[] {
      if (!threadId) return []
      const hasBodies = options.includeBodies !== false
      const rows = store.all<EmailTableRow & EmailBodyRow>(
        `SELECT e.*, :account AS membership_account_id, ${foldersOfAccount(':account')} AS folder_ids_json
          ${hasBodies ? ', body.html_body, body.text_body' : ''}
        FROM emails e ${hasBodies ? 'LEFT JOIN email_bodies body ON body.email_id = e.id' : ''}
        WHERE e.thread_id = :thread AND ${shownMembers(options)} ORDER BY e.date DESC`,
        { account: accountId, thread: threadId, ...bindView(options) },
      )
      return _applyOverlayBatch(
        store,
        rows.map(row => rowToEmail(row, row)),
      )
    },

    /**
     * Lists the conversations of which all stored mail is in the trash or spam, or on its way there. Mail in
     * a folder of `spared` does not count, unless there is nothing else.
     */
    listDiscardedThreads: (
      accountId: string,
      threadIds: readonly string[],
      spared: readonly string[],
    ): readonly string[] =>
      store
        .all<{ id: string }>(DISCARDED_THREADS_SQL, {
          account: accountId,
          threads: JSON.stringify(threadIds),
          spared: JSON.stringify(spared),
          ...bindView({}),
        })
        .map(({ id }) => id),

    /** Returns counts for the badges of a list. Conversations without a message to show are missing. */
    getThreadCounts(
      accountId: string,
      threadIds: readonly string[],
      options: ThreadView = {},
    ): ReadonlyMap<string, ThreadCounts> {
      const threads = new Set(listOf(threadIds).filter(id => typeof id === 'string' && id !== ''))
      if (threads.size === 0) return new Map()
      const members = store.all<EmailTableRow & { thread_id: string }>(
        `SELECT e.thread_id, e.from_addr, e.date, e.is_draft, e.has_attachments, ${SHOWS_UNREAD} AS unread
        FROM json_each(:threads) asked CROSS JOIN emails e ON e.thread_id = asked.value
        WHERE ${shownMembers(options)}`,
        { account: accountId, threads: JSON.stringify([...threads]), ...bindView(options) },
      )
      const byThread = Map.groupBy(members, ({ thread_id }) => thread_id)
      return new Map([...byThread].map(([threadId, rows]) => [threadId, countsOf(rows)]))
    },

    getDateRange(
      accountId: string,
      folderId: string,
    ): Readonly<{ newest: string | null; oldest: string | null; count: number }> {
      const count = countIn(accountId, folderId)
      if (count === 0) return { newest: null, oldest: null, count }
      const place = placeConditions({ accountId, folderId }, readSyncFloor(store, accountId, folderId))
      const range = store.get<{ newest: string | null; oldest: string | null }>(
        `SELECT max(e.date) AS newest, min(e.date) AS oldest FROM ${LISTED_MESSAGES} WHERE ${whereOf(place)}`,
        valuesOf(place),
      )
      return { newest: range?.newest ?? null, oldest: range?.oldest ?? null, count }
    },

    getNewestCachedEmailDate(
      accountId: string,
      folderId: string,
      { excludeIds = [] }: Readonly<{ excludeIds?: readonly string[] }> = {},
    ): string | null {
      const excluded = new Set(excludeIds)
      return newestDate(store, accountId, folderId, ({ id }) => !excluded.has(id))
    },

    /**
     * Returns the date from which the next refresh asks the server. Ignores mail that only this device has,
     * and dates in the future: with them the refresh would skip mail that was never fetched.
     */
    getNewestSyncAnchorDate: (accountId: string, folderId: string): string | null =>
      newestDate(
        store,
        accountId,
        folderId,
        ({ id, date, isUnsent }) =>
          isUnsent === 0 && isKnownToServer(accountId, id) && parseDateMs(date) <= store.now(),
      ),

    checkEmailIdsOverlap(
      accountId: string,
      folderId: string,
      emailIds: readonly string[],
    ): Readonly<{ hasOverlap: boolean; overlappingIds: readonly string[] }> {
      if (emailIds.length === 0) return { hasOverlap: false, overlappingIds: [] }
      const rows = store.all<{ email_id: string }>(
        `SELECT email_id FROM email_folders
        WHERE account_id = ? AND email_id IN (SELECT value FROM json_each(?)) AND folder_id = ?`,
        accountId || null,
        JSON.stringify(emailIds),
        folderId || null,
      )
      const present = new Set(rows.map(row => row.email_id))
      const overlappingIds = emailIds.filter(id => present.has(id))
      return { hasOverlap: overlappingIds.length > 0, overlappingIds }
    },

    /** Returns a page of the folder from a date on, that date included. Ignores waiting changes to flags. */
    getEmailsForFolderAfter(
      accountId: string,
      folderId: string,
      options: AfterOptions = {},
    ): Readonly<{ emails: readonly EmailRow[]; hasMore: boolean }> {
      const { beforeDate, excludeId } = options
      const limit = clamp(options.limit ?? 50, 0, Number.MAX_SAFE_INTEGER - 1)
      const conditions = [
        ...placeConditions({ accountId, folderId }, null),
        ...(beforeDate
          ? [{ sql: 'ef.date_ts <= :before', values: { before: parseDateMs(beforeDate) } }]
          : []),
        ...(excludeId ? [{ sql: 'ef.email_id <> :excluded', values: { excluded: excludeId } }] : []),
        ...categoryConditions(options),
        NOT_SENDING,
        NOT_TAKEN_OUT,
      ]
      const rows = store.all<EmailTableRow>(
        `SELECT ${LISTED_COLUMNS} FROM ${LISTED_MESSAGES} WHERE ${whereOf(conditions)} ${LIST_ORDER} ${UP_TO_LIMIT}`,
        { ...valuesOf(conditions), limit: limit + 1 },
      )
      return {
        emails: rows.slice(0, limit).map(row => rowToEmail(row, null, folderId)),
        hasMore: rows.length > limit,
      }
    },
  }
}

const IN_FOLDER = `EXISTS (
  SELECT 1 FROM email_folders ef WHERE ef.account_id = :account AND ef.email_id = e.id AND ef.folder_id = :folder)`

/**
 * Condition: the message had arrived when the user made the change. Junk that dates itself far into the
 * future counts as arrived, as does mail that was already cached. Uses the message's own date: in the list,
 * a conversation that has come back from a snooze is at the time of its return.
 */
const WAS_SEEN = `(e.unread = 0 OR unixepoch(e.cached_at, 'subsec') * 1000 <= :seenUpTo
  OR (unixepoch(e.date, 'subsec') * 1000 > :seenUpTo AND unixepoch(e.date, 'subsec') * 1000 <= :latest) IS NOT TRUE)`

/** Condition: the server knows the message. An IMAP account also has mail that only this device knows. */
const IS_ON_SERVER = `(:account GLOB 'gmail-*' OR :account GLOB 'outlook-*' OR e.id GLOB '${SERVER_SIDE_IMAP_ID}*')`

const IS_VISIBLE = bClassFolderOverlay('e.id', ':folder', ':account')

const countsOf = (rows: readonly EmailTableRow[]): ThreadCounts => ({
  messageCount: rows.length,
  unreadCount: rows.filter(({ unread }) => unread === 1).length,
  hasDraft: rows.some(({ is_draft }) => is_draft === 1),
  hasAttachments: rows.some(({ has_attachments }) => has_attachments === 1),
  replyMembers: rows.map(({ from_addr, date, is_draft }) => ({
    from: from_addr,
    date,
    isDraft: is_draft === 1,
  })),
})

const isKnownToServer = (accountId: string, emailId: string): boolean =>
  isImapAccountId(accountId) ? emailId.startsWith(IMAP_MESSAGE_REF_PREFIX) : !isClientTempEmailId(emailId)

type DatedRow = Readonly<{ id: string; date: string; date_ts: number; isUnsent: number }>

const DATED_ROWS_SQL = `
  SELECT e.id, e.date, ef.date_ts,
    e.draft_state IS NOT NULL OR e.id IN (SELECT email_id FROM draft_pending) AS isUnsent
  FROM email_folders ef CROSS JOIN emails e ON e.id = ef.email_id
  WHERE ef.account_id = ? AND ef.folder_id = ? ORDER BY ef.date_ts DESC, ef.email_id`

/** Reads in the order of the list, in which a conversation may be higher than its date, but never lower. */
const newestDate = (
  store: StoreContext,
  accountId: string,
  folderId: string,
  counts: (row: DatedRow) => boolean,
): string | null => {
  let newest: string | null = null
  const rows = store.iterate<DatedRow>(DATED_ROWS_SQL, accountId || null, folderId || null)
  for (const row of rows) {
    if (newest !== null && row.date_ts <= parseDateMs(newest)) break
    if (row.date && counts(row) && (newest === null || row.date > newest)) newest = row.date
  }
  return newest
}
