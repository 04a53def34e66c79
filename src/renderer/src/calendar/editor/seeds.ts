// Builds the initial content of the card for calendar actions: from an event, as a copy of one, or for a free time.

import {
  COPIED_EVENT_FIELDS,
  type QorcalAction,
  type QorcalActionName,
} from '#shared/agent/calendar-action-file.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { writtenTitle } from '#shared/calendar/event-title.ts'
import { GUEST_PERMISSION_KEYS } from '#shared/calendar/guest-permissions.ts'
import { normalizeTimeZoneId } from '#shared/calendar/time-zone-ids.ts'
import { systemTimeZone, zonedWallClockISO } from '#shared/calendar/zoned-time.ts'
import { foldAddress, isFromSelf } from '#shared/mail/addresses.ts'
import { omitUndefined, pickFields } from '#shared/read-fields.ts'
import type { CalendarEvent, ScopedEventAction } from '#shared/types/calendar-event.ts'
import { resolveDeleteMode, resolveEditScopes } from '../event/event-permissions.ts'
import type { ColleagueOverlay } from '../store/state.ts'
import { attendeeResponses, openAttendeeProposals } from './attendee-answers.ts'
import { addMinutes } from './time-range.ts'

const NEW_EVENT_MINUTES = 30

/** Prepares an action on an existing event. Its times are local to the zone, or whole days. */
export const calendarEventToQorcal = (
  event: CalendarEvent,
  action: QorcalActionName,
  zone = systemTimeZone(),
): QorcalAction => {
  const { source, capabilities, myResponseStatus } = event
  const deletePlan = resolveDeleteMode(event)
  const isOutOfOffice = event.eventType === 'out_of_office'
  return omitUndefined<QorcalAction>({
    ...pickFields(event, COPIED_EVENT_FIELDS),
    ...shownFields(event, shownZoneOf(event, zone)),
    action,
    provider: source,
    eventId: event.id,
    calendarId: event.calendarId ?? null,
    account: (source !== 'caldav' && event.sourceEmailAccountId) || event.accountId || null,
    response: myResponseStatus && myResponseStatus !== 'needsAction' ? myResponseStatus : null,
    onlineMeeting: hasProviderMeeting(event),
    recurring: event.recurring,
    recurringEventId: event.recurringEventId ?? null,
    seriesTimeZone: seriesTimeZoneOf(event),
    deleteMode: deletePlan.mode,
    canNotifyAttendees: deletePlan.canNotifyAttendees,
    supportedEditScopes: resolveEditScopes(source, capabilities?.supportedEditScopes),
    supportedActionScopes: capabilities?.supportedScopes?.[scopedActionOf(action, deletePlan.mode)],
    attendeeResponses: attendeeResponses(event),
    attendeeProposals: openAttendeeProposals(event, zone),
    providerEventColorId: event.providerEventColorId ?? null,
    providerEventColor: event.providerEventColor ?? null,
    confirmedAt: null,
    guestPermissions: omitUndefined(Object.fromEntries(GUEST_PERMISSION_KEYS.map(key => [key, event[key]]))),
    supportedGuestPermissions: capabilities?.supportedGuestPermissions,
    eventType: isOutOfOffice ? 'out_of_office' : undefined,
    outOfOffice: isOutOfOffice ? event.outOfOffice : undefined,
  })
}

/**
 * The zone in which to show an event. An all-day absence begins at midnight in the zone where it was entered; in
 * another zone it would take an extra day.
 */
const shownZoneOf = ({ outOfOffice, startTime, endTime, timeZone }: CalendarEvent, zone: string): string => {
  const entered = normalizeTimeZoneId(timeZone)
  const isWholeIn = (candidate: string): boolean =>
    [startTime, endTime].every(time => clockTimeOf(time, false, candidate)?.endsWith('T00:00:00'))
  return outOfOffice?.allDay && entered && !isWholeIn(zone) && isWholeIn(entered) ? entered : zone
}

/**
 * The zone of a series, if known. Outlook returns only the zone of its answer, and other servers can have their own
 * zones.
 */
export const seriesTimeZoneOf = ({
  recurring,
  source,
  timeZone,
}: Pick<CalendarEvent, 'recurring' | 'source' | 'timeZone'>): string | undefined =>
  (recurring && source !== 'outlook' && normalizeTimeZoneId(timeZone)) || undefined

/** Whether the event has a meeting of its provider, not just a link that was pasted into its text. */
export const hasProviderMeeting = ({ meetingInfo }: Pick<CalendarEvent, 'meetingInfo'>): boolean =>
  meetingInfo?.meetingInfoSource === 'structured'

const scopedActionOf = (
  action: QorcalActionName,
  deleteMode: NonNullable<QorcalAction['deleteMode']>,
): ScopedEventAction => {
  if (action === 'respond') return 'rsvp'
  if (action !== 'delete') return 'edit'
  if (deleteMode === 'cancel-for-all') return 'cancel'
  return deleteMode === 'remove-from-mine' ? 'remove_from_my_calendar' : 'delete_personal'
}

/** `start` and `end` are local times such as "2024-05-06T09:30". */
export const createSeed = (
  start: string,
  end: string,
  zone: string,
  accountId: string | null,
  attendees: readonly string[] = [],
): QorcalAction => ({
  ...NEW_EVENT,
  summary: '',
  startTime: `${start}:00`,
  endTime: `${end}:00`,
  location: null,
  description: null,
  attendees,
  account: accountId,
  timeZone: zone,
  allDay: false,
  typeMenu: true,
})

/** A slot that would cross midnight starts at midnight instead. */
export const seedForSlot = (
  start: string,
  durationMinutes: number,
  zone = systemTimeZone(),
  accountId: string | null = null,
  attendees: readonly string[] = [],
): QorcalAction => {
  const end = addMinutes(start, durationMinutes)
  const endDay = end.slice(0, 10)
  if (start.startsWith(endDay)) return createSeed(start, end, zone, accountId, attendees)
  const midnight = `${endDay}T00:00`
  return createSeed(midnight, addMinutes(midnight, durationMinutes), zone, accountId, attendees)
}

/** A new event at the next full hour. */
export const emptyQorcalEventForCreate = (
  zone: string,
  accountId: string | null,
  attendees: readonly string[] = [],
  now = new Date(),
): QorcalAction => {
  const fullHour = `${zonedWallClockISO(now, zone).slice(0, 13)}:00`
  return seedForSlot(addMinutes(fullHour, 60), NEW_EVENT_MINUTES, zone, accountId, attendees)
}

export const seedForDuplicate = (
  event: CalendarEvent,
  zone = systemTimeZone(),
  accountId: string | null = null,
): QorcalAction => ({
  ...shownFields(event, zone),
  ...NEW_EVENT,
  account: accountId || event.sourceEmailAccountId || null,
})

/** With `inPlace`, the new guests join the event itself. */
export const seedForAddGuests = (
  event: CalendarEvent,
  zone: string,
  { inPlace }: Readonly<{ inPlace: boolean }>,
): QorcalAction => ({
  ...calendarEventToQorcal(event, 'forward', zone),
  account: event.accountId || event.sourceEmailAccountId || null,
  attendeeForward: true,
  forwardInPlace: inPlace,
})

/** The colleagues whose calendars are shown: the user is probably planning a meeting with them. */
export const checkedColleagueAttendees = (
  overlays: readonly ColleagueOverlay[],
  ownAddresses: readonly string[] = [],
): readonly string[] => {
  const shown = overlays.filter(({ visible, errorCode }) => visible && errorCode === null)
  const addresses = shown.map(({ email }) => foldAddress(email))
  return [...new Set(addresses)].filter(
    address => address.includes('@') && !isFromSelf(address, ownAddresses),
  )
}

const NEW_EVENT = {
  action: 'create',
  provider: null,
  eventId: null,
  calendarId: null,
  response: null,
  onlineMeeting: null,
  recurring: false,
  confirmedAt: null,
} as const satisfies Partial<QorcalAction>

const shownFields = (event: CalendarEvent, zone: string) => {
  const { attendees = [], allDay } = event
  const optional = attendees.filter(person => person.optional).map(({ email }) => email)
  return {
    // The field for the title would join the words around a line break.
    summary: writtenTitle(event.title).replace(/[\r\n]+/g, ' '),
    startTime: clockTimeOf(event.startTime, allDay, zone),
    endTime: clockTimeOf(event.endTime, allDay, zone),
    timeZone: zone,
    allDay,
    location: event.location ?? null,
    description: event.description ?? null,
    attendees: attendees.map(({ email }) => email),
    ...(optional.length > 0 && { optionalAttendees: optional }),
  }
}

/** All-day events have the same date in every zone. */
const clockTimeOf = (time: string, allDay: boolean, zone: string): string | null => {
  if (allDay) return time || null
  const timeMs = calendarTimeMs(time, zone)
  return timeMs === null ? null : zonedWallClockISO(new Date(timeMs), zone)
}
