import type { Clock } from '#main/foundation/clock.ts'
import type { MessageTarget } from '#main/mail-api/actions/single-actions.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { Log } from '#shared/types/log.ts'
import { UNREAD_DEBT_OP_TYPES } from '#shared/types/op-kinds.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import type { AccountLease } from '../../sync/cache/account-leases.ts'
import type { RateLimitGate } from '../../sync/rate-limit-gate.ts'
import type { OpsCacheBridge } from '../cache-bridge.ts'
import type { StoredPayload } from '../op-payload.ts'
import type { OpsRun } from '../ops-context.ts'
import { callListener, tryOrWarn } from '../queue-log.ts'
import { type DispatchResult, networkRetry, rejection } from './dispatch-result.ts'

/** What the dispatches of one account work with. */
export type DispatchContext = Readonly<{
  run: OpsRun
  /** The lease of the account, taken when the worker started. */
  lease: AccountLease
  clock: Clock
  api?: EmailApiService
  cache?: OpsCacheBridge
  rateLimitGate?: RateLimitGate
  /** The address under which the account was registered. */
  accountEmail: string
  log: Log
}>

/** One change on its way to the mail API. */
export type Dispatch = DispatchContext &
  Readonly<{ api: EmailApiService; op: QueuedOp; payload: StoredPayload; target: MessageTarget }>

export const NOT_STARTED = networkRetry('ops-service not started or empty group')

export const UNREADABLE_PAYLOAD = rejection('payload is not readable', 'invalid')

export const messageTargetOf = (
  { run, cache, accountEmail, log }: DispatchContext,
  { id, emailId, accountId }: QueuedOp,
  payload: StoredPayload | null,
): MessageTarget => ({
  emailId: emailId ?? '',
  accountId,
  accountEmail: payload?.accountEmail || cache?.resolveAccountEmail(accountId) || accountEmail,
  copyNotes: {
    messageIdOf: async ref => cache?.readMessageId(ref),
    earlier: payload?.copyAttempt,
    note: attempt =>
      tryOrWarn(
        error => log.warn('noteCopyAttempt failed', { opId: id, msg: error }),
        () => run.opQueueStorage.noteCopyAttempt(id, attempt),
      ),
  },
})

/**
 * Holds the unread counts of the folders until the change is written into the cache, or they would show their old value
 * again. Never fails: the server has made the change, and a failed dispatch would send it once more.
 */
export const holdCommit = ({ cache, log }: DispatchContext, op: QueuedOp): void => {
  if (!UNREAD_DEBT_OP_TYPES.has(op.opType)) return
  callListener(log, 'holdCommit', () => cache?.unreadCorrections?.holdCommit(op.id, op.accountId))
}

/**
 * Makes background sync leave an account alone that has just been throttled, or whose provider is failing. For an IMAP
 * server it finds that out itself, because a failure here is often that of the line, or only of the SMTP server.
 */
export const noteAccountRetryPressure = (
  { rateLimitGate }: Pick<DispatchContext, 'rateLimitGate'>,
  accountId: string,
  result: DispatchResult,
): void => {
  if (result.kind !== 'retry') return
  const { reason, retryAfterMs, provider } = result
  if (reason === 'rate') rateLimitGate?.recordThrottle(accountId, retryAfterMs)
  if (reason === 'provider' && !isImapAccountId(accountId))
    rateLimitGate?.recordProviderOutage(accountId, { retryAfterMs, provider, reason: 'provider_outage' })
}
