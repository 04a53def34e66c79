// The model of the booking pages, from opening to closing. `panel-context.ts` describes its state, and each of the
// other files adds actions.

import { tryOnScopeDispose, until, useDocumentVisibility, useIntervalFn } from '@vueuse/core'
import { watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { whenUserIsBack } from '#renderer/composables/user-back.ts'
import { listenToMain } from '#renderer/core/bridge.ts'
import { joinActions } from '#renderer/core/join-actions.ts'
import { useBookingLink } from '../booking-link.ts'
import { calendarHostApi } from '../host-api.ts'
import { scheduleActions } from './availability/schedule-actions.ts'
import { bookingActions } from './bookings/booking-actions.ts'
import { cohostActions } from './hosts/cohost-actions.ts'
import { cardActions } from './links/card-actions.ts'
import { eventTypeActions } from './links/event-type-actions.ts'
import { publishActions } from './links/publish-actions.ts'
import { videoProviders } from './links/video-providers.ts'
import { createPanelContext } from './panel-context.ts'
import { panelNavigation } from './panel-navigation.ts'
import { panelRefresh } from './panel-refresh.ts'

const BOOKINGS_REFRESH_MS = 60_000

/** `isOnScreen` is false while the calendar is hidden behind another mode. */
export const useSchedulingPanel = (isOnScreen: () => boolean) => {
  const panel = createPanelContext({ refreshLists: (): void => void actions.refresh({ quiet: true }) })
  const actions = joinActions(panel, [
    panelRefresh,
    eventTypeActions,
    publishActions,
    videoProviders,
    cardActions,
    bookingActions,
    cohostActions,
    panelNavigation,
    scheduleActions,
  ])
  const { state, editor, roster, hours, cohosting, isCohostingActive } = panel

  const bookingLink = useBookingLink()
  const isLinkDirty = (): boolean => editor.isDirty || roster.isDirty
  const isDirty = (): boolean => isLinkDirty() || hours.isDirty.value
  const isSavingChanges = (): boolean =>
    (state.savingType && isLinkDirty()) || (state.savingSchedule && hours.isDirty.value)
  bookingLink.leaveQuestion = async () => {
    if (!isSavingChanges()) return editor.confirmDiscard(roster.isDirty || hours.isDirty.value)
    // Changes that are already on their way to the server can no longer be discarded. If the server refuses them, the
    // pages stay open and say why; a question would come late and take the focus from whatever the user is doing then.
    await until(isSavingChanges).toBe(false)
    return !isDirty()
  }
  tryOnScopeDispose(() => {
    bookingLink.leaveQuestion = null
  })

  // Invitations stay marked as new until the user looks at them.
  watch(
    () => isOnScreen() && state.tab === 'invites' && isCohostingActive.value,
    isViewed => cohosting.setViewing(isViewed),
    // A link from elsewhere can open the pages directly on that tab.
    { immediate: true },
  )
  void actions.refreshAll()
  whenServersAnswerAgain(() => {
    void actions.refreshIfFailed()
    if (cohosting.loadErrorKey) void actions.loadCohosting()
    if (state.videoProviders.length === 0) void actions.refreshVideoProviders()
  })
  // After a start without a network, the backend reports late that the user has this feature.
  watch(isCohostingActive, isActive => isActive && !cohosting.loaded && void actions.loadCohosting())
  // Reconnecting a mailbox in the browser can solve problems of the links.
  calendarHostApi.mail.onAccountsChanged(() => void actions.refreshAll({ quiet: true, keepsRefusal: true }))
  // Every booking is also an event.
  listenToMain(main => main.calendar?.onEventsChanged(() => isOnScreen() && void actions.refreshBookings()))
  // Guests book and cancel at any time, and no push reports it.
  const refreshing = useIntervalFn(() => void actions.refreshBookings(), BOOKINGS_REFRESH_MS, {
    immediate: false,
  })
  const visibility = useDocumentVisibility()
  watch(
    () => isOnScreen() && state.tab === 'bookings' && visibility.value === 'visible',
    isViewed => (isViewed ? refreshing.resume() : refreshing.pause()),
  )
  // Otherwise the user could share a link that was deleted on another device.
  whenUserIsBack(() => {
    void actions.refreshAll({ quiet: true, keepsRefusal: true })
    void actions.refreshVideoProviders()
  }, isOnScreen)

  return { ...panel, ...actions }
}

export type SchedulingPanel = ReturnType<typeof useSchedulingPanel>
