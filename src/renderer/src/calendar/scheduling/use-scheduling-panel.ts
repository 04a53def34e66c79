// The one model of the booking pages, from the time that they open until they close. `panel-context.ts` says what it
// holds, and each of the other files adds its actions.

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

/** `isOnScreen`: the calendar can be hidden behind the mail. */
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
    // What is on its way to the server can no longer be discarded. If it is refused, the pages stay and say why: a
    // question would come late, and take the keys from whatever the user does by then.
    await until(isSavingChanges).toBe(false)
    return !isDirty()
  }
  tryOnScopeDispose(() => {
    bookingLink.leaveQuestion = null
  })

  // What nobody looks at stays new.
  watch(
    () => isOnScreen() && state.tab === 'invites' && isCohostingActive.value,
    isViewed => cohosting.setViewing(isViewed),
    // A link from elsewhere opens the pages on that tab.
    { immediate: true },
  )
  void actions.refreshAll()
  whenServersAnswerAgain(() => {
    void actions.refreshIfFailed()
    if (cohosting.loadErrorKey) void actions.loadCohosting()
    if (state.videoProviders.length === 0) void actions.refreshVideoProviders()
  })
  // After a start without a network the backend tells late that the user has them.
  watch(isCohostingActive, isActive => isActive && !cohosting.loaded && void actions.loadCohosting())
  // A mailbox that was reconnected in the browser ends what the links lacked.
  calendarHostApi.mail.onAccountsChanged(() => void actions.refreshAll({ quiet: true, keepsRefusal: true }))
  // Each booking is an event.
  listenToMain(main => main.calendar?.onEventsChanged(() => isOnScreen() && void actions.refreshBookings()))
  // Guests book and cancel at any time, and no push tells of it.
  const refreshing = useIntervalFn(() => void actions.refreshBookings(), BOOKINGS_REFRESH_MS, {
    immediate: false,
  })
  const visibility = useDocumentVisibility()
  watch(
    () => isOnScreen() && state.tab === 'bookings' && visibility.value === 'visible',
    isViewed => (isViewed ? refreshing.resume() : refreshing.pause()),
  )
  // Otherwise the user could hand out a link that was deleted on another device.
  whenUserIsBack(() => {
    void actions.refreshAll({ quiet: true, keepsRefusal: true })
    void actions.refreshVideoProviders()
  }, isOnScreen)

  return { ...panel, ...actions }
}

export type SchedulingPanel = ReturnType<typeof useSchedulingPanel>
