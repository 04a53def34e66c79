// What the mail screen reads first, asked while its scripts still load. Its own calls are answered only when the page has
// drawn it without mail, and the rows come a tenth of a second later.

import { callMain, callMainPlain, listenToMain } from '#renderer/core/bridge.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { AggregateListRequest, CachedListRequest } from '#shared/types/mail-lists.ts'
import { readStoredChoice, storeChoice } from './store/email/accounts/stored-choices.ts'

/** How the inbox was read last. The next start shows it again. */
export type InboxRead = Readonly<
  | { operation: 'listFromCache'; request: CachedListRequest }
  | { operation: 'listFromCacheAggregate'; request: AggregateListRequest }
>

const ROSTER_REQUEST = { includeFolders: true }

let userId: string | null = null
const answers = new Map<string, Promise<IpcResult<unknown>>>()

const keyOf = (operation: string, ...args: readonly unknown[]): string => JSON.stringify([operation, ...args])

export const readUserId = async (): Promise<string | null> => {
  const session = await callMainPlain(main => main.auth?.getSession())
  return (session.success && (session.data?.dorovId || session.data?.email)) || null
}

export const askFirstReads = async (): Promise<void> => {
  userId = await readUserId()
  if (!userId) return
  const roster = callMain(({ mail }) => mail?.listAccounts(ROSTER_REQUEST))
  answers.set(keyOf('listAccounts', ROSTER_REQUEST), roster)
  const inbox = readStoredChoice('inboxRead', userId) as InboxRead | null
  if (inbox) answers.set(keyOf(inbox.operation, inbox.request), askInbox(inbox))

  // Whatever is pushed is newer.
  listenToMain(main => main.mail?.onAccountsUpdated(forget))
  listenToMain(main => main.mail?.onAccountsChanged(forget))
  listenToMain(main => main.auth?.onLoggedOut(forget))
}

const askInbox = ({ operation, request }: InboxRead) =>
  callMain<unknown>(({ mail }) =>
    operation === 'listFromCache' ? mail?.listFromCache(request) : mail?.listFromCacheAggregate(request),
  )

const forget = (): void => {
  userId = null
  answers.clear()
}

/** Like an answer, it serves once. */
export const takeFirstUserId = (): string | null => {
  const known = userId
  userId = null
  return known
}

export const takeFirstRead = (
  operation: string,
  args: readonly unknown[],
): Promise<IpcResult<unknown>> | undefined => {
  if (answers.size === 0) return undefined
  const key = keyOf(operation, ...args)
  const answer = answers.get(key)
  answers.delete(key)
  return answer
}

export const keepInboxRead = (ownerId: string | null, read: InboxRead): void =>
  storeChoice('inboxRead', ownerId, read)
