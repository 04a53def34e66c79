// When the user is busy on the day that the panel shows. The server only knows the mailbox that sends the invitation;
// the calendar has the events of all mailboxes.

import { computed, shallowRef, watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { isPrimaryCalendarAlias } from '#shared/calendar/event-identity.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { FreeBusyBlock } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { spanOfDays } from '../../days.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import {
  belongsToSomebodyElse,
  belongsToSubscription,
  selectFetchCalendars,
} from '../../store/visible-events.ts'
import { blocksToDayBlocks, type DayBlock } from './availability.ts'

type Day = Readonly<{ date: string; zone: string }>

/**
 * Null until the day has been read. `eventId` is the event that is being edited, which does not make the user busy.
 */
export const useOwnBusyTimes = (day: () => Day, eventId: () => string | undefined) => {
  const calendar = useCalendar()
  // Events are kept together with the date and zone they were read for, so that a result for
  // another day can be recognised.
  const read = shallowRef<(Day & Readonly<{ events: readonly CalendarEvent[] }>) | null>(null)

  watch(
    [() => day().date, () => day().zone, () => calendar.events],
    async ([date, zone], _before, onCleanup) => {
      // Belongs to one run of the watcher. The cleanup clears it when the date, zone or events
      // change again, so a slow answer for an earlier day cannot replace a newer one.
      let isWanted = true
      onCleanup(() => {
        isWanted = false
      })
      const { start, end } = spanOfDays(date, 1, zone)
      const span = { start: start.toISOString(), end: end.toISOString(), timezone: zone }
      // Cached events come first, so the day can be shown before the slower request answers. A
      // failed cache read gives an empty list, which already counts as read.
      const cached = await callMain(main => main.calendar?.listEventsCached(span))
      if (!isWanted) return
      read.value = { date, zone, events: cached.success ? cached.data.events : [] }
      const { knownCalendars, calendarVisibility, disabledAccountIds } = calendar
      const calendars = selectFetchCalendars(knownCalendars, calendarVisibility, disabledAccountIds)
      const answer = await callMain(main =>
        main.calendar?.listEvents({ ...span, ...calendars, joinInFlight: true }),
      )
      // If the request fails, the cached events stay in place.
      if (isWanted && answer.success) read.value = { date, zone, events: answer.data.events }
    },
    { immediate: true },
  )

  // An event without a calendar id counts as the user's own, as does one in the primary calendar.
  // Any other calendar must have a known entry that does not belong to somebody else, so an event
  // from an unknown calendar is left out.
  const isOwn = ({ source, accountId = '', calendarId = '', accountEmail }: CalendarEvent): boolean => {
    if (belongsToSubscription({ platform: source, accountId })) return false
    if (!calendarId || isPrimaryCalendarAlias(calendarId) || sameEmail(calendarId, accountEmail)) return true
    const entry = calendar.calendarEntryFor(accountId, calendarId)
    return entry !== undefined && !belongsToSomebodyElse(entry)
  }

  return computed((): readonly DayBlock[] | null => {
    const { date, zone } = day()
    // Just after a change of day, the stored events are still those of the day before. Null keeps
    // them from being shown under the new date.
    if (read.value?.date !== date || read.value.zone !== zone) return null
    const events = calendar.applyPendingEventPatches(read.value.events)
    // This must come before the selection of shown events. Copies are found through the edited
    // event, so if that were filtered out first, its copy in another mailbox would stay and make
    // the user busy.
    const others = withoutMeeting(events, eventId(), zone)
    const blocks = calendar.selectShownEvents(others).filter(isOwn).flatMap(blockOf)
    return blocksToDayBlocks(blocks, date, zone)
  })
}

/**
 * Removes the meeting that is being edited. Its copy in a second mailbox can have another id, and all events of a
 * series share the `icalUid`.
 */
const withoutMeeting = (
  events: readonly CalendarEvent[],
  id: string | undefined,
  zone: string,
): readonly CalendarEvent[] => {
  const meeting = events.find(event => event.id === id)
  if (!meeting) return events
  const startOf = ({ startTime }: CalendarEvent): number | null => calendarTimeMs(startTime, zone)
  // The start is compared as well, because the `icalUid` alone would also remove other events of
  // the series on this day. Without the check for undefined, unrelated events without a uid that
  // start together would count as copies.
  const isCopy = (event: CalendarEvent): boolean =>
    meeting.icalUid !== undefined && event.icalUid === meeting.icalUid && startOf(event) === startOf(meeting)
  return events.filter(event => event.id !== id && !isCopy(event))
}

/**
 * Keys are in the form that `blockOf` produces, lower case without underscores. A value that is
 * not listed counts as busy.
 */
const SHOWN_AS: Readonly<Record<string, FreeBusyBlock['status']>> = {
  tentative: 'tentative',
  oof: 'oof',
  workingelsewhere: 'working_elsewhere',
}

const blockOf = (event: CalendarEvent): readonly FreeBusyBlock[] => {
  const { status, isOrganizer, myResponseStatus, startTime: start, endTime: end } = event
  const shownAs = event.showAs?.toLowerCase().replaceAll('_', '') ?? ''
  if (status === 'cancelled' || shownAs === 'free') return []
  // An open answer outweighs `showAs`: an invitation marked as out of office but not yet answered
  // is tentative. An organizer who has not answered their own meeting is not treated as undecided.
  const isOpen =
    status === 'tentative' ||
    myResponseStatus === 'tentative' ||
    (myResponseStatus === 'needsAction' && !isOrganizer)
  return [{ status: isOpen ? 'tentative' : (SHOWN_AS[shownAs] ?? 'busy'), start, end }]
}
