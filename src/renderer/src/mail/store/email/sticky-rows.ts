// Keeps rows in a filtered list. A row that the user reads in a list of unread mail, or unflags in one of flagged
// mail, must not vanish under the pointer. Every read of the list names these rows, and the main process keeps them
// in its answer.

import { MAX_STICKY_IDS } from '#shared/mail/limits.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { EmailContext } from './context.ts'

export const stickyRows = ({ state, log }: EmailContext) => {
  const pinSticky = (emailId: string, threadId: string | null): void => {
    const emailIds = new Set(state.unreadStickyEmailIds).add(emailId)
    const threadIds = new Set(state.unreadStickyThreadIds)
    if (threadId) threadIds.add(threadId)
    const evictedEmails = evictBeyondCap(emailIds, state.emails, 'id')
    const evictedThreads = evictBeyondCap(threadIds, state.emails, 'threadId')
    state.unreadStickyEmailIds = emailIds
    state.unreadStickyThreadIds = threadIds
    if (evictedEmails + evictedThreads === 0) return
    log.info(
      `[EmailStore] unread sticky evicted email_ids:${evictedEmails} thread_ids:${evictedThreads} cap:${MAX_STICKY_IDS}`,
    )
  }

  return {
    /** Call these two before the change. */
    noteUnreadStickyRead(emailId: string, threadId: string | null): void {
      if (state.activeFilter === 'unread') pinSticky(emailId, threadId)
    },
    noteFlaggedStickyUnflag(emailId: string, threadId: string | null): void {
      if (state.filterFlagged) pinSticky(emailId, threadId)
    },
    clearUnreadStickySession(): void {
      state.unreadStickyEmailIds = new Set()
      state.unreadStickyThreadIds = new Set()
    },
  }
}

/** Removes surplus ids, the oldest first, but those in the list window last. Returns how many were removed. */
const evictBeyondCap = (
  ids: Set<string>,
  listWindow: readonly EmailRow[],
  key: 'id' | 'threadId',
): number => {
  const excess = ids.size - MAX_STICKY_IDS
  if (excess <= 0) return 0
  const idsInWindow = new Set(listWindow.map(row => row[key]))
  const byUrgency = [...ids].sort(
    (one, other) => Number(idsInWindow.has(one)) - Number(idsInWindow.has(other)),
  )
  for (const id of byUrgency.slice(0, excess)) ids.delete(id)
  return excess
}
