// Opens and closes conversations in the list.

import { watch } from 'vue'
import type { ListModel } from './list-model.ts'
import type { ListEntry, ThreadRow } from './list-types.ts'

export type OpenThreads = ReturnType<typeof useOpenThreads>

export const useOpenThreads = ({ props, emit, store, state, threadRows }: ListModel) => {
  // Reacts to a new set, not to changes inside the old one, so openThreads must be replaced, as
  // toggleThread does.
  watch(
    () => state.openThreads,
    openThreads => store.syncOpenThreadDrawers([...openThreads]),
  )

  const findRow = (key: string) => threadRows.value.find(row => row.key === key)

  const toggleThread = (key: string): void => {
    if (!state.openThreads.has(key)) {
      // Outside bulk mode one conversation is open at a time: opening b while a is open leaves
      // only b.
      state.openThreads = new Set(state.bulkMode ? [...state.openThreads, key] : [key])
      return
    }
    state.openThreads = state.openThreads.difference(new Set([key]))
    const representative = findRow(key)?.representative
    if (state.bulkMode || !representative?.threadId || representative.isDraft) return
    // The open message belongs to this conversation but is not the one its row stands for, so
    // closing takes its line away. The event then hands over the representative.
    const hidesOpenEmail =
      representative.threadId === props.selectedThreadId && representative.id !== props.selectedEmailId
    if (hidesOpenEmail) emit('thread-collapsed', representative)
  }

  const setRowOpen = (row: ThreadRow | undefined, open: boolean): void => {
    // Does nothing for an unknown row, a single message, or a row already in the wanted state, so
    // repeated calls are harmless.
    if (row && row.count > 1 && state.openThreads.has(row.key) !== open) toggleThread(row.key)
  }

  return {
    toggleThread,
    toggleThreadByKey: (key: string): void => setRowOpen(findRow(key), !state.openThreads.has(key)),
    setThreadOpenByKey: (key: string, open: boolean): void => setRowOpen(findRow(key), open),

    openThread(threadId: string): void {
      const row = threadRows.value.find(({ representative }) => representative.threadId === threadId)
      setRowOpen(row, true)
    },

    onThreadChevronClick({ row }: ListEntry): void {
      toggleThread(row.key)
      const { threadId, accountId } = row.representative
      // Read after the toggle: the key is present only if this click opened the conversation, so
      // closing does not ask for its messages.
      if (threadId && state.openThreads.has(row.key)) {
        emit('expand-thread', { threadId, ...(accountId && { accountId }) })
      }
    },
  }
}
