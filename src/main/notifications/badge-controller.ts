// Decides which number the application's badge shows, and when it is counted again.

import { type Clock, SingleTimer } from '#main/foundation/clock.ts'
import { isCategoryNotificationMode, type MailNotificationMode } from '#shared/mail/notification-modes.ts'

const RECOMPUTE_DELAY_MS = 1000

export type NotificationBadgeController = Readonly<{
  start(): void
  /** Removes the badge. */
  stop(): void
  /** Counts again. Called whenever something that counts may have changed. */
  refresh(): void
  /** Sets the count that the windows report. It is shown unless a category mode is on. */
  setLegacyCount(count: number): void
}>

export type BadgeControllerOptions = Readonly<{
  getMode(): MailNotificationMode
  compute(): Promise<number>
  report(count: number): void
  onError(error: unknown): void
  clock: Clock
}>

export const createNotificationBadgeController = (
  options: BadgeControllerOptions,
): NotificationBadgeController => {
  const { getMode, compute, report, onError, clock } = options
  const timer = new SingleTimer(clock)
  let isActive = false
  let generation = 0
  let lastMode: MailNotificationMode = 'all'
  let legacyCount = 0
  let run: symbol | undefined
  let isRerunWanted = false

  const forgetRun = (): void => {
    run = undefined
    isRerunWanted = false
  }

  const recompute = async (): Promise<void> => {
    if (!isActive || !isCategoryNotificationMode(getMode())) return
    if (run) {
      isRerunWanted = true
      return
    }
    const ownRun = Symbol('run')
    run = ownRun
    const started = generation
    try {
      const count = await compute()
      if (isActive && generation === started && isCategoryNotificationMode(getMode())) report(count)
    } catch (error) {
      onError(error)
    }
    if (run !== ownRun) return
    const isStale = isRerunWanted
    forgetRun()
    if (isStale) refresh()
  }

  const refresh = (): void => {
    if (!isActive) return
    generation += 1
    const mode = getMode()
    if (mode !== lastMode) {
      lastMode = mode
      report(isCategoryNotificationMode(mode) ? 0 : legacyCount)
    }
    timer.cancel()
    if (isCategoryNotificationMode(mode)) timer.arm(RECOMPUTE_DELAY_MS, () => void recompute())
  }

  return {
    start() {
      forgetRun()
      isActive = true
      generation += 1
      lastMode = getMode()
      // The windows may have reported their count before the mailbox was open.
      report(isCategoryNotificationMode(lastMode) ? 0 : legacyCount)
      refresh()
    },
    stop() {
      isActive = false
      generation += 1
      timer.cancel()
      forgetRun()
      legacyCount = 0
      report(0)
    },
    refresh,
    setLegacyCount(count) {
      legacyCount = count
      if (isActive && !isCategoryNotificationMode(getMode())) report(count)
    },
  }
}
