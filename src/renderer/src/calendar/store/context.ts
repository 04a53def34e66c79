// What every file of the calendar store gets.

import { shallowReactive, watch } from 'vue'
import { getLogger } from '#renderer/core/logger.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { useCalendarZone } from '../calendar-zone.ts'
import { dayOf, daysBetween, firstDayOfRange, firstOfMonth, nearestShownColumn } from '../days.ts'
import { openSettings } from './settings.ts'
import type { SharedActions } from './shared-actions.ts'
import {
  type Anchors,
  createInternalState,
  createPendingChanges,
  createSessionState,
  createWindowState,
} from './state.ts'

/** `CalendarContext<'refresh'>` may call that action of another file, once the store is set up. */
export type CalendarContext<Needed extends keyof SharedActions = never> = ReturnType<
  typeof createCalendarContext
> &
  Readonly<{ actions: Pick<SharedActions, Needed> }>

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
    /** The mailboxes that the calendar knows. */
    accounts: useAccountsStore(),
    /** The device keeps it. */
    settings,
    /** These three end with the user. */
    state: user.state(() => createSessionState(anchorsOfToday())),
    pending: user.state(createPendingChanges),
    internal: user.state(createInternalState),
    /** Lives as long as the window. */
    window: shallowReactive(createWindowState()),
    log: getLogger('Calendar'),
    today,
  }
}
