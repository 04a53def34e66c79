// The list of past conversations folds while something beside the home or a chat needs its place, and comes back with
// the room. One that the user has folded stays folded; one that they open closes what has needed the place.

import { defineStore } from 'pinia'
import { onScopeDispose, watch } from 'vue'
import { useNativeAgentShellStore } from './agent-shell-store.ts'

type Neighbour = Readonly<{
  /** The agent's screen shows. Behind another one nothing folds or unfolds. */
  isActive: () => boolean
  /** It shows, and an open list leaves it too little room: the same answer whether the list is open or folded. */
  needsRoom: () => boolean
  /** Closes it: the user wants the list. */
  giveWay: () => void
}>

/** Ends with the component that calls it. */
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
  /** Not by the user, so it comes back. */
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
      if (!isCollapsed) for (const { giveWay } of [...inNeed]) giveWay()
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
