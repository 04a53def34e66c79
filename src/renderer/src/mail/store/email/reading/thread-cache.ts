// Caches the messages of the conversations that the user has opened or unfolded.

import type { EmailRow } from '#shared/types/email.ts'
import type { EmailContext } from '../context.ts'
import type { ThreadCache } from '../state.ts'

const MAX_CACHED_THREADS = 50

export const threadCache = ({ state, internal, generations }: EmailContext) => {
  /** The conversations whose messages are on screen: in a drawer of the list, or in the reading pane. */
  const renderedThreadIds = (): ReadonlySet<string> =>
    new Set([...internal.openThreadIds, state.selectedThreadId].filter(id => id !== null))

  const addThread = (cache: ThreadCache, threadId: string, members: readonly EmailRow[]): ThreadCache => {
    const updated = removeThread(cache, threadId).set(threadId, members)
    const rendered = renderedThreadIds()
    for (const [oldest, itsMembers] of updated) {
      if (updated.size <= MAX_CACHED_THREADS) break
      const isSelected = itsMembers.some(({ id }) => internal.selectedIds.has(id))
      if (oldest !== threadId && !rendered.has(oldest) && !isSelected) updated.delete(oldest)
    }
    return updated
  }

  return {
    renderedThreadIds,

    /** The conversations on screen, and those that have a folded row in the list window or are selected outside it. */
    listedThreadIds(): ReadonlySet<string> {
      const rows = [...state.emails, ...state.selectedRowsOutside]
      return new Set([...renderedThreadIds(), ...rows.flatMap(({ threadId }) => threadId ?? [])])
    },

    cacheThreadMembers(threadId: string, members: readonly EmailRow[]): void {
      const headers = members.map(stripBodyForCache)
      state.threadMessagesCache = addThread(state.threadMessagesCache, threadId, headers)
    },
    cacheExpandedThread(threadId: string, members: readonly EmailRow[]): void {
      state.expandedThreadMembers = addThread(state.expandedThreadMembers, threadId, members)
    },
    forgetThread(threadId: string): void {
      state.expandedThreadMembers = removeThread(state.expandedThreadMembers, threadId)
      state.threadMessagesCache = removeThread(state.threadMessagesCache, threadId)
    },
    invalidateAllThreads(): void {
      generations.threadCache++
      state.threadMessagesCache = new Map()
      state.expandedThreadMembers = new Map()
      // A drawer that the next list shows again counts as newly opened, and is filled.
      internal.openThreadIds = new Set()
    },

    /** Notes the selected messages. Their conversations stay cached, as actions only change known messages. */
    syncSelectedEmails(emailIds: ReadonlySet<string>): void {
      internal.selectedIds = emailIds
      state.selectedRowsOutside = state.selectedRowsOutside.filter(({ id }) => emailIds.has(id))
    },
  }
}

export const removeThread = (cache: ThreadCache, threadId: string) =>
  new Map([...cache].filter(([cachedId]) => cachedId !== threadId))

/** Drops the bodies. The attachments stay: the list tells by them whether a row carries files. */
const stripBodyForCache = ({
  htmlBody,
  textBody,
  calendarInvitation,
  calendarData,
  ...headers
}: EmailRow): EmailRow => headers
