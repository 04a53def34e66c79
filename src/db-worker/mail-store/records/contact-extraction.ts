// Finds the people whom a message names.

import { angleAddressesIn } from '#shared/mail/addresses.ts'
import { displayNameOf } from '#shared/mail/recipients.ts'
import { stripDirectionMarks } from '#shared/mail/turning-marks.ts'
import { listOf } from '#shared/outside-values.ts'
import { storedRecord } from '../core/stored-json.ts'

/** The headers in which somebody has been seen, as bits. */
export const CONTACT_SOURCE = { FROM: 1, TO: 2, CC: 4, BCC: 8 } as const

export type ContactMention = Readonly<{
  email: string
  /** The address again when the header has no name. */
  displayName: string
  /** Of the message; 0 when it has no date. */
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

/** The same from a stored row. */
export const addContactsFromEmail = (
  out: ContactMention[],
  fromAddr: string | null,
  extrasJson: string | null,
  dateMs: number,
): void => addContactsFromRecord(out, { ...storedRecord(extrasJson), from: fromAddr }, dateMs)

/** Once for each address: else one mail that names a stranger a thousand times puts them first among the suggestions. */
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

/** Outlook puts single quotes around what somebody has typed, and that is often the address once more. */
const SINGLE_QUOTED = /^'(.*)'$/s

/**
 * Empty where the name is only an address. "Ada via Dev Team" is written by Ada, but whoever answers that address writes
 * to the whole team.
 */
const nameOfOwner = (givenName: string): string => {
  const name = givenName.replace(SINGLE_QUOTED, '$1').trim()
  if (/^\S+@\S+$/.test(name)) return ''
  const [writer, ...others] = name.split(/ \(?via /)
  return writer?.trim() && others.length > 0 ? (others.at(-1) ?? '').replace(/\)$/, '').trim() : name
}
