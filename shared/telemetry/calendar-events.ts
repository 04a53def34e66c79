// The usage events of the calendar, one builder each. The number of guests goes out as a bucket.

import { eventsOf, type TelemetryEvent, type TelemetryValue } from './build-event.ts'
import { bucketCount, givenCode } from './values.ts'

/**
 * Puts the domain "calendar" into each event built below.
 */
const calendarEvent = eventsOf('calendar')

// Search

const SEARCH_OPTIONAL_PROPERTIES = [
  'result_count',
  'partial',
  'duration_ms',
  'reason',
  'scope_narrowed',
  'trigger',
  'superseded',
  'local_result_count',
  'server_only_count',
  'device_only_count',
] as const

/**
 * Allows six names, three for the local search and three without the local prefix.
 */
export type CalendarSearchEventName =
  `calendar_search_${'local_started' | 'local_succeeded' | 'local_failed' | 'started' | 'succeeded' | 'failed'}`

/**
 * The two numbers are required. The rest comes from SEARCH_OPTIONAL_PROPERTIES, so a name added
 * there is both allowed by the type and sent; missing ones are undefined and left out by
 * buildEvent.
 */
export type CalendarSearchReport = { calendar_count: number; query_length: number } & {
  [Name in (typeof SEARCH_OPTIONAL_PROPERTIES)[number]]?: TelemetryValue
}

/** Takes over only the known properties, so that the text of the search never gets in by accident. */
export const buildCalendarSearchEvent = (
  name: CalendarSearchEventName,
  input: CalendarSearchReport,
): TelemetryEvent =>
  calendarEvent(name, {
    calendar_count: input.calendar_count,
    query_length: input.query_length,
    ...Object.fromEntries(SEARCH_OPTIONAL_PROPERTIES.map(property => [property, input[property]])),
  })

// The screen

export const buildCalendarOpened = (input: {
  view: 'week' | 'month' | 'agenda'
  /** What has opened the calendar, such as "deep_link". */
  source: string | undefined
  /**
   * Goes out exactly, unlike the number of guests.
   */
  eventCount: number
  rangeDays: number
}): TelemetryEvent =>
  calendarEvent('calendar_opened', {
    view: input.view,
    source: input.source,
    event_count: input.eventCount,
    range_days: input.rangeDays,
  })

// Free and busy times of guests

type FreeBusy = { platform: string; attendeeCount: number }

/**
 * Shared by the panel and query events, so that the number of guests is put into a bucket in one
 * place: 12 guests go out as "11-20".
 */
const freeBusy = ({ platform, attendeeCount }: FreeBusy) => ({
  platform,
  attendee_count_bucket: bucketCount(attendeeCount),
})

export const buildFreeBusyPanelShown = (input: FreeBusy): TelemetryEvent =>
  calendarEvent('calendar_freebusy_panel_shown', freeBusy(input))

export const buildFreeBusyQueryStarted = (input: FreeBusy): TelemetryEvent =>
  calendarEvent('calendar_freebusy_query_started', freeBusy(input))

/**
 * The duration goes out unrounded, and throttled stays in the event even when it is false.
 */
export const buildFreeBusyQuerySucceeded = (
  input: FreeBusy & { durationMs: number; coverage: 'full' | 'partial'; throttled: boolean },
): TelemetryEvent =>
  calendarEvent('calendar_freebusy_query_succeeded', {
    ...freeBusy(input),
    duration_ms: input.durationMs,
    coverage: input.coverage,
    throttled: input.throttled,
  })

/**
 * The reason passes through givenCode, while platform and guests are reported as on success, so
 * both outcomes can be compared.
 */
export const buildFreeBusyQueryFailed = (input: FreeBusy & { reason: string }): TelemetryEvent =>
  calendarEvent('calendar_freebusy_query_failed', { ...freeBusy(input), reason: givenCode(input.reason) })

/**
 * An empty method is left out, and the event then carries no property of its own.
 */
export const buildFreeBusyTimeAdjusted = ({ method }: { method: string }): TelemetryEvent =>
  calendarEvent('calendar_freebusy_time_adjusted', { method })

export const buildFreeBusyDayNav = ({ direction }: { direction: string }): TelemetryEvent =>
  calendarEvent('calendar_freebusy_day_nav', { direction })

export const buildFreeBusyViewToggled = ({ view }: { view: 'full_day' | 'work_hours' }): TelemetryEvent =>
  calendarEvent('calendar_freebusy_view_toggled', { view })

// Reminders

export const buildReminderSet = (input: {
  platform: string
  mode: 'default' | 'none' | 'custom'
  /** Only for a time that the user has chosen. */
  minutesBefore?: number
  /**
   * Sent even when false, as buildEvent drops only undefined and empty text.
   */
  changed: boolean
  /**
   * Left out of the event when missing or empty.
   */
  scope?: string
}): TelemetryEvent =>
  calendarEvent('calendar_reminder_set', {
    platform: input.platform,
    mode: input.mode,
    minutes_before: input.minutesBefore,
    changed: input.changed,
    scope: input.scope,
  })

// The agenda

export const buildAgendaScrolled = (input: { daysLoaded: number; crossedToday: boolean }): TelemetryEvent =>
  calendarEvent('calendar_agenda_scrolled', {
    days_loaded: input.daysLoaded,
    crossed_today: input.crossedToday,
  })

/**
 * The three flags are sent when false as well, so each event states them in full.
 */
export const buildAgendaRowOpened = (input: {
  allDay: boolean
  multiDay: boolean
  hasAttendees: boolean
  status: string
}): TelemetryEvent =>
  calendarEvent('calendar_agenda_row_opened', {
    all_day: input.allDay,
    multi_day: input.multiDay,
    has_attendees: input.hasAttendees,
    status: input.status,
  })

/**
 * A value of 0 days is kept, because buildEvent does not treat 0 as empty.
 */
export const buildAgendaEmptyShown = ({ daysLoaded }: { daysLoaded: number }): TelemetryEvent =>
  calendarEvent('calendar_agenda_empty_shown', { days_loaded: daysLoaded })
