/** The last three reasons come from agents of a Dezarud team. */
export type QevErrorReason =
  | 'unknown'
  | 'timeout'
  | 'closed'
  | 'network'
  | 'auth'
  | 'tls'
  | 'proxy_auth'
  | 'server'
  | 'rejected'
  | 'agent_offline'
  | 'gateway_setup_required'
  | 'local_update_required'

/** Why the connection to an agent has failed. */
export class QevError extends Error {
  override readonly name = 'QevError'
  readonly reason: QevErrorReason

  constructor(reason: QevErrorReason, message: string) {
    super(message)
    this.reason = reason
  }
}
