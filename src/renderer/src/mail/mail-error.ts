// A failed mail operation, as stores and screens catch it.

import { textOf } from '#shared/outside-values.ts'
import { givenText } from '#shared/read-fields.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'

const numberOf = (value: unknown) => (typeof value === 'number' ? value : undefined)

export class MailIpcError extends Error {
  override readonly name = 'MailIpcError'
  readonly code: string | undefined
  /** The server's; -1 for a failure that arose in the application. */
  readonly status: number | undefined
  readonly recommendedClientAction: string | undefined
  /** These three tell of a send whose sender was refused. */
  readonly fromIdentitySource: string | undefined
  readonly groupKind: string | undefined
  readonly attemptedFromAddress: string | undefined
  /** These four tell why an IMAP mailbox could not be connected. */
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

/** Null and false are answers like any other. Only absent data is a failure. */
export const unwrap = <Data>(result: IpcResult<Data> | undefined, action: string): Data => {
  if (result?.success && result.data !== undefined) return result.data
  const failure = result?.success ? undefined : result?.error
  throw new MailIpcError({ ...failure, message: textOf(failure?.message) || `${action} failed` })
}

/** The server no longer has the message. */
export const isEmailGoneError = (error: unknown): boolean =>
  error instanceof MailIpcError && error.code === 'email-gone'

/** By its id an IMAP message is known only where it was, also when it has only been moved. */
export const hasLeftImapFolder = (error: unknown): boolean =>
  error instanceof MailIpcError && error.code === 'not_found'

/** Null leaves the words to the caller. */
export const reconnectFailureKey = (error: unknown): string | null => {
  if (!(error instanceof MailIpcError)) return null
  if (error.code === 'reconnect-unsupported') return 'auth.bind.reasonReconnectUnavailable'
  return error.code === 'reconnect-target-unavailable' ? 'auth.bind.reasonReconnectTargetUnavailable' : null
}
