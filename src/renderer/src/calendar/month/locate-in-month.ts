// Opens the details of an event that was asked for: at its band, or at its day when the band is hidden.

import { nextTick, type Ref, watch } from 'vue'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { eventDaySpan } from '../event/day-span.ts'
import { useWantedEvent } from '../event/wanted-event.ts'
import { useCalendar } from '../store/use-calendar.ts'
import type { MonthGridCell } from './month-layout.ts'

type Month = Readonly<{
  pane: Readonly<Ref<HTMLElement | null>>
  cells: Readonly<Ref<readonly MonthGridCell[]>>
  isActive: () => boolean
  openDetails: (event: CalendarEvent, anchor: Element) => void
}>

/**
 * A request stays open until its event is loaded and has a place on the page. Each change of the
 * watched values tries again, so a request may come before the month is shown or filled.
 */
export const useMonthLocator = ({ pane, cells, isActive, openDetails }: Month): void => {
  const calendar = useCalendar()
  const { wanted, findWanted, endSearch } = useWantedEvent()

  const find = (selector: string): Element | null => pane.value?.querySelector(selector) ?? null
  const findDay = (event: CalendarEvent): Element | null => {
    const span = eventDaySpan(event, calendar.referenceTz)
    // Takes the first shown day within the event's span, so an event that began before the grid
    // still gets an anchor.
    const day = cells.value.find(({ ordinal }) => span && span.start <= ordinal && ordinal <= span.end)
    return day ? find(`[data-day="${day.ordinal}"]`) : null
  }

  watch(
    [wanted, isActive, () => calendar.visibleEvents, cells],
    async () => {
      if (!wanted.value) return
      // Lets Vue render the changed cells first, since the anchor is looked up in the page.
      await nextTick()
      const event = isActive() ? findWanted() : null
      const anchor =
        event && (find(`[data-event-key="${CSS.escape(calendarEventKey(event))}"]`) ?? findDay(event))
      // Leaves the request open for the next change.
      if (!event || !anchor) return
      // Read before the search ends, as ending it may change the request.
      const showsDetails = wanted.value.openDetails
      endSearch()
      if (showsDetails) openDetails(event, anchor)
    },
    { immediate: true },
  )
}
