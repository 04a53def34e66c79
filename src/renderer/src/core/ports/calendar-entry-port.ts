// What links, notifications and other screens ask of the calendar. A window's root component provides this; without it
// they only open the calendar.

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
  /** Shows an event, also when the calendar has yet to load. */
  requestEventFocus(focus: EventFocus): void
  /**
   * Opens the settings of booking links, also when the calendar has yet to load. The tab "cohost" shows the invitations
   * of one event type.
   */
  requestBookingSettings(tab: 'cohost' | undefined, eventTypeId: string | undefined): void
  /** Reads when an event starts, in ISO 8601. Rejects when the event cannot be read. */
  readStartTime(eventId: string, provider: 'google' | 'outlook' | 'caldav'): Promise<string>
}>

export const CALENDAR_ENTRY_PORT_KEY: InjectionKey<CalendarEntryPort> = Symbol('calendarEntryPort')

export const useCalendarEntryPort = (): CalendarEntryPort | null => inject(CALENDAR_ENTRY_PORT_KEY, null)

const SOURCES: readonly CalendarSource[] = ['google', 'outlook', 'caldav', 'ics']

/** Reads the payload of an intent "calendar.openEvent". */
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
