// Reads the messages of a conversation, from the local cache or the server, into the thread caches.

import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { LocalThreadQuery } from '#shared/types/reading.ts'
import type { EmailContext } from '../context.ts'
import type { threadAttachments } from './thread-attachments.ts'
import type { threadCache } from './thread-cache.ts'

type Members = readonly EmailRow[]
type FetchOptions = Readonly<{ folderId?: string | undefined }>
type ExpandRequest = Readonly<{ threadId: string; accountId?: string | null | undefined }>

export const threadMembers = (store: EmailContext<typeof threadCache | typeof threadAttachments>) => {
  const { state, user, mail, generations, actions } = store
  const work = user.state(() => ({
    fetchesByThread: new Map<string, Promise<Members>>(),
    sweepingAccounts: new Set<string>(),
    accountsToSweepAgain: new Set<string>(),
  }))

  /**
   * Reads a conversation from the local cache. Messages that lie only in trash or spam belong to the conversation in
   * those views alone, so an answer is valid only for the list that has asked.
   */
  const readIntoCache = async (query: Omit<LocalThreadQuery, 'folderId'>): Promise<Members> => {
    const generation = generations.threadCache
    const members = await mail.getLocalThreadMembers({ ...query, folderId: store.viewedFolder() })
    if (generation === generations.threadCache) {
      actions.cacheThreadMembers(query.threadId, members)
      updateOpenThread(query, members)
    }
    return members
  }

  /** Lists the files again after new messages have come. A load that is running has begun without them. */
  const listNewFiles = async (threadId: string, accountId: string): Promise<void> => {
    const mustRepeat = state.threadAttachmentsLoading
    await actions.loadThreadAttachments(threadId, accountId)
    const isStillOpen = state.detail?.threadId === threadId && state.detail.accountId === accountId
    if (mustRepeat && isStillOpen) await actions.loadThreadAttachments(threadId, accountId)
  }

  /** Updates the open conversation in the reading pane. A scheduled message is shown alone. */
  const updateOpenThread = ({ threadId, accountId }: LocalThreadQuery, members: Members): void => {
    const { detail, thread } = state
    const isOpen =
      !store.isScheduledView.value && detail?.threadId === threadId && detail.accountId === accountId
    if (!isOpen || !appPreferences.conversationViewEnabled || (!thread && members.length < 2)) return
    const held = new Map([...(thread ?? []), detail].map(row => [row.id, row]))
    state.thread = members.map(member => {
      const known = held.get(member.id)
      // The new record lacks the body.
      return known ? { ...known, unread: member.unread, isStarred: member.isStarred } : member
    })
    if (members.some(({ id }) => !held.has(id))) void listNewFiles(threadId, accountId)
  }

  /** Reads a conversation into the cache. After a failure the cache stays as it was. */
  const loadLocalThreadMembers = async (threadId: string, accountId: string): Promise<void> => {
    if (threadId && accountId)
      await readIntoCache({ threadId, accountId, headersOnly: true }).catch(() => null)
  }

  const refreshCachedThreads = async (accountId: string): Promise<void> => {
    const { sweepingAccounts, accountsToSweepAgain } = work
    if (!accountId) return
    if (sweepingAccounts.has(accountId)) {
      accountsToSweepAgain.add(accountId)
      return
    }
    sweepingAccounts.add(accountId)
    const cached = [...state.threadMessagesCache].filter(([, [first]]) => first?.accountId === accountId)
    const cachedIds = new Set(cached.map(([threadId]) => threadId))
    const listedIds = cachedIds.intersection(actions.listedThreadIds())
    // Kept as they are, they would show their old messages when the list's window comes back to them.
    for (const threadId of cachedIds.difference(listedIds)) actions.forgetThread(threadId)
    await Promise.all([...listedIds].map(threadId => loadLocalThreadMembers(threadId, accountId)))
    sweepingAccounts.delete(accountId)
    if (accountsToSweepAgain.delete(accountId)) void refreshCachedThreads(accountId)
  }

  /** Reads a conversation from the server, with the bodies. Rejects when the server or the cache cannot be read. */
  const fetchThreadMembers = (
    threadId: string,
    accountId: string,
    options: FetchOptions = {},
  ): Promise<Members> => {
    if (!store.findAccount(accountId)) return Promise.resolve([])
    const { fetchesByThread } = work
    const running = fetchesByThread.get(threadId)
    if (running) return running
    const fetch = readFromServer(threadId, accountId, options).finally(() => {
      fetchesByThread.delete(threadId)
      publishLoadingThreads()
    })
    fetchesByThread.set(threadId, fetch)
    publishLoadingThreads()
    return fetch
  }

  const readFromServer = async (
    threadId: string,
    accountId: string,
    { folderId }: FetchOptions,
  ): Promise<Members> => {
    const isSameUser = user.fence()
    // The server's answer lacks messages that only this device has, such as drafts. The cache then has both.
    await mail.listThreadMessages({ threadId, accountId, folderId })
    return isSameUser() ? readIntoCache({ threadId, accountId }) : []
  }

  const publishLoadingThreads = (): void => {
    state.threadLoadingIds = new Set(work.fetchesByThread.keys())
  }

  const expandThread = async ({ threadId, accountId }: ExpandRequest): Promise<void> => {
    const ownerId = accountId || store.activeAccount.value?.id
    if (!ownerId) return
    const generation = generations.threadCache
    void loadLocalThreadMembers(threadId, ownerId)
    const members = await fetchThreadMembers(threadId, ownerId).catch(() => [])
    if (members.length > 0 && generation === generations.threadCache)
      actions.cacheExpandedThread(threadId, members)
  }

  return { loadLocalThreadMembers, refreshCachedThreads, fetchThreadMembers, expandThread }
}
