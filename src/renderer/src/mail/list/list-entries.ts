// Builds the lines of the list: one for each row, and one more for each message of an open conversation.

import type { EmailRow } from '#shared/types/email.ts'
import { sortNewestFirst } from './grouping-rules.ts'
import type { ListEntry, SelectedThreadContext, ThreadRow } from './list-types.ts'
import {
  type Conversations,
  cachedMembers,
  rowIsThreadParent,
  rowMarkedAggregate,
  threadMemberUnion,
} from './thread-rows.ts'

/** The message in the reading pane. */
export type OpenEmail = Readonly<{ selectedEmailId: string | null; selectedThreadId: string | null }>

export const flattenEntries = (
  rows: readonly ThreadRow[],
  conversations: Conversations,
): readonly ListEntry[] =>
  rows.flatMap(row => {
    const line: ListEntry = {
      id: row.representative.id,
      email: row.representative,
      row,
      isThreadMember: false,
      position: null,
      showBadge: rowIsThreadParent(row, conversations),
      badgeOpen: isShownOpen(row, conversations),
    }
    if (!line.badgeOpen) return [line]
    const members = displayMembers(row, conversations)
    return [
      line,
      ...members.map(
        (email, index): ListEntry => ({
          ...line,
          id: email.id,
          email,
          isThreadMember: true,
          position: positionAmong(members.length, index),
          showBadge: false,
        }),
      ),
    ]
  })

/**
 * The key of a line. It is unique in the list, which `id` is not: an open conversation shows its newest message
 * twice. A conversation keeps its key when a reply arrives.
 */
export const flatEntryKey = (entry: ListEntry): string =>
  entry.isThreadMember ? `member:${entry.id}` : `row:${entry.row.key}`

export const displayMembers = (row: ThreadRow, conversations: Conversations): readonly EmailRow[] =>
  sortNewestFirst(cachedMembers(row, conversations))

/** The messages that a line represents. For a conversation that was never opened, only the loaded ones. */
export const resolveEntryIds = (entry: ListEntry, conversations: Conversations): readonly string[] => {
  if (!entry.showBadge) return [entry.id]
  const cached = cachedMembers(entry.row, conversations)
  return (cached.length > 0 ? cached : entry.row.members).map(({ id }) => id).filter(Boolean)
}

/** Whether the line shows the open message. In an open conversation only the message's own line does. */
export const entryShowsOpenEmail = (
  entry: ListEntry,
  conversations: Conversations,
  open: OpenEmail,
): boolean => {
  const isOpenEmail = ({ id }: Pick<EmailRow, 'id'>) => id === open.selectedEmailId
  if (entry.isThreadMember) return isOpenEmail(entry)
  if (entry.badgeOpen && cachedMembers(entry.row, conversations).some(isOpenEmail)) return false
  const { threadId } = entry.email
  const goesByThread = !conversations.isStandalone && threadId && open.selectedThreadId
  return goesByThread ? threadId === open.selectedThreadId : isOpenEmail(entry)
}

export const findRowContaining = (
  rows: readonly ThreadRow[],
  conversations: Conversations,
  emailId: string | null,
): ThreadRow | undefined =>
  rows.find(row => [...row.members, ...cachedMembers(row, conversations)].some(({ id }) => id === emailId))

/** The closed conversation of the selected message. Null when it is open, as the user has then chosen one message. */
export const findSelectedThreadContext = (
  rows: readonly ThreadRow[],
  conversations: Conversations,
  selectedEmailId: string | null,
): SelectedThreadContext | null => {
  const row = findRowContaining(rows, conversations, selectedEmailId)
  if (!row || !rowIsThreadParent(row, conversations) || isShownOpen(row, conversations)) return null
  const { id, threadId, accountId, isDraft } = row.representative
  if (isDraft || !threadId || !accountId) return null
  return {
    threadId,
    accountId,
    members: threadMemberUnion(row, conversations),
    aggregateUnread: row.unreadInGroup,
    aggregateMarked: rowMarkedAggregate(row, conversations),
    representativeId: id,
  }
}

const isShownOpen = (row: ThreadRow, conversations: Conversations): boolean =>
  conversations.openThreads.has(row.key) && cachedMembers(row, conversations).length > 1

const positionAmong = (count: number, index: number): ListEntry['position'] => {
  if (index === 0) return 'first'
  return index === count - 1 ? 'last' : 'middle'
}
