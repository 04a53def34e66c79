// Finds the people whom a message names.

import { angleAddressesIn } from '#shared/mail/addresses.ts'
import { displayNameOf } from '#shared/mail/recipients.ts'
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

export const pushHeaderArray = (out: ContactMention[], raw: unknown, dateMs: number, mask: number): void => {
  for (const header of listOf(raw as readonly unknown[])) {
    const person = typeof header === 'string' ? parseHeaderAddress(header) : null
    if (person) {
      out.push({ email: person.email, displayName: person.name || person.email, dateMs, sourceMask: mask })
    }
  }
}
