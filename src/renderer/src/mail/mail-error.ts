// The error that stores and screens catch when a mail operation has failed.

import { textOf } from '#shared/outside-values.ts'
import { givenText } from '#shared/read-fields.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'

const numberOf = (value: unknown) => (typeof value === 'number' ? value : undefined)

export class MailIpcError extends Error {
  override readonly name = 'MailIpcError'
  readonly code: string | undefined
  /** The server's HTTP status; -1 for a failure that arose in the application. */
  readonly status: number | undefined
  readonly recommendedClientAction: string | undefined
  /** The next three describe a send whose sender address was refused. */
  readonly fromIdentitySource: string | undefined
  readonly groupKind: string | undefined
  readonly attemptedFromAddress: string | undefined
  /** The next four tell why an IMAP account could not be connected. */
  readonly reason: string | undefined
  readonly server: string | undefined
  readonly providerMessage: string | undefined
  /** False: the password was refused before it reached the provider, so no failed login was spent. */
  readonly loginAttempted: boolean | undefined
  readonly retryAfterMs: number | undefined

  constructor(failure: IpcError) {
    super(failure.message)
    this.code = failure.code
    this.status = failure.status
    this.recommendedClientAction = givenText(failure.recommendedClientAction)
    this.fromIdentitySource = givenText(failure.fromIdentitySource)
    this.groupKind = givenText(failure.groupKind)
    this.attemptedFromAddress = givenText(failure.attemptedFromAddress)
    this.reason = givenText(failure.reason)
    this.server = givenText(failure.server)
    this.providerMessage = givenText(failure.providerMessage)
    this.loginAttempted = typeof failure.loginAttempted === 'boolean' ? failure.loginAttempted : undefined
    this.retryAfterMs = numberOf(failure.retryAfterMs)
  }
}

/** Returns the data of a result, or throws its error. Null and false count as data, only absent data is a failure. */
export const unwrap = <Data>(result: IpcResult<Data> | undefined, action: string): Data => {
  if (result?.success && result.data !== undefined) return result.data
  const failure = result?.success ? undefined : result?.error
  throw new MailIpcError({ ...failure, message: textOf(failure?.message) || `${action} failed` })
}

/** The server no longer has the message. */
export const isEmailGoneError = (error: unknown): boolean =>
  error instanceof MailIpcError && error.code === 'email-gone'

/** An IMAP message was deleted, or moved to another folder: its id is valid in one folder only. */
export const hasLeftImapFolder = (error: unknown): boolean =>
  error instanceof MailIpcError && error.code === 'not_found'

/** The message that explains why an account could not be reconnected. Null when there is no special one. */
export const reconnectFailureKey = (error: unknown): string | null => {
  if (!(error instanceof MailIpcError)) return null
  if (error.code === 'reconnect-unsupported') return 'auth.bind.reasonReconnectUnavailable'
  return error.code === 'reconnect-target-unavailable' ? 'auth.bind.reasonReconnectTargetUnavailable' : null
}
