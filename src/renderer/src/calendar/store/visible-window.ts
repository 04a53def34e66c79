import type { CalendarWindow } from '#shared/types/calendar-event.ts'
import { dayStart, firstDayOfWeek, type Span, spanOfDays } from '../days.ts'
import type { CalendarContext } from './context.ts'

/** Six rows of a week. The hours cover a change to winter time among them. */
const MONTH_VIEW_MS = (42 * 24 + 2) * 60 * 60 * 1000

export const visibleWindow = ({ settings, state }: CalendarContext) => {
  const visibleSpan = (): Span => {
    const { viewMode, referenceTz, daysShown, weekStart } = settings
    if (viewMode === 'agenda') return spanOfDays(state.agendaFirstDay, state.agendaDaysLoaded, referenceTz)
    if (viewMode === 'week') return spanOfDays(state.rangeFirstDay, daysShown, referenceTz)
    const start = dayStart(firstDayOfWeek(state.monthFirstDay, weekStart), referenceTz)
    return { start, end: new Date(start.getTime() + MONTH_VIEW_MS) }
  }

  return {
    /** What the current view shows. */
    visibleWindow(): CalendarWindow {
      const { start, end } = visibleSpan()
      return { start: start.toISOString(), end: end.toISOString(), timezone: settings.referenceTz }
    },
  }
}
