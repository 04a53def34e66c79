// Selects messages for a bulk action: checkboxes, modifier clicks, ranges, select-all and keys.

import { watch } from 'vue'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { findRowContaining, flatEntryKey, resolveEntryIds } from './list-entries.ts'
import { createSelectionState, type ListModel } from './list-model.ts'
import type { ListEntry } from './list-types.ts'
import { cachedMembers, rowLacksMembers } from './thread-rows.ts'

export type ListSelection = ReturnType<typeof useListSelection>

export const useListSelection = (list: ListModel) => {
  const { props, emit, store, state, conversations, visibleEntries, listedEmails } = list
  const { track } = useTracking()

  // Counts the gestures. One that waits for messages ends when another has happened meanwhile.
  let selectionMutationSeq = 0
  /**
   * The checked lines whose messages are still loading, with the latest check of each. Any other gesture but a click
   * with Ctrl ends them all.
   */
  let waitingChecks = new Map<string, number>()
  const nextSelectionSeq = (): number => {
    waitingChecks = new Map()
    return ++selectionMutationSeq
  }
  watch(list.viewKey, nextSelectionSeq, { flush: 'sync' })

  watch(() => state.selectedIds, store.syncSelectedEmails, { flush: 'sync' })

  /** Stores the result of a gesture. Anchors that are not passed are dropped. */
  const select = (selectedIds: ReadonlySet<string>, fields: Partial<typeof state> = {}): void => {
    nextSelectionSeq()
    const bulkMode = selectedIds.size > 0
    const selectionFromSelectAll = bulkMode && state.selectionFromSelectAll
    const next = { ...createSelectionState(), selectedIds, bulkMode, selectionFromSelectAll, ...fields }
    Object.assign(state, next)
  }

  const syncReadingPaneToSelection = (keepsUnread = false): void => {
    const [emailId] = state.selectedIds
    if (!emailId || state.selectedIds.size > 1 || emailId === props.selectedEmailId) return
    const email = listedEmails.value.get(emailId)
    if (email) emit('select', email, keepsUnread)
  }

  const clearSelection = (): void => select(new Set())

  /** Selects or deselects a line. Outside bulk mode the open message does not count as selected before. */
  const applyToggle = (entry: ListEntry, before = state.bulkMode ? state.selectedIds : new Set<string>()) => {
    if (props.isScheduled) return
    const ids = new Set(resolveEntryIds(entry, conversations.value))
    const isSelected = ids.isSubsetOf(before)
    if (entry.showBadge && !isSelected) state.openThreads = new Set([...state.openThreads, entry.row.key])
    select(isSelected ? before.difference(ids) : before.union(ids), { lastClickedId: flatEntryKey(entry) })
    // Keep the conversation unread: the user has only checked it, and the rest of it is still loading.
    syncReadingPaneToSelection(
      !isSelected && entry.showBadge && rowLacksMembers(entry.row, conversations.value),
    )
  }

  const findRangeAnchor = (): ListEntry | undefined => {
    const entries = visibleEntries.value
    // A row comes before the lines of its members, so it is found first.
    return (
      entries.find(entry => flatEntryKey(entry) === state.lastClickedId) ??
      entries.find(entry => entry.id === props.selectedEmailId)
    )
  }

  /** Loads the messages of closed conversations that the list lacks, from the cache. Returns whether there was any. */
  const readUnloadedMembers = async (lines: readonly ListEntry[]): Promise<boolean> => {
    const partial = lines.filter(
      ({ row, showBadge, badgeOpen }) => showBadge && !badgeOpen && rowLacksMembers(row, conversations.value),
    )
    await Promise.all(
      partial.map(({ row: { representative } }) =>
        store.loadLocalThreadMembers(representative.threadId ?? '', representative.accountId),
      ),
    )
    return partial.length > 0
  }

  const completeRange = async (lines: readonly ListEntry[], selectAgain: () => void): Promise<void> => {
    const seq = selectionMutationSeq
    if ((await readUnloadedMembers(lines)) && seq === selectionMutationSeq) selectAgain()
  }

  const applyShiftRange = (entry: ListEntry): void => {
    const lines = selectRange(entry)
    if (lines) void completeRange(lines, () => selectRange(entry))
  }

  /** Selects all lines from the anchor to this one, and returns them. */
  const selectRange = (entry: ListEntry): readonly ListEntry[] | undefined => {
    if (props.isScheduled) return undefined
    const anchor = findRangeAnchor()
    const keys = visibleEntries.value.map(flatEntryKey)
    const clickedIndex = keys.indexOf(flatEntryKey(entry))
    if (!anchor || clickedIndex < 0) {
      applyToggle(entry, state.selectedIds)
      return undefined
    }
    const lastClickedId = flatEntryKey(anchor)
    const lines = sliceBetween(visibleEntries.value, keys.indexOf(lastClickedId), clickedIndex)
    const shiftRangeIds = new Set(
      lines.flatMap(line =>
        // The messages of an open conversation have lines of their own.
        line.badgeOpen ? line.id : resolveEntryIds(line, conversations.value),
      ),
    )
    const kept = state.selectedIds.difference(state.shiftRangeIds)
    select(kept.union(shiftRangeIds), { lastClickedId, shiftRangeIds })
    syncReadingPaneToSelection()
    return lines
  }

  const toggleByClick = async (entry: ListEntry): Promise<void> => {
    const checks = waitingChecks
    checks.delete(flatEntryKey(entry))
    applyToggle(entry)
    waitingChecks = checks
    const hasMore = await readUnloadedMembers([entry])
    // The user may have selected another conversation meanwhile, or deselected this one.
    if (!hasMore || !state.bulkMode || !state.selectedIds.has(entry.id)) return
    state.selectedIds = state.selectedIds.union(new Set(resolveEntryIds(entry, conversations.value)))
  }

  /**
   * Adds the messages that only the server knows to a checked conversation. That can take long, so the conversation
   * is checked before: until then a key or a button would act on the open message instead.
   */
  const addMembersOfServer = async (entry: ListEntry): Promise<void> => {
    const { threadId, accountId } = entry.row.representative
    const readIds = () => new Set(resolveEntryIds(entry, conversations.value))
    const checkedIds = readIds()
    const isStillChecked = () => state.bulkMode && checkedIds.isSubsetOf(state.selectedIds)
    if (!threadId || !accountId || !isStillChecked()) return
    await store.fetchThreadMembers(threadId, accountId).catch(() => null)
    if (isStillChecked()) state.selectedIds = state.selectedIds.union(readIds())
  }

  const toggleWithMembers = async (entry: ListEntry): Promise<void> => {
    const key = flatEntryKey(entry)
    const checks = waitingChecks
    const seq = nextSelectionSeq()
    waitingChecks = checks.set(key, seq)
    Object.assign(state, { lastClickedId: key, shiftRangeIds: new Set() })
    const { threadId, accountId } = entry.row.representative
    const lacksMembers = entry.showBadge && cachedMembers(entry.row, conversations.value).length <= 1
    if (lacksMembers && threadId && accountId) {
      await store.loadLocalThreadMembers(threadId, accountId)
      if (waitingChecks !== checks || checks.get(key) !== seq) return
    }
    // A range starts at the line that was checked last, whichever was ready first.
    const { lastClickedId } = state
    applyToggle(entry)
    state.lastClickedId = lastClickedId
    waitingChecks = checks
    if (lacksMembers) await addMembersOfServer(entry)
  }

  // Actions only change messages that the list holds, so what has left it must not be counted.
  watch(
    () => (state.selectedIds.size > 0 ? listedEmails.value : null),
    listed => {
      if (!listed || state.selectedIds.isSubsetOf(listed)) return
      state.selectedIds = state.selectedIds.intersection(listed)
      if (state.selectedIds.size === 0) Object.assign(state, createSelectionState())
    },
  )

  return {
    toggleByClick,
    applyShiftRange,
    clearSelection,
    syncReadingPaneToSelection,

    /** Selects one line, after a plain click outside bulk mode. */
    selectOnly(entry: ListEntry): void {
      select(new Set([entry.id]), { bulkMode: false, lastClickedId: flatEntryKey(entry) })
    },

    /** Deselects the messages of a conversation that closes. Only its row stays selected. */
    deselectMembers({ id, row }: ListEntry): void {
      nextSelectionSeq()
      const hiddenIds = new Set(cachedMembers(row, conversations.value).map(member => member.id))
      hiddenIds.delete(id)
      state.selectedIds = state.selectedIds.difference(hiddenIds)
      state.shiftRangeIds = new Set()
    },

    onRowCheckboxToggle(entry: ListEntry, { shiftKey }: Pick<MouseEvent, 'shiftKey'>): void {
      if (shiftKey) applyShiftRange(entry)
      // Its unselected messages must not be loaded first: the line would no longer count as checked.
      else if (list.avatarCheckState(entry) === 'checked') void toggleByClick(entry)
      else void toggleWithMembers(entry)
    },

    selectAllLoaded(): void {
      if (props.isScheduled || props.emails.length === 0) return
      select(new Set(props.emails.map(({ id }) => id)), { selectionFromSelectAll: true })
      track('mail_select_all_loaded', { count: state.selectedIds.size, folder_id: props.folderId ?? '' })
    },

    /** Selects or deselects only this message: a key never selects messages that the user has not seen. */
    toggleBulkSelectById(emailId: string): void {
      if (!emailId || props.isScheduled) return
      // Outside bulk mode the set contains the last clicked message, which the user has not checked.
      const checked = state.bulkMode ? state.selectedIds : new Set<string>()
      select(checked.symmetricDifference(new Set([emailId])))
      syncReadingPaneToSelection()
    },

    extendBulkSelection(direction: 1 | -1, fallbackAnchorId: string | null): void {
      if (props.isScheduled) return
      nextSelectionSeq()
      // The messages of an open conversation have lines of their own, so its row is left out.
      const lines = visibleEntries.value.filter(line => line.isThreadMember || !line.badgeOpen)
      const order = lines.map(({ id }) => id)
      const findPlace = (emailId: string | null): number => {
        const place = order.indexOf(emailId ?? '')
        if (place >= 0) return place
        // A reply may have replaced the open message as the row's newest one.
        const row = findRowContaining(list.threadRows.value, conversations.value, emailId)
        return order.indexOf(row?.representative.id ?? '')
      }
      const bulkAnchorId = state.bulkAnchorId ?? fallbackAnchorId
      const cursorId = state.bulkCursorId ?? fallbackAnchorId
      const [anchor, cursor] = [findPlace(bulkAnchorId), findPlace(cursorId)]
      const bulkCursorId = order[cursor + direction]
      if (anchor < 0 || cursor < 0) {
        Object.assign(state, { bulkAnchorId: null, bulkCursorId: null })
      } else if (bulkCursorId === undefined) {
        Object.assign(state, { bulkAnchorId, bulkCursorId: cursorId })
      } else {
        const range = sliceBetween(lines, anchor, cursor + direction)
        const selectLines = (): void => {
          const ids = range.flatMap(line => resolveEntryIds(line, conversations.value))
          select(new Set(ids), { bulkAnchorId, bulkCursorId })
        }
        selectLines()
        syncReadingPaneToSelection()
        void completeRange(range, selectLines)
      }
    },
  }
}

/** The items between two indexes, both included, in any order. */
const sliceBetween = <Item>(items: readonly Item[], one: number, other: number): readonly Item[] =>
  items.slice(Math.min(one, other), Math.max(one, other) + 1)
