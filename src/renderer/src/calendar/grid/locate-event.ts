// Scrolls to an event that was asked for, and highlights it for a moment. If the event lies in hidden hours or days,
// these are shown first.

import { useTimeoutFn } from '@vueuse/core'
import { nextTick, onMounted, onScopeDispose, type Ref, watch } from 'vue'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { eventDaySpan } from '../event/day-span.ts'
import { useWantedEvent } from '../event/wanted-event.ts'
import { useCalendar } from '../store/use-calendar.ts'
import { classifyHidden } from './geometry.ts'
import { _civilOrdinal } from './segments.ts'

const HIGHLIGHT_MS = 3000

type View = Readonly<{
  scrollArea: Readonly<Ref<HTMLElement | null>>
  isReady: () => boolean
  /** Reads the height of the scroll area, so that the hours are already in their final place. */
  measure: () => void
  reveal: (chip: Element, behavior: ScrollBehavior) => void
  openDetails: (event: CalendarEvent, chip: Element) => void
  giveUp: () => void
}>

export const useEventLocator = ({ scrollArea, isReady, measure, reveal, openDetails, giveUp }: View) => {
  const calendar = useCalendar()
  const { wanted, findWanted, endSearch } = useWantedEvent(giveUp)
  const highlight = useTimeoutFn(
    (key: string) => {
      if (calendar.focusedEventId === key) calendar.setFocusedEvent(null)
    },
    HIGHLIGHT_MS,
    { immediate: false },
  )

  const isInHiddenHours = (event: CalendarEvent): boolean => {
    const key = calendarEventKey(event)
    const segments = [...calendar.timedEventSegmentsByDay.values()]
      .flat()
      .filter(({ ev }) => calendarEventKey(ev) === key)
    return (
      segments.length > 0 &&
      segments.every(({ startHour, endHour }) => classifyHidden(startHour, endHour, calendar.gridHourRange))
    )
  }

  const isOnHiddenDay = (event: CalendarEvent): boolean => {
    const { visibleDayOffset: first, visibleDayCount: count } = calendar
    const days = calendar.eventColumnIndexes(event.id, event)
    return days.length > 0 && !days.some(day => first <= day && day < first + count)
  }

  /** Shows the hidden hours or days on which the event lies. Returns false when they are visible already. */
  const unhide = (event: CalendarEvent): boolean => {
    const isFolded = calendar.collapseOffHours && isInHiddenHours(event)
    if (isFolded) calendar.setCollapseOffHours(false, 'focus')
    else if (calendar.hideWeekends && isOnHiddenDay(event)) calendar.setHideWeekends(false)
    else return false
    return true
  }

  /** Opens a declined meeting, which has no chip, at the head of its day. */
  const openOnItsDay = (event: CalendarEvent, grid: Element | null | undefined): void => {
    const span = eventDaySpan(event, calendar.referenceTz)
    const day = calendar.weekDays.find(
      ({ year, month, dayNum }) => span?.start === _civilOrdinal(year, month, dayNum),
    )
    if (!day) return
    const head = grid?.querySelector(`[data-day-index="${day.index}"]`)
    if (head) {
      endSearch()
      giveUp()
      openDetails(event, head)
    } else if (calendar.hideWeekends) calendar.setHideWeekends(false)
  }

  const locate = (): void => {
    const request = wanted.value
    if (!request || !isReady()) return
    const event = findWanted()
    if (!event) return
    // The change of what is shown triggers the next attempt.
    if (unhide(event)) return
    const grid = scrollArea.value?.parentElement
    const chip = findChip(grid, event)
    if (!chip) {
      if (event.myResponseStatus === 'declined') openOnItsDay(event, grid)
      return
    }
    endSearch()
    reveal(chip, request.openDetails ? 'instant' : 'smooth')
    calendar.setFocusedEvent(event)
    highlight.start(calendarEventKey(event))
    if (request.openDetails) openDetails(event, chip)
  }

  const locateAfterRender = async (): Promise<void> => {
    if (!wanted.value) return
    await nextTick()
    measure()
    await nextTick()
    locate()
  }

  watch(
    wanted,
    request => {
      if (!request) return
      highlight.stop()
      calendar.setFocusedEvent(null)
    },
    { immediate: true },
  )
  watch(
    [
      wanted,
      isReady,
      () => calendar.visibleEvents,
      () => calendar.gridHourRange,
      () => calendar.visibleDayCount,
    ],
    locateAfterRender,
  )
  onMounted(locateAfterRender)
  // The timer of the highlight ends with the grid, so the highlight is removed here.
  onScopeDispose(() => calendar.setFocusedEvent(null))

  return { isSearching: () => wanted.value !== null }
}

const findChip = (grid: Element | null | undefined, event: CalendarEvent): Element | null => {
  const marks = {
    'data-event-id': event.id,
    'data-event-source': event.source,
    'data-account-id': event.accountId,
    'data-calendar-id': event.calendarId,
  }
  const selector = Object.entries(marks)
    .filter(([, value]) => value)
    .map(([name, value = '']) => `[${name}="${CSS.escape(value)}"]`)
    .join('')
  return grid?.querySelector(selector) ?? null
}
