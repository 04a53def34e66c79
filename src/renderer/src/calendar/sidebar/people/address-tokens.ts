// Whose calendars the user wants to see: addresses out of what they type, paste or pick.

import { givenNameOf } from '#renderer/components/contacts/given-name.ts'
import {
  bareAddresses,
  extractEmail as extractEmailToken,
  withPlainSeparators,
} from '#renderer/compose/typed-addresses.ts'
import { foldAddress, looksLikeEmail } from '#shared/mail/addresses.ts'

/** What a list of suggestions says of a person. */
export type SuggestedPerson = Readonly<{ email: string; displayName: string; derivedName?: boolean }>

export const isAddableEmail = (text: string): boolean => looksLikeEmail(extractEmailToken(text) ?? '')

/** Those in the texts that can be added. */
export const addableEmailsIn = (texts: readonly string[]): readonly string[] =>
  texts.flatMap(emailsIn).filter(isAddableEmail)

/** Several for a text such as "ann@x.test bob@x.test". */
const emailsIn = (text: string): readonly string[] => {
  const listed = bareAddresses(text)
  return listed.length > 1 ? listed : [extractEmailToken(text) ?? '']
}

/** The finished texts, and what is still being typed behind them. */
export const splitTokenTail = (text: string): Readonly<{ tokens: readonly string[]; tail: string }> => {
  const tokens = withPlainSeparators(text).split(/[,;\r\n]/)
  const tail = tokens.pop() ?? ''
  return { tokens, tail }
}

/** One entry an address, where it came first. */
export const queueEmails = (queued: readonly string[], additions: readonly string[]): readonly string[] => [
  ...new Set([...queued, ...additions.map(foldAddress).filter(Boolean)]),
]

/** Nothing for a name that was made from the address. */
export const suggestionRealName = (person: SuggestedPerson): string | null =>
  person.derivedName ? null : givenNameOf(person) || null
