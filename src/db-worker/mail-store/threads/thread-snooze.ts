// Stores which conversations the user has snoozed, as the server reports it. A snoozed one is hidden from
// the inbox. One that has come back stays at the time of its return, with a badge until the user has opened
// it. Reports may arrive late and in any order, so every write has its own condition for the record that it
// may replace.

import { isSnoozeEnabledSync } from '#shared/mail/snooze.ts'
import { inTransaction } from '../../transaction.ts'
import { parseDateMs } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { _invalidateBaseCounts, writeAndUpdateCounts } from '../folders/folder-counters.ts'
import { GMAIL_PLACES_BESIDE_INBOX, removeFromFolder } from './thread-moves.ts'

type SnoozeState = 'snoozed' | 'resurfaced'

/**
 * Identifies one snooze of a conversation by the time when it was set, or by its end where either side lacks
 * that.
 */
export type SnoozeCycle = Readonly<{
  /** ISO dates, as are all times here. */
  snoozedAt: string | null
  snoozedUntil: string | null
}>

/** The server's number for a change of the record, which rises. */
type Versioned = Readonly<{ version: number | null }>

export type ThreadSnooze = SnoozeCycle &
  Versioned &
  Readonly<{
    threadId: string
    /** Equal to `snoozedUntil` when new mail has woken the conversation early. */
    resurfacedAt: string | null
    state: SnoozeState
    /** Place of the conversation in the inbox since it has come back. */
    effectiveSortAt: string | null
    /** Whether the user has seen the badge. */
    acknowledged: boolean
  }>

export type SnoozeUpdate = Omit<ThreadSnooze, 'acknowledged'> & Readonly<{ accountId: string }>

type SnoozeRow = Readonly<{
  thread_id: string
  snoozed_until: string | null
  state: string
  effective_sort_at: string | null
  acknowledged: number
  snoozed_at: string | null
  version: number | null
  resurfaced_at: string | null
}>

const snoozeOf = (row: SnoozeRow): ThreadSnooze => ({
  threadId: row.thread_id,
  snoozedUntil: row.snoozed_until,
  snoozedAt: row.snoozed_at,
  version: row.version,
  resurfacedAt: row.resurfaced_at,
  state: row.state === 'resurfaced' ? 'resurfaced' : 'snoozed',
  effectiveSortAt: row.effective_sort_at,
  acknowledged: row.acknowledged === 1,
})

/** Condition: a record and the given times belong to the same snooze. Null matches nothing. */
const isSameCycle = (snoozedAt: string, snoozedUntil: string): string => `(CASE
  WHEN thread_snooze.snoozed_at IS NOT NULL AND ${snoozedAt} IS NOT NULL THEN thread_snooze.snoozed_at = ${snoozedAt}
  ELSE thread_snooze.snoozed_until = ${snoozedUntil} END IS TRUE)`

const newerVersion = (version: string): string =>
  `nullif(max(ifnull(thread_snooze.version, -1), ifnull(${version}, -1)), -1)`

const isNotStale = (version: string): string =>
  `(thread_snooze.version IS NULL OR ${version} IS NULL OR ${version} >= thread_snooze.version)`

const CONTINUES = isSameCycle('excluded.snoozed_at', 'excluded.snoozed_until')

/**
 * Writes a record. A badge that was seen before its conversation came back stays seen. The return is
 * therefore accepted with any version, and the higher version stays, so that an earlier report cannot hide
 * the conversation again.
 */
const UPSERT_SQL = `
  INSERT INTO thread_snooze (account_id, thread_id, snoozed_until, state, effective_sort_at, snoozed_at, version,
    resurfaced_at, updated_at)
  VALUES (:account, :thread, :until, :state, :sortAt, :at, :version, :resurfacedAt, :now)
  ON CONFLICT (account_id, thread_id) DO UPDATE SET
    acknowledged = CASE WHEN excluded.state = 'resurfaced' AND ${CONTINUES} THEN acknowledged ELSE 0 END,
    snoozed_at = CASE WHEN ${CONTINUES} THEN ifnull(excluded.snoozed_at, snoozed_at) ELSE excluded.snoozed_at END,
    version = CASE WHEN ${CONTINUES} THEN ${newerVersion('excluded.version')} ELSE excluded.version END,
    snoozed_until = excluded.snoozed_until, state = excluded.state, effective_sort_at = excluded.effective_sort_at,
    resurfaced_at = excluded.resurfaced_at, updated_at = excluded.updated_at
  WHERE ${isNotStale('excluded.version')} OR (excluded.state = 'resurfaced' AND ${CONTINUES})`

const OF_THREAD = 'account_id = :account AND thread_id = :thread'

/** Condition: the record is still the one from which the release was decided. It may have changed since. */
const RELEASE_GUARD = `
  AND state IS :state AND snoozed_at IS :at AND snoozed_until IS :until AND version IS :version`

const SEES_BADGE = `${OF_THREAD} AND state = 'resurfaced' AND acknowledged = 0`

const ACKNOWLEDGE_SQL = `
  UPDATE thread_snooze SET acknowledged = 1, updated_at = :now,
    version = CASE WHEN :at IS NOT NULL AND ifnull(snoozed_at, :at) = :at THEN ${newerVersion(':version')} ELSE version END
  WHERE ${SEES_BADGE}`

const ACKNOWLEDGE_GUARDED_SQL = `
  UPDATE thread_snooze SET acknowledged = 1, updated_at = :now, version = ${newerVersion(':version')},
    snoozed_at = ifnull(snoozed_at, :at)
  WHERE ${SEES_BADGE} AND CASE WHEN snoozed_at IS NULL THEN snoozed_until = :until ELSE snoozed_at = :at END
    AND ${isNotStale(':version')}`

const ACKNOWLEDGE_AHEAD_SQL = `
  UPDATE thread_snooze SET acknowledged = 1, updated_at = :now, version = ${newerVersion(':version')},
    snoozed_at = ifnull(snoozed_at, :at)
  WHERE ${OF_THREAD} AND acknowledged = 0 AND ${isSameCycle(':at', ':until')}`

/** Selects the messages that snoozes hide. Starts from the snoozes, which are few. */
const HIDDEN_ROWS_SQL = `
  SELECT DISTINCT s.thread_id, ef.email_id FROM thread_snooze s
  CROSS JOIN emails e ON e.thread_id = s.thread_id
  CROSS JOIN email_folders ef ON ef.account_id = s.account_id AND ef.email_id = e.id AND ef.folder_id = ?
  WHERE s.account_id = ? AND s.state = 'snoozed'`

/**
 * Selects snoozed conversations with new mail. A snooze takes mail out of the inbox, so only mail in no
 * other folder counts. An IMAP message is dated by its sender's clock, which may be fast: a conversation
 * that the user has just snoozed must not return at once.
 */
const ANSWERED_SQL = `
  SELECT DISTINCT s.thread_id AS threadId, e.from_addr AS "from" FROM thread_snooze s
  CROSS JOIN emails e ON e.thread_id = s.thread_id AND e.account_id = s.account_id
  WHERE s.account_id = :account AND s.state = 'snoozed' AND e.is_draft = 0
    AND julianday(e.date) > julianday(s.snoozed_at, iif(s.account_id GLOB 'imap-*', '+10 minutes', '+0 minutes'))
    AND julianday(e.date) <= julianday(:now)
    AND NOT EXISTS (
      SELECT 1 FROM email_folders other
      WHERE other.account_id = s.account_id AND other.email_id = e.id AND other.folder_id <> :inbox
        AND (lower(e.platform) IS NOT 'gmail' OR other.folder_id IN (SELECT value FROM json_each(:apart))))`

/**
 * Selects snoozed conversations whose mail is missing here. A device starts with the newest mail only, so it
 * may lack what was snoozed long ago, or on another device. The user's own replies are often newer, and do
 * not count as the conversation.
 */
const ABSENT_SQL = `
  SELECT s.thread_id FROM thread_snooze s
  WHERE s.account_id = :account AND (s.state = 'snoozed' OR s.acknowledged = 0)
    AND NOT EXISTS (
      SELECT 1 FROM emails e WHERE e.thread_id = s.thread_id AND e.account_id = s.account_id AND e.is_draft = 0
        AND NOT EXISTS (
          SELECT 1 FROM email_folders ef
          WHERE ef.account_id = s.account_id AND ef.email_id = e.id AND ef.folder_id = :sent))
  ORDER BY s.snoozed_until`

/**
 * Moves a conversation up to the time of its return. The plus signs limit SQLite to the members of the
 * conversation: otherwise it would read the whole folder for each of them.
 */
export const RAISE_TO_PIN_SQL = `
  UPDATE email_folders SET date_ts = :pin
  WHERE account_id = :account AND email_id IN (SELECT id FROM emails WHERE thread_id = :thread)
    AND +folder_id = :folder AND +date_ts < :pin`

export const threadSnooze = (store: StoreContext) => {
  const recordsOf = (accountId: string, condition: string): readonly ThreadSnooze[] => {
    const rows = store.all<SnoozeRow>(
      `SELECT * FROM thread_snooze WHERE account_id = ? AND ${condition}`,
      accountId || null,
    )
    return rows.map(snoozeOf)
  }

  const changesOf = (sql: string, values: Readonly<Record<string, string | number | null>>): number =>
    values.account && values.thread ? store.run(sql, values) : 0

  const listResurfaceSortPins = (
    accountId: string,
  ): readonly Readonly<{ threadId: string; effectiveSortAt: string }>[] =>
    isSnoozeEnabledSync()
      ? recordsOf(accountId, `state = 'resurfaced'`).flatMap(({ threadId, effectiveSortAt }) =>
          effectiveSortAt === null ? [] : { threadId, effectiveSortAt },
        )
      : []

  return {
    /** Returns 0 for an update that is older than the record. Then nothing of it may be applied. */
    upsertThreadSnooze: (update: SnoozeUpdate): number =>
      changesOf(UPSERT_SQL, {
        account: update.accountId,
        thread: update.threadId,
        until: update.snoozedUntil,
        state: update.state,
        sortAt: update.effectiveSortAt,
        at: update.snoozedAt,
        version: update.version,
        resurfacedAt: update.resurfacedAt,
        now: store.now(),
      }),

    /**
     * Deletes a record. Without a guard this is the user's own action. A decision from an earlier look at
     * the record passes that record as the guard.
     */
    clearThreadSnooze(
      accountId: string,
      threadId: string,
      guard?: (SnoozeCycle & Versioned & Readonly<{ state: string | null }>) | null,
    ): number {
      const thread = { account: accountId, thread: threadId }
      const sql = `DELETE FROM thread_snooze WHERE ${OF_THREAD}`
      if (!guard) return changesOf(sql, thread)
      const { state, snoozedAt: at, snoozedUntil: until, version } = guard
      return changesOf(sql + RELEASE_GUARD, { ...thread, state, at, until, version })
    },

    /**
     * Marks the badge as seen. With a guard the server has reported it; without one the user has opened the
     * conversation, and `fence` is the server's answer.
     */
    markThreadSnoozeAcknowledged(
      accountId: string,
      threadId: string,
      guard?: (SnoozeCycle & Versioned) | null,
      fence?: (Pick<SnoozeCycle, 'snoozedAt'> & Versioned) | null,
    ): number {
      const values = { account: accountId, thread: threadId, now: store.now() }
      if (!guard) {
        const { snoozedAt: at = null, version = null } = fence ?? {}
        return changesOf(ACKNOWLEDGE_SQL, { ...values, at, version })
      }
      const { snoozedAt: at, snoozedUntil: until, version } = guard
      return changesOf(ACKNOWLEDGE_GUARDED_SQL, { ...values, at, until, version })
    },

    /**
     * Marks the badge as seen before this device knows that the conversation is back. It stays hidden until
     * then.
     */
    markThreadSnoozeAcknowledgedAhead: (
      accountId: string,
      threadId: string,
      { snoozedAt: at, snoozedUntil: until }: SnoozeCycle,
      fence?: Versioned | null,
    ): number =>
      changesOf(ACKNOWLEDGE_AHEAD_SQL, {
        account: accountId,
        thread: threadId,
        now: store.now(),
        at,
        until,
        version: fence?.version ?? null,
      }),

    getThreadSnooze(accountId: string, threadId: string): ThreadSnooze | null {
      const row = store.get<SnoozeRow>(
        'SELECT * FROM thread_snooze WHERE account_id = ? AND thread_id = ?',
        accountId || null,
        threadId || null,
      )
      return row ? snoozeOf(row) : null
    },

    listResurfacedThreads: (accountId: string) =>
      recordsOf(accountId, `state = 'resurfaced'`).map(
        ({ threadId, snoozedUntil, resurfacedAt, acknowledged }) => ({
          threadId,
          snoozedUntil,
          resurfacedAt,
          acknowledged,
        }),
      ),

    listResurfaceSortPins,

    /**
     * Lists records to compare with the server. Leaves out finished ones, which stay for good and would make
     * the request too long.
     */
    listSnoozeReconcileTargets: (accountId: string) =>
      recordsOf(accountId, `(state = 'snoozed' OR (state = 'resurfaced' AND acknowledged = 0))`).map(
        ({ threadId, state, snoozedUntil, snoozedAt, version }) => ({
          threadId,
          state,
          snoozedUntil,
          snoozedAt,
          version,
        }),
      ),

    /**
     * Lists snoozed conversations that have got mail in the inbox since, with its senders. New mail usually
     * wakes them at once, but some is only found by a comparison.
     */
    listAnsweredSnoozes: (
      accountId: string,
      inboxId: string,
    ): readonly Readonly<{ threadId: string; from: string | null }>[] =>
      isSnoozeEnabledSync()
        ? store.all<{ threadId: string; from: string | null }>(ANSWERED_SQL, {
            account: accountId,
            inbox: inboxId,
            now: new Date(store.now()).toISOString(),
            apart: JSON.stringify(GMAIL_PLACES_BESIDE_INBOX),
          })
        : [],

    /**
     * Lists conversations of which nothing but the user's own replies is stored here, and whose return was
     * not seen.
     */
    listAbsentSnoozes: (accountId: string, sentId: string): readonly string[] =>
      isSnoozeEnabledSync()
        ? store
            .all<{ thread_id: string }>(ABSENT_SQL, { account: accountId, sent: sentId })
            .map(row => row.thread_id)
        : [],

    listThreadSnoozeIds: (accountId: string, state: SnoozeState): readonly string[] =>
      store
        .all<{ thread_id: string }>(
          'SELECT thread_id FROM thread_snooze WHERE account_id = ? AND state = ?',
          accountId || null,
          state,
        )
        .map(row => row.thread_id),

    isThreadSnoozed: (accountId: string, threadId: string): boolean =>
      _isThreadSnoozed(store, accountId, threadId),

    /** Uses the snooze of the given account, whichever account has stored the message. */
    isSnoozedByEmail: (accountId: string, emailId: string): boolean =>
      store.get(
        `SELECT 1 FROM emails e CROSS JOIN thread_snooze s ON s.account_id = ? AND s.thread_id = e.thread_id
        WHERE e.id = ? AND s.state = 'snoozed'`,
        accountId || null,
        emailId || null,
      ) !== undefined,

    /**
     * Hides snoozed conversations again. Must be called after every write to an inbox, since a page brings
     * them back. Returns the conversations.
     */
    reapplySnoozeHides(accountId: string, folderId: string): readonly string[] {
      if (!accountId || !folderId || !isSnoozeEnabledSync()) return []
      const rows = store.all<{ email_id: string; thread_id: string }>(HIDDEN_ROWS_SQL, folderId, accountId)
      if (rows.length === 0) return []
      const emailIds = rows.map(row => row.email_id)
      writeAndUpdateCounts(store, emailIds, () => removeFromFolder(store, accountId, folderId, emailIds))
      return [...new Set(rows.map(row => row.thread_id))]
    },

    /**
     * Moves returned conversations up again. Must be called likewise, since a page puts every message back
     * to its own date. Returns the conversations that have moved.
     */
    reapplyResurfaceSortFloors(accountId: string, folderId: string): readonly string[] {
      if (!accountId || !folderId) return []
      const raised = inTransaction(store.connection, () =>
        listResurfaceSortPins(accountId).filter(({ threadId, effectiveSortAt }) => {
          const pin = parseDateMs(effectiveSortAt)
          const values = { pin, account: accountId, folder: folderId, thread: threadId }
          return pin && store.run(RAISE_TO_PIN_SQL, values) > 0
        }),
      )
      if (raised.length > 0) _invalidateBaseCounts(store, accountId, folderId)
      return raised.map(({ threadId }) => threadId)
    },
  }
}

/** Returns false for a conversation that has come back. */
export const _isThreadSnoozed = (store: StoreContext, accountId: string, threadId: string): boolean =>
  isSnoozeEnabledSync() &&
  store.get(
    `SELECT 1 FROM thread_snooze WHERE account_id = ? AND thread_id = ? AND state = 'snoozed'`,
    accountId || null,
    threadId || null,
  ) !== undefined
