// Counts unread mail, drafts and starred mail for the badges of folders. The counts agree with the lists of
// this device, not with the server's totals. The number of cached rows is remembered and updated by every
// write. The effect of waiting changes is computed each time, over the few messages that they touch.

import { shortHash } from '#shared/telemetry/values.ts'
import { inTransaction } from '../../transaction.ts'
import {
  bClassFolderOverlay,
  flaggedOverlayExpr,
  flaggedRawExpr,
  overlayAffectedIdsSubquery,
  unreadOverlayExpr,
} from '../core/overlay-sql.ts'
import { FOLDER_READ_WATERMARK_SQL, SENDING_SUPPRESS } from '../core/query-conditions.ts'
import type { StoreContext } from '../core/store-context.ts'
import { readSyncFloor } from './folder-cursors.ts'

type CounterKind = 'unread' | 'drafts'

/** A count of cached rows, and the date down to which it reaches. */
type CounterBase = { count: number; readonly floor: number | null }

type Membership = Readonly<{ account_id: string; folder_id: string; date_ts: number }>

/** What one message adds to the counts. */
export type CounterRowState = Readonly<{
  unread: boolean
  isDraft: boolean
  /** Its folders in all accounts. */
  memberships: readonly Membership[]
}>

type Transition = readonly [before: CounterRowState | null, after: CounterRowState | null]

/** Keyed by account, then folder. */
type FolderCounts = Map<string, Map<string, CounterBase>>

type Counters = {
  readonly bases: Readonly<Record<CounterKind, FolderCounts>>
  readonly pending: Transition[]
  isInTransaction: boolean
}

const createCounters = (): Counters => ({
  bases: { unread: new Map(), drafts: new Map() },
  pending: [],
  isInTransaction: false,
})

const countersOf = (store: StoreContext): Counters => store.memory(createCounters)

type Values = Readonly<{ account: string; folder: string; floor: number | null }>

/** The message is in the folder, above the floor. Older rows are leftovers from before a gap in the cache. */
const IN_FOLDER = `ef.account_id = :account AND ef.folder_id = :folder
  AND ef.date_ts >= ifnull(:floor, ${Number.MIN_SAFE_INTEGER})`

const IS_VISIBLE = bClassFolderOverlay('e.id', 'ef.folder_id', 'ef.account_id')
const SHOWS_UNREAD = unreadOverlayExpr('e.id', 'ef.account_id', 'e.unread')
const SHOWS_STAR = flaggedOverlayExpr('e.id', 'ef.account_id', flaggedRawExpr('e'))

const folderCountSql = (condition: string): string => `
  SELECT count(*) AS count FROM email_folders ef CROSS JOIN emails e ON e.id = ef.email_id
  WHERE ${IN_FOLDER} AND ${condition}`

/** Counts how many more or fewer rows show than are stored. */
const correctionSql = (shows: string, stored: string, opTypes?: string): string => `
  WITH affected (email_id) AS (${overlayAffectedIdsSubquery(opTypes)})
  SELECT coalesce(sum((${shows} AND ${IS_VISIBLE}) - ${stored}), 0) AS count
  FROM affected CROSS JOIN email_folders ef ON ef.email_id = affected.email_id CROSS JOIN emails e ON e.id = ef.email_id
  WHERE ${IN_FOLDER}`

/** Counts from the few messages of a kind, since the folder can hold many others. */
const indexedCountSql = (index: string, condition: string): string => `
  SELECT count(*) AS count FROM emails e INDEXED BY ${index} CROSS JOIN email_folders ef ON ef.email_id = e.id
  WHERE ${condition} AND ${IN_FOLDER}`

/** Counts messages that are being sent, which the lists of drafts and of starred mail leave out. */
const sendingCountSql = (shows: string): string =>
  indexedCountSql('idx_emails_sending', `e.draft_state = 'sending' AND ${shows} AND ${IS_VISIBLE}`)

const BASE_SQL = {
  unread: folderCountSql('e.unread = 1'),
  drafts: indexedCountSql('idx_emails_draft', 'e.is_draft = 1'),
} as const
const UNREAD_BELOW_SQL = folderCountSql('e.unread = 1 AND ef.date_ts < :ceiling')
const STARRED_SQL = indexedCountSql('idx_emails_starred', flaggedRawExpr('e'))
const UNREAD_CORRECTION_SQL = correctionSql(SHOWS_UNREAD, 'e.unread', `'mark-read'`)
const DRAFTS_CORRECTION_SQL = correctionSql('e.is_draft', 'e.is_draft')
const STARRED_CORRECTION_SQL = correctionSql(SHOWS_STAR, 'e.is_starred', `'star'`)
const SENDING_DRAFTS_SQL = sendingCountSql('e.is_draft = 1')
const SENDING_STARRED_SQL = sendingCountSql(SHOWS_STAR)

/**
 * Counts unread mail while the whole folder is being marked as read: later mail, and mail that the user has
 * marked unread since.
 */
const UNREAD_DESPITE_FOLDER_READ_SQL = folderCountSql(`${SENDING_SUPPRESS} AND ${IS_VISIBLE}
  AND ${unreadOverlayExpr('e.id', 'ef.account_id', 'e.unread AND ef.date_ts > :watermark')}`)

export const _unreadFloor = (store: StoreContext, accountId: string, folderId: string): number | null =>
  readSyncFloor(store, accountId, folderId, 'unread')

/** Returns the date up to which the whole folder is being marked as read, or null when it is not. */
export const _folderReadWatermark = (
  store: StoreContext,
  accountId: string,
  folderId: string,
): number | null => {
  const row = store.get<{ watermark: unknown }>(FOLDER_READ_WATERMARK_SQL, {
    account: accountId,
    folder: folderId,
  })
  return typeof row?.watermark === 'number' ? row.watermark : null
}

const bindCounterValues = (
  store: StoreContext,
  kind: CounterKind,
  account: string,
  folder: string,
): Values => ({
  account,
  folder,
  floor: readSyncFloor(store, account, folder, kind === 'unread' ? 'unread' : 'all'),
})

const rememberBase = (
  store: StoreContext,
  kind: CounterKind,
  { account, folder, floor }: Values,
  count: number,
): void => {
  const counts = countersOf(store).bases[kind]
  const ofAccount = counts.get(account) ?? new Map<string, CounterBase>()
  counts.set(account, ofAccount.set(folder, { count, floor }))
}

const rememberedBase = (store: StoreContext, kind: CounterKind, values: Values): CounterBase | undefined => {
  const base = countersOf(store).bases[kind].get(values.account)?.get(values.folder)
  return base?.floor === values.floor ? base : undefined
}

const baseCount = (store: StoreContext, kind: CounterKind, values: Values): number => {
  const known = rememberedBase(store, kind, values)
  if (known) return known.count
  const count = countAtNewFloor(store, kind, values)
  rememberBase(store, kind, values, count)
  return count
}

/**
 * Counts only the rows between the old and the new floor if possible. Every older page lowers the floor, and
 * must not cost a count of the whole folder.
 */
const countAtNewFloor = (store: StoreContext, kind: CounterKind, values: Values): number => {
  const { count = 0, floor: ceiling = null } =
    countersOf(store).bases[kind].get(values.account)?.get(values.folder) ?? {}
  const isLowered = ceiling !== null && (values.floor ?? -Infinity) < ceiling
  return kind === 'unread' && isLowered
    ? count + store.count(UNREAD_BELOW_SQL, { ...values, ceiling })
    : store.count(BASE_SQL[kind], values)
}

/** Counts the cached unread rows down to the floor of the unread list, without waiting changes. */
export const countStoredUnread = (store: StoreContext, accountId: string, folderId: string): number =>
  baseCount(store, 'unread', bindCounterValues(store, 'unread', accountId, folderId))

export const folderCounters = (store: StoreContext) => ({
  countUnreadInFolder(accountId: string, folderId: string): number {
    const values = bindCounterValues(store, 'unread', accountId, folderId)
    const base = baseCount(store, 'unread', values)
    const watermark = _folderReadWatermark(store, accountId, folderId)
    return watermark === null
      ? base + store.count(UNREAD_CORRECTION_SQL, values)
      : store.count(UNREAD_DESPITE_FOLDER_READ_SQL, { ...values, watermark })
  },

  countDraftsInFolder(accountId: string, folderId: string): number {
    const values = bindCounterValues(store, 'drafts', accountId, folderId)
    return (
      baseCount(store, 'drafts', values) +
      store.count(DRAFTS_CORRECTION_SQL, values) -
      store.count(SENDING_DRAFTS_SQL, values)
    )
  },

  countFlaggedInFolder(accountId: string, folderId: string): number {
    const floor = readSyncFloor(store, accountId, folderId, 'flagged')
    const values = { account: accountId, folder: folderId, floor }
    return (
      store.count(STARRED_SQL, values) +
      store.count(STARRED_CORRECTION_SQL, values) -
      store.count(SENDING_STARRED_SQL, values)
    )
  },

  /**
   * Counts again and corrects the remembered numbers. A difference is a fault in some write, and is logged.
   */
  calibrateFolderCounters(accountId: string, folderId: string): Readonly<{ drifted: boolean }> {
    let drifted = false
    for (const kind of ['unread', 'drafts'] as const) {
      const values = bindCounterValues(store, kind, accountId, folderId)
      const known = rememberedBase(store, kind, values)
      const actual = store.count(BASE_SQL[kind], values)
      if (known && known.count !== actual) {
        drifted = true
        store.log.warn('[OfflineCache] folder counter drift', {
          kind,
          accountId: shortHash(accountId),
          folderId,
          cached: known.count,
          actual,
        })
      }
      rememberBase(store, kind, values, actual)
    }
    return { drifted }
  },
})

/** Whether there are remembered counts that a write has to update. */
export const hasCounters = (store: StoreContext): boolean => {
  const { unread, drafts } = countersOf(store).bases
  return unread.size > 0 || drafts.size > 0
}

/** Returns null for a message that does not exist. */
export const _readCounterRowState = (store: StoreContext, emailId: string): CounterRowState | null => {
  const row = store.get<{ unread: number; is_draft: number }>(
    'SELECT unread, is_draft FROM emails WHERE id = ?',
    emailId,
  )
  if (!row) return null
  const memberships = store.all<Membership>(
    'SELECT account_id, folder_id, date_ts FROM email_folders WHERE email_id = ?',
    emailId,
  )
  return { unread: row.unread === 1, isDraft: row.is_draft === 1, memberships }
}

const addToBases = (store: StoreContext, state: CounterRowState | null, sign: 1 | -1): void => {
  const { bases } = countersOf(store)
  for (const { account_id, folder_id, date_ts } of state?.memberships ?? []) {
    const counted = [state?.unread && bases.unread, state?.isDraft && bases.drafts]
    for (const counts of counted) {
      const base = counts ? counts.get(account_id)?.get(folder_id) : undefined
      if (base && (base.floor === null || date_ts >= base.floor)) base.count += sign
    }
  }
}

/**
 * Updates the remembered counts. `before` is null for a new message, `after` for a deleted one. Inside a
 * transaction use `deferCounterTransition`.
 */
export const _bumpCounterRowTransition = (
  store: StoreContext,
  before: CounterRowState | null,
  after: CounterRowState | null,
): void => {
  addToBases(store, before, -1)
  addToBases(store, after, 1)
}

export const deferCounterTransition = (
  store: StoreContext,
  before: CounterRowState | null,
  after: CounterRowState | null,
): void => {
  countersOf(store).pending.push([before, after])
}

/**
 * Runs a transaction whose deferred count changes apply only once it is committed. Inside another one they
 * wait for the end of that.
 */
export const inCountedTransaction = <Result>(store: StoreContext, work: () => Result): Result => {
  const counters = countersOf(store)
  const { pending, isInTransaction } = counters
  const earlier = isInTransaction ? pending.length : 0
  pending.length = earlier
  counters.isInTransaction = true
  try {
    const result = inTransaction(store.connection, work)
    if (isInTransaction) return result
    for (const [before, after] of pending) _bumpCounterRowTransition(store, before, after)
    pending.length = 0
    return result
  } catch (error) {
    pending.length = earlier
    throw error
  } finally {
    counters.isInTransaction = isInTransaction
  }
}

/**
 * Runs a counted transaction that may change these messages or their folders. It compares them before and
 * after; a message may appear or disappear meanwhile.
 */
export const writeAndUpdateCounts = <Result>(
  store: StoreContext,
  emailIds: readonly string[],
  work: () => Result,
): Result =>
  inCountedTransaction(store, () => {
    if (!hasCounters(store)) return work()
    const before = new Map(emailIds.map(id => [id, _readCounterRowState(store, id)]))
    const result = work()
    for (const [id, state] of before) deferCounterTransition(store, state, _readCounterRowState(store, id))
    return result
  })

/** Forgets counts, so that the next read counts again: those of a folder, of an account, or all of them. */
export const _invalidateBaseCounts = (store: StoreContext, accountId?: string, folderId?: string): void => {
  for (const counts of Object.values(countersOf(store).bases)) {
    if (accountId === undefined) counts.clear()
    else if (folderId === undefined) counts.delete(accountId)
    else counts.get(accountId)?.delete(folderId)
  }
}
