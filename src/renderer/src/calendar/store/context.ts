// The state and services that every file of the calendar store receives.

import { createEventHook } from '@vueuse/core'
import { shallowReactive, watch } from 'vue'
import type { ActionFile, BuiltOn } from '#renderer/core/join-actions.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { useCalendarZone } from '../calendar-zone.ts'
import { dayOf, daysBetween, firstDayOfRange, firstOfMonth, nearestShownColumn } from '../days.ts'
import { openSettings } from './settings.ts'
import {
  type Anchors,
  createInternalState,
  createPendingChanges,
  createSessionState,
  createWindowState,
  type EventLoad,
} from './state.ts'

/**
 * The context for one file of the store. `CalendarContext<typeof roster>` also gives access to the actions of
 * `roster`, on which the file builds.
 */
export type CalendarContext<Files extends ActionFile = never> = BuiltOn<
  ReturnType<typeof createCalendarContext>,
  Files
>

export const createCalendarContext = () => {
  const user = useUserScope()
  const settings = openSettings()
  const calendarZone = useCalendarZone()
  watch(
    () => settings.referenceTz,
    zone => {
      calendarZone.opened = zone
    },
    { flush: 'sync', immediate: true },
  )

  const today = (): string => dayOf(new Date(), settings.referenceTz)
  const anchorsOfToday = (): Anchors => {
    const day = today()
    const rangeFirstDay = firstDayOfRange(day, settings)
    return {
      rangeFirstDay,
      plannerDateOffset: nearestShownColumn(daysBetween(rangeFirstDay, day), settings),
      monthFirstDay: firstOfMonth(day),
      agendaFirstDay: day,
    }
  }

  return {
    user,
    /** All connected mailboxes. */
    accounts: useAccountsStore(),
    /** Kept on the device, also after a sign-out. */
    settings,
    /** `state`, `pending` and `internal` are emptied when the user signs out. */
    state: user.state(() => createSessionState(anchorsOfToday())),
    pending: user.state(createPendingChanges),
    internal: user.state(createInternalState),
    /** Lives as long as the window. */
    window: shallowReactive(createWindowState()),
    log: getLogger('Calendar'),
    /** Fires when the user has chosen other accounts or calendars to show. */
    choicesChanged: createEventHook<EventLoad>(),
    today,
  }
}
