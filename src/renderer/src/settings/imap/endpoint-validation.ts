// Checks the mail servers that a user types in, before anything is sent to them.

import { toLatinDigits } from '#renderer/core/formats/digits.ts'
import type { ImapSmtpCustom, MailServerEndpoint } from '#shared/types/account.ts'
import type { ImapConnectServerFields, ImapEndpointError } from './connect-flow-types.ts'

/**
 * Either the normalized value or the kind of error, without the field name, which
 * validateImapSmtpCustomEndpoints adds.
 */
type Checked<Value> =
  Readonly<{ ok: true; value: Value }> | Readonly<{ ok: false; kind: ImapEndpointError['kind'] }>

const LONGEST_HOST = 253
const HIGHEST_PORT = 65_535
/**
 * One to 63 characters, with no hyphen at either end: a first one, up to 61 between, and a last
 * one.
 */
const HOST_LABEL = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/
/** Matches an IP address in every form that URLs accept, also "127.1" and "0x7f.1". */
const IP_LITERAL = /^\[.*\]$|(?:^|\.)(?:\d+|0x[^.]*)$/i

const refused = (kind: ImapEndpointError['kind']) => ({ ok: false, kind }) as const

export const normalizeImapHost = (text: string): Checked<string> => {
  // A final dot is allowed in a full host name, so "mail.example." becomes "mail.example". A text
  // of dots only becomes empty and is refused.
  const typed = text.trim().replace(/\.+$/, '')
  if (!typed || typed.includes('://') || /\s/.test(typed)) return refused('invalid_host')
  // Must come before encodeIdnaHost, which refuses colons: "[::1]" would otherwise be reported as
  // invalid_host.
  if (IP_LITERAL.test(typed)) return refused('ip_literal')
  const host = encodeIdnaHost(typed)
  if (!host) return refused('invalid_host')
  // Digits of another script become usual ones only here.
  if (IP_LITERAL.test(host)) return refused('ip_literal')
  const labels = host.split('.')
  // A single label such as "mail" is refused, and so is "mail..example", whose middle label is
  // empty.
  const isValid =
    host.length <= LONGEST_HOST && labels.length > 1 && labels.every(label => HOST_LABEL.test(label))
  return isValid ? { ok: true, value: host } : refused('invalid_host')
}

const encodeIdnaHost = (host: string): string | null => {
  // These characters end or split the host in a URL. Without this check "pöst.example/x" would
  // pass as its host alone, and the rest would vanish unnoticed.
  if (/[@/?#\\:]/.test(host)) return null
  const isAscii = /^[\u0020-\u007e]*$/.test(host)
  // Only other scripts need the URL parser, which turns "pöst.example" into "xn--pst-sna.example".
  // Null means that it could not read the host.
  return isAscii ? host.toLowerCase() : (URL.parse(`http://${host}`)?.hostname ?? null)
}

export const normalizeImapPort = (value: unknown): Checked<number> => {
  // Number ignores spaces at the ends, so " 993 " is accepted.
  const port = typeof value === 'boolean' ? Number.NaN : Number(toLatinDigits(String(value)))
  const isValid = Number.isInteger(port) && port >= 1 && port <= HIGHEST_PORT
  return isValid ? { ok: true, value: port } : refused('invalid_port')
}

const normalizeImapTls = (value: unknown): Checked<MailServerEndpoint['tls']> =>
  value === 'implicit' || value === 'starttls' ? { ok: true, value } : refused('invalid_tls')

type Validated =
  | Readonly<{ ok: true; errors: readonly []; value: ImapSmtpCustom }>
  | Readonly<{ ok: false; errors: readonly ImapEndpointError[] }>

/** Checks both servers, and names every wrong field in the order of the form. */
export const validateImapSmtpCustomEndpoints = (fields: ImapConnectServerFields): Validated => {
  // All six are checked before anything is returned, so the user sees every mistake at once.
  const imapHost = normalizeImapHost(fields.imapHost)
  const imapPort = normalizeImapPort(fields.imapPort)
  const imapTls = normalizeImapTls(fields.imapTls)
  const smtpHost = normalizeImapHost(fields.smtpHost)
  const smtpPort = normalizeImapPort(fields.smtpPort)
  const smtpTls = normalizeImapTls(fields.smtpTls)
  if (imapHost.ok && imapPort.ok && imapTls.ok && smtpHost.ok && smtpPort.ok && smtpTls.ok) {
    const imap = { host: imapHost.value, port: imapPort.value, tls: imapTls.value }
    const smtp = { host: smtpHost.value, port: smtpPort.value, tls: smtpTls.value }
    return { ok: true, errors: [], value: { imap, smtp } }
  }
  // The order of these keys is the order of the errors, and their names become the field names.
  const checked = { imapHost, imapPort, imapTls, smtpHost, smtpPort, smtpTls }
  const errors = Object.entries(checked).flatMap(([field, result]) =>
    result.ok ? [] : [{ field: field as ImapEndpointError['field'], kind: result.kind }],
  )
  return { ok: false, errors }
}
