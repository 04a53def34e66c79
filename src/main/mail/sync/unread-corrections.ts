// Keeps the unread badges that come from the server right while the server's counts lag behind the user's changes.
//
// A debt is what one change of the user adds to or takes off the unread mail of one folder. It is added to the
// installed count until a snapshot of the server provably contains it. A snapshot that may or may not contain a debt is
// not installed, so nothing is counted twice, and neither is one that is older than the installed count.

import { getLogger } from '#main/foundation/logger.ts'
import type { WriteTiming } from '#main/mail-api/actions/write-timing.ts'
import type { Log } from '#shared/types/log.ts'
import {
  coverageOfDebt,
  coverageOfWrite,
  type Debt,
  Debts,
  type NewDebt,
  type OpStatuses,
} from './unread-ledger/debts.ts'
import {
  type AccountFolder,
  diffRawUnread,
  type RawUnreadRow,
  sumByKey,
  toLedgerKey,
} from './unread-ledger/raw-unread.ts'
import { RawWrites } from './unread-ledger/raw-writes.ts'

export const UNREAD_DEBT_FUSE_MS = 10 * 60_000
export const UNREAD_DEBT_FOLLOW_UP_MS = 30_000
export const UNREAD_COMMIT_HOLD_MAX_MS = 30_000

type LedgerOptions = Readonly<{
  logger?: Log
  /** True for the folders whose badge is counted from the cache: Inbox and Drafts. */
  isExcludedFolder: (accountId: string, folderId: string) => boolean
  /** Called when debts have expired, so that badges have changed without a snapshot. */
  onFused: () => void
  nowMono?: () => number
  fuseMs?: number
  holdMaxMs?: number
}>

type MeasuredWrite = Readonly<{
  opId: string
  before: readonly RawUnreadRow[]
  after: readonly RawUnreadRow[]
}>

type RetiredRemoval = Readonly<{
  accountId: string
  removalOpId: string
  reverseOpId: string
  sourceFolderId: string
  targetFolderIds: readonly string[]
  unread: number
}>

type Settle = Readonly<{ outcome: string; timing: WriteTiming | undefined; arrivedMono: number }>

type Snapshot = Readonly<{
  accountId: string
  folderIds: readonly string[]
  /** Measured on the clock of the write timings. */
  computedAt?: number | undefined
  opStatuses: OpStatuses
}>

const TAG = '[UnreadLedger]'

export class FolderUnreadCorrections {
  readonly #log: Log
  readonly #isExcludedFolder: LedgerOptions['isExcludedFolder']
  readonly #nowMono: () => number
  readonly #fuseMs: number
  readonly #debts: Debts
  readonly #rawWrites: RawWrites
  /**
   * Maps a folder to the time at which its installed count was computed. Without that time no debt could be retired, so
   * none is booked.
   */
  readonly #installedAt = new Map<string, number>()
  readonly #frozen = new Set<string>()
  /** Maps a removal to its outcome, which can arrive before the undo has booked its pairs. */
  readonly #earlySettles = new Map<string, Settle>()
  #nextPairId = 1
  #ledgerVersion = 0
  #revision = 0

  constructor({
    logger = getLogger('main'),
    isExcludedFolder,
    onFused,
    nowMono = () => performance.now(),
    fuseMs = UNREAD_DEBT_FUSE_MS,
    holdMaxMs = UNREAD_COMMIT_HOLD_MAX_MS,
  }: LedgerOptions) {
    this.#log = logger
    this.#isExcludedFolder = isExcludedFolder
    this.#nowMono = nowMono
    this.#fuseMs = fuseMs
    const onChange = () => void this.#ledgerVersion++
    this.#debts = new Debts({ logger, nowMono, fuseMs, onChange, onFused })
    this.#rawWrites = new RawWrites({ logger, holdMaxMs, onChange })
  }

  /**
   * Forgets everything but the revision, which goes on counting: a window that outlives the session must not hold a
   * higher one than later reads.
   */
  reset(): void {
    this.#debts.clear()
    this.#installedAt.clear()
    this.#frozen.clear()
    this.#earlySettles.clear()
    this.#rawWrites.reset()
  }

  dropAccount(accountId: string): void {
    this.#rawWrites.releaseCommitsOf(accountId)
    this.#debts.drop(debt => debt.accountId === accountId)
    const prefix = toLedgerKey({ accountId, folderId: '' })
    for (const folders of [this.#installedAt, this.#frozen]) {
      for (const key of folders.keys()) if (key.startsWith(prefix)) folders.delete(key)
    }
  }

  /** Covers the time in which a change no longer counts as pending and its debt is not booked yet. */
  holdCommit(opId: string, accountId: string): void {
    this.#rawWrites.holdCommit(opId, accountId)
  }

  releaseCommit(opId: string): void {
    this.#rawWrites.releaseCommit(opId)
  }

  isCommitHeld(opId: string): boolean {
    return this.#rawWrites.isCommitHeld(opId)
  }

  /** Returns the function that ends the write; a second call of it does nothing. */
  beginRawWrite(): () => void {
    return this.#rawWrites.begin()
  }

  /**
   * Resolves once no write is in progress. Another one can begin before the caller resumes, so it checks `isQuiescent`
   * again.
   */
  waitForQuiescence(maxWaitMs: number): Promise<boolean> {
    return this.#rawWrites.waitForQuiescence(maxWaitMs)
  }

  isQuiescent(): boolean {
    return this.#rawWrites.isQuiescent()
  }

  /** Rises with every change of the debts, and whenever a write begins or ends. */
  ledgerVersion(): number {
    return this.#ledgerVersion
  }

  /** Returns a number that orders the reads of the badges by their start. */
  nextRevision(): number {
    return ++this.#revision
  }

  /** Books what the server has accepted. Like the other bookings, it returns the number of new debts. */
  recordCommit({
    opId,
    before,
    after,
    timing,
  }: MeasuredWrite & Readonly<{ timing?: WriteTiming | undefined }>): number {
    this.#settleUnconfirmed(opId, timing)
    const debts = diffRawUnread(before, after).flatMap(({ unread: delta, ...folder }): NewDebt[] => {
      if (this.#isExcludedFolder(folder.accountId, folder.folderId)) return []
      const reason = this.#reasonToSkip(folder, timing)
      if (timing && !reason) return [{ ...folder, delta, opId, kind: 'confirmed', timing }]
      const line = `${TAG} Debt skipped op_id:${opId} ${describeFolder(folder)} delta:${delta} reason:${reason}`
      if (reason === 'snapshot_ambiguous') this.#log.info(`${line} event:unread_debt_ambiguous`)
      else this.#log.debug(line)
      return []
    })
    return this.#book(debts, `Debt booked op_id:${opId} folders:${debts.length} kind:confirmed`)
  }

  /** Books what the cache shows before the server has been asked. */
  recordOptimisticWrite({ opId, before, after }: MeasuredWrite): number {
    const debts = diffRawUnread(before, after)
      .filter(folder => this.#takesDebts(folder))
      .map(({ unread: delta, ...folder }): NewDebt => ({ ...folder, delta, opId, kind: 'unconfirmed' }))
    return this.#book(debts, `Debt booked op_id:${opId} folders:${debts.length} kind:unconfirmed`)
  }

  /**
   * Books a removal that was undone before it reached the cache, while the server may have carried it out. Each
   * folder gets two debts that cancel out, until a snapshot contains the removal and not yet its reverse.
   */
  recordRetiredRemoval(removal: RetiredRemoval): number {
    const { accountId, removalOpId, reverseOpId, sourceFolderId, targetFolderIds, unread } = removal
    if (unread <= 0) return 0
    const pairId = this.#nextPairId++
    const legs = [
      { accountId, folderId: sourceFolderId, delta: -unread },
      ...targetFolderIds.map(folderId => ({ accountId, folderId, delta: unread })),
    ]
    const debts = legs
      .filter(leg => this.#takesDebts(leg))
      .flatMap((leg): NewDebt[] => [
        { ...leg, pairId, opId: removalOpId, kind: 'pending-settle' },
        { ...leg, pairId, opId: reverseOpId, kind: 'unconfirmed', delta: -leg.delta },
      ])
    if (debts.length === 0) return 0
    this.#book(
      debts,
      `Debt pair booked removal_op_id:${removalOpId} reverse_op_id:${reverseOpId} unread:${unread}`,
    )
    this.#expireEarlySettles()
    const settle = this.#earlySettles.get(removalOpId)
    if (settle) this.#applySettle(removalOpId, settle)
    return debts.length
  }

  /** Notes how an undone removal has ended: "ok", "gone" or any word for a failure. */
  settleRetiredRemoval(opId: string, outcome: string, timing?: WriteTiming): void {
    this.#expireEarlySettles()
    const settle = { outcome, timing, arrivedMono: this.#nowMono() }
    this.#earlySettles.set(opId, settle)
    this.#applySettle(opId, settle)
  }

  forgetEarlySettle(removalOpId: string): void {
    this.#earlySettles.delete(removalOpId)
  }

  unconfirmedOpIds(): readonly string[] {
    return [...new Set(this.#debts.live.filter(isUnconfirmed).map(({ opId }) => opId))]
  }

  /** Drops the debts of changes that will never reach the server. Returns whether there were any. */
  pruneUnconfirmed(opStatuses: OpStatuses): boolean {
    const isGone = (opId: string) =>
      !this.isCommitHeld(opId) && (opStatuses.get(opId) ?? 'absent') === 'absent'
    const count = this.#debts.drop(debt => isUnconfirmed(debt) && isGone(debt.opId))
    if (count > 0) this.#log.info(`${TAG} Unconfirmed debt dropped`, { count, reason: 'op_gone' })
    return count > 0
  }

  /** Decides which counts of a snapshot are installed. The caller writes them into exactly the folders of `install`. */
  installSnapshot(snapshot: Snapshot): Readonly<{ install: ReadonlySet<string>; retired: number }> {
    const { accountId, folderIds, computedAt, opStatuses } = snapshot
    this.pruneUnconfirmed(opStatuses)
    const install = new Set<string>()
    let retired = 0
    for (const folderId of folderIds) {
      const folder = { accountId, folderId }
      const reason = this.#reasonToHold(folder, snapshot)
      if (reason) {
        this.#log.info(`${TAG} Snapshot held ${describeFolder(folder)}`, { reason })
        continue
      }
      install.add(folderId)
      if (computedAt === undefined) this.#installedAt.delete(toLedgerKey(folder))
      else retired += this.#installTimed(folder, computedAt)
    }
    return { install, retired }
  }

  /** Sums the debts by account id, NUL and folder id. Folders whose debts cancel out are left out. */
  debtByFolder(): ReadonlyMap<string, number> {
    const sums = sumByKey(this.#debts.live.map(debt => ({ ...debt, unread: debt.delta })))
    return new Map([...sums].map(([key, { unread }]) => [key, unread]))
  }

  debtCount(): number {
    return this.#debts.live.length
  }

  /** Whether a timed snapshot has written the folder's count. The untimed list of accounts must not overwrite that. */
  isUnreadFrozen(accountId: string, folderId: string): boolean {
    return this.#frozen.has(toLedgerKey({ accountId, folderId }))
  }

  #takesDebts(folder: AccountFolder): boolean {
    return (
      !this.#isExcludedFolder(folder.accountId, folder.folderId) && this.#installedAt.has(toLedgerKey(folder))
    )
  }

  #book(debts: readonly NewDebt[], logWords: string): number {
    this.#debts.book(debts)
    if (debts.length > 0) this.#log.info(`${TAG} ${logWords}`)
    return debts.length
  }

  #reasonToSkip(folder: AccountFolder, timing: WriteTiming | undefined) {
    const installedAt = this.#installedAt.get(toLedgerKey(folder))
    if (installedAt === undefined) return 'untimed_base'
    if (!timing) return 'no_accepted_at'
    const coverage = coverageOfWrite(timing, installedAt)
    if (coverage === 'excluded') return null
    return coverage === 'included' ? 'snapshot_ahead' : 'snapshot_ambiguous'
  }

  #settleUnconfirmed(opId: string, timing: WriteTiming | undefined): void {
    const isOwn = (debt: Debt) => isUnconfirmed(debt) && debt.opId === opId
    if (timing) {
      this.#confirm(isOwn, timing)
      return
    }
    const count = this.#debts.drop(isOwn)
    if (count === 0) return
    this.#log.info(`${TAG} Unconfirmed debt dropped`, { opId, count, reason: 'no_accepted_at' })
  }

  /** Confirms debts, and retires at once what the installed count already contains. */
  #confirm(matches: (debt: Debt) => boolean, timing: WriteTiming): void {
    this.#debts.drop(debt => matches(debt) && this.#reasonToSkip(debt, timing) === 'snapshot_ahead')
    this.#debts.confirm(matches, timing)
  }

  #applySettle(removalOpId: string, { outcome, timing }: Settle): void {
    const isHalf = (debt: Debt) => debt.kind === 'pending-settle' && debt.opId === removalOpId
    if (timing && (outcome === 'ok' || outcome === 'gone')) {
      this.#confirm(isHalf, timing)
      return
    }
    const pairIds = new Set(this.#debts.live.filter(isHalf).map(({ pairId }) => pairId))
    if (this.#debts.drop(({ pairId }) => pairIds.has(pairId)) === 0) return
    const reason = timing ? 'failed' : 'no_accepted_at'
    this.#log.info(`${TAG} Debt pair dropped`, { removalOpId, outcome, reason })
  }

  #expireEarlySettles(): void {
    const oldestKept = this.#nowMono() - this.#fuseMs
    for (const [opId, { arrivedMono }] of this.#earlySettles) {
      if (arrivedMono < oldestKept) this.#earlySettles.delete(opId)
    }
  }

  /** Why the snapshot's count must not be installed, in the words of the log. Null when it may be. */
  #reasonToHold(folder: AccountFolder, { computedAt, opStatuses }: Snapshot): string | null {
    const debts = this.#debts.live.filter(debt => isSameFolder(debt, folder))
    if (computedAt === undefined) return debts.length > 0 ? `untimed debts:${debts.length}` : null
    const installedAt = this.#installedAt.get(toLedgerKey(folder))
    if (installedAt !== undefined && computedAt < installedAt) {
      return `older_than_installed computed_at:${computedAt} installed_at:${installedAt}`
    }
    const isAmbiguous = debts.some(debt => coverageOfDebt(debt, computedAt, opStatuses) === 'ambiguous')
    return isAmbiguous ? `ambiguous event:unread_debt_ambiguous debts:${debts.length}` : null
  }

  /** Returns the number of debts that the count has retired. */
  #installTimed(folder: AccountFolder, computedAt: number): number {
    this.#installedAt.set(toLedgerKey(folder), computedAt)
    this.#frozen.add(toLedgerKey(folder))
    const count = this.#debts.drop(
      debt =>
        isSameFolder(debt, folder) &&
        debt.kind === 'confirmed' &&
        coverageOfWrite(debt.timing, computedAt) === 'included',
    )
    if (count > 0) {
      this.#log.info(`${TAG} Debt retired ${describeFolder(folder)}`, { count, computedAt })
    }
    return count
  }
}

const isUnconfirmed = (debt: Debt): boolean => debt.kind === 'unconfirmed'

const isSameFolder = (one: AccountFolder, other: AccountFolder): boolean =>
  one.accountId === other.accountId && one.folderId === other.folderId

const describeFolder = ({ accountId, folderId }: AccountFolder): string =>
  `account_id:${accountId} folder_id:${folderId}`
