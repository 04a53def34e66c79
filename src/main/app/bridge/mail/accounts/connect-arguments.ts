// Checks the arguments with which a window connects an account.

import { isImapSmtpProfileToken } from '#shared/mail/imap-profiles.ts'
import { isRecord } from '#shared/outside-values.ts'
import type { ImapSmtpLogin } from '#shared/types/imap-setup.ts'
import type { AddAccountOptions } from '#shared/types/oauth-return.ts'

/**
 * The limits are compared with text.length and are themselves allowed: an address of 320
 * characters passes and one of 321 fails.
 */
const LONGEST_ADDRESS = 320
const LONGEST_PASSWORD = 1024
const LONGEST_HOST = 253
const HIGHEST_PORT = 65_535

/**
 * Unknown keys are refused at each level, so an extra field such as rejectUnauthorized fails the
 * whole login instead of being carried along. Servers must be given with the profile "custom" and
 * left out with a preset. hasOnly has to come first, because it proves that login is a record
 * whose fields can be read.
 */
export const isImapSmtpLogin = (login: unknown): login is ImapSmtpLogin =>
  hasOnly(login, ['profile', 'email', 'username', 'password', 'custom']) &&
  isImapSmtpProfileToken(login.profile) &&
  isOneLine(login.email, LONGEST_ADDRESS) &&
  isOneLine(login.username, LONGEST_ADDRESS) &&
  isOneLine(login.password, LONGEST_PASSWORD) &&
  (login.profile === 'custom' ? areServers(login.custom) : login.custom === undefined)

/** A reconnect names its account, so a login hint is ignored. */
export const readAddAccountOptions = (options: unknown): AddAccountOptions => {
  // Only undefined stands for "no options"; null goes on to the next check and is refused.
  if (options === undefined) return {}
  if (!isRecord(options)) throw new Error('Invalid reconnect options')
  const { reconnectAccountId, loginHint } = options
  const isReconnect = typeof reconnectAccountId === 'string' && reconnectAccountId.trim() !== ''
  // The presence of the key counts, so a blank or undefined id is an error and cannot turn a
  // reconnect into the adding of a new account.
  if ('reconnectAccountId' in options && !isReconnect) throw new Error('Invalid reconnect account')
  if ('loginHint' in options && typeof loginHint !== 'string') throw new Error('Invalid login hint')
  if (isReconnect) return { reconnectAccountId }
  // An empty hint is allowed but left out: { loginHint: '' } gives {}.
  return typeof loginHint === 'string' && loginHint ? { loginHint } : {}
}

const areServers = (custom: unknown): boolean =>
  hasOnly(custom, ['imap', 'smtp']) && isServer(custom.imap) && isServer(custom.smtp)

const isServer = (server: unknown): boolean =>
  hasOnly(server, ['host', 'port', 'tls']) &&
  isOneLine(server.host, LONGEST_HOST) &&
  isPort(server.port) &&
  (server.tls === 'implicit' || server.tls === 'starttls')

/**
 * Both ends are included. 0, 65536, 1.5 and the text "993" all fail.
 */
const isPort = (port: unknown): boolean =>
  typeof port === 'number' && Number.isInteger(port) && port >= 1 && port <= HIGHEST_PORT

/**
 * Refuses additional keys but not missing ones: { imap } passes here and fails afterwards in
 * isServer, because its smtp is undefined.
 */
const hasOnly = (value: unknown, keys: readonly string[]): value is Readonly<Record<string, unknown>> =>
  isRecord(value) && Object.keys(value).every(key => keys.includes(key))

/** Refuses line breaks, because they would begin another command at the mail server. */
const isOneLine = (text: unknown, longest: number): boolean =>
  typeof text === 'string' && text.length > 0 && text.length <= longest && !/[\r\n]/.test(text)
