// Opens a logged-in IMAP connection. The password is sent only inside TLS, to a server with a valid
// certificate.

import { Writable } from 'node:stream'
import type { ImapFlow, ImapFlowOptions } from 'imapflow'
import { getLogger } from '#main/foundation/logger.ts'
import { networkStart } from '#main/foundation/network-start.ts'
import { isOfflineForced } from '#main/foundation/offline-switch.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { cutText } from '#shared/text/cut.ts'
import { clearAuthFailures, isAccountAuthBlocked, registerAuthFailure } from '../auth-failure-gate.ts'
import { classifyImapFailure, isLoginThrottled } from '../classify-failure.ts'
import { importInSteps } from '../import-in-steps.ts'
import { NativeMailError } from '../native-mail-error.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import type { PoolStats } from './connection-pool.ts'
import { writeInPieces } from './write-in-pieces.ts'

export type ImapLogin = Readonly<{
  credentials: MailCredentials
  /** For the log line. */
  poolStats: () => Pick<PoolStats, 'live' | 'capacity'>
  /** Called by the refusal that blocks the account. */
  onNeedsReauth?: ((accountId: string) => void) | undefined
}>

type Secrets = Pick<MailCredentials, 'username' | 'password'>

export const IMAP_LOG_TAG = '[NativeImap]'

const MIB = 1024 * 1024
const LOGGED_RESPONSE_LENGTH = 200

const log = getLogger('main')

/** The IMAP library, loaded by the first connection: most users have no IMAP account. */
let library: Promise<typeof import('imapflow')> | undefined
const loadLibrary = () => (library ??= importLibrary())

const importLibrary = async () => {
  await networkStart()
  await importInSteps([
    () => import('imapflow/lib/logger.js'),
    () => import('iconv-lite'),
    () => import('encoding-japanese'),
    () => import('libmime'),
    () => import('imapflow/lib/tools.js'),
    () => import('imapflow/lib/proxy-connection.js'),
    () => import('imapflow/lib/download.js'),
    () => import('imapflow/lib/imap-commands.js'),
  ])
  return import('imapflow')
}

export const assertNotOffline = (): void => {
  if (isOfflineForced()) throw new NativeMailError('ENETDOWN', 'Developer offline mode is enabled')
}

export const connectImap = async (login: ImapLogin): Promise<ImapFlow> => {
  const { credentials } = login
  const accountId = credentials.account_id
  assertNotOffline()
  if (isAccountAuthBlocked(accountId))
    throw new NativeMailError('needs_reauth', 'Mailbox authentication is paused until reconnect')

  const { ImapFlow } = await loadLibrary()
  const client = new ImapFlow(clientOptionsOf(credentials))
  client.on('error', () => client.close())
  const startMs = performance.now()
  const describe = (reason: string, error?: unknown) => describeLogin(login, startMs, reason, error)
  try {
    await client.connect()
  } catch (error) {
    client.close()
    if (recordOf(error).authenticationFailed !== true) {
      log.warn(`${IMAP_LOG_TAG} Connect failed ${describe(classifyImapFailure(error).code, error)}`)
      throw error
    }
    if (isLoginThrottled(error)) {
      log.warn(`${IMAP_LOG_TAG} Connect refused by provider ${describe('throttled', error)}`)
      const message = 'Provider refused the connection: too many connections or logins'
      throw new NativeMailError('provider_throttled', message, { cause: error })
    }
    log.warn(`${IMAP_LOG_TAG} Connect failed ${describe('auth', error)}`)
    if (registerAuthFailure(accountId)) login.onNeedsReauth?.(accountId)
    throw new NativeMailError('needs_reauth', 'IMAP authentication failed')
  }
  clearAuthFailures(accountId)
  const { socket } = recordOf(client)
  if (socket instanceof Writable) writeInPieces(socket)
  log.info(`${IMAP_LOG_TAG} Connected ${describe('ok')}`)
  return client
}

/**
 * Returns the server's answer to a login as one short line without the login itself. Some servers repeat the
 * command that they refuse.
 */
export const sanitizedLoginFailureText = (error: unknown, { username, password }: Secrets): string => {
  const { responseText, message } = recordOf(error)
  const encode = (text: string) => Buffer.from(text).toString('base64')
  const quoted = password.replace(/["\\]/g, '\\$&')
  const secrets = [encode(`\0${username}\0${password}`), encode(password), quoted, password, username]
  const longestFirst = secrets.toSorted((a, b) => b.length - a.length).map(secret => RegExp.escape(secret))
  const text = (textOf(responseText) || textOf(message))
    .replace(new RegExp(longestFirst.join('|'), 'gi'), '***')
    .replace(/[\s\p{Cc}]+/gu, ' ')
  return cutText(text.trim(), LOGGED_RESPONSE_LENGTH)
}

export const clientOptionsOf = ({
  imap,
  username,
  password,
}: Secrets & Pick<MailCredentials, 'imap'>): ImapFlowOptions => ({
  host: imap.host,
  port: imap.port,
  secure: imap.tls === 'implicit',
  // If left undefined, the client logs in without TLS wherever the server does not offer it, or somebody has
  // removed the offer on the way.
  doSTARTTLS: imap.tls === 'starttls',
  auth: { user: username, pass: password },
  // Empty values keep the library from sending its own.
  clientInfo: { name: 'Vedovud', version: '', vendor: '', 'support-url': '' },
  logger: false,
  logRaw: false,
  disableAutoIdle: true,
  connectionTimeout: 15_000,
  greetingTimeout: 15_000,
  socketTimeout: 45_000,
  maxLiteralSize: 30 * MIB,
  maxResponseSize: 31 * MIB,
  // A server describes a message in one line, and its sender may have used names of any length.
  maxLineLength: 30 * MIB,
})

const describeLogin = (login: ImapLogin, startMs: number, reason: string, error: unknown): string => {
  const { credentials } = login
  const { live, capacity } = login.poolStats()
  const response = sanitizedLoginFailureText(error, credentials)
  return [
    `account_id:${shortHash(credentials.account_id)} host:${credentials.imap.host} reason:${reason}`,
    `elapsed_ms:${Math.round(performance.now() - startMs)} pool_live:${live} pool_cap:${capacity}`,
    ...(response ? [`response:${response}`] : []),
  ].join(' ')
}
