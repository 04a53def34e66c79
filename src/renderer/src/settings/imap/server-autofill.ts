// Fills in the mail servers that a lookup has found for an address, and removes them when the address changes. What the
// user has typed stays.

import { emailDomain } from '#shared/mail/addresses.ts'
import type { MailServerEndpoint } from '#shared/types/account.ts'
import type { ImapSmtpDiscovery, ServerSource } from '#shared/types/imap-setup.ts'
import type { ImapConnectDiscoveryState, ImapConnectFields, ServerSide } from './connect-flow-types.ts'
import { normalizeImapHost } from './endpoint-validation.ts'

type Fields = Partial<ImapConnectFields>

/** Where the servers in the form come from. */
export type AutofillMarks = Readonly<{
  /** The servers whose host, port or security the user has changed. */
  touched: ReadonlySet<ServerSide>
  hostTouched: ReadonlySet<ServerSide>
  filled: ReadonlySet<ServerSide>
  /** Empty when none was filled in. */
  filledUsername: string
}>

const SIDES: readonly ServerSide[] = ['imap', 'smtp']

export const NO_MARKS: AutofillMarks = {
  touched: new Set(),
  hostTouched: new Set(),
  filled: new Set(),
  filledUsername: '',
}

export const IDLE_DISCOVERY: ImapConnectDiscoveryState = {
  status: 'idle',
  domain: null,
  result: null,
  applied: false,
}

export const DEFAULT_FIELDS: ImapConnectFields = {
  email: '',
  username: '',
  password: '',
  imapHost: '',
  imapPort: 993,
  imapTls: 'implicit',
  smtpHost: '',
  smtpPort: 465,
  smtpTls: 'implicit',
}

const serverFields = (side: ServerSide, { host, port, tls }: MailServerEndpoint): Fields =>
  side === 'imap'
    ? { imapHost: host, imapPort: port, imapTls: tls }
    : { smtpHost: host, smtpPort: port, smtpTls: tls }

const defaultServer = (side: ServerSide): Fields => {
  const { imapHost, imapPort, imapTls, smtpHost, smtpPort, smtpTls } = DEFAULT_FIELDS
  return side === 'imap' ? { imapHost, imapPort, imapTls } : { smtpHost, smtpPort, smtpTls }
}

/** Returns what follows the last at sign, or null for an incomplete address. */
export const imapConnectEmailDomain = (email: string): string | null => {
  const domain = emailDomain(email)
  return domain.includes('.') ? domain : null
}

export const localPartOf = (address: string): string => address.split('@', 1)[0] ?? ''

export const markEdits = (marks: AutofillMarks, edited: Fields): AutofillMarks => {
  const names = Object.keys(edited)
  const editedSides = SIDES.filter(side => names.some(name => name.startsWith(side)))
  const editedHosts = SIDES.filter(side => names.includes(`${side}Host`))
  return {
    ...marks,
    touched: new Set([...marks.touched, ...editedSides]),
    hostTouched: new Set([...marks.hostTouched, ...editedHosts]),
  }
}

/** Fills the servers that the user has left alone. */
export const fillFromLookup = (
  { email, username }: ImapConnectFields,
  marks: AutofillMarks,
  found: ImapSmtpDiscovery,
): Readonly<{ filled: Fields; marks: AutofillMarks }> => {
  const filledSides = SIDES.filter(side => found[side] && !marks.touched.has(side))
  const servers = filledSides.map(side => found[side] && serverFields(side, found[side]))
  const address = email.trim()
  const typed = username.trim()
  const isUsernameFree = typed === '' || typed === address
  const filledUsername = found.username === 'local_part' && isUsernameFree ? localPartOf(address) : ''
  return {
    filled: Object.assign({}, ...servers, filledUsername && { username: filledUsername }),
    marks: { ...marks, filled: new Set(filledSides), filledUsername },
  }
}

/**
 * Removes what was filled in, when the address gets another domain. If the user has typed the host of a server, all of
 * that server stays, also a port that was filled in.
 */
export const undoAutofill = (
  { username }: ImapConnectFields,
  marks: AutofillMarks,
): Readonly<{ restored: Fields; marks: AutofillMarks }> => {
  const undone = SIDES.filter(side => marks.filled.has(side) && !marks.hostTouched.has(side))
  const isUsernameFilled = marks.filledUsername !== '' && username === marks.filledUsername
  return {
    restored: Object.assign({}, ...undone.map(defaultServer), isUsernameFilled && { username: '' }),
    marks: {
      touched: marks.touched.difference(new Set(undone)),
      hostTouched: marks.hostTouched,
      filled: NO_MARKS.filled,
      filledUsername: '',
    },
  }
}

export const serverSource = (
  side: ServerSide,
  submitted: MailServerEndpoint,
  email: string,
  { status, domain, result }: ImapConnectDiscoveryState,
): ServerSource => {
  const isLookedUp =
    status === 'done' && result?.kind === 'custom' && domain === imapConnectEmailDomain(email)
  const found = isLookedUp ? result[side] : null
  const foundHost = found && normalizeImapHost(found.host)
  if (!foundHost?.ok || foundHost.value !== submitted.host) return 'user'
  return found?.port === submitted.port && found.tls === submitted.tls ? 'lookup' : 'lookup_edited'
}
