// Finds the address of a recipient whom the assistant knows by name only, if the name can mean just one person.

import { callMain } from '#renderer/core/bridge.ts'
import { simplifyLetters, stripAccents } from '#shared/text/plain-letters.ts'
import type { FoundContact } from '#shared/types/contacts.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { writesForOthers } from '../../recipients/suggestion-rows.ts'

const MAX_FOUND = 8

/** Null when nobody or several people are found, and when a search fails. */
export const resolveAiRecipientName = async (
  name: string,
  accountIds: readonly string[],
): Promise<string | null> => {
  const query = name.trim()
  if (!query) return null
  const directories = accountIds.length > 0 ? accountIds : undefined
  const answers = await Promise.all([
    callMain(main => main.mail?.searchContacts({ prefix: query, limit: MAX_FOUND })),
    callMain(main => main.mail?.searchContactsRemote({ query, accountIds: directories, limit: MAX_FOUND })),
  ])
  const found = answers.map(listFound)
  const names = new Map<string, string>()
  const isSomebodyElse = createPartialNameTest(query)
  for (const contact of found.flat()) {
    const { email, displayName } = contact
    if (writesForOthers(contact) || isSomebodyElse(contact)) continue
    const address = email.toLowerCase()
    if (!names.has(address)) names.set(address, displayName)
  }
  const [only, ...others] = names.keys()
  const mayHaveMore = found.some(({ length }) => length >= MAX_FOUND)
  if (only !== undefined && others.length === 0 && !mayHaveMore) return only
  const namesakes = [...names].filter(([, given]) => given.trim().toLowerCase() === query.toLowerCase())
  return namesakes.length === 1 ? (namesakes[0]?.[0] ?? null) : null
}

const LETTER = '[\\p{Script=Latin}\\p{Script=Cyrillic}\\p{Script=Greek}]'

/**
 * Tells whether a contact only has the letters of the name inside other words: "Martina" for "Tina", or "Ann Leeds" for
 * "Ann Lee". Names in scripts without blanks may well begin and end inside a word, and an initial stands for a last
 * name.
 */
const createPartialNameTest = (query: string) => {
  const name = simplifyLetters(query.toLowerCase())
  const lastName = /\s(\S{2,})$/.exec(name)?.[1]
  const wordStart = new RegExp(`(?<!${LETTER})${RegExp.escape(name)}`, 'u')
  const wordEnd = new RegExp(`${RegExp.escape(lastName ?? '')}(?!${LETTER})`, 'u')
  return ({ email, displayName }: FoundContact): boolean => {
    const texts = [email.toLowerCase(), simplifyLetters(displayName.toLowerCase()), stripAccents(displayName)]
    const isCut = (part: string, whole: RegExp) =>
      texts.some(text => text.includes(part)) && !texts.some(text => whole.test(text))
    return isCut(name, wordStart) || (lastName !== undefined && isCut(lastName, wordEnd))
  }
}

const listFound = (answer: IpcResult<readonly FoundContact[]>): readonly FoundContact[] =>
  answer.success ? answer.data : []
