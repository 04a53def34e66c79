// Finds the messages before and after the open one, in the list and in its conversation.

import { computed, watch } from 'vue'
import { useToday } from '#renderer/composables/today.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { listOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { splitByDate } from '../list/date-groups.ts'
import {
  groupConversations,
  groupStandalone,
  listRowsAreStandalone,
  sortSoonestFirst,
} from '../list/grouping-rules.ts'
import type { ThreadGroup } from '../list/list-types.ts'
import type { Direction, WorkspaceContext } from './workspace-context.ts'

/** The index is -1 when the open message is not among the rows. */
type Position = Readonly<{ rows: readonly EmailRow[]; index: number }>

export const createListPosition = ({ store, state, fenceList }: WorkspaceContext) => {
  const today = useToday()
  const areRowsStandalone = () =>
    listRowsAreStandalone({
      conversationViewEnabled: appPreferences.conversationViewEnabled,
      isScheduled: store.isScheduledView,
    })

  /** Sorts snoozed mail as the list shows it: the days in their usual order, and within a day what returns first. */
  const orderSnoozed = (groups: readonly ThreadGroup[]) =>
    splitByDate(sortSoonestFirst(groups), today.value).flatMap(([, ofDay]) => ofDay)

  /** The rows that the shortcuts go to. Each conversation is one row, which opens its newest message. */
  const navigableRows = computed(() => {
    const isStandalone = areRowsStandalone()
    if (isStandalone && !store.isSnoozedView) return store.emails
    const groups = isStandalone ? groupStandalone(store.emails) : groupConversations(store.emails)
    return (store.isSnoozedView ? orderSnoozed(groups) : groups).map(group => group.representative)
  })

  const keyOf = ({ id, threadId }: EmailRow) => (areRowsStandalone() ? id : threadId || id)

  const locateInList = (): Position => {
    const rows = navigableRows.value
    const { selection, selectedEmailId, selectedThreadId } = store
    const key = areRowsStandalone()
      ? selectedEmailId
      : selection?.threadId || selectedThreadId || selectedEmailId
    return { rows, index: rows.findIndex(row => keyOf(row) === key) }
  }

  const locateInThread = (): Position => {
    const threadId = appPreferences.conversationViewEnabled && store.selectedThreadId
    const rows = threadId ? listOf(store.threadMessagesCache.get(threadId)) : []
    return { rows, index: rows.length < 2 ? -1 : rows.findIndex(({ id }) => id === store.selectedEmailId) }
  }

  /** The user's place in the list before the composer opened. Valid until another message opens. */
  let placeLeft: Readonly<{ key: string; index: number; isSameList: () => boolean }> | null = null
  watch(
    () => store.selectedEmailId,
    emailId => {
      // The first save selects the draft that is being written.
      if (emailId && emailId !== state.composerEmailId) placeLeft = null
    },
  )

  const locateLeftPlace = (direction: Direction): number => {
    const rows = navigableRows.value
    if (!placeLeft?.isSameList()) return direction < 0 ? rows.length : -1
    const { key, index } = placeLeft
    const present = rows.findIndex(row => keyOf(row) === key)
    if (present >= 0) return present
    // The message was archived after the reply, so the next one has moved up.
    return direction < 0 ? index : index - 1
  }

  return {
    navigableRows,

    /** The next row in a direction. With no open message, forward leads to the first row and backward to the last. */
    findNextRow(direction: Direction): EmailRow | undefined {
      const { rows, index } = locateInList()
      if (index >= 0) return rows[index + direction]
      const start = locateLeftPlace(direction)
      return rows[start + direction] ?? rows[start]
    },
    findNextInThread(direction: Direction): EmailRow | undefined {
      const { rows, index } = locateInThread()
      return index >= 0 ? rows[index + direction] : undefined
    },

    /** The messages that may open after the open one is removed, the nearest first. */
    threadMemberNeighbors: (skippedIds: ReadonlySet<string>) => listNeighbors(locateInThread(), skippedIds),
    listRowNeighbors: (skippedIds: ReadonlySet<string>) => listNeighbors(locateInList(), skippedIds),

    /** Closes the open message around a composer, and remembers its place for the next step through the list. */
    leaveOpenEmail(): void {
      const { rows, index } = locateInList()
      const row = rows[index]
      if (row) placeLeft = { key: keyOf(row), index, isSameList: fenceList() }
      store.clearSelection()
    },
  }
}

/** Lists the rows after a position, and then those before it, each the nearest first. */
const listNeighbors = ({ rows, index }: Position, skippedIds: ReadonlySet<string>): readonly EmailRow[] => {
  if (index < 0) return []
  const neighbors = [...rows.slice(index + 1), ...rows.slice(0, index).reverse()]
  return neighbors.filter(({ id }) => !skippedIds.has(id))
}
