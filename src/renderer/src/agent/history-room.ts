// In a narrow window the list of conversations makes room for the side pane, and comes back with the room. Whoever wants
// the list meanwhile gets it in place of the pane.

import { useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { useNativeAgentShellStore } from './agent-shell-store.ts'

/** Below it, list, conversation and pane do not fit beside each other. */
const NARROW_WIDTH = 1400

export const useHistoryRoom = (isActive: () => boolean): void => {
  const shell = useNativeAgentShellStore()
  const isNarrow = (): boolean => window.innerWidth < NARROW_WIDTH
  let wasNarrow = isNarrow()
  /** The user did not hide the list, so it comes back. */
  let isHiddenForPane = false
  let isOwnChange = false

  const setCollapsed = (isCollapsed: boolean): void => {
    isOwnChange = true
    shell.historyCollapsed = isCollapsed
    isOwnChange = false
    isHiddenForPane = isCollapsed
  }

  const makeRoom = (): void => {
    wasNarrow = isNarrow()
    if (wasNarrow && shell.paneOpen) {
      if (!shell.historyCollapsed) setCollapsed(true)
    } else if (isHiddenForPane && shell.historyCollapsed) setCollapsed(false)
  }

  watch(
    () => shell.historyCollapsed,
    isCollapsed => {
      if (isOwnChange || isCollapsed || !isActive()) return
      isHiddenForPane = false
      if (isNarrow() && shell.paneOpen) shell.closePane()
    },
    { flush: 'sync' },
  )
  watch([() => shell.paneOpen, isActive], () => isActive() && makeRoom(), { immediate: true })
  useEventListener(window, 'resize', () => {
    if (isActive() && isNarrow() !== wasNarrow) makeRoom()
  })
}
