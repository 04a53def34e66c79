// Finds the people whom a message names.

import { angleAddressesIn } from '#shared/mail/addresses.ts'
import { stripDirectionMarks } from '#shared/mail/direction-marks.ts'
import { displayNameOf } from '#shared/mail/recipients.ts'
import { listOf } from '#shared/outside-values.ts'
import { storedRecord } from '../core/stored-json.ts'

/** The headers in which a person was found, as bits. */
export const CONTACT_SOURCE = { FROM: 1, TO: 2, CC: 4, BCC: 8 } as const

export type ContactMention = Readonly<{
  email: string
  /** The address if the header has no name. */
  displayName: string
  /** Date of the message; 0 when it has none. */
  dateMs: number
  sourceMask: number
}>

type Recipients = Readonly<{ to?: unknown; cc?: unknown; bcc?: unknown }>

export const parseHeaderAddress = (raw: string): Readonly<{ name: string; email: string }> | null => {
  const [inBrackets] = angleAddressesIn(raw)
  if (inBrackets) return { name: displayNameOf(raw), email: inBrackets.address }
  const email = raw.trim()
  return email.includes('@') && !/[<>]/.test(email) ? { name: '', email } : null
}

export const addContactsFromRecord = (
  out: ContactMention[],
  email: Recipients & Readonly<{ from?: unknown }>,
  dateMs: number,
): void => {
  pushHeaderArray(out, [email.from], dateMs, CONTACT_SOURCE.FROM)
  pushHeaderArray(out, email.to, dateMs, CONTACT_SOURCE.TO)
  pushHeaderArray(out, email.cc, dateMs, CONTACT_SOURCE.CC)
  pushHeaderArray(out, email.bcc, dateMs, CONTACT_SOURCE.BCC)
}

/** Adds the people of a stored row. */
export const addContactsFromEmail = (
  out: ContactMention[],
  fromAddr: string | null,
  extrasJson: string | null,
  dateMs: number,
): void => addContactsFromRecord(out, { ...storedRecord(extrasJson), from: fromAddr }, dateMs)

/**
 * Adds the people of a header, each address once: otherwise a mail that names a stranger a thousand times
 * would put them first among the suggestions.
 */
export const pushHeaderArray = (out: ContactMention[], raw: unknown, dateMs: number, mask: number): void => {
  const named = new Set<string>()
  for (const header of listOf(raw as readonly unknown[])) {
    const person = typeof header === 'string' ? parseHeaderAddress(stripDirectionMarks(header)) : null
    const address = person?.email.toLowerCase() ?? ''
    if (!person || named.has(address)) continue
    named.add(address)
    const displayName = nameOfOwner(person.name) || person.email
    out.push({ email: person.email, displayName, dateMs, sourceMask: mask })
  }
}

/** Outlook puts single quotes around a name that somebody has typed, which is often the address once more. */
const SINGLE_QUOTED = /^'(.*)'$/s

/**
 * Returns the name of the person or list that owns the address, or an empty text where the name is only an
 * address. "Ada via Dev Team" is written by Ada, but a reply to that address goes to the whole team.
 */
const nameOfOwner = (givenName: string): string => {
  const name = givenName.replace(SINGLE_QUOTED, '$1').trim()
  if (/^\S+@\S+$/.test(name)) return ''
  const [writer, ...others] = name.split(/ \(?via /)
  return writer?.trim() && others.length > 0 ? (others.at(-1) ?? '').replace(/\)$/, '').trim() : name
}
