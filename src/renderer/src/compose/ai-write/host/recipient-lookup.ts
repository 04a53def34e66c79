// The assistant can know a recipient by name only. Here the name becomes an address, if it can only mean one person.

import { callMain } from '#renderer/core/bridge.ts'
import type { FoundContact } from '#shared/types/contacts.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'

const MAX_FOUND = 8

/** A search that fails has found nobody. */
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
  const names = new Map<string, string>()
  for (const { email, displayName } of answers.flatMap(listFound)) {
    const address = email.toLowerCase()
    if (!names.has(address)) names.set(address, displayName)
  }
  const [only, ...others] = names.keys()
  if (only === undefined || others.length === 0) return only ?? null
  const namesakes = [...names].filter(([, found]) => found.trim().toLowerCase() === query.toLowerCase())
  return namesakes.length === 1 ? (namesakes[0]?.[0] ?? null) : null
}

const listFound = (answer: IpcResult<readonly FoundContact[]>): readonly FoundContact[] =>
  answer.success ? answer.data : []
