// What links, notifications and other screens ask of the calendar. A window's root provides the port; without one they
// reach the calendar as it is.

import { type InjectionKey, inject } from 'vue'
import { textOf } from '#shared/outside-values.ts'
import type { CalendarSource } from '#shared/types/calendar-event.ts'

export type EventFocus = Readonly<{
  eventId: string
  /** Empty where it is unknown. */
  startTimeIso: string
  title?: string
  source?: CalendarSource
  accountId?: string
  calendarId?: string
  openDetails?: boolean
}>

export type CalendarEntryPort = Readonly<{
  /** Also before the calendar has loaded. */
  requestEventFocus(focus: EventFocus): void
  /** The same. The tab "cohost" shows the invitations of one event type. */
  requestBookingSettings(tab: 'cohost' | undefined, eventTypeId: string | undefined): void
  /** ISO 8601. Rejects when the event cannot be read. */
  readStartTime(eventId: string, provider: 'google' | 'outlook' | 'caldav'): Promise<string>
}>

export const CALENDAR_ENTRY_PORT_KEY: InjectionKey<CalendarEntryPort> = Symbol('calendarEntryPort')

export const useCalendarEntryPort = (): CalendarEntryPort | null => inject(CALENDAR_ENTRY_PORT_KEY, null)

const SOURCES: readonly CalendarSource[] = ['google', 'outlook', 'caldav', 'ics']

/** Of an intent "calendar.openEvent". */
export const parseEventFocus = ({
  eventId,
  startTimeIso,
  source,
  openDetails,
  ...others
}: Readonly<Record<string, unknown>>): EventFocus => {
  const knownSource = SOURCES.find(known => known === source)
  const texts = (['title', 'accountId', 'calendarId'] as const)
    .map(field => [field, textOf(others[field])] as const)
    .filter(([, text]) => text !== '')
  return {
    eventId: textOf(eventId),
    startTimeIso: textOf(startTimeIso),
    ...Object.fromEntries(texts),
    ...(knownSource && { source: knownSource }),
    ...(openDetails === true && { openDetails }),
  }
}
