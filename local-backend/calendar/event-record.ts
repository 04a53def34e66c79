// Turns events into the records that the calendar API sends.

import { GOOGLE_EVENT_COLORS } from '#shared/calendar/constants.ts'
import { OUTLOOK_CATEGORIES } from '../sample/calendars/outlook-categories.ts'
import { type CalendarContext, type Calendars, PLATFORMS } from './calendars.ts'
import { plainDescriptionOf } from './meeting-file.ts'
import { spanOf } from './occurrences.ts'
import type { Guest, Occurrence } from './records.ts'
import { readRule } from './repetition.ts'

type WireRecord = Readonly<Record<string, unknown>>

const ALL_SCOPES = ['single', 'following', 'all']

/** Returns the user's role in an event. */
export const roleIn = (calendars: Calendars, { event, organizer, guests }: Occurrence) => {
  // Without guests an event is personal, whoever its organizer is.
  if (!organizer || guests.length === 0) return 'personal'
  return calendars.isOwn(event, organizer.address) ? 'organizer' : 'invitee'
}

/** Finds the user among the guests. Undefined when they are not a guest. */
export const ownGuest = (calendars: Calendars, { event, guests }: Occurrence): Guest | undefined =>
  guests.find(({ address }) => calendars.isOwn(event, address))

export const readOnlyReasonOf = (calendars: Calendars, { event, status }: Occurrence): string | undefined => {
  // The calendar is tested first. A cancelled event in a reader calendar must give
  // 'read_only_calendar', because capabilitiesOf lets invitees remove an event that is merely
  // cancelled.
  if (calendars.calendarOf(event).access === 'reader') return 'read_only_calendar'
  return status === 'cancelled' ? 'cancelled' : undefined
}

const capabilitiesOf = (calendars: Calendars, occurrence: Occurrence): WireRecord => {
  const { event, permissions } = occurrence
  const { provider } = calendars.ownerOf(event)
  const role = roleIn(calendars, occurrence)
  const reason = readOnlyReasonOf(calendars, occurrence)
  const isOpen = reason === undefined
  const isInvitee = role === 'invitee'
  // Invitees can edit only in Gmail, and only if guests may modify the event. For Outlook this
  // comes to the same test as in getForFiles, so can_manage_attachments and the refusal there have
  // to change together.
  const canEdit = isOpen && (!isInvitee || (provider === 'gmail' && permissions.guestsCanModify))
  const scopes = provider === 'outlook' ? ['single', 'all'] : ALL_SCOPES
  // The scopes tell how far an action may reach in a series, the can_ flags whether it is allowed.
  // Only the edit scopes are emptied when the right is lacking, so a client has to check both. An
  // open event that an invitee cannot edit gets 'not_organizer' as its reason.
  return {
    role,
    can_edit: canEdit,
    can_manage_attachments: canEdit && provider === 'outlook',
    can_delete_personal: isOpen && role === 'personal',
    can_cancel_for_all: isOpen && role === 'organizer',
    can_remove_from_my_calendar: reason !== 'read_only_calendar' && isInvitee,
    can_rsvp: isOpen && isInvitee && ownGuest(calendars, occurrence) !== undefined,
    can_propose_new_time: isOpen && isInvitee && ownGuest(calendars, occurrence) !== undefined,
    can_recolor: isOpen,
    supported_guest_permissions:
      provider === 'gmail'
        ? ['guests_can_modify', 'guests_can_invite_others', 'guests_can_see_other_guests']
        : ['guests_can_see_other_guests'],
    ...(event.rule && {
      supported_scopes: {
        edit: canEdit ? scopes : [],
        delete_personal: scopes,
        cancel: scopes,
        remove_from_my_calendar: ['single'],
        rsvp: ['single', 'all'],
        recolor: scopes,
      },
    }),
    read_only_reason: reason ?? (canEdit ? undefined : 'not_organizer'),
  }
}

/**
 * The optional mark defaults to false and is thus sent for each guest. Proposed times and a
 * comment that are not set stay undefined and vanish in JSON.
 */
export const guestRecord = (guest: Guest): WireRecord => ({
  email: guest.address,
  name: guest.name,
  response_status: guest.response,
  is_optional: guest.isOptional ?? false,
  proposed_start_time: guest.proposedStart,
  proposed_end_time: guest.proposedEnd,
  comment: guest.comment,
})

export const timeRecords = (occurrence: Occurrence): WireRecord => {
  const { isAllDay, timeZone: timezone } = occurrence
  const { startMs, endMs } = spanOf(occurrence)
  // The end of an all-day event is the day after its last one: 3 days from 2024-05-01 end on
  // 2024-05-04. Cutting the ISO text gives the right date only while all-day spans are counted in
  // UTC. Timed events are sent as UTC instants with the zone beside them.
  const [start, end] = [startMs, endMs].map(ms => {
    const datetime = new Date(ms).toISOString()
    return isAllDay ? { date: datetime.slice(0, 10) } : { datetime, timezone }
  })
  return { start, end }
}

const colorRecords = ({ colorId }: Occurrence, provider: string): WireRecord => {
  const palette = provider === 'gmail' ? GOOGLE_EVENT_COLORS : OUTLOOK_CATEGORIES
  // Entries with an id are matched by it, the others by name. An unknown or missing colorId adds
  // no fields, which leaves the client with the colour of the calendar.
  const color = palette.find(entry => ('id' in entry ? entry.id : entry.name) === colorId)
  if (!color) return {}
  return {
    provider_event_color_id: colorId,
    provider_event_color: 'color' in color ? color.color : color.hex,
    ...(provider === 'outlook' && { provider_event_categories: [colorId] }),
  }
}

const reminderRecords = ({ event, originalStart, reminder }: Occurrence): WireRecord => {
  // The reminder set at this very level: in the exception for a date of a series, otherwise on the
  // event. Take a series with 10 minutes and a date without a reminder of its own: reminder is
  // undefined, effective_reminder has the 10 minutes and the source is 'series'.
  const own = originalStart === undefined ? event.reminder : event.exceptions[originalStart]?.reminder
  const record =
    reminder.mode === 'custom' ? { mode: 'custom', minutes_before: reminder.minutesBefore } : reminder
  return {
    reminder: own && record,
    effective_reminder: record,
    reminder_source: reminder.mode === 'default' ? undefined : own ? 'event' : 'series',
  }
}

/**
 * Describes an event. Only the read of a single event includes its HTML and, as with Google, how a series
 * repeats.
 */
export const eventRecord = (
  { calendars }: CalendarContext,
  occurrence: Occurrence,
  { isSingleRead = false } = {},
): WireRecord => {
  const { event, organizer, description, outOfOffice, meeting, permissions } = occurrence
  const { provider, owner, accountId } = calendars.ownerOf(event)
  const isMailbox = provider === 'gmail' || provider === 'outlook'
  const isHtml = occurrence.descriptionFormat === 'html'
  // Not the same as the role: the user's own event without guests has the role 'personal', yet
  // is_organizer is true.
  const isOrganizer = !organizer || calendars.isOwn(event, organizer.address)
  // Covers the calendar only. A cancelled event can have read_only false, while its capabilities
  // still name the reason.
  const isReadOnly = calendars.calendarOf(event).access === 'reader'
  // Without an organizer the account owner stands in. A user who organizes the event without being
  // a guest counts as 'accepted'. An occurrence with an originalStart is one date of a series, and
  // recurring_event_id links it back. The declined_count is worked out from all events each time
  // and not stored.
  return {
    id: occurrence.id,
    ical_uid: event.uid,
    platform: PLATFORMS[provider],
    account_id: accountId,
    ...(isMailbox && { account_email: owner.address }),
    calendar_id: event.calendarId,
    title: occurrence.title,
    description_plain: plainDescriptionOf(occurrence),
    description_content_type: occurrence.descriptionFormat,
    ...(isSingleRead && isHtml && { description_html: description }),
    location: occurrence.location,
    ...timeRecords(occurrence),
    status: occurrence.status,
    show_as: outOfOffice ? 'oof' : occurrence.isFree ? 'free' : 'busy',
    color: calendars.calendarOf(event).color,
    ...colorRecords(occurrence, provider),
    etag: occurrence.etag,
    ...reminderRecords(occurrence),
    attendees: occurrence.guests.map(guestRecord),
    organizer_email: organizer?.address ?? owner.address,
    organizer_name: organizer?.name ?? owner.name,
    is_organizer: isOrganizer,
    my_response_status: ownGuest(calendars, occurrence)?.response ?? (isOrganizer ? 'accepted' : undefined),
    capabilities: capabilitiesOf(calendars, occurrence),
    read_only: isReadOnly,
    attachments: occurrence.attachments.map(({ id, filename, mimeType, size, fileUrl }) => ({
      attachment_id: id,
      filename,
      file_url: fileUrl,
      mime_type: mimeType,
      size,
    })),
    ...(meeting && {
      meeting_info: {
        is_online_meeting: true,
        meeting_url: meeting.url,
        meeting_type: meeting.type,
        meeting_info_source: 'structured',
      },
    }),
    is_recurring: event.rule !== undefined,
    ...(occurrence.originalStart !== undefined && { recurring_event_id: event.id }),
    ...((isSingleRead || provider !== 'gmail') && { recurrence_rule: event.rule && readRule(event.rule) }),
    ...(event.letter && {
      source_email_id: event.letter.id,
      source_email_subject: event.letter.subject,
      source_email_account_id: accountId,
    }),
    guests_can_modify: permissions.guestsCanModify,
    guests_can_invite_others: permissions.guestsCanInviteOthers,
    guests_can_see_other_guests: permissions.guestsCanSeeOtherGuests,
    ...(outOfOffice && {
      event_type: 'out_of_office',
      out_of_office: {
        auto_decline: outOfOffice.autoDecline,
        decline_message: outOfOffice.declineMessage,
        all_day: outOfOffice.allDay,
        decline_handled_by: outOfOffice.autoDecline === 'none' ? undefined : 'vedovud',
        declined_count: meetingsDeclinedBy(calendars, event.id).length,
        baseline_complete: true,
      },
    }),
  }
}

/** Lists the meetings that an out-of-office block has declined. */
export const meetingsDeclinedBy = (calendars: Calendars, blockId: string): Occurrence[] =>
  calendars.events.flatMap(event => {
    // A date changed on its own is found by an id made of the event's id and the digits of its
    // original start, so 2024-05-01T09:00:00 ends in _20240501090000. One that is not found is
    // skipped.
    const exceptions = Object.keys(event.exceptions).flatMap(
      start => calendars.find(`${event.id}_${start.replace(/\D/g, '')}`) ?? [],
    )
    // Dates without an exception are not looked at singly, so a series declined as a whole counts
    // through its event.
    return [calendars.get(event.id), ...exceptions].filter(
      ({ declinedBy }) => declinedBy?.blockId === blockId,
    )
  })
