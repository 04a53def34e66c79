/*
 * Checks that a folder's unread badge stays right while server counts and the user's own changes
 * reach the ledger in varying orders. `openLedger` plays the caller: it offers snapshots, keeps a
 * count only if the ledger lets "work" install it, and adds the folder's debt to get the badge.
 * The tests book writes or undone removals, offer snapshots of chosen times, and compare badges,
 * debts and return values. Snapshot and write times are plain numbers, whereas debts and holds age
 * with the fake timers.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  FolderUnreadCorrections,
  UNREAD_COMMIT_HOLD_MAX_MS,
  UNREAD_DEBT_FUSE_MS,
} from './unread-corrections.ts'
import type { OpStatuses } from './unread-ledger/debts.ts'
import { diffRawUnread } from './unread-ledger/raw-unread.ts'

// The ledger reads `performance.now()` by default, so that clock has to be faked along with the
// timers, or early outcomes would not age when a test advances time.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * A snapshot of time 99 lacks this write and one of 200 contains it. From 100 up to 199 it may or
 * may not, which counts as ambiguous.
 */
const timing = { providerRequestStartedAt: 100, acceptedAt: 200 }
const row = (folderId: string, unread: number, accountId = 'a') => ({ accountId, folderId, unread })
const fiveRead = { opId: 'read', before: [row('work', 5)], after: [row('work', 0)] }

/**
 * Opens a ledger in which the folders "work" (12 unread), "trash" and "inbox" of account "a" have counts of time 10.
 */
const openLedger = () => {
  const onFused = vi.fn()
  const ledger = new FolderUnreadCorrections({
    logger: { debug() {}, info() {}, warn() {}, error() {} },
    isExcludedFolder: (_, folderId) => folderId === 'inbox',
    onFused,
  })
  let installedCount = 12
  const install = (computedAt: number | undefined, count: number, opStatuses: OpStatuses = new Map()) => {
    const folderIds = ['work', 'trash', 'inbox']
    const isInstalled = ledger
      .installSnapshot({ accountId: 'a', folderIds, computedAt, opStatuses })
      .install.has('work')
    // A held snapshot must leave the old count in place, because the debts still refer to that
    // count.
    if (isInstalled) installedCount = count
    return isInstalled
  }
  // Debts need a timed count to start from. Without this call `recordCommit` would skip them as
  // `untimed_base`.
  install(10, 12)
  const badge = () => installedCount + (ledger.debtByFolder().get('a\0work') ?? 0)
  return { ledger, install, badge, onFused }
}

/**
 * An empty list has one order, the empty one; returning no order there would leave the recursion
 * nothing to build on. The four snapshots and the commit give 120 orders.
 */
const permutations = <Item>(items: readonly Item[]): Item[][] =>
  items.length === 0
    ? [[]]
    : items.flatMap((item, index) => permutations(items.toSpliced(index, 1)).map(rest => [item, ...rest]))

/** Time and count of what the server may answer while five of twelve messages are read. */
const SNAPSHOTS = {
  before: [99, 12],
  'during, without the write': [100, 12],
  'during, with the write': [199, 7],
  after: [200, 7],
} as const

test.each([
  ['once the server has accepted it', false],
  ['before it is sent', true],
])('no order of snapshots undoes or doubles a write that is booked %s', (_, isOptimistic) => {
  const orders = permutations([...Object.values(SNAPSHOTS), 'commit' as const])
  for (const order of orders) {
    const { ledger, install, badge } = openLedger()
    if (isOptimistic) ledger.recordOptimisticWrite(fiveRead)
    let isCommitted = false
    let lastInstalledAt = 10
    let isBaseUndecidable = false
    for (const step of order) {
      if (step === 'commit') {
        // An optimistic write was measured when it was booked, so its commit brings only the
        // timing, which confirms the existing debt. Measuring it again would book a second -5.
        ledger.recordCommit(
          isOptimistic ? { opId: 'read', before: [], after: [], timing } : { ...fiveRead, timing },
        )
        isCommitted = true
        // Nothing tells this count from one that contains the write. It stands until the next one, and is never lowered
        // twice.
        isBaseUndecidable = lastInstalledAt === SNAPSHOTS['during, without the write'][0]
      } else if (install(step[0], step[1], new Map(isCommitted ? [] : [['read', 'running']]))) {
        lastInstalledAt = step[0]
        isBaseUndecidable = false
      }
      // Before an unbooked write is committed the ledger knows nothing of it, so the badge simply
      // follows the snapshots and is not checked.
      if (isCommitted || isOptimistic) expect(badge(), order.join(' | ')).toBe(isBaseUndecidable ? 12 : 7)
    }
    install(300, 7)
    expect([badge(), ledger.debtCount(), vi.getTimerCount()]).toEqual([7, 0, 0])
  }
})

test('a correction that a snapshot cannot contain yet still applies to it, and an untimed one waits for all corrections', () => {
  const { ledger, install, badge } = openLedger()
  ledger.recordCommit({ ...fiveRead, timing })
  // The snapshot of time 50 predates the request, so the debt stays on top of it: 13 - 5 = 8.
  expect([install(50, 13), badge()]).toEqual([true, 8])
  expect([install(undefined, 13), badge()]).toEqual([false, 8])
  const covering = { accountId: 'a', folderIds: ['work'], computedAt: 200, opStatuses: new Map() }
  expect(ledger.installSnapshot(covering)).toEqual({ install: new Set(['work']), retired: 1 })
  // With the debt retired, an untimed count may be installed. It also removes the folder's
  // installed time, so the next commit books nothing, yet the folder stays frozen.
  expect(install(undefined, 8)).toBe(true)
  expect(
    ledger.recordCommit({ ...fiveRead, timing: { providerRequestStartedAt: 300, acceptedAt: 400 } }),
  ).toBe(0)
  expect([ledger.isUnreadFrozen('a', 'work'), ledger.isUnreadFrozen('a', 'other')]).toEqual([true, false])
})

test('only folders with a timed count from the server take debts, by what the write changed in them', () => {
  const before = [row('work', 2), row('inbox', 1), row('work', 1), row('same', 4), row('nested', 1)]
  const after = [row('trash', 3), row('same', 4), row('work', 2, 'b')]
  expect(diffRawUnread(before, after)).toEqual([
    row('work', -3),
    row('inbox', -1),
    row('nested', -1),
    row('trash', 3),
    row('work', 2, 'b'),
  ])
  const { ledger } = openLedger()
  expect(ledger.recordCommit({ opId: 'untimed', before, after })).toBe(0)
  // Only "work" and "trash" take a debt: "inbox" is excluded, "same" did not change, and "nested"
  // and the folder of account "b" have no installed count.
  expect(ledger.recordCommit({ opId: 'move', before, after, timing })).toBe(2)
  expect(ledger.recordOptimisticWrite({ opId: 'early', before, after })).toBe(2)
  expect(Object.fromEntries(ledger.debtByFolder())).toEqual({ 'a\0work': -6, 'a\0trash': 6 })
  expect(ledger.unconfirmedOpIds()).toEqual(['early'])
  // A commit without timing cannot be compared with snapshots, so the optimistic debts are dropped
  // and those of "move" remain.
  ledger.recordCommit({ opId: 'early', before: [], after: [] })
  expect(Object.fromEntries(ledger.debtByFolder())).toEqual({ 'a\0work': -3, 'a\0trash': 3 })
})

// A queued write cannot be in the snapshot, so 20 - 5 = 15. A running one, or an absent one whose
// commit is held, is ambiguous and leaves 12 - 5 = 7. An absent one without a hold is pruned,
// which leaves 20.
test.each([
  ['queued', false, true, 15],
  ['running', false, false, 7],
  ['absent', true, false, 7],
  ['absent', false, true, 20],
] as const)(
  'an unconfirmed debt whose operation is %s (commit held: %s)',
  (status, isHeld, installs, shown) => {
    const { ledger, install, badge } = openLedger()
    ledger.recordOptimisticWrite(fiveRead)
    if (isHeld) ledger.holdCommit('read', 'a')
    expect([install(50, 20, new Map([['read', status]])), badge()]).toEqual([installs, shown])
  },
)

test('a confirmation retires at once what the installed count already contains', () => {
  const { ledger, install, badge } = openLedger()
  ledger.recordOptimisticWrite(fiveRead)
  // The status still says queued although the count contains the write, so the badge is briefly 7
  // - 5 = 2 until the commit shows that time 200 covers it.
  install(200, 7, new Map([['read', 'queued']]))
  ledger.recordCommit({ opId: 'read', before: [], after: [], timing })
  expect([badge(), ledger.debtCount()]).toEqual([7, 0])
})

const removal = {
  accountId: 'a',
  removalOpId: 'delete',
  reverseOpId: 'undo',
  sourceFolderId: 'work',
  targetFolderIds: ['trash', 'inbox'],
  unread: 5,
}
const undoQueued: OpStatuses = new Map([['undo', 'queued']])

test.each([
  ['ok', timing, 7],
  ['gone', timing, 7],
  ['gone', undefined, 12],
  ['failed', timing, 12],
])('an undone removal that ends as %s (%o) never shows in the badge', (outcome, settledAt, serverCount) => {
  for (const isEarly of [true, false]) {
    const { ledger, install, badge } = openLedger()
    if (isEarly) ledger.settleRetiredRemoval('delete', outcome, settledAt)
    // Two folders take a pair each, since "inbox" is excluded. The result is 4 even if an early
    // failure has dropped the pairs again by then.
    expect([ledger.recordRetiredRemoval(removal), badge()]).toEqual([4, 12])
    if (!isEarly) {
      expect(install(200, serverCount, undoQueued)).toBe(false)
      ledger.settleRetiredRemoval('delete', outcome, settledAt)
    }
    // After a timed success the snapshot retires the removal's -5 and keeps the undo's +5, so 7 +
    // 5 = 12. Otherwise both halves are gone and the server's 12 stands alone.
    expect([install(200, serverCount, undoQueued), badge()]).toEqual([true, 12])
  }
})

test('an early outcome of a removal is not applied once it is forgotten or too old', () => {
  const { ledger } = openLedger()
  expect(ledger.recordRetiredRemoval({ ...removal, unread: 0 })).toBe(0)
  ledger.settleRetiredRemoval('delete', 'failed')
  vi.advanceTimersByTime(UNREAD_DEBT_FUSE_MS + 1)
  ledger.recordRetiredRemoval(removal)
  ledger.settleRetiredRemoval('other', 'failed')
  ledger.forgetEarlySettle('other')
  ledger.recordRetiredRemoval({ ...removal, removalOpId: 'other' })
  // Both removals keep their four debts, because neither outcome was there to drop them.
  expect(ledger.debtCount()).toBe(8)
})

test('debts that nothing retires expire by their own age, those of one moment together', () => {
  const { ledger, onFused } = openLedger()
  ledger.recordRetiredRemoval(removal)
  vi.advanceTimersByTime(1000)
  ledger.settleRetiredRemoval('delete', 'ok', timing)
  ledger.recordCommit({ ...fiveRead, timing })
  // Settling at 1000 ms does not renew the age of the pairs, so their four debts expire in one
  // call, a second before the committed one.
  vi.advanceTimersByTime(UNREAD_DEBT_FUSE_MS - 1000)
  expect([ledger.debtCount(), onFused.mock.calls.length]).toEqual([1, 1])
  vi.advanceTimersByTime(1000)
  expect([ledger.debtCount(), onFused.mock.calls.length, vi.getTimerCount()]).toEqual([0, 2, 0])
})

test('readers wait for all running writes, and a write that never ends is given up after a limit', async () => {
  const { ledger } = openLedger()
  expect(await ledger.waitForQuiescence(0)).toBe(true)
  const versions = new Set([ledger.ledgerVersion()])
  const release = ledger.beginRawWrite()
  versions.add(ledger.ledgerVersion())
  ledger.holdCommit('read', 'a')
  versions.add(ledger.ledgerVersion())
  const waits = [1000, UNREAD_COMMIT_HOLD_MAX_MS + 1].map(ms => ledger.waitForQuiescence(ms))
  release()
  versions.add(ledger.ledgerVersion())
  vi.advanceTimersByTime(1000)
  // Holding the same change again does not extend its limit. The hold ends at 30,000 ms, just
  // before the second wait runs out at 30,001; a renewed one would last until 31,000.
  ledger.holdCommit('read', 'a')
  ledger.recordCommit({ ...fiveRead, timing })
  versions.add(ledger.ledgerVersion())
  vi.advanceTimersByTime(UNREAD_COMMIT_HOLD_MAX_MS)
  expect([await Promise.all(waits), versions.size]).toEqual([[false, true], 5])
})

test('nothing of a removed account or of a closed mailbox stays', async () => {
  const { ledger } = openLedger()
  ledger.installSnapshot({ accountId: 'ab', folderIds: ['work'], computedAt: 10, opStatuses: new Map() })
  const write = { opId: 'read', before: [row('work', 5), row('work', 1, 'ab')], after: [], timing }
  ledger.recordCommit(write)
  ledger.holdCommit('of a', 'a')
  ledger.holdCommit('of ab', 'ab')
  // Account "ab" shares its first letter with "a" and must survive, which is why keys are matched
  // with the separator included.
  ledger.dropAccount('a')
  expect([ledger.recordCommit(write), ledger.isUnreadFrozen('a', 'work')]).toEqual([1, false])
  expect(Object.fromEntries(ledger.debtByFolder())).toEqual({ 'ab\0work': -2 })
  expect([ledger.isCommitHeld('of a'), ledger.isCommitHeld('of ab')]).toEqual([false, true])

  const revision = ledger.nextRevision()
  const lateRelease = ledger.beginRawWrite()
  const wait = ledger.waitForQuiescence(1000)
  ledger.reset()
  expect([await wait, ledger.debtCount(), ledger.recordCommit(write), vi.getTimerCount()]).toEqual([
    true,
    0,
    0,
    0,
  ])
  ledger.beginRawWrite()
  // The end function of a write from before the reset must not end the write that began after it.
  lateRelease()
  expect([ledger.isQuiescent(), ledger.isUnreadFrozen('ab', 'work')]).toEqual([false, false])
  expect(ledger.nextRevision()).toBe(revision + 1)
})
