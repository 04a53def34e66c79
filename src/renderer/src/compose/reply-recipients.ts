// Who gets a reply, and who takes part in a message.

import {
  addressSet,
  angleAddressesIn,
  bareAddressOf,
  isCalendarAddress,
  isFromSelf,
} from '#shared/mail/addresses.ts'
import { splitAddressList, splitAtSeparators, stripDisplayQuotes } from '#shared/mail/recipients.ts'
import { listOf, textOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'

type Origin = Partial<Pick<EmailRow, 'from' | 'replyTo' | 'to' | 'cc'>>

export type RecipientSet = Readonly<Record<'to' | 'cc' | 'bcc', readonly string[]>>

export type Participant = Readonly<{ email: string; displayName: string }>

type ReplyRequest = Readonly<{ origin: Origin; selfAddrs: readonly string[]; mode: 'reply' | 'replyAll' }>

const CLOSING_ADDRESS = /<([^<>]*)>$/

/**
 * The recipients of a reply. A plain reply to the user's own message goes back to the user. A reply to all leaves out
 * the user and meeting rooms.
 */
export const buildReplyRecipients = ({ origin, selfAddrs, mode }: ReplyRequest): RecipientSet => {
  const senders = resolveSenderEntries(origin)
  if (mode === 'reply') return { to: dedupeEntries(senders, []), cc: [], bcc: [] }
  const isWritten = (entry: string) => !isFromSelf(entry, selfAddrs) && !isCalendarAddress(entry)
  // One text can name several people.
  const listWritten = (entries: Origin['to']) =>
    dedupeEntries(listOf(entries).flatMap(splitAddressList).filter(isWritten), [])
  const originTo = listWritten(origin.to)
  const to = [...dedupeEntries(senders.filter(isWritten), originTo), ...originTo]
  const cc = listWritten(origin.cc)
  // The message was a note to oneself.
  if (to.length + cc.length === 0) return { to: dedupeEntries(senders, []), cc, bcc: [] }
  return { to, cc, bcc: [] }
}

const resolveSenderEntries = ({ replyTo, from }: Origin): readonly string[] => {
  const replyAddresses = [replyTo ?? []].flat().flatMap(splitAddressList)
  // Some web forms write "undefined" as the address for replies, and an answer to that would have no recipient.
  return replyAddresses.some(bareAddressOf) ? replyAddresses : splitAddressList(from)
}

/** The first entry of each address that is not left out. */
const dedupeEntries = (entries: readonly string[], leftOut: readonly string[]): readonly string[] => {
  const seen = new Set(leftOut.map(bareAddressOf))
  return entries.filter(entry => {
    const address = bareAddressOf(entry)
    if (!address || seen.has(address)) return false
    seen.add(address)
    return true
  })
}

/**
 * Whether the user has added anybody who had no part in the answered message. For a reopened draft, `origin` is the
 * draft itself.
 */
export const hasAddedPeople = ({ to, cc, bcc }: RecipientSet, origin: Origin): boolean => {
  const known = addressSet(
    [origin.from, ...[origin.replyTo ?? []].flat(), ...listOf(origin.to), ...listOf(origin.cc)].flatMap(
      splitAddressList,
    ),
  )
  return !addressSet([...to, ...cc, ...bcc]).isSubsetOf(known)
}

/**
 * The group to which an answer is posted. Null when the user has added somebody: the answer then goes by mail, because
 * a post would not reach them.
 */
export const resolvePostGroupId = (
  recipients: RecipientSet,
  origin: (Origin & Pick<EmailRow, 'groupId'>) | null | undefined,
): string | null => (origin?.groupId && !hasAddedPeople(recipients, origin) ? origin.groupId : null)

/** The address to add to Cc so that a reply that leaves as ordinary mail still reaches its group. */
export const resolveGroupReplyCcTopUp = ({
  groupEmail,
  to,
  cc,
  bcc,
}: RecipientSet & Readonly<{ groupEmail: string | null | undefined }>): string | null => {
  const group = bareAddressOf(groupEmail)
  return group && ![...to, ...cc, ...bcc].map(bareAddressOf).includes(group) ? group : null
}

export const parseOne = (recipient: string | null | undefined): Participant | null => {
  const text = textOf(recipient).trim()
  const brackets = CLOSING_ADDRESS.exec(text)
  const email = (brackets?.[1] ?? text).trim().replace(/^mailto:/i, '')
  if (!email.includes('@')) return null
  const name = stripDisplayQuotes(text.slice(0, brackets?.index ?? 0))
  return { email, displayName: name.toLowerCase() === email.toLowerCase() ? '' : name }
}

/**
 * Everybody in a message: the sender, then To, then Cc. Each person comes once, under the first name that any entry
 * gives them.
 */
export const threadParticipants = (
  origin: Origin | null | undefined,
  excluded: readonly string[] = [],
): readonly Participant[] => {
  if (!origin) return []
  const recipients = [...listOf(origin.to), ...listOf(origin.cc)].flatMap(splitAddressList)
  const participants = new Map<string, Participant>()
  for (const person of [...resolveSenderEntries(origin), ...recipients].map(parseOne)) {
    if (!person || isFromSelf(person.email, excluded)) continue
    const key = person.email.toLowerCase()
    const known = participants.get(key) ?? person
    participants.set(key, { ...known, displayName: known.displayName || person.displayName })
  }
  return [...participants.values()]
}

/** Splits recipients as the assistant proposes them into addresses, and names for which it knows none. */
export const splitAddressMetadata = (
  text: string | null | undefined,
): Readonly<{ emails: readonly string[]; names: readonly string[] }> => {
  const pieces = splitAtSeparators(textOf(text))
    .map(piece => angleAddressesIn(piece)[0]?.address ?? /<([^<>]*)>/.exec(piece)?.[1] ?? piece)
    .map(stripDisplayQuotes)
    .filter(Boolean)
  return {
    emails: pieces.filter(piece => piece.includes('@')),
    names: pieces.filter(piece => !piece.includes('@')),
  }
}

/** What a greeting would call the first recipient: "ada" for ada.lovelace@example.org. */
export const extractFirstRecipientName = (recipients: readonly string[]): string => {
  const entry = textOf(recipients[0]).trim()
  const brackets = CLOSING_ADDRESS.exec(entry)
  const name = entry
    .slice(0, brackets?.index ?? 0)
    .trim()
    .replace(/^["']|["']$/g, '')
    .trim()
  if (name) return name
  const address = brackets?.[1]?.trim() ?? entry
  const atSign = address.indexOf('@')
  return atSign > 0 ? address.slice(0, atSign).replace(/[._].*/s, '') : entry
}
