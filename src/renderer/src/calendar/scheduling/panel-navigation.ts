// Which booking page is on screen, and the requests of other screens to open one.

import { computed, nextTick, watch } from 'vue'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { useBookingLink } from '../booking-link.ts'
import type { PanelContext, PanelTab } from './panel-context.ts'
import type { panelRefresh } from './panel-refresh.ts'

type ViewSource = 'user' | 'deep_link'

export const panelNavigation = ({
  user,
  state,
  editor,
  gate,
  cohosting,
  isCohostingActive,
  actions,
}: PanelContext<typeof panelRefresh>) => {
  const bookingLink = useBookingLink()
  /** True while the user is in the middle of something that would go out of sight. */
  const areTabsLocked = computed(() => editor.hasSession || state.creatingSchedule || state.hostMutationBusy)

  const showTab = (tab: PanelTab, source: ViewSource = 'user'): void => {
    state.tab = tab
    track('calendar_booking_tab_viewed', { tab, source })
    if (tab === 'bookings') void actions.refreshBookings()
    if (tab === 'invites') void loadCohosting()
  }

  let cohostingLoad: Promise<void> | null = null
  const loadOnce = async (): Promise<void> => {
    const isSameUser = user.fence()
    if ((await gate.resolved()) && isSameUser()) await cohosting.load()
    cohostingLoad = null
  }
  /** Resolves when the list is loaded or has failed. Calls during a request share its result. */
  const loadCohosting = (): Promise<void> => {
    cohostingLoad ??= loadOnce()
    return cohostingLoad
  }

  /** Refreshes the user's links as well as those of others. */
  const refreshAll = async (options?: Parameters<typeof actions.refresh>[0]): Promise<void> => {
    await Promise.all([actions.refresh(options), loadCohosting()])
  }

  const applyBookingSettingsRequest = async (): Promise<void> => {
    const request = bookingLink.bookingSettingsRequest
    if (!request) return
    bookingLink.bookingSettingsRequest = null
    const isNewest = user.fenceLatest('bookingSettings')
    state.cohostFocusId = null
    if (request.tab !== 'cohost' || areTabsLocked.value) return
    showTab('invites', 'deep_link')
    await loadCohosting()
    await nextTick()
    if (request.eventTypeId && isNewest() && state.tab === 'invites' && isCohostingActive.value)
      state.cohostFocusId = request.eventTypeId
  }
  watch(
    () => bookingLink.bookingSettingsRequest,
    request => request && void applyBookingSettingsRequest(),
    { immediate: true },
  )

  return { areTabsLocked, showTab, loadCohosting, refreshAll }
}
