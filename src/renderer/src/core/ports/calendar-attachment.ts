import type { CalendarEvent, CalendarSource, EventCapabilities } from '#shared/types/calendar-event.ts'

/**
 * An event that is attached to a prompt. The assistant copies the ids into the calendar files that it writes, so the
 * names of the fields are fixed.
 */
export type CalendarAttachPayload = Readonly<{
  event_id: string
  source: CalendarSource
  /** Empty for a calendar that belongs to no account. */
  account_email: string
  title: string
  start_time: string
  end_time: string
  account_id: string | undefined
  calendar_id: string | undefined
  etag: string | undefined
  description_format: CalendarEvent['descriptionFormat'] | undefined
  description: string | undefined
  description_html: string | undefined
  description_content_type: CalendarEvent['descriptionContentType'] | undefined
  capabilities: EventCapabilities | undefined
  /** The id of a subscribed calendar. Missing for other calendars. */
  source_id?: string
  /** The id of the series. Missing for a single event. */
  recurring_event_id?: string
  all_day?: true
  location?: string
  /** "Ben <ben@example.com>", or the address alone. */
  attendees?: readonly string[]
  organizer?: string
  /** What the user has changed on the event's card and not saved. */
  pending_edit?: Readonly<Record<string, unknown>>
}>
