// What has become of a change that was handed to a server.

import type { MovedMessage } from '#main/mail-api/actions/batch-result.ts'
import type { WriteTiming } from '#main/mail-api/actions/write-timing.ts'
import type { OpErrorClass, RefusalDetails } from '#shared/types/op-queue.ts'

export type MovedEmail = MovedMessage

export type OkResult = Readonly<{
  kind: 'ok'
  movedEmail?: MovedEmail
  /** Maps the old id of each member to its new place. Only for changes of a conversation. */
  movedThreadEmails?: Readonly<Record<string, MovedEmail>>
  timing?: WriteTiming
  /** Members of the conversation that the change has left alone. */
  sparedIds?: readonly string[]
  /** Names of files that are missing from a message that was sent. */
  missingFiles?: readonly string[]
  /** True when the user has discarded a draft in which another device has written since. */
  isDraftKept?: boolean
}>

export type AuthResult = Readonly<{ kind: 'auth'; message: string }>

export type RejectResult = RefusalDetails &
  Readonly<{ kind: 'reject'; errorClass: OpErrorClass; message: string }>

export type RetryResult = Readonly<{
  kind: 'retry'
  reason: 'network' | 'http5xx' | 'rate' | 'provider'
  message?: string
  retryAfterMs?: number
  /** True when the request may have reached the server. */
  maybeSent?: boolean
  provider?: string
}>

export type FailedResult = Readonly<{ kind: 'gone' }> | AuthResult | RejectResult | RetryResult

export type DispatchResult = OkResult | FailedResult

export type BatchFailure = Readonly<{
  errorClass: OpErrorClass
  message: string
  retryable?: boolean
  providerRetry?: boolean
  needsReauth?: boolean
  retryAfterMs?: number
}>

/**
 * The answer to a batch; all maps go by the id of the change. A change that is neither a success nor a failure was not
 * answered.
 */
export type BatchAnswer = Readonly<{
  kind: 'ok'
  successOpIds: ReadonlySet<string>
  failed: ReadonlyMap<string, BatchFailure>
  movedEmails?: ReadonlyMap<string, MovedEmail>
  timings?: ReadonlyMap<string, WriteTiming>
}>

export type BatchDispatchResult = BatchAnswer | AuthResult | RejectResult | RetryResult

export const rejection = (message: string, errorClass: OpErrorClass = 'reject'): RejectResult => ({
  kind: 'reject',
  errorClass,
  message,
})

export const networkRetry = (message: string): RetryResult => ({ kind: 'retry', reason: 'network', message })

/** Returns what the result of a batch means for one of its changes. */
export const resultOfRow = (batch: BatchDispatchResult, opId: string): DispatchResult => {
  if (batch.kind !== 'ok') return batch
  if (batch.successOpIds.has(opId))
    return { kind: 'ok', movedEmail: batch.movedEmails?.get(opId), timing: batch.timings?.get(opId) }
  const failure = batch.failed.get(opId)
  if (!failure) return networkRetry('omitted-from-batch-response')
  const { message, retryAfterMs } = failure
  if (failure.needsReauth) return { kind: 'auth', message }
  if (!failure.retryable) return rejection(message, failure.errorClass)
  return { kind: 'retry', reason: failure.providerRetry ? 'provider' : 'rate', message, retryAfterMs }
}
