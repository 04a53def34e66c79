import type { CalendarWindow } from '#shared/types/calendar-event.ts'
import { dayStart, firstDayOfWeek, type Span, spanOfDays } from '../days.ts'
import type { CalendarContext } from './context.ts'

/** Six weeks. The two extra hours cover a change to winter time. */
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
    /** The dates that the current view shows, as the server wants them. */
    visibleWindow(): CalendarWindow {
      const { start, end } = visibleSpan()
      return { start: start.toISOString(), end: end.toISOString(), timezone: settings.referenceTz }
    },
  }
}
