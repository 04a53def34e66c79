import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { sending } from '#renderer/core/telemetry/use-tracking.ts'
import { buildCalendarOpened } from '#shared/telemetry/calendar-events.ts'
import type { useCalendar } from './store/use-calendar.ts'

const sendOpened = sending(buildCalendarOpened)

/** `source` says what has opened the calendar. */
export const reportOpening = (
  {
    viewMode,
    events,
    agendaDaysLoaded,
  }: Pick<ReturnType<typeof useCalendar>, 'viewMode' | 'events' | 'agendaDaysLoaded'>,
  source: string | undefined,
): void => {
  const rangeDays = { week: 7, month: 30, agenda: agendaDaysLoaded }[viewMode]
  sendOpened({ view: viewMode, source, eventCount: events.length, rangeDays })
  featureFunnel.view('calendar_view', { surface: 'calendar' })
}
