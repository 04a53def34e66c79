// One run of the prefetch: conversation after conversation, until none is left or something asks for a pause.

import { addAbortListener } from 'node:events'
import { authBlockedAccountIds } from '#main/mail-api/direct/auth-failure-gate.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { PrefetchCandidate, PrefetchContext } from './prefetch-context.ts'
import { processCandidate } from './process-candidate.ts'
import { dropEnded } from './strikes.ts'

const DB_BACKPRESSURE_MAX_PENDING = 4
const AUTH_PARK_MS = 15 * 60_000
const OUTAGE_CONSECUTIVE_NETWORK_FAILURES = 3

export type DrainEnd =
  /** Nothing is left to pick. The accounts that have spent their budget may have more. */
  | Readonly<{ reason: 'dry'; budgetDeferredAccounts: readonly string[] }>
  | Readonly<{ reason: 'network-streak'; streak: number }>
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
  /** The server has answered at least once, so an earlier outage is over. */
  hasReachedServer: boolean
  /** Not picked again in this drain. */
  readonly networkFailedThreads: Set<string>
  /** The latest network failures in a row. */
  failureStreak: readonly PrefetchCandidate[]
  /** IMAP accounts whose own server does not answer. Left alone for the rest of this drain. */
  readonly unreachableAccounts: Set<string>
  /** They met the last outage, and the server has answered since: another failure is their own doing. */
  readonly suspectThreads: Set<string>
}

export type DrainReport = Readonly<
  Omit<Progress, 'failureStreak' | 'unreachableAccounts' | 'suspectThreads'> & { end: DrainEnd }
>

export const isDatabaseBusy = (queueDepth: number): boolean => queueDepth > DB_BACKPRESSURE_MAX_PENDING

/** Never fails. */
export const drain = async (prefetch: PrefetchContext): Promise<DrainReport> => {
  const progress: Progress = {
    processedThreads: 0,
    hasReachedServer: false,
    networkFailedThreads: new Set(),
    failureStreak: [],
    unreachableAccounts: new Set(),
    suspectThreads: new Set(),
  }
  let end: DrainEnd | null = null
  try {
    while (!end) end = await runPass(prefetch, progress)
  } catch (error) {
    prefetch.log('error', 'Loop crashed', { msg: messageOf(error) })
    end = { reason: 'crashed' }
  }
  return { ...progress, end }
}

/** Null when the drain goes on. */
const runPass = async (prefetch: PrefetchContext, progress: Progress): Promise<DrainEnd | null> => {
  const { budget, clock, outageThreads, stopping } = prefetch
  if (stopping.signal.aborted) return { reason: 'stopped' }
  if (isDatabaseBusy(prefetch.getDbQueueDepth())) return { reason: 'busy-database' }

  const now = clock.elapsedMs()
  const spentAccounts = budget.listSpentAccounts(now)
  const candidate = await prefetch.storage.pickNextPrefetchCandidate(
    [...prefetch.messageStrikes.blacklist],
    [...new Set([...listHeldAccounts(prefetch, now), ...spentAccounts, ...progress.unreachableAccounts])],
    [
      ...progress.networkFailedThreads,
      ...outageThreads,
      ...prefetch.networkStrikes.listCooldowns(now).keys(),
    ],
  )
  // The next user may be signed in by the time a fetch leaves.
  if (stopping.signal.aborted) return { reason: 'stopped' }
  if (!candidate && outageThreads.size > 0) {
    outageThreads.clear()
    return null
  }
  if (!candidate && progress.unreachableAccounts.size > 0)
    return { reason: 'network-streak', streak: OUTAGE_CONSECUTIVE_NETWORK_FAILURES }
  if (!candidate) return { reason: 'dry', budgetDeferredAccounts: spentAccounts }
  budget.recordFetch(candidate.accountId, now)
  return fetchAndSettle(prefetch, progress, candidate)
}

const listHeldAccounts = ({ rateLimitGate, authParkedUntil }: PrefetchContext, now: number) => [
  ...rateLimitGate.throttledAccountIds(),
  ...authBlockedAccountIds(),
  ...dropEnded(authParkedUntil, now).keys(),
]

const fetchAndSettle = async (
  prefetch: PrefetchContext,
  progress: Progress,
  candidate: PrefetchCandidate,
): Promise<DrainEnd | null> => {
  const { outageThreads } = prefetch
  switch (await processCandidate(prefetch, candidate)) {
    case 'ok':
    case 'reject':
      noteServerAnswer(prefetch, progress, candidate)
      progress.processedThreads++
      await takeThrottlePause(prefetch)
      return null
    case 'auth-blocked':
      noteServerAnswer(prefetch, progress, candidate)
      prefetch.authParkedUntil.set(candidate.accountId, prefetch.clock.elapsedMs() + AUTH_PARK_MS)
      return null
    case 'network-failed':
      progress.networkFailedThreads.add(candidate.threadId)
      progress.failureStreak = [...progress.failureStreak, candidate]
      if (progress.failureStreak.length < OUTAGE_CONSECUTIVE_NETWORK_FAILURES) return null
      refundStreak(prefetch, progress)
      if (!progress.failureStreak.every(({ accountId }) => isImapAccountId(accountId))) {
        for (const { threadId } of progress.failureStreak) outageThreads.add(threadId)
        return { reason: 'network-streak', streak: progress.failureStreak.length }
      }
      for (const { accountId } of progress.failureStreak) progress.unreachableAccounts.add(accountId)
      progress.failureStreak = []
      return null
    case 'network-offline':
      refundStreak(prefetch, progress)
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

const noteServerAnswer = (
  { outageThreads }: PrefetchContext,
  progress: Progress,
  { accountId }: PrefetchCandidate,
): void => {
  // The server of an IMAP account also answers while the backend is away.
  if (!isImapAccountId(accountId)) {
    for (const threadId of outageThreads) progress.suspectThreads.add(threadId)
    outageThreads.clear()
  }
  progress.hasReachedServer = true
  progress.failureStreak = []
}

/** An outage is not the fault of the conversations that met it. */
const refundStreak = (
  { networkStrikes }: PrefetchContext,
  { failureStreak, suspectThreads }: Progress,
): void => {
  for (const { threadId } of failureStreak) if (!suspectThreads.has(threadId)) networkStrikes.refund(threadId)
}

/** A stop ends it at once: closing the mailbox waits for the drain. */
const takeThrottlePause = async ({ clock, stopping, throttleMs }: PrefetchContext): Promise<void> => {
  if (throttleMs <= 0 || stopping.signal.aborted) return
  const { promise, resolve } = Promise.withResolvers<void>()
  const cancelTimer = clock.startTimer(throttleMs, resolve)
  using _ = addAbortListener(stopping.signal, () => resolve())
  await promise
  cancelTimer()
}
