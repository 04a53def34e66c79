// Loads the conversations that the list shows unfolded, and reads them again when they have changed.

import type { EmailContext } from '../context.ts'
import type { threadCache } from './thread-cache.ts'
import { removeThread } from './thread-cache.ts'
import type { threadMembers } from './thread-members.ts'

export const threadDrawers = ({
  state,
  internal,
  actions,
}: EmailContext<typeof threadCache | typeof threadMembers>) => {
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
    /**
     * Drops a changed conversation from the cache. One that is on screen keeps its lines until they are read again:
     * without any a drawer would close.
     */
    invalidateThread(threadId: string): void {
      const [member] = state.threadMessagesCache.get(threadId) ?? []
      if (!member || !actions.renderedThreadIds().has(threadId)) {
        actions.forgetThread(threadId)
        return
      }
      state.expandedThreadMembers = removeThread(state.expandedThreadMembers, threadId)
      void actions.loadLocalThreadMembers(threadId, member.accountId)
    },

    /** Notes which conversations the list shows unfolded. */
    syncOpenThreadDrawers(threadIds: Iterable<string>): void {
      const before = internal.openThreadIds
      const open = new Set(threadIds)
      for (const threadId of open) if (!before.has(threadId)) fillDrawer(threadId)
      for (const threadId of before) if (!open.has(threadId)) dropStaleDraftMark(threadId)
      internal.openThreadIds = open
    },
  }
}
