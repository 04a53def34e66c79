import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { sending } from '#renderer/core/telemetry/send-event.ts'
import { buildCalendarOpened } from '#shared/telemetry/calendar-events.ts'
import type { useCalendar } from './store/use-calendar.ts'

const sendOpened = sending(buildCalendarOpened)

/** `source` says what has opened the calendar. */
export const reportOpening = (
  { viewMode, events }: Pick<ReturnType<typeof useCalendar>, 'viewMode' | 'events'>,
  source: string | undefined,
): void => {
  sendOpened({ view: viewMode, source, eventCount: events.length, rangeDays: viewMode === 'month' ? 30 : 7 })
  featureFunnel.view('calendar_view', { surface: 'calendar' })
}
