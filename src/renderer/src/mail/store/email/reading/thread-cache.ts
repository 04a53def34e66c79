// The members of the conversations that the user has opened or unfolded.

import type { EmailRow } from '#shared/types/email.ts'
import type { EmailContext } from '../context.ts'
import type { ThreadCache } from '../state.ts'

const MAX_CACHED_THREADS = 50

export const threadCache = ({
  state,
  internal,
  user,
  generations,
  actions,
}: EmailContext<'loadLocalThreadMembers'>) => {
  const drawers = user.state<{ openThreadIds: ReadonlySet<string> }>(() => ({ openThreadIds: new Set() }))

  /** Their members are on screen: in a drawer of the list, or in the reading pane. */
  const renderedThreadIds = (): ReadonlySet<string> =>
    new Set([...drawers.openThreadIds, state.selectedThreadId].filter(id => id !== null))

  const withCachedThread = (
    cache: ThreadCache,
    threadId: string,
    members: readonly EmailRow[],
  ): ThreadCache => {
    const updated = withoutThread(cache, threadId).set(threadId, members)
    const rendered = renderedThreadIds()
    for (const [oldest, itsMembers] of updated) {
      if (updated.size <= MAX_CACHED_THREADS) break
      const isSelected = itsMembers.some(({ id }) => internal.selectedIds.has(id))
      if (oldest !== threadId && !rendered.has(oldest) && !isSelected) updated.delete(oldest)
    }
    return updated
  }

  const fillDrawer = (threadId: string): void => {
    if (state.threadMessagesCache.get(threadId)?.length) return
    const accountId = state.emails.find(row => row.threadId === threadId)?.accountId
    if (accountId) void actions.loadLocalThreadMembers(threadId, accountId)
  }

  const dropStaleDraftMark = (threadId: string): void => {
    const members = state.threadMessagesCache.get(threadId)
    const metadata = state.threadsMetadata.get(threadId)
    if (!members || !metadata?.hasDraft || members.some(({ isDraft }) => isDraft)) return
    state.threadsMetadata = new Map(state.threadsMetadata).set(threadId, { ...metadata, hasDraft: false })
  }

  return {
    /** The rendered ones, and those that have a folded row in the list window or are selected outside it. */
    listedThreadIds(): ReadonlySet<string> {
      const rows = [...state.emails, ...state.selectedRowsOutside]
      return new Set([...renderedThreadIds(), ...rows.flatMap(({ threadId }) => threadId ?? [])])
    },

    cacheThreadMembers(threadId: string, members: readonly EmailRow[]): void {
      const headers = members.map(stripBodyForCache)
      state.threadMessagesCache = withCachedThread(state.threadMessagesCache, threadId, headers)
    },
    cacheExpandedThread(threadId: string, members: readonly EmailRow[]): void {
      state.expandedThreadMembers = withCachedThread(state.expandedThreadMembers, threadId, members)
    },
    /** What is on screen keeps its lines until they are read anew: without any a drawer would close. */
    invalidateThread(threadId: string): void {
      state.expandedThreadMembers = withoutThread(state.expandedThreadMembers, threadId)
      const [member] = state.threadMessagesCache.get(threadId) ?? []
      if (member && renderedThreadIds().has(threadId))
        void actions.loadLocalThreadMembers(threadId, member.accountId)
      else state.threadMessagesCache = withoutThread(state.threadMessagesCache, threadId)
    },
    invalidateAllThreads(): void {
      generations.threadCache++
      state.threadMessagesCache = new Map()
      state.expandedThreadMembers = new Map()
      // A drawer that the next list shows again counts as newly opened, and is filled.
      drawers.openThreadIds = new Set()
    },

    /** Their conversations stay cached: an action reaches only the members that the list knows. */
    syncSelectedEmails(emailIds: ReadonlySet<string>): void {
      internal.selectedIds = emailIds
      state.selectedRowsOutside = state.selectedRowsOutside.filter(({ id }) => emailIds.has(id))
    },

    /** Takes all drawers that the list shows open. */
    syncOpenThreadDrawers(threadIds: Iterable<string>): void {
      const before = drawers.openThreadIds
      const open = new Set(threadIds)
      for (const threadId of open) if (!before.has(threadId)) fillDrawer(threadId)
      for (const threadId of before) if (!open.has(threadId)) dropStaleDraftMark(threadId)
      drawers.openThreadIds = open
    },
  }
}

const withoutThread = (cache: ThreadCache, threadId: string) =>
  new Map([...cache].filter(([cachedId]) => cachedId !== threadId))

/** The attachments stay: the list tells by them whether a row carries files. */
const stripBodyForCache = ({
  htmlBody,
  textBody,
  calendarInvitation,
  calendarData,
  ...headers
}: EmailRow): EmailRow => headers
