// The badges of the folders. They agree with the lists of this device, not with the totals of the server. The count of
// the cached rows is remembered and kept right by every write; what the waiting changes make of it is computed each time,
// over the few messages that they touch.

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

/** A count of cached rows, and how far down it reaches. */
type CounterBase = { count: number; readonly floor: number | null }

type Membership = Readonly<{ account_id: string; folder_id: string; date_ts: number }>

/** What one message adds to the counts. */
export type CounterRowState = Readonly<{
  unread: boolean
  isDraft: boolean
  /** In the folders of all accounts. */
  memberships: readonly Membership[]
}>

type Transition = readonly [before: CounterRowState | null, after: CounterRowState | null]

/** Account, then folder. */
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

/** Older rows are leftovers from before a gap in the cache. */
const IN_FOLDER = `ef.account_id = :account AND ef.folder_id = :folder
  AND ef.date_ts >= ifnull(:floor, ${Number.MIN_SAFE_INTEGER})`

const IS_VISIBLE = bClassFolderOverlay('e.id', 'ef.folder_id', 'ef.account_id')
const SHOWS_UNREAD = unreadOverlayExpr('e.id', 'ef.account_id', 'e.unread')
const SHOWS_STAR = flaggedOverlayExpr('e.id', 'ef.account_id', flaggedRawExpr('e'))

const folderCountSql = (condition: string): string => `
  SELECT count(*) AS count FROM email_folders ef CROSS JOIN emails e ON e.id = ef.email_id
  WHERE ${IN_FOLDER} AND ${condition}`

/** How many more, or fewer, rows show than are stored. */
const correctionSql = (shows: string, stored: string, opTypes?: string): string => `
  WITH affected (email_id) AS (${overlayAffectedIdsSubquery(opTypes)})
  SELECT coalesce(sum((${shows} AND ${IS_VISIBLE}) - ${stored}), 0) AS count
  FROM affected CROSS JOIN email_folders ef ON ef.email_id = affected.email_id CROSS JOIN emails e ON e.id = ef.email_id
  WHERE ${IN_FOLDER}`

/** Starts from the few messages of a kind, where the folder holds many. */
const indexedCountSql = (index: string, condition: string): string => `
  SELECT count(*) AS count FROM emails e INDEXED BY ${index} CROSS JOIN email_folders ef ON ef.email_id = e.id
  WHERE ${condition} AND ${IN_FOLDER}`

/** The lists of drafts and of starred mail leave out what is being sent. */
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

/** While a whole folder is being marked as read: later mail, and what the user has marked unread since. */
const UNREAD_DESPITE_FOLDER_READ_SQL = folderCountSql(`${SENDING_SUPPRESS} AND ${IS_VISIBLE}
  AND ${unreadOverlayExpr('e.id', 'ef.account_id', 'e.unread AND ef.date_ts > :watermark')}`)

export const _unreadFloor = (store: StoreContext, accountId: string, folderId: string): number | null =>
  readSyncFloor(store, accountId, folderId, 'unread')

/** How far down the whole folder is being marked as read; null when it is not. */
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

/** Every older page lowers the floor, and must not cost a count of the whole folder. */
const countAtNewFloor = (store: StoreContext, kind: CounterKind, values: Values): number => {
  const { count = 0, floor: ceiling = null } =
    countersOf(store).bases[kind].get(values.account)?.get(values.folder) ?? {}
  const isLowered = ceiling !== null && (values.floor ?? -Infinity) < ceiling
  return kind === 'unread' && isLowered
    ? count + store.count(UNREAD_BELOW_SQL, { ...values, ceiling })
    : store.count(BASE_SQL[kind], values)
}

/** The cached rows down to the floor of the unread list, whatever waits. */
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
    const values = bindCounterValues(store, 'drafts', accountId, folderId)
    return (
      store.count(STARRED_SQL, values) +
      store.count(STARRED_CORRECTION_SQL, values) -
      store.count(SENDING_STARRED_SQL, values)
    )
  },

  /** Counts anew. A difference is a fault in some write; it is logged, and mended here. */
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

/** Whether anything is remembered that a write has to keep right. */
export const hasCounters = (store: StoreContext): boolean => {
  const { unread, drafts } = countersOf(store).bases
  return unread.size > 0 || drafts.size > 0
}

/** Null for a message that is not there. */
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

/** Null before for a new message, null after for one that is gone. Inside a transaction use the deferred form. */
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
 * A transaction whose deferred transitions count once it is written, and not at all when it fails. Inside another one
 * they wait for the end of that.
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
 * A counted transaction for whatever may change these messages or where they lie. It looks at them before and after; an id
 * may come or go meanwhile.
 */
export const countedWrite = <Result>(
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

/** The next read counts anew. Without a folder for the whole account, without an account for all. */
export const _invalidateBaseCounts = (store: StoreContext, accountId?: string, folderId?: string): void => {
  for (const counts of Object.values(countersOf(store).bases)) {
    if (accountId === undefined) counts.clear()
    else if (folderId === undefined) counts.delete(accountId)
    else counts.get(accountId)?.delete(folderId)
  }
}
