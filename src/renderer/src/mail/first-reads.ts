// Sends the first requests of the mail screen while its scripts still load. Its own calls are answered only when the
// page has drawn it without mail, and the rows would come a tenth of a second later.

import { callMain, callMainPlain, listenToMain } from '#renderer/core/bridge.ts'
import { parseJson, recordOf } from '#shared/outside-values.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { AggregateListRequest, CachedListRequest } from '#shared/types/mail-lists.ts'

/** The request that has last read the inbox. The next start repeats it. */
export type InboxRead = Readonly<
  | { operation: 'listFromCache'; request: CachedListRequest }
  | { operation: 'listFromCacheAggregate'; request: AggregateListRequest }
>

const STORAGE_KEY = 'vedovud.mail.inboxRead'
const ROSTER_REQUEST = { includeFolders: true }

/** The user whom the answers belong to. Null until that is known. */
let userId: string | null = null
const answers = new Map<string, Promise<IpcResult<unknown>>>()

const keyOf = (operation: string, ...args: readonly unknown[]): string => JSON.stringify([operation, ...args])

export const keepInboxRead = (ownerId: string | null, read: InboxRead): void => {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify({ ownerId, read }))
  } catch {
    // With a full storage the next start only takes a moment longer.
  }
}

export const askFirstReads = async (): Promise<void> => {
  // A push brings newer data than these answers.
  listenToMain(main => main.mail?.onAccountsUpdated(forget))
  listenToMain(main => main.mail?.onAccountsChanged(forget))
  listenToMain(main => main.auth?.onLoggedOut(forget))

  const roster = callMain(({ mail }) => mail?.listAccounts(ROSTER_REQUEST))
  answers.set(keyOf('listAccounts', ROSTER_REQUEST), roster)
  const { ownerId, read } = recordOf(parseJson(localStorage.getItem(STORAGE_KEY) ?? ''))
  if (read) askInbox(read as InboxRead)

  const signedInId = await readUserId()
  if (signedInId === ownerId) userId = signedInId
  else forget()
}

const askInbox = ({ operation, request }: InboxRead): void => {
  const answer = callMain<unknown>(({ mail }) =>
    operation === 'listFromCache' ? mail?.listFromCache(request) : mail?.listFromCacheAggregate(request),
  )
  answers.set(keyOf(operation, request), answer)
}

const forget = (): void => {
  userId = null
  answers.clear()
}

export const readUserId = async (): Promise<string | null> => {
  if (userId) return userId
  const session = await callMainPlain(main => main.auth?.getSession())
  return (session.success && (session.data?.dorovId || session.data?.email)) || null
}

/**
 * Hands out the early answer to a request, once. After the first list all others are dropped: they would bring back
 * what has left the inbox since.
 */
export const takeFirstRead = (
  operation: string,
  args: readonly unknown[],
): Promise<IpcResult<unknown>> | undefined => {
  if (!userId || answers.size === 0) return undefined
  const key = keyOf(operation, ...args)
  const answer = answers.get(key)
  if (operation.startsWith('listFromCache')) answers.clear()
  else answers.delete(key)
  return answer
}
