import { providerRetryDelayMs } from '#main/foundation/provider-outage.ts'
import { canonicalPlatform, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { waitErrorForProvider } from '#shared/mail/provider-wait.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'

export const MAX_ATTEMPTS = 5

const NETWORK_RETRY_LADDER_MS = [2_000, 5_000, 15_000, 30_000, 60_000]
/** Outlasts a quarter of an hour, for which some mail servers make unknown senders wait. */
const ATTEMPT_LADDER_MS = [5_000, 60_000, 300_000, 600_000]
/** Short, because the worker rests until the account is signed in again, and then nobody should wait for long. */
const REAUTH_BACKOFF_MS = 15_000
const STORAGE_RETRY_MS = 5_000
const PROVIDER_RETRY_WINDOW_MS = 24 * 60 * 60_000

/** How long a change waits before another attempt. `streak` and `attempt` count from 1. */
export type RetryDelays = Readonly<{
  networkMs(streak: number): number
  backoffMs(attempt: number): number
  providerMs(streak: number, retryAfterMs?: number): number
  reauthMs: number
  storageMs: number
}>

const delayAtStep = (ladder: readonly number[], step: number): number =>
  ladder[Math.min(step, ladder.length) - 1] ?? 0

export const RETRY_DELAYS: RetryDelays = {
  networkMs: streak => delayAtStep(NETWORK_RETRY_LADDER_MS, streak),
  backoffMs: attempt => delayAtStep(ATTEMPT_LADDER_MS, attempt),
  providerMs: providerRetryDelayMs,
  reauthMs: REAUTH_BACKOFF_MS,
  storageMs: STORAGE_RETRY_MS,
}

export const withinProviderRetryWindow = (op: QueuedOp, now: number): boolean =>
  now - op.createdAt < PROVIDER_RETRY_WINDOW_MS

/**
 * The last error of a change that waits for its provider. The UI reads it, and says that the change will sync when the
 * provider is back.
 */
export const providerWaitError = (provider: string | undefined, accountId: string): string =>
  waitErrorForProvider(canonicalPlatform(provider) ?? providerKindFromAccountId(accountId))
