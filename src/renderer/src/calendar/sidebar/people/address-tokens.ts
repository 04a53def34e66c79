// Finds the addresses in what the user types, pastes or picks to add colleagues.

import { givenNameOf } from '#renderer/components/contacts/given-name.ts'
import {
  bareAddresses,
  extractEmail as extractEmailToken,
  toPlainSeparators,
} from '#renderer/compose/typed-addresses.ts'
import { foldAddress, looksLikeEmail } from '#shared/mail/addresses.ts'

export type SuggestedPerson = Readonly<{ email: string; displayName: string; derivedName?: boolean }>

export const isAddableEmail = (text: string): boolean => looksLikeEmail(extractEmailToken(text) ?? '')

/** All addresses in the texts that can be added. */
export const addableEmailsIn = (texts: readonly string[]): readonly string[] =>
  texts.flatMap(emailsIn).filter(isAddableEmail)

/** Finds several addresses in a text such as "ann@x.test bob@x.test". */
const emailsIn = (text: string): readonly string[] => {
  const listed = bareAddresses(text)
  return listed.length > 1 ? listed : [extractEmailToken(text) ?? '']
}

/** Splits the text into finished entries and the `tail` that is still being typed. */
export const splitTokenTail = (text: string): Readonly<{ tokens: readonly string[]; tail: string }> => {
  const tokens = toPlainSeparators(text).split(/[,;\r\n]/)
  const tail = tokens.pop() ?? ''
  return { tokens, tail }
}

/** Adds addresses to the queue. Each stays where it appeared first. */
export const queueEmails = (queued: readonly string[], additions: readonly string[]): readonly string[] => [
  ...new Set([...queued, ...additions.map(foldAddress).filter(Boolean)]),
]

/** The person's real name. Null when the name was only derived from the address. */
export const suggestionRealName = (person: SuggestedPerson): string | null =>
  person.derivedName ? null : givenNameOf(person) || null
