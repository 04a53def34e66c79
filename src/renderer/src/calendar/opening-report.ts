/*
 * Sends two telemetry records for one opening: the details of the view, and a step in the feature
 * funnel.
 */
import { calendarTelemetry } from '#renderer/core/telemetry/calendar-telemetry.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import type { useCalendar } from './store/use-calendar.ts'

/** Reports to telemetry that the calendar was opened. `source` names what opened it. */
export const reportOpening = (
  {
    viewMode,
    events,
    agendaDaysLoaded,
  }: Pick<ReturnType<typeof useCalendar>, 'viewMode' | 'events' | 'agendaDaysLoaded'>,
  source: string | undefined,
): void => {
  // A month counts as 30 days whatever its length; the agenda reports as many days as it has
  // loaded so far.
  const rangeDays = { week: 7, month: 30, agenda: agendaDaysLoaded }[viewMode]
  calendarTelemetry.opened({ view: viewMode, source, eventCount: events.length, rangeDays })
  featureFunnel.view('calendar_view', { surface: 'calendar' })
}
