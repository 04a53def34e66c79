// Reads and writes recipients as address headers have them: a bare address, or a display name and the
// address in angle brackets.

import { textOf } from '#shared/outside-values.ts'
import { angleAddressesIn, bareAddressOf } from './addresses.ts'
import { colorOfContact, initialOfName } from './contact-marks.ts'
import { stripDirectionMarks } from './direction-marks.ts'
import { forEachHeaderMark, isQuoted } from './header-quotes.ts'

const NEEDS_QUOTES = /[()<>[\]:;@\\,."]/

export const quoteDisplayName = (name: string): string => `"${textOf(name).replace(/["\\]/g, '\\$&')}"`

export const stripDisplayQuotes = (name: string | null | undefined): string => {
  const text = textOf(name).trim()
  return isQuoted(text) ? text.slice(1, -1).replace(/\\(.)/gs, '$1') : text
}

/** Returns the name in front of an address, or an empty text for a bare address. */
export const displayNameOf = (recipient: string | null | undefined): string => {
  const [address] = angleAddressesIn(recipient)
  return address ? stripDisplayQuotes(textOf(recipient).slice(0, address.start)) : ''
}

export const formatRecipient = (
  name: string | null | undefined,
  address: string | null | undefined,
): string => {
  const shownName = stripDirectionMarks(textOf(name)).trim()
  const bareAddress = textOf(address).trim()
  if (!shownName || !bareAddress) return shownName || bareAddress
  // Outlook writes 'ann@example.com' as the name of somebody whom it does not know.
  const plainName = stripDisplayQuotes(shownName).replace(/^'(.*)'$/s, '$1')
  if (plainName.toLowerCase() === bareAddress.toLowerCase()) return bareAddress
  const needsQuotes = NEEDS_QUOTES.test(shownName) && !isQuoted(shownName)
  return `${needsQuotes ? quoteDisplayName(shownName) : shownName} <${bareAddress}>`
}

export type ParsedContact = Readonly<{
  /** Where mail goes, in the letter case in which it came. Empty when there is no address. */
  address: string
  /** For display only: without marks that change the direction of writing. */
  shownAddress: string
  /** Name to show. A bare address is its own name. */
  name: string
  hasDistinctName: boolean
  color: string
  initial: string
}>

export const parseContact = (recipient: string | null | undefined): ParsedContact => {
  const { address, name } = readContact(recipient)
  const shownAddress = stripDirectionMarks(address)
  return {
    address,
    shownAddress,
    name,
    hasDistinctName: name.toLowerCase() !== shownAddress.toLowerCase(),
    color: colorOfContact(address.toLowerCase() || name),
    initial: initialOfName(name),
  }
}

/** Returns what to show of somebody whose name and address are stored apart. */
export const personLabel = (name: string | null | undefined, address: string | null | undefined): string =>
  stripDirectionMarks(name?.trim() || address?.trim() || '')

/** Returns the name that a list shows for a sender. */
export const senderLabel = (from: string | null | undefined): string => readContact(from).name

/**
 * Leaves out colour and initial, which take longer than the rest: a list names the senders of all its lines
 * at each change.
 */
const readContact = (recipient: string | null | undefined): Pick<ParsedContact, 'address' | 'name'> => {
  const text = textOf(recipient).trim()
  const [inBrackets] = angleAddressesIn(text)
  const address = inBrackets?.address ?? (bareAddressOf(text) && text)
  const givenName = address ? displayNameOf(text) : stripDisplayQuotes(text)
  return { address, name: stripDirectionMarks(givenName || address) }
}

/** Splits at commas and semicolons outside quotes and angle brackets. */
export const splitAtSeparators = (list: string): readonly string[] => {
  const pieces: string[] = []
  let start = 0
  let isInBrackets = false
  const cutAt = (end: number): void => {
    const piece = list.slice(start, end).trim()
    if (piece) pieces.push(piece)
    start = end + 1
  }
  forEachHeaderMark(list, (mark, at) => {
    if (mark === '<') isInBrackets = true
    else if (mark === '>') isInBrackets = false
    else if (!isInBrackets) cutAt(at)
  })
  cutAt(list.length)
  return pieces
}

/**
 * Names that mailing lists write for a sender, such as "'ada@example.org' via Sales, EMEA
 * <sales@example.org>".
 */
const SENDER_VIA_LIST = /^'\S+@\S+' [^\s(]/

/**
 * Splits the recipients of a header or an input field. A piece without an address is the first half of a
 * name that an unquoted comma has split ("Lovelace, Ada <ada@example.org>", "Ada @ Engines, Inc
 * <ada@example.org>"); it joins the next piece with an address.
 */
export const splitAddressList = (list: string | null | undefined): readonly string[] => {
  const recipients: string[] = []
  let nameParts: string[] = []
  for (const piece of splitAtSeparators(textOf(list))) {
    const [angle] = angleAddressesIn(piece)
    if (!/\S@|^@\S/.test(piece) || (!angle && SENDER_VIA_LIST.test(piece))) {
      nameParts.push(piece)
      continue
    }
    const name = angle ? piece.slice(0, angle.start).trim() : ''
    if (angle && nameParts.length > 0) {
      const fullName = [...nameParts, name].filter(Boolean).join(', ')
      recipients.push(`${quoteDisplayName(fullName)} ${piece.slice(angle.start, angle.end)}`)
    } else if (angle && NEEDS_QUOTES.test(name) && !isQuoted(name)) {
      recipients.push(formatRecipient(name, angle.address))
    } else recipients.push(moveNameToFront(piece))
    nameParts = []
  }
  return recipients
}

/**
 * Moves a name from behind the address to the front. Servers that write mail themselves still use
 * "root@example.org (Cron Daemon)". Several recipients in one text stay as they are.
 */
export const moveNameToFront = (recipient: string): string => {
  const open = recipient.indexOf('(')
  const address = recipient.slice(0, open)
  const name = recipient.slice(open + 1)
  const isBehind = open > 0 && !address.includes('<') && !/[<@]/.test(name) && bareAddressOf(address) !== ''
  return isBehind ? formatRecipient(name.trim().replace(/\)$/, ''), address) : recipient
}
