// Runs the periodic work of the sync engine. It syncs nothing itself: it decides when the owner's functions run, by the
// window's focus, the health of the change stream and the state of the backend.

import { isRecent } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { Log } from '#shared/types/log.ts'
import { sleepUnlessAborted } from './abortable-sleep.ts'
import { ScheduledTask, type SchedulerTimers, SYSTEM_TIMERS, type TaskSpec } from './scheduled-task.ts'
import { type PressureSignal, ServerPressure } from './server-pressure.ts'

const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS

export const DEFAULT_INTERVALS = {
  // Each sweep refreshes the shown folder as well, unless the change stream covers its account.
  activeFolderRefresh: { active: 3 * MINUTE_MS, background: 5 * MINUTE_MS, longPollHealthy: 3 * MINUTE_MS },
  folderUpdate: { active: 30_000, background: MINUTE_MS, longPollHealthy: 5 * MINUTE_MS },
  accountTree: { active: 10 * MINUTE_MS, background: 30 * MINUTE_MS },
  reconcileSegments: { active: 5 * MINUTE_MS, background: 10 * MINUTE_MS },
  cacheCleanup: { active: DAY_MS, background: DAY_MS },
} as const

/** Shorter than the sweep's shortest interval, so that one slow account never delays the others. */
const FOLDER_TICK_DEADLINE_MS = 28_000

const ACTIVE_FOLDER_TASK = 'active-folder-refresh'
const SWEEP_TASK = 'folder-update'
const ACCOUNT_TREE_TASK = 'account-tree'
const CLEANUP_TASK = 'cache-cleanup'
const RESUME_FIRE_TASKS = [SWEEP_TASK, ACTIVE_FOLDER_TASK, ACCOUNT_TREE_TASK] as const

export type SchedulerMode = 'active' | 'background' | 'paused'

export type InboxKey = Readonly<{ accountId: string; folderId: string }>

/** Options of the sync engine's `updateFolder`. */
type UpdateOptions = Readonly<{
  force?: boolean
  background?: boolean
  bypassThrottle?: boolean
  rerunAfterInFlight?: boolean
}>

const ON_SCHEDULE: UpdateOptions = { background: true }
/**
 * Repeats a pull that is on its way, because its answer may have been lost with the network. Not in the background,
 * where the backend may hold the request until something is new: a refresh by the user shares this pull.
 */
const AFTER_AN_OUTAGE: UpdateOptions = { bypassThrottle: true, rerunAfterInFlight: true }

export type SchedulerCollaborators = Readonly<{
  listAccountInboxKeys: () => readonly InboxKey[]
  /** The accounts that this device reaches directly, so a degraded backend does not hold them back. */
  localAccountIds?: () => ReadonlySet<string>
  /** Whether the last `listAccountInboxKeys` left the account to the change stream. */
  isAccountHeldThisTick?: (accountId: string) => boolean
  updateFolder: (accountId: string, folderId: string, options: UpdateOptions) => Promise<unknown>
  refreshAccountsFromServer: () => Promise<unknown>
  reconcileSegments: () => Promise<unknown>
  cleanup: () => Promise<unknown>
  logger?: Log
  timers?: SchedulerTimers
  now?: () => number
}>

type SweepFilterInput = Readonly<{
  keys: readonly InboxKey[]
  platformOf: (accountId: string) => string | undefined
  longPollHealthy: boolean
  lastStreamCoveredSweepAt: number
  relaxedMs: number
  now: number
}>

type FilteredSweep = Pick<SweepFilterInput, 'keys' | 'lastStreamCoveredSweepAt'> &
  Readonly<{ heldAccountIds: ReadonlySet<string> }>

/**
 * Chooses the inboxes of one sweep. An IMAP inbox is not on the change stream and keeps the sweep at its fast pace. The
 * accounts that a healthy stream covers then take part only once per relaxed interval.
 */
export const filterInboxKeysForTick = (input: SweepFilterInput): FilteredSweep => {
  const { keys, platformOf, longPollHealthy, lastStreamCoveredSweepAt, relaxedMs, now } = input
  const hasImapInbox = keys.some(({ accountId }) => platformOf(accountId) === 'imap')
  if (!longPollHealthy || !hasImapInbox || !isRecent(lastStreamCoveredSweepAt, now, relaxedMs)) {
    return { keys, heldAccountIds: new Set(), lastStreamCoveredSweepAt: now }
  }
  const isOnStream = (accountId: string) => ['gmail', 'outlook'].includes(platformOf(accountId) ?? '')
  const heldAccountIds = new Set(keys.map(({ accountId }) => accountId).filter(isOnStream))
  return {
    keys: keys.filter(({ accountId }) => !heldAccountIds.has(accountId)),
    heldAccountIds,
    lastStreamCoveredSweepAt,
  }
}

export class MailScheduler {
  readonly #owner: SchedulerCollaborators
  readonly #log: Log
  readonly #pressure: ServerPressure
  readonly #tasks = new Map<string, ScheduledTask>()
  /** One for each sweep that waits for its accounts, at most until its deadline. */
  readonly #sweepWaits = new Set<AbortController>()
  #mode: SchedulerMode = 'active'
  #activeFolder: InboxKey | null = null
  #isStarted = false
  #isLongPollHealthy = false

  constructor(owner: SchedulerCollaborators) {
    const { logger = getLogger('main'), now = Date.now } = owner
    this.#owner = owner
    this.#log = logger
    this.#pressure = new ServerPressure({ logger, now, onChange: () => this.#retimeNetworkTasks() })

    const { activeFolderRefresh, folderUpdate, accountTree, reconcileSegments, cacheCleanup } =
      DEFAULT_INTERVALS
    const registerCall = (id: string, intervals: TaskSpec['intervals'], call: () => Promise<unknown>) =>
      this.registerTask({ id, intervals, run: () => this.#logFailure(id, call) })
    this.registerTask({
      id: ACTIVE_FOLDER_TASK,
      intervals: activeFolderRefresh,
      run: () => this.#refreshActiveFolder('timer'),
    })
    this.registerTask({ id: SWEEP_TASK, intervals: folderUpdate, run: () => this.#runSweepTick() })
    registerCall(ACCOUNT_TREE_TASK, accountTree, () => owner.refreshAccountsFromServer())
    registerCall('reconcile-segments', reconcileSegments, () => owner.reconcileSegments())
    registerCall(CLEANUP_TASK, cacheCleanup, () => owner.cleanup())
  }

  /** Starts the timers. No task runs at once. */
  start(): void {
    if (this.#isStarted) return
    this.#isStarted = true
    this.#log.info('[MailScheduler] start', { mode: this.#mode })
    for (const task of this.#tasks.values()) this.#restartTimer(task)
  }

  /** Calls that have begun finish on their own; none begins afterwards. */
  stop(): void {
    if (!this.#isStarted) return
    this.#isStarted = false
    for (const task of this.#tasks.values()) task.stop()
    for (const wait of this.#sweepWaits) wait.abort()
    this.#log.info('[MailScheduler] stop')
  }

  registerTask(spec: TaskSpec): void {
    if (this.#tasks.has(spec.id)) throw new Error(`MailScheduler: task ${spec.id} already registered`)
    const task = new ScheduledTask(spec, this.#owner.timers ?? SYSTEM_TIMERS, this.#log)
    this.#tasks.set(spec.id, task)
    this.#restartTimer(task)
  }

  /** Runs a task whose interval outlasts a usual run of the application. */
  fireTaskNow(taskId: string): void {
    if (!this.#isStarted || this.#mode === 'paused') {
      this.#log.info('[MailScheduler] fire_task_now skipped', {
        task: taskId,
        started: Number(this.#isStarted),
        mode: this.#mode,
      })
      return
    }
    const task = this.#tasks.get(taskId)
    if (task) void task.run()
    else this.#log.warn('[MailScheduler] fire_task_now unknown', { task: taskId })
  }

  /**
   * Sweeps all inboxes at once, also beside a sweep that is on its way: a single account can keep that one waiting for
   * half a minute.
   */
  catchUpAfterOutage(): void {
    if (!this.#isStarted || this.#mode === 'paused') return
    // The failures were the network's. With an IMAP account, the sweep would otherwise leave out the accounts of a backend
    // that still counts as degraded.
    this.setServerDegraded(false)
    void this.#logFailure(SWEEP_TASK, () => this.#runSweepTick(AFTER_AN_OUTAGE))
  }

  getMode(): SchedulerMode {
    return this.#mode
  }

  /** A change of focus restarts no timer. Otherwise a task would never run for a user who switches windows often. */
  setMode(mode: SchedulerMode): void {
    const previous = this.#mode
    if (mode === previous) return
    this.#mode = mode
    this.#log.info('[MailScheduler] mode_changed', { from: previous, to: mode })
    if (!this.#isStarted || (mode !== 'paused' && previous !== 'paused')) return
    for (const task of this.#tasks.values()) this.#restartTimer(task)
    if (previous === 'paused') for (const taskId of RESUME_FIRE_TASKS) this.fireTaskNow(taskId)
  }

  /**
   * Adapts the intervals to the change stream. When it fails, the relaxed tasks catch up, so that nobody waits a
   * relaxed interval for mail.
   */
  setLongPollHealthy(isHealthy: boolean, { catchUp = true }: Readonly<{ catchUp?: boolean }> = {}): void {
    if (isHealthy === this.#isLongPollHealthy) {
      this.#restartTimerIfChanged(this.#task(SWEEP_TASK))
      return
    }
    this.#isLongPollHealthy = isHealthy
    this.#log.info('[MailScheduler]', { longPollHealthy: isHealthy })
    if (!this.#isStarted) return
    const mustCatchUp = !isHealthy && catchUp && !this.isServerDegraded() && this.#mode !== 'paused'
    for (const task of this.#tasks.values()) {
      if (task.spec.intervals.longPollHealthy === undefined) continue
      this.#restartTimerIfChanged(task)
      if (mustCatchUp) task.catchUp()
    }
  }

  reportNetworkSignal(signal: PressureSignal): void {
    this.#pressure.report(signal)
  }

  setServerDegraded(isDegraded: boolean): void {
    this.#pressure.setDegraded(isDegraded)
  }

  isServerDegraded(): boolean {
    return this.#pressure.isDegraded
  }

  getActiveFolder(): InboxKey | null {
    return this.#activeFolder
  }

  setActiveFolder(accountId: string, folderId: string): void {
    if (!accountId || !folderId) return
    if (this.#isActiveFolder({ accountId, folderId })) {
      if (this.#isStarted) void this.#refreshActiveFolder('active-folder-repeat')
      return
    }
    this.#activeFolder = { accountId, folderId }
    this.#log.info('[MailScheduler] active_folder set', { accountId, folderId })
    if (!this.#isStarted) return
    this.#restartTimer(this.#task(SWEEP_TASK))
    const refresh = this.#refreshActiveFolder('folder-switch')
    if (!this.isServerDegraded()) void this.#updateInboxes(this.#owner.listAccountInboxKeys(), refresh)
  }

  #task(id: typeof SWEEP_TASK | typeof ACTIVE_FOLDER_TASK): ScheduledTask {
    const task = this.#tasks.get(id)
    if (!task) throw new Error(`MailScheduler: task ${id} is not registered`)
    return task
  }

  #localAccountIds(): ReadonlySet<string> {
    return this.#owner.localAccountIds?.() ?? new Set()
  }

  /**
   * Whether the task slows down for a degraded backend. With IMAP accounts the sweep keeps its pace, and each tick
   * decides about the other accounts.
   */
  #isBackingOff({ id }: TaskSpec): boolean {
    if (!this.isServerDegraded() || id === CLEANUP_TASK) return false
    return id !== SWEEP_TASK || this.#localAccountIds().size === 0
  }

  #effectiveIntervalMs(spec: TaskSpec): number | undefined {
    if (this.#mode === 'paused') return undefined
    const intervalMs = spec.intervals[this.#mode]
    if (this.#isBackingOff(spec)) return intervalMs && Math.max(intervalMs, this.#pressure.backoffMs)
    if (this.isServerDegraded() || !this.#isLongPollHealthy) return intervalMs
    return spec.intervals.longPollHealthy ?? intervalMs
  }

  #restartTimer(task: ScheduledTask): void {
    if (!this.#isStarted) return
    // Spreads the requests out, so that all clients do not return to a recovering backend in the same second.
    const jitterFactor = this.#isBackingOff(task.spec) ? 0.8 + 0.4 * Math.random() : 1
    task.restartTimer(this.#effectiveIntervalMs(task.spec), jitterFactor)
  }

  #restartTimerIfChanged(task: ScheduledTask): void {
    if (task.intervalMs !== this.#effectiveIntervalMs(task.spec)) this.#restartTimer(task)
  }

  #retimeNetworkTasks(): void {
    for (const [id, task] of this.#tasks) if (id !== CLEANUP_TASK) this.#restartTimerIfChanged(task)
  }

  #isActiveFolder({ accountId, folderId }: InboxKey): boolean {
    return this.#activeFolder?.accountId === accountId && this.#activeFolder.folderId === folderId
  }

  #isHeldByBackend(accountId: string): boolean {
    return this.isServerDegraded() && !this.#localAccountIds().has(accountId)
  }

  #runSweepTick(options?: UpdateOptions): Promise<void> {
    const listed = this.#owner.listAccountInboxKeys()
    const local = this.#localAccountIds()
    const sparesBackend = local.size > 0 && !this.#pressure.isSweepDue()
    if (!sparesBackend) this.#pressure.recordSweep()
    const keys = sparesBackend ? listed.filter(({ accountId }) => local.has(accountId)) : listed

    const shown = this.#activeFolder?.accountId
    const skipsRefresh = !shown || this.#owner.isAccountHeldThisTick?.(shown) || this.#isHeldByBackend(shown)
    const refresh = skipsRefresh ? undefined : this.#task(ACTIVE_FOLDER_TASK).run()
    return this.#updateInboxes(keys, refresh, options)
  }

  async #updateInboxes(
    keys: readonly InboxKey[],
    activeRefresh: Promise<void> | undefined,
    options = ON_SCHEDULE,
  ): Promise<void> {
    const targets = keys.filter(
      (key, index) => keys.findIndex(({ accountId }) => accountId === key.accountId) === index,
    )
    const update = async (key: InboxKey) => {
      if (activeRefresh && this.#isActiveFolder(key)) await activeRefresh
      if (this.#isStarted) await this.#owner.updateFolder(key.accountId, key.folderId, options)
    }
    const wait = new AbortController()
    this.#sweepWaits.add(wait)
    const updates = targets.map(key => this.#logFailure(`folder-update:${key.accountId}`, () => update(key)))
    void Promise.all(updates).then(() => wait.abort())
    await sleepUnlessAborted(FOLDER_TICK_DEADLINE_MS, wait.signal)
    this.#sweepWaits.delete(wait)
    if (wait.signal.aborted) return
    this.#log.warn(
      `[MailScheduler] folder-update tick deadline reached accounts:${targets.length} deadline_ms:${FOLDER_TICK_DEADLINE_MS} slow accounts continue in background`,
    )
  }

  async #refreshActiveFolder(reason: 'timer' | 'folder-switch' | 'active-folder-repeat'): Promise<void> {
    if (!this.#activeFolder) return
    const { accountId, folderId } = this.#activeFolder
    const background = reason === 'timer'
    if (background && this.#isHeldByBackend(accountId)) return
    await this.#logFailure(`active-folder-refresh:${reason}:${accountId}`, () =>
      this.#owner.updateFolder(accountId, folderId, { force: true, background }),
    )
  }

  async #logFailure(label: string, call: () => Promise<unknown>): Promise<void> {
    try {
      await call()
    } catch (error) {
      this.#log.warn(`[MailScheduler] ${label} failed`, { err: error })
    }
  }
}
