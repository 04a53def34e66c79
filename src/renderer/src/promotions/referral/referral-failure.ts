import { textOf } from '#shared/outside-values.ts'
import type { IpcError } from '#shared/types/ipc-result.ts'

export type ReferralFailure = Readonly<{
  code: string
  /** What to do next: "retry", "refresh_overview", "reload_overview" or another word of the server. */
  action: string
  /** The same request can still succeed. */
  retryable: boolean
}>

/** The server names an action with each refusal. Whatever comes without one has failed on the way. */
export const readReferralFailure = ({ code, action, retryable }: IpcError): ReferralFailure =>
  textOf(action)
    ? { code: textOf(code), action: textOf(action), retryable: retryable === true }
    : { code: 'renderer_exception', action: 'retry', retryable: true }
