// Focuses the views on one event: the time-zone planner on its hours, the panes on the event itself.

import { clamp } from '@vueuse/core'
import type { EventFocus } from '#renderer/core/ports/calendar-entry-port.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { zonedDecimalHour } from '#shared/calendar/zoned-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { dayOf, daysBetween, firstOfMonth } from '../days.ts'
import {
  _allDayOrdinalRange,
  _civilOrdinal,
  buildTimedEventSegments,
  type TimedEventSegment,
} from '../grid/segments.ts'
import type { CalendarContext } from './context.ts'
import type { eventWindow } from './event-window.ts'
import type { navigation } from './navigation.ts'
import type { range } from './range.ts'
import type { PlannerSelection } from './state.ts'

type EventIdentity = Parameters<typeof calendarEventKey>[0]

/** The part of an event that the user has clicked. An all-day event has no hours. */
export type ClickedSegment = Pick<TimedEventSegment, 'dayIndex'> &
  Partial<Pick<TimedEventSegment, 'startHour' | 'endHour'>>

export const plannerFocus = ({
  settings,
  state,
  window,
  actions,
}: CalendarContext<typeof range | typeof navigation | typeof eventWindow>) => {
  const bringIntoView = (day: string): void => {
    if (actions.columnOfDay(day) < 0) actions.moveRangeTo(day)
    if (settings.viewMode === 'month') state.monthFirstDay = firstOfMonth(day)
    if (settings.viewMode !== 'agenda') return
    const agendaDay = daysBetween(state.agendaFirstDay, day)
    if (agendaDay < 0 || agendaDay >= state.agendaDaysLoaded) actions.showInAgenda(day)
  }

  const focusSegment = (event: CalendarEvent, { dayIndex, startHour, endHour }: ClickedSegment): void => {
    const hasHours = !event.allDay && startHour !== undefined && endHour !== undefined
    state.plannerDateOffset = dayIndex
    state.plannerSelection = hasHours ? selectHours(startHour, endHour, dayIndex, event.id) : null
  }

  const focusWholeEvent = (event: CalendarEvent): void => {
    const zone = settings.referenceTz
    const [startMs, endMs] = [calendarTimeMs(event.startTime, zone), calendarTimeMs(event.endTime, zone)]
    if (startMs === null || endMs === null) return
    const [start, end] = [new Date(startMs), new Date(endMs)]
    const day = dayOf(start, zone)
    if (actions.columnOfDay(day) < 0) actions.moveRangeTo(day)
    actions.movePlannerTo(day)
    const endHour = dayOf(end, zone) === day ? zonedDecimalHour(end, zone) : 24
    state.plannerSelection = event.allDay
      ? null
      : selectHours(zonedDecimalHour(start, zone), endHour, actions.columnOfDay(day), event.id)
  }

  return {
    setPlannerDay(column: number): void {
      state.plannerDateOffset = column
    },
    setPlannerSelection(selection: PlannerSelection): void {
      state.plannerSelection = selection
    },
    clearPlannerSelection(): void {
      state.plannerSelection = null
    },

    /** Selects the event's hours in the planner; with a segment, in the column that the user has clicked. */
    focusEventInPlanner(event: CalendarEvent, segment?: ClickedSegment): void {
      if (segment) focusSegment(event, segment)
      else focusWholeEvent(event)
    },

    /**
     * Moves the view to the event's day and asks the panes to highlight the event. They look for it even if its start
     * cannot be read.
     */
    requestEventFocus(focus: EventFocus): void {
      const startMs = calendarTimeMs(focus.startTimeIso, settings.referenceTz)
      if (startMs !== null) bringIntoView(dayOf(new Date(startMs), settings.referenceTz))
      window.focusNonce++
      state.focusRequest = { ...focus, title: focus.title ?? '', nonce: window.focusNonce }
    },

    setFocusedEvent(event: EventIdentity | null): void {
      state.focusedEventId = event && calendarEventKey(event)
    },

    /**
     * The columns in which an event shows, hidden ones included. `identity` tells it from an event with the same id in
     * another calendar.
     */
    eventColumnIndexes(eventId: string, identity?: EventIdentity): readonly number[] {
      const event = actions.visibleEvents.value.find(
        candidate =>
          candidate.id === eventId &&
          (!identity || calendarEventKey(candidate) === calendarEventKey(identity)),
      )
      if (!event) return []
      const days = actions.weekDays.value
      if (!event.allDay) {
        const segments = buildTimedEventSegments([event], days, settings.referenceTz)
        return segments.map(({ dayIndex }) => dayIndex)
      }
      const [first, last] = _allDayOrdinalRange(event) ?? [0, -1]
      return days
        .filter(({ year, month, dayNum }) => {
          const ordinal = _civilOrdinal(year, month, dayNum)
          return first <= ordinal && ordinal <= last
        })
        .map(({ index }) => index)
    },
  }
}

/** Selects every half hour that these hours touch, at least one. */
const selectHours = (
  startHour: number,
  endHour: number,
  day: number,
  sourceEventId: string,
): PlannerSelection => {
  const start = clamp(Math.floor(startHour * 2), 0, 47)
  return { start, end: clamp(Math.ceil(endHour * 2), start + 1, 48), day, sourceEventId }
}
