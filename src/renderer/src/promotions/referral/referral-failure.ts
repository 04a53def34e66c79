import { textOf } from '#shared/outside-values.ts'
import type { IpcError } from '#shared/types/ipc-result.ts'

export type ReferralFailure = Readonly<{
  code: string
  /** What to do next: "retry", "refresh_overview", "reload_overview" or another word of the server. */
  action: string
  /** Whether the same request can still succeed. */
  retryable: boolean
}>

/**
 * Reads why a request has failed. The server names an action with each refusal, so an error without one never reached
 * it.
 */
export const readReferralFailure = ({ code, action, retryable }: IpcError): ReferralFailure =>
  textOf(action)
    ? { code: textOf(code), action: textOf(action), retryable: retryable === true }
    : { code: 'renderer_exception', action: 'retry', retryable: true }
