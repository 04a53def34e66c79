// Builds the rows of the suggestion list: names, filters, merges and highlights them.

import { addressDisplayName } from '#renderer/core/html/mentions.ts'
import { accountDisplayEmail, isImapAccountId } from '#shared/mail/account-ids.ts'
import { bareAddressOf, isNoReplyAddress, looksLikeEmail } from '#shared/mail/addresses.ts'
import { textOf } from '#shared/outside-values.ts'
import { containsTyped, stripAccents } from '#shared/text/plain-letters.ts'
import type { Account } from '#shared/types/account.ts'
import type { FoundContact } from '#shared/types/contacts.ts'

export type ContactSuggestion = Readonly<{
  email: string
  displayName: string
  photoUrl?: string | null
  /** Where the row is from: "account", "local", "remote", or the host's own word for its participants. */
  source?: string
  /** True when the name was made from the address. */
  derivedName?: boolean
}>

export type SuggestedAccount = Pick<Account, 'id' | 'email' | 'name' | 'avatar'> &
  Partial<Pick<Account, 'displayEmail' | 'senderName'>>

type Rows = readonly ContactSuggestion[]

const keyOf = ({ email }: Pick<ContactSuggestion, 'email'>): string => email.toLowerCase()

const contactDisplayLabel = (name: string, address: string) => {
  const given = textOf(name).trim()
  return given && !given.includes('@')
    ? { displayName: given, derivedName: false }
    : { displayName: addressDisplayName(address) || address, derivedName: true }
}

export const toSuggestion = (
  { email, displayName, photoUrl }: FoundContact,
  source: string,
): ContactSuggestion => ({
  email,
  ...contactDisplayLabel(displayName, email),
  photoUrl: photoUrl || null,
  source,
})

export const isDerivedName = ({ derivedName, displayName, email }: ContactSuggestion): boolean =>
  derivedName ?? (displayName === email || displayName === email.split('@', 1)[0])

/** The rows above the contacts: the host's participants, then the user's own accounts. */
export const buildPinnedRows = (
  query: string,
  participants: Rows,
  accounts: readonly SuggestedAccount[],
): Rows => [
  ...filterRows(participants, query),
  ...accounts
    .map(account => ({
      email: accountDisplayEmail(account),
      displayName: ownerNameOf(account),
      photoUrl: account.avatar,
    }))
    .filter(({ email, displayName }) => email && containsQuery([email, displayName], query))
    .map(owner => toSuggestion(owner, 'account')),
]

/**
 * The name of the account's owner. An IMAP account itself is named after its provider, and the message would go to
 * "iCloud Mail".
 */
const ownerNameOf = ({ id, name, senderName }: SuggestedAccount): string =>
  isImapAccountId(id) ? textOf(senderName) : name

export const filterRows = (rows: Rows, query: string): Rows =>
  rows.filter(({ email, displayName }) => containsQuery([email, displayName], query))

const containsQuery = (texts: readonly string[], query: string): boolean =>
  texts.some(text => containsTyped(textOf(text), query))

/**
 * Adds the contacts below the pinned rows. People come before the services that write in their name, however often
 * those do, because Enter takes the first row.
 */
export const appendLocalContacts = (pinned: Rows, contacts: readonly FoundContact[]): Rows => {
  const listed = new Set(pinned.map(keyOf))
  const others = contacts
    .filter(contact => !listed.has(keyOf(contact)))
    .toSorted((one, other) => Number(isService(one)) - Number(isService(other)))
  return [...pinned, ...others.map(contact => toSuggestion(contact, 'local'))]
}

/**
 * Whether an address is surely a service's: what stands in brackets is written like a name, as in "Ada (Tracker)". User
 * names are written small or in capitals, as in "Mary Smith (MS2345)".
 */
const isService = (contact: FoundContact): boolean =>
  writesForOthers(contact) &&
  (isNoReplyAddress(contact.email) || /\(\p{Lu}\p{Ll}[^()]*\)$/u.test(contact.displayName))

/**
 * Whether an address writes in the name of others, such as "Ada (Tracker)" at tracker@example.com. Some companies name
 * people in this form too, as "Ada Berg (aberg)": their user names are made from their names.
 */
export const writesForOthers = ({ email, displayName }: FoundContact): boolean => {
  if (isNoReplyAddress(email)) return true
  const [mailbox = ''] = email.toLowerCase().split('@', 1)
  const [writer, rest] = displayName.toLowerCase().split(`(${mailbox})`)
  const words = writer?.normalize('NFC').match(/[\p{L}\p{M}]{2,}/gu) ?? []
  return rest === '' && !words.flatMap(spellInAddress).some(word => mailbox.includes(word))
}

const VOWELS: Readonly<Record<string, string>> = { ä: 'ae', ö: 'oe', ü: 'ue', ø: 'oe', å: 'aa' }

/** The spellings of a name in addresses: Müller is "muller" in one company and "mueller" in another. */
const spellInAddress = (word: string): readonly string[] => [
  word,
  stripAccents(word),
  stripAccents(word.replace(/[äöüøå]/g, letter => VOWELS[letter] ?? letter)),
]

/**
 * Merges the rows to one for each address. The directory adds people at the end, and fills in what a local row lacks.
 */
export const mergeSuggestions = (local: Rows, remote: Rows, excludedEntries: readonly string[]): Rows => {
  const rows = new Map(local.map(row => [keyOf(row), row]))
  for (const row of remote) {
    const known = rows.get(keyOf(row))
    rows.set(keyOf(row), known ? completeRow(known, row) : row)
  }
  for (const entry of excludedEntries) rows.delete(bareAddressOf(entry))
  return [...rows.values()]
}

/**
 * Narrows the rows once a whole address is typed: to the person who has it, or else to those whose addresses begin with
 * it. Otherwise Enter would pick "joann@x.com" or "ann@x.com.au" for somebody who has typed "ann@x.com".
 */
export const selectRowsForTypedAddress = (rows: Rows, query: string): Rows => {
  if (!looksLikeEmail(query)) return rows
  const typed = query.trim().toLowerCase()
  const owner = rows.find(row => keyOf(row) === typed)
  if (owner) return [owner]
  return WHOLE_DOMAIN.test(typed) ? [] : rows.filter(row => keyOf(row).startsWith(typed))
}

/**
 * Endings after which no more of a domain follows. After any other word, as in "ann@cs.uni", it can go on, and after
 * ".co" it mostly does.
 */
const WHOLE_DOMAIN = /\.(?:com|edu|gov|net|org)$/

const completeRow = (known: ContactSuggestion, remote: ContactSuggestion): ContactSuggestion => {
  const lacksName = !known.displayName || isDerivedName(known)
  const name = lacksName && { displayName: remote.displayName, derivedName: isDerivedName(remote) }
  return { ...known, ...name, photoUrl: known.photoUrl || remote.photoUrl || null }
}

/** Cuts a text into pieces that match or not. They are drawn as text: a name is never markup. */
export const highlightMatch = (
  text: string,
  query: string,
): readonly Readonly<{ text: string; isMatch: boolean }>[] => {
  if (!query || query.length > text.length) return [{ text, isMatch: false }]
  return text
    .split(new RegExp(`(${RegExp.escape(query)})`, 'i'))
    .map((piece, index) => ({ text: piece, isMatch: index % 2 === 1 }))
    .filter(piece => piece.text)
}
