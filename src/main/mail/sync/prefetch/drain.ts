// Runs the prefetch once: conversation after conversation, until none is left or something asks for a pause.

import { addAbortListener } from 'node:events'
import { authBlockedAccountIds } from '#main/mail-api/direct/auth-failure-gate.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { PrefetchCandidate, PrefetchContext } from './prefetch-context.ts'
import { processCandidate } from './process-candidate.ts'
import { dropEnded } from './strikes.ts'

const DB_BACKPRESSURE_MAX_PENDING = 4
const AUTH_PARK_MS = 15 * 60_000

export type DrainEnd =
  /** No conversation is left to pick. The accounts that have spent their budget may have more. */
  | Readonly<{ reason: 'dry'; budgetDeferredAccounts: readonly string[] }>
  | Readonly<{
      reason:
        | 'offline'
        | 'unwritable-database'
        | 'session'
        | 'throttled'
        | 'busy-database'
        | 'stopped'
        | 'crashed'
    }>

type Progress = {
  processedThreads: number
  /** True when a server has answered at least once, so this device has a network. */
  hasReachedServer: boolean
}

export type DrainReport = Readonly<Progress & { end: DrainEnd }>

export const isDatabaseBusy = (queueDepth: number): boolean => queueDepth > DB_BACKPRESSURE_MAX_PENDING

/** Fetches bodies until there is a reason to end. Never fails. */
export const drain = async (prefetch: PrefetchContext): Promise<DrainReport> => {
  const progress: Progress = { processedThreads: 0, hasReachedServer: false }
  let end: DrainEnd | null = null
  try {
    while (!end) end = await runPass(prefetch, progress)
  } catch (error) {
    prefetch.log('error', 'Loop crashed', { msg: messageOf(error) })
    end = { reason: 'crashed' }
  }
  return { ...progress, end }
}

/** Fetches one conversation. Returns null when the drain goes on. */
const runPass = async (prefetch: PrefetchContext, progress: Progress): Promise<DrainEnd | null> => {
  const { budget, clock, routes, stopping } = prefetch
  if (stopping.signal.aborted) return { reason: 'stopped' }
  if (isDatabaseBusy(prefetch.getDbQueueDepth())) return { reason: 'busy-database' }

  const now = clock.elapsedMs()
  const spentAccounts = budget.listSpentAccounts(now)
  const candidate = await prefetch.storage.pickNextPrefetchCandidate(
    [...prefetch.messageStrikes.blacklist],
    [...new Set([...listHeldAccounts(prefetch, now), ...spentAccounts])],
    routes.listHeldConversations(now),
  )
  // The next user may be signed in by the time a fetch leaves.
  if (stopping.signal.aborted) return { reason: 'stopped' }
  if (!candidate)
    return routes.releaseHeld(now) ? null : { reason: 'dry', budgetDeferredAccounts: spentAccounts }
  // The route now knows of the account, so the next pick leaves it out.
  if (routes.isResting(candidate.accountId, now)) return null
  budget.recordFetch(candidate.accountId, now)
  return fetchAndSettle(prefetch, progress, candidate)
}

const listHeldAccounts = ({ rateLimitGate, authParkedUntil, routes }: PrefetchContext, now: number) => [
  ...rateLimitGate.throttledAccountIds(),
  ...authBlockedAccountIds(),
  ...dropEnded(authParkedUntil, now).keys(),
  ...routes.listRestingAccounts(now),
]

const fetchAndSettle = async (
  prefetch: PrefetchContext,
  progress: Progress,
  candidate: PrefetchCandidate,
): Promise<DrainEnd | null> => {
  const { authParkedUntil, clock, routes } = prefetch
  const outcome = await processCandidate(prefetch, candidate)
  switch (outcome) {
    case 'ok':
    case 'reject':
      routes.noteAnswer(candidate, outcome === 'ok')
      progress.hasReachedServer = true
      progress.processedThreads++
      await takeThrottlePause(prefetch)
      return null
    case 'auth-blocked':
      routes.noteAnswer(candidate, false)
      progress.hasReachedServer = true
      authParkedUntil.set(candidate.accountId, clock.elapsedMs() + AUTH_PARK_MS)
      return null
    case 'network-failed':
      return null
    case 'network-offline':
      return { reason: 'offline' }
    case 'unwritable-database':
      return { reason: 'unwritable-database' }
    case 'session-unauthorized':
      return { reason: 'session' }
    case 'network-error':
      return { reason: 'throttled' }
    case 'stopped':
      return { reason: 'stopped' }
  }
}

/** Waits between two conversations. A stop ends the pause at once, because closing the mailbox waits for the drain. */
const takeThrottlePause = async ({ clock, stopping, throttleMs }: PrefetchContext): Promise<void> => {
  if (throttleMs <= 0 || stopping.signal.aborted) return
  const { promise, resolve } = Promise.withResolvers<void>()
  const cancelTimer = clock.startTimer(throttleMs, resolve)
  using _ = addAbortListener(stopping.signal, () => resolve())
  await promise
  cancelTimer()
}
