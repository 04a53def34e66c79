/*
 * Turns a calendar event into the flat record that is attached for the assistant. Subscribed
 * calendars are checked first, because an incomplete one ends in null; the other sources always
 * give a record. The mailbox address is then looked up in the accounts, and people are written as
 * one text each.
 */
import type { CalendarAttachPayload } from '#renderer/core/ports/calendar-attachment.ts'
import { isSubscribedCalendarSource } from '#shared/calendar/constants.ts'
import { writtenTitle } from '#shared/calendar/event-title.ts'
import type { CalendarAccount } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

/**
 * Describes an event for the assistant. Null for an event that the assistant cannot reach. `accounts` are the
 * calendar's accounts.
 */
export const buildAttachCalendarPayload = (
  event: CalendarEvent,
  accounts: readonly CalendarAccount[],
): CalendarAttachPayload | null => {
  const { source, accountId, calendarId, recurringEventId, location, attendees = [] } = event
  const isSubscribed = isSubscribedCalendarSource(source)
  // All three are required: with an account id and the flag, but an empty calendar id, the result
  // is still null.
  if (isSubscribed && !(accountId && calendarId && event.supportsSourceAgent)) return null
  const organizer = nameAndAddress(event.organizerName, event.organizerEmail)
  // Fields such as `etag` keep their key even when undefined, whereas the spread ones at the end
  // are left out when they are empty or false.
  return {
    event_id: event.id,
    source,
    account_email: isSubscribed ? '' : addressOfAccount(event, accounts),
    title: writtenTitle(event.title),
    start_time: event.startTime,
    end_time: event.endTime,
    account_id: accountId,
    calendar_id: calendarId,
    etag: event.etag,
    description_format: event.descriptionFormat,
    description: event.description,
    description_html: event.descriptionHtml,
    description_content_type: event.descriptionContentType,
    capabilities: event.capabilities,
    ...(isSubscribed && accountId && { source_id: accountId }),
    ...(recurringEventId && { recurring_event_id: recurringEventId }),
    ...(event.allDay && { all_day: true }),
    ...(location && { location }),
    ...(attendees.length > 0 && {
      attendees: attendees.map(({ name, email }) => nameAndAddress(name, email)),
    }),
    ...(organizer && { organizer }),
  }
}

/** The address is not taken from the calendar's id, which looks like an address even where it is none. */
const addressOfAccount = (
  { accountId, accountEmail = '' }: CalendarEvent,
  accounts: readonly CalendarAccount[],
): string => accounts.find(({ id }) => id === accountId)?.email || accountEmail

/**
 * With one part missing the other stands alone. With both missing the text is empty, which makes
 * the caller leave out the organiser.
 */
const nameAndAddress = (name = '', address = ''): string =>
  name && address ? `${name} <${address}>` : name || address
