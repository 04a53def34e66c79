// Waits for the event that a reminder, a link or another screen wants to show. It may still have to load.

import { useTimeoutFn } from '@vueuse/core'
import { shallowRef, watch } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { EventFocusRequest } from '../store/state.ts'
import { useCalendar } from '../store/use-calendar.ts'
import { resolveFocusEvent } from './focus-event.ts'

const DEADLINE_MS = 10_000

/**
 * Requests that a pane has already handled. The store keeps a request afterwards, and the next pane must not repeat
 * it.
 */
const takenRequests = new WeakSet<EventFocusRequest>()

export const useWantedEvent = (giveUp: () => void = () => {}) => {
  const calendar = useCalendar()
  const wanted = shallowRef<EventFocusRequest | null>(null)

  const deadline = useTimeoutFn(
    () => {
      wanted.value = null
      giveUp()
    },
    DEADLINE_MS,
    { immediate: false },
  )
  const endSearch = (): void => {
    deadline.stop()
    wanted.value = null
  }

  watch(
    () => calendar.focusRequest,
    request => {
      endSearch()
      if (!request || takenRequests.has(request)) return
      takenRequests.add(request)
      wanted.value = request
      deadline.start()
    },
    { immediate: true },
  )

  const findWanted = (): CalendarEvent | null => {
    const { events, visibleEvents, calendarAccounts, referenceTz } = calendar
    const request = wanted.value
    if (!request) return null
    const findIn = (list: readonly CalendarEvent[]) =>
      resolveFocusEvent(request, list, calendarAccounts, referenceTz)
    // No view shows a declined meeting, but its details can be opened.
    const declined = request.openDetails ? events.filter(isDeclined) : []
    const found = findIn(visibleEvents) ?? findIn(declined)
    if (found) return found
    // A meeting in two mailboxes is shown only once, so the visible copy can belong to the other one.
    const copy = findIn(events)
    return visibleEvents.find(({ id, source }) => id === copy?.id && source === copy.source) ?? null
  }

  /** Whether the user has meanwhile moved to dates without the event. */
  const hasLeft = (asked: number | null | undefined): boolean => {
    const { start, end } = calendar.visibleWindow()
    return typeof asked === 'number' && (asked < Date.parse(start) || asked > Date.parse(end))
  }

  /** Follows an event that has been moved since the caller read its time, for example in an earlier search. */
  const followMove = (request: EventFocusRequest, event: CalendarEvent): void => {
    const { startTime, recurring, recurringEventId } = event
    // The series itself starts with its first occurrence, which nobody asked for.
    if (recurring && !recurringEventId) return
    const [asked, present] = [request.startTimeIso, startTime].map(time =>
      calendarTimeMs(time, calendar.referenceTz),
    )
    if (asked === present || hasLeft(asked)) return
    calendar.requestEventFocus({ ...request, startTimeIso: startTime })
  }

  const showItsCalendar = async (request: EventFocusRequest): Promise<void> => {
    const { eventId, source } = request
    // A reminder does not name the provider.
    for (const platform of source ? [source] : (['google', 'outlook', 'caldav'] as const)) {
      if (!eventId || request !== wanted.value) return
      const answer = await callMain(main => main.calendar?.getEvent({ eventId, platform }))
      if (!answer.success || !answer.data) continue
      if (request !== wanted.value) return
      calendar.showCalendarOf(answer.data)
      followMove(request, answer.data)
      return
    }
  }
  /** The event's calendar may be hidden, and then its events are not even loaded. */
  const isMissing = (): boolean =>
    calendar.providerCalendars.length > 0 &&
    calendar.isViewLoaded &&
    !calendar.isRefreshing &&
    findWanted() === null
  watch(
    () => wanted.value && isMissing() && wanted.value,
    request => request && void showItsCalendar(request),
    { immediate: true },
  )

  return { wanted, findWanted, endSearch }
}

const isDeclined = ({ myResponseStatus }: CalendarEvent): boolean => myResponseStatus === 'declined'
