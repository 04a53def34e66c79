// Tries a login at a real IMAP or SMTP server. Uses the application's own connection code, which sends the
// password only over TLS to a server with a valid certificate.

import { recordOf, textOf } from '#shared/outside-values.ts'
import type { ImapLogin } from './imap-accounts.ts'

export type Protocol = 'imap' | 'smtp'

export type LoginFailure = Readonly<{
  /** The kind of failure. Only after "refused" is it certain that the server has seen the password. */
  kind: 'refused' | 'throttled' | 'unreachable'
  server: Protocol
  reason?: string | undefined
  /** The server's message, with user name and password removed. */
  providerMessage?: string
}>

const CONNECTION_REASONS: readonly (readonly [code: RegExp, reason: string])[] = [
  [/^(ENOTFOUND|EAI_AGAIN|EDNS)$/, 'host_not_found'],
  [/^(ECONNREFUSED|EHOSTUNREACH|ENETUNREACH)$/, 'connection_refused'],
  [/TIMEOUT|^ETIMEDOUT$/, 'connection_timeout'],
  [/^(ERR_TLS_CERT|CERT_|DEPTH_ZERO_|INVALID_|SELF_SIGNED_|UNABLE_TO_)/, 'certificate_refused'],
  [/TLS|SSL/, 'tls_failed'],
]

/** Tries a login. Undefined when the server accepts it. */
export const tryServerLogin = async (
  server: Protocol,
  login: ImapLogin,
): Promise<LoginFailure | undefined> => {
  try {
    await (server === 'imap' ? logInToImap(login) : logInToSmtp(login))
    return undefined
  } catch (error) {
    return describeFailure(server, login, error)
  }
}

const logInToImap = async (login: ImapLogin): Promise<void> => {
  const { ImapFlow } = await import('imapflow')
  const { clientOptionsOf } = await import('#main/mail-api/direct/imap/imap-connect.ts')
  const client = new ImapFlow(clientOptionsOf(login))
  client.on('error', () => client.close())
  try {
    await client.connect()
  } finally {
    client.close()
  }
}

const logInToSmtp = async (login: ImapLogin): Promise<void> => {
  const { SmtpConnection } = await import('#main/mail-api/direct/smtp/smtp-connection.ts')
  await SmtpConnection.checkLogin(login)
}

const describeFailure = async (server: Protocol, login: ImapLogin, error: unknown): Promise<LoginFailure> => {
  const { isLoginThrottled } = await import('#main/mail-api/direct/classify-failure.ts')
  const { sanitizedLoginFailureText } = await import('#main/mail-api/direct/imap/imap-connect.ts')
  const providerMessage = sanitizedLoginFailureText(error, login)
  const { authenticationFailed, code, responseCode } = recordOf(error)
  if (authenticationFailed !== true && code !== 'EAUTH')
    return { kind: 'unreachable', server, reason: findConnectionReason(error), providerMessage }
  const isTemporary = isLoginThrottled(error) || (typeof responseCode === 'number' && responseCode < 500)
  if (isTemporary) return { kind: 'throttled', server, providerMessage }
  return { kind: 'refused', server, reason: findRefusalReason(server, providerMessage), providerMessage }
}

const findConnectionReason = (error: unknown): string | undefined => {
  const { code, originalCode, tlsFailed, command, response } = recordOf(error)
  const isUpgradeRefused = command === 'STARTTLS' && response !== undefined
  const isUpgradeNotOffered = tlsFailed === true && code === undefined
  if (isUpgradeRefused || isUpgradeNotOffered) return 'starttls_missing'
  // The SMTP client replaces the system's error code by its own.
  const cause = textOf(originalCode) || textOf(code)
  const known = CONNECTION_REASONS.find(([pattern]) => pattern.test(cause))?.[1]
  return known ?? (tlsFailed === true ? 'tls_failed' : undefined)
}

/** Finds a special reason for a refused login. A wrong password has none. */
const findRefusalReason = (server: Protocol, said: string): string | undefined => {
  if (/\bapp(lication)?[- ](specific )?password/i.test(said)) return 'app_password_required'
  if (!/\b(disabled|not enabled)\b/i.test(said)) return undefined
  return server === 'imap' ? 'imap_disabled' : 'smtp_auth_disabled'
}
