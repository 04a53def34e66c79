// Hides the list of past conversations while something else needs its space, and shows it again afterwards. A list that the
// user has hidden stays hidden. If the user opens it, whatever needed the space closes.

import { defineStore } from 'pinia'
import { onScopeDispose, watch } from 'vue'
import { useNativeAgentShellStore } from './agent-shell-store.ts'

type Neighbour = Readonly<{
  /** Whether the agent's screen is visible. Behind another screen, the list never changes. */
  isActive: () => boolean
  /**
   * Whether the element is open and the list would leave it too little space. Must not depend on whether the list is open.
   */
  needsRoom: () => boolean
  /** Closes the element, because the user wants to see the list. */
  makeRoom: () => void
}>

/** Stops when the component that calls it closes. */
export const useHistoryColumn = (neighbour: Neighbour): void => {
  const column = useHistoryColumnStore()
  watch(
    [neighbour.isActive, neighbour.needsRoom],
    ([isActive, needsRoom]) => isActive && column.setNeed(neighbour, needsRoom),
    { immediate: true },
  )
  onScopeDispose(() => column.setNeed(neighbour, false))
}

const useHistoryColumnStore = defineStore('agentHistoryColumn', () => {
  const shell = useNativeAgentShellStore()
  const inNeed = new Set<Neighbour>()
  /** The list was hidden automatically, so it will come back. */
  let isFoldedForRoom = false
  let isOwnChange = false

  const fold = (isFolded: boolean): void => {
    isOwnChange = true
    shell.historyCollapsed = isFolded
    isOwnChange = false
    isFoldedForRoom = isFolded
  }

  watch(
    () => shell.historyCollapsed,
    isCollapsed => {
      if (isOwnChange) return
      isFoldedForRoom = false
      if (!isCollapsed) for (const { makeRoom } of [...inNeed]) makeRoom()
    },
    { flush: 'sync' },
  )

  return {
    setNeed(neighbour: Neighbour, needsRoom: boolean): void {
      if (needsRoom) inNeed.add(neighbour)
      else inNeed.delete(neighbour)
      if (needsRoom && !shell.historyCollapsed) fold(true)
      if (inNeed.size === 0 && isFoldedForRoom) fold(false)
    },
  }
})
