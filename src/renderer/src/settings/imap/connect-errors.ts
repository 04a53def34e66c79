// Decides what a failed attempt to connect means for the form.

import type { ImapConnectFailureDetail, ServerSide } from './connect-flow-types.ts'

type FailureClass = 'auth_failed' | 'rate_limited' | 'invalid_request' | 'policy_blocked' | 'transient'

const CLASSES: ReadonlyMap<string, FailureClass> = new Map([
  ['auth_failed', 'auth_failed'],
  ['connect_rate_limited', 'rate_limited'],
  ['http_429', 'rate_limited'],
  ['invalid_request', 'invalid_request'],
  ['http_422', 'invalid_request'],
  ['provider_rejected', 'invalid_request'],
  ['network_policy_blocked', 'policy_blocked'],
])

export const classifyImapConnectError = (code: string | null | undefined): FailureClass =>
  CLASSES.get(code ?? '') ?? 'transient'

/**
 * Whether a failure counts towards the pause. A login that never reached the provider does not bring the account closer
 * to being locked.
 */
export const countsTowardAuthPause = ({ code, loginAttempted }: ImapConnectFailureDetail): boolean =>
  classifyImapConnectError(code) === 'auth_failed' && loginAttempted !== false

export const failedServerOf = ({ server }: ImapConnectFailureDetail): ServerSide | null =>
  server === 'imap' || server === 'smtp' ? server : null
