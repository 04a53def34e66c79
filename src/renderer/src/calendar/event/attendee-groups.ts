/*
 * Prepares the guest list for display. One function replaces the user's own answer where it is
 * outdated, the other sorts guests into groups by answer, with the organiser in a group of their
 * own. Both leave their input unchanged and accept a missing list.
 */
import { isSameMailbox } from '#shared/mail/addresses.ts'
import type { AttendeeResponse, CalendarAttendee } from '#shared/types/calendar-event.ts'
import { normalizeAttendeeEmail } from '../editor/guests.ts'

/** In display order. "invited" holds everybody whose answer is not known. */
const GROUP_KEYS = ['organizer', 'accepted', 'tentative', 'declined', 'needsAction', 'invited'] as const
type GroupKey = (typeof GROUP_KEYS)[number]

export type AttendeeGroup = Readonly<{
  key: GroupKey
  list: readonly Readonly<{ name: string | undefined; email: string; optional: boolean }>[]
}>

/** Puts the user's latest answer into the list of guests. Returns the same list when it already has that answer. */
export const withSelfResponse = (
  attendees: readonly CalendarAttendee[] | undefined,
  selfEmail: string | undefined,
  status: AttendeeResponse | undefined,
): readonly CalendarAttendee[] | undefined => {
  const isOutdated = (attendee: CalendarAttendee): boolean =>
    attendee.responseStatus !== status && isSameMailbox(attendee.email, selfEmail)
  // A missing status or list, or no outdated entry, returns the argument itself, so callers can
  // compare by identity.
  if (!status || !attendees?.some(isOutdated)) return attendees
  return attendees.map(attendee =>
    isOutdated(attendee) ? { ...attendee, responseStatus: status } : attendee,
  )
}

export const groupAttendeesByResponse = (
  attendees: readonly CalendarAttendee[] | undefined,
  organizerEmail: string | undefined,
): readonly AttendeeGroup[] => {
  const organizer = normalizeAttendeeEmail(organizerEmail ?? '')
  const groupOf = (attendee: CalendarAttendee): GroupKey => {
    // Checked before the answer, so an organiser who accepted is not listed under "accepted".
    // Without an organiser address, nobody gets this group.
    if (organizer && normalizeAttendeeEmail(attendee) === organizer) return 'organizer'
    // A missing or unlisted status finds no key and falls to "invited".
    return GROUP_KEYS.find(key => key === attendee.responseStatus) ?? 'invited'
  }
  const groups = Map.groupBy(attendees ?? [], groupOf)
  // Walking the keys, not the map, gives the display order. Groups without members are left out.
  return GROUP_KEYS.flatMap(key => {
    const members = groups.get(key)
    const list = members?.map(({ name, email, optional }) => ({ name, email, optional: optional === true }))
    return list ? [{ key, list }] : []
  })
}
