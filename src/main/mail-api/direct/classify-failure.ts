// Gives every mail failure a stable code, a class and a status, so that back-off, telemetry and log lines
// agree.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { recordOf, textOf } from '#shared/outside-values.ts'
import { NativeMailError } from './native-mail-error.ts'

export type FailureClass = 'auth' | 'timeout' | 'transport' | 'gate' | 'server'
export type FailureStatus = 'auth_failed' | 'timeout' | 'network' | 'paused' | 'server_error'

export type ImapFailure = Readonly<{ code: string; classification: FailureClass; status: FailureStatus }>
export type SmtpFailure = Readonly<{
  code: string
  classification: FailureClass | 'rejected'
  status: FailureStatus | 'rejected' | 'unknown'
}>

const CODES_BY_CLASS: Readonly<Record<Exclude<FailureClass, 'server'>, ReadonlySet<string>>> = {
  auth: new Set(['needs_reauth', 'EAUTH']),
  timeout: new Set([
    'ETIMEDOUT',
    'ETIMEOUT',
    'CONNECT_TIMEOUT',
    'GREETING_TIMEOUT',
    'UPGRADE_TIMEOUT',
    'LockTimeout',
  ]),
  transport: new Set([
    'ECONNRESET',
    'ECONNREFUSED',
    'ECONNABORTED',
    'EPIPE',
    'ENOTFOUND',
    'EAI_AGAIN',
    'ENETUNREACH',
    'EHOSTUNREACH',
    'EHOSTDOWN',
    'EADDRNOTAVAIL',
    'NoConnection',
    'EConnectionClosed',
    'ClosedAfterConnectTLS',
    'ClosedAfterConnectText',
    'StateLogout',
    'ProxyError',
    'EPROXY',
    'ECONNECTION',
    'ESOCKET',
    'EDNS',
    'upload_interrupted',
  ]),
  gate: new Set([
    'closed',
    'cancelled',
    'mailbox_busy',
    'provider_throttled',
    'ETHROTTLE',
    'ENETDOWN',
    'account_not_connected',
    'tenant_resource_disabled',
    'account_removed',
  ]),
}

const STATUS_BY_CLASS: Readonly<Record<FailureClass, FailureStatus>> = {
  auth: 'auth_failed',
  timeout: 'timeout',
  transport: 'network',
  gate: 'paused',
  server: 'server_error',
}

/** Errors of the name service and of this device's routes. */
const NO_NETWORK_CODES: ReadonlySet<string> = new Set([
  'ENOTFOUND',
  'EAI_AGAIN',
  'ENETDOWN',
  'ENETUNREACH',
  'EHOSTUNREACH',
])

const SMTP_REJECTION_CODES: ReadonlySet<string> = new Set(['provider_rejected', 'EENVELOPE', 'EMESSAGE'])

/** The server's own login check is down, or it accepts no more logins. Neither asks for a new password. */
const THROTTLE_RESPONSE_CODES: ReadonlySet<string> = new Set([
  'LIMIT',
  'THROTTLED',
  'UNAVAILABLE',
  'SERVERBUG',
])
const THROTTLE_MARKERS = [
  'too many',
  'number of connections',
  'connection limit',
  'rate limit',
  'try again later',
  'temporar',
  'unavailable',
  'internal error',
]

/** Whether there was no network. Then nobody has refused anything, and the same request succeeds later. */
export const isWithoutNetwork = (failure: unknown): boolean => {
  const { code, originalCode, cause } = recordOf(failure)
  const isCode = [code, originalCode].some(word => NO_NETWORK_CODES.has(textOf(word)))
  return isCode || (cause !== undefined && isWithoutNetwork(cause))
}

/**
 * Whether the connection to the SMTP server failed or broke before the server had the whole message or
 * refused it.
 */
export const isConnectionFailure = (failure: unknown): boolean => {
  const { code, originalCode, responseCode, cause } = recordOf(failure)
  if (cause !== undefined) return isConnectionFailure(cause)
  // An invalid certificate also counts as a failed socket.
  const lineCode = textOf(code === 'ESOCKET' ? originalCode : code)
  return !responseCode && ['transport', 'timeout'].includes(classOf(lineCode))
}

/**
 * Whether the other side could not prove to be the server: a hotel's network in its place, or an expired
 * certificate.
 */
export const isIdentityFailure = (failure: unknown): boolean => {
  const { code, cause } = recordOf(failure)
  if (cause !== undefined) return isIdentityFailure(cause)
  if (/CERT|LEAF_SIGNATURE/.test(textOf(code))) return true
  // Many such networks do not support TLS at all.
  return code === 'ETLS' || (code === 'ESOCKET' && !isConnectionFailure(failure))
}

/**
 * Whether the SMTP server has postponed the message: it is busy, or makes unknown senders wait. An address
 * that it cannot find now (4.1) does not count, since it is mostly mistyped.
 */
export const isPostponed = (failure: unknown): boolean => {
  const { cause, responseCode, response } = recordOf(failure)
  if (cause !== undefined) return isPostponed(cause)
  const isTemporary = typeof responseCode === 'number' && responseCode >= 400 && responseCode < 500
  return isTemporary && !/^\d+[ -]4\.1\./.test(textOf(response))
}

export const rawCode = (failure: unknown): string | undefined => {
  if (failure instanceof VURaziError) return requestCode(failure)
  const { code, httpStatus, authenticationFailed } = recordOf(failure)
  if (typeof code === 'string' && code) return code
  // The IMAP client marks a refused login instead of giving it a code.
  if (authenticationFailed === true) return 'EAUTH'
  return typeof httpStatus === 'number' ? `http_${httpStatus}` : undefined
}

const requestCode = ({ errorCode, status }: VURaziError): string => {
  switch (errorCode) {
    case 'ConnectionTimeout':
      return 'ETIMEDOUT'
    case 'NetworkError':
    case 'NetworkOffline':
      return 'ECONNRESET'
    case 'HttpStatusError':
      return `http_${status ?? 0}`
  }
}

/**
 * Returns the code of a failure, never empty. A command that failed because its connection broke gets the
 * code of the broken connection.
 */
export const errorCode = (failure: unknown): string => {
  const { cause } = recordOf(failure)
  const native = [failure, cause].find(error => error instanceof NativeMailError)
  if (!native) return rawCode(cause) ?? rawCode(failure) ?? 'unknown'
  const ownCause = native.code === 'provider_rejected' ? rawCode(native.cause) : undefined
  return ownCause && ['transport', 'timeout'].includes(classOf(ownCause)) ? ownCause : native.code
}

const classOf = (code: string): FailureClass => {
  const classes = Object.keys(CODES_BY_CLASS) as (keyof typeof CODES_BY_CLASS)[]
  return classes.find(name => CODES_BY_CLASS[name].has(code)) ?? 'server'
}

export const classifyImapFailure = (failure: unknown): ImapFailure => {
  const code = errorCode(failure)
  const classification = classOf(code)
  return { code, classification, status: STATUS_BY_CLASS[classification] }
}

export const classifySmtpFailure = (failure: unknown): SmtpFailure => {
  const classified = classifyImapFailure(failure)
  const { code } = classified
  if (SMTP_REJECTION_CODES.has(code)) return { code, classification: 'rejected', status: 'rejected' }
  if (code === 'send_outcome_unknown') return { code, classification: 'server', status: 'unknown' }
  return classified
}

/** Takes the failure of a login with the IMAP client. */
export const isLoginThrottled = (failure: unknown): boolean => {
  const { serverResponseCode, responseText, message } = recordOf(failure)
  if (
    typeof serverResponseCode === 'string' &&
    THROTTLE_RESPONSE_CODES.has(serverResponseCode.toUpperCase())
  ) {
    return true
  }
  const refusal = typeof responseText === 'string' ? responseText : message
  if (typeof refusal !== 'string') return false
  const words = refusal.toLowerCase()
  return THROTTLE_MARKERS.some(marker => words.includes(marker))
}
