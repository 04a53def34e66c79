// The one model of the booking pages, from the time that they open until they close. `panel-context.ts` says what it
// holds, and each of the other files adds its actions.

import { tryOnScopeDispose } from '@vueuse/core'
import { watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { joinActions } from '#renderer/core/join-actions.ts'
import { useBookingLink } from '../booking-link.ts'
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
    scheduleActions,
    panelNavigation,
  ])
  const { state, editor, roster, hours, cohosting, isCohostingActive } = panel

  const bookingLink = useBookingLink()
  bookingLink.leaveQuestion = () => editor.confirmDiscard(roster.isDirty || hours.isDirty.value)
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
  void actions.refresh()
  void actions.loadCohosting()
  whenServersAnswerAgain(() => {
    if (!state.typesLoaded || !state.schedulesLoaded || !state.bookingsLoaded) void actions.refresh()
  })

  return { ...panel, ...actions }
}

export type SchedulingPanel = ReturnType<typeof useSchedulingPanel>
