// The calendar store: one for each window. `state.ts` and `settings.ts` describe its state, and each of the other
// files adds actions.

import { defineStore } from 'pinia'
import { toRefs } from 'vue'
import { joinActions } from '#renderer/core/join-actions.ts'
import { accountHealth } from './account-health.ts'
import { agendaPaging } from './agenda-paging.ts'
import { calendarColours } from './calendar-colours.ts'
import { startClock } from './clock.ts'
import { colleagues } from './colleagues.ts'
import { confirmedEvents } from './confirmed-events.ts'
import { connection } from './connection.ts'
import { createCalendarContext } from './context.ts'
import { eventColours } from './event-colours.ts'
import { eventWindow } from './event-window.ts'
import { eventWrites } from './event-writes.ts'
import { gridMembers } from './grid-members.ts'
import { holidays } from './holidays.ts'
import { liveRefresh } from './live-refresh.ts'
import { navigation } from './navigation.ts'
import { overlays } from './overlays.ts'
import { pendingAnswers } from './pending-answers.ts'
import { pendingChanges } from './pending-changes.ts'
import { plannerFocus } from './planner-focus.ts'
import { range } from './range.ts'
import { reschedule } from './reschedule.ts'
import { revealCalendar } from './reveal-calendar.ts'
import { roster } from './roster.ts'
import { searchCalendars } from './search-calendars.ts'
import { sharing } from './sharing.ts'
import { clearOnSignOut } from './sign-out.ts'
import { sources } from './sources.ts'
import { timeZones } from './time-zones.ts'
import { visibleWindow } from './visible-window.ts'
import { watchView } from './watchers.ts'
import { workingDay } from './working-day.ts'

export const useCalendar = defineStore('calendar', () => {
  const store = createCalendarContext()
  const actions = joinActions(store, [
    // The visible days.
    range,
    visibleWindow,
    navigation,
    agendaPaging,

    // The user's changes that the server's lists do not show yet.
    pendingChanges,
    confirmedEvents,
    pendingAnswers,

    // The calendars: the user's own, and those shown over them.
    roster,
    calendarColours,
    searchCalendars,
    sharing,
    accountHealth,
    colleagues,
    holidays,
    overlays,

    // The events.
    eventWindow,
    eventWrites,
    eventColours,
    reschedule,
    gridMembers,
    plannerFocus,

    // Connections to providers and servers.
    connection,
    sources,
    revealCalendar,
    liveRefresh,

    timeZones,
    workingDay,
  ])
  clearOnSignOut(store)
  startClock(store.window)
  watchView({ ...store, actions })

  return { ...toRefs(store.state), ...toRefs(store.settings), ...toRefs(store.window), ...actions }
})
