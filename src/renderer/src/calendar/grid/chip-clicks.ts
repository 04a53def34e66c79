// Handles clicks on events of the day grid. Besides opening the event, a click selects its hours in the time-zone
// planner.

import { clamp } from '@vueuse/core'
import { isRTL } from '#renderer/core/i18n/i18n.ts'
import { calendarTelemetry } from '#renderer/core/telemetry/calendar-telemetry.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { EventActions } from '../event/popover/use-event-actions.ts'
import type { ClickedSegment } from '../store/planner-focus.ts'
import { useCalendar } from '../store/use-calendar.ts'
import type { AllDayEventSegment } from './segments.ts'

type Bar = Pick<AllDayEventSegment, 'ev' | 'startIndex' | 'span'>

export type ChipClicks = ReturnType<typeof useChipClicks>

export const useChipClicks = (actions: EventActions) => {
  const calendar = useCalendar()

  const onChipClick = (event: CalendarEvent, click: MouseEvent, clicked: ClickedSegment): void => {
    if (!(click.currentTarget instanceof Element)) return
    if (!actions.onEventClick(event, click.currentTarget, click.timeStamp)) return
    calendar.focusEventInPlanner(event, clicked)
    calendarTelemetry.eventReflectedInPlanner(event.allDay)
  }

  return {
    onChipClick,
    /** Selects the day of the bar that was clicked. */
    onAllDayChipClick({ ev, startIndex, span }: Bar, click: MouseEvent): void {
      const column = startIndex + clickedDay(click, span)
      onChipClick(ev, click, { dayIndex: calendar.dayIndexOfVisibleColumn(column) })
    },
  }
}

const clickedDay = ({ currentTarget, clientX, detail }: MouseEvent, span: number): number => {
  // A click by keyboard has no position.
  if (detail === 0 || !(currentTarget instanceof Element)) return 0
  const { left, right, width } = currentTarget.getBoundingClientRect()
  const distance = isRTL() ? right - clientX : clientX - left
  return width > 0 ? clamp(Math.floor((distance / width) * span), 0, span - 1) : 0
}
