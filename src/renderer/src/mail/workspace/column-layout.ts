// Decides which columns are open, and how wide they are. A narrow window has room for the folders or for the
// assistant: the one that was opened last stays, and the other comes back when that closes or the window grows.

import { useWindowSize } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import { LIST_BOUNDS, SIDEBAR_BOUNDS } from '#renderer/components/layout-sizes.ts'
import { useRememberedWidth } from '#renderer/components/remembered-width.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { WorkspaceContext } from './workspace-context.ts'

/**
 * At 1400 pixels all columns fit; at 1399 the window counts as narrow.
 */
const FOUR_COLUMNS_LEAST_WIDTH = 1400

export const createColumnLayout = ({ dock, readingPane }: WorkspaceContext) => {
  const slot = dock?.slots.mail
  const mailAgentOpen = computed(() => slot?.open ?? false)
  const sidebarCollapsed = ref(false)
  let mailNarrow = false
  // These two flags mark a column that was closed to make room. Only such a column comes back by
  // itself.
  let sidebarAutoCollapsed = false
  let mailAgentAutoCollapsed = false

  const makeRoomForAgent = (): void => {
    // A sidebar that is already collapsed gets no flag, so one that the user has collapsed stays
    // so when the window grows.
    if (!mailAgentOpen.value || sidebarCollapsed.value) return
    sidebarCollapsed.value = true
    sidebarAutoCollapsed = true
  }
  const makeRoomForSidebar = (): void => {
    if (!slot?.open) return
    slot.open = false
    mailAgentAutoCollapsed = true
  }
  const restoreSidebar = (): void => {
    if (sidebarAutoCollapsed) sidebarCollapsed.value = false
    sidebarAutoCollapsed = false
  }
  const restoreAgent = (): void => {
    if (slot && mailAgentAutoCollapsed) slot.open = true
    mailAgentAutoCollapsed = false
  }

  const applyResponsive = (width: number): void => {
    mailNarrow = width < FOUR_COLUMNS_LEAST_WIDTH
    // If both are open when the window gets narrow, the folders give way.
    if (mailNarrow) makeRoomForAgent()
    else {
      restoreSidebar()
      restoreAgent()
    }
  }
  watch(useWindowSize().width, applyResponsive, { immediate: true })

  const reportAgentOpened = (): void => {
    // The toggle may just as well have closed the dock, and that is not reported.
    if (!slot?.open) return
    const source = readingPane.value?.isShowingTranslation() ? 'email_translation' : 'email_detail'
    slot.telemetrySource = source
    if (slot.context?.kind === 'email')
      track('mail_agent_attach', { source, platform: slot.context.email.platform })
  }

  return {
    sidebarCollapsed,
    mailAgentOpen,
    sidebarWidth: useRememberedWidth('vedovud.mail.sidebarWidth', SIDEBAR_BOUNDS),
    listWidth: useRememberedWidth('vedovud.mail.listWidth', LIST_BOUNDS),
    applyResponsive,

    onToggleMailAgent({ userInitiated = true } = {}): void {
      dock?.toggle('mail')
      if (userInitiated) reportAgentOpened()
      // A toggle replaces the automatic state; otherwise a growing window would reopen an
      // assistant that was closed by hand.
      mailAgentAutoCollapsed = false
      if (!mailNarrow) return
      // At 1200 pixels with the folders open, opening the assistant collapses them, and closing it
      // brings them back.
      if (mailAgentOpen.value) makeRoomForAgent()
      else restoreSidebar()
    },

    onToggleSidebar(): void {
      sidebarCollapsed.value = !sidebarCollapsed.value
      // From here on the sidebar is as the user wants it, so a wider window leaves it alone.
      sidebarAutoCollapsed = false
      if (!mailNarrow) return
      // The mirror image of the assistant's toggle: collapsing the folders brings back an
      // assistant that had to close for them.
      if (sidebarCollapsed.value) restoreAgent()
      else makeRoomForSidebar()
    },
  }
}
