/*
 * Builds a stored event from a few given fields and puts it into the calendars. The caller must
 * supply a start and a time zone, and the usual values fill the rest.
 */
import { GUEST_PERMISSION_DEFAULTS } from '#shared/calendar/guest-permissions.ts'
import type { Calendars } from './calendars.ts'
import { createUid } from './event-changes.ts'
import { eventIdOf } from './event-ids.ts'
import type { CalendarOwner, StoredEvent } from './records.ts'

const HALF_HOUR_MS = 30 * 60_000

/** The defaults of a new event. */
export const USUAL_EVENT = {
  title: '',
  description: '',
  descriptionFormat: 'text',
  location: '',
  lengthMs: HALF_HOUR_MS,
  isAllDay: false,
  status: 'confirmed',
  guests: [],
  reminder: { mode: 'default' },
  colorId: '',
  isFree: false,
  attachments: [],
  permissions: GUEST_PERMISSION_DEFAULTS,
  sequence: 0,
  revision: 1,
  exceptions: {},
} as const satisfies Partial<StoredEvent>

/** Adds an event to the account's main calendar, unless another one is named. */
export const createEvent = (
  calendars: Calendars,
  owner: CalendarOwner,
  given: Partial<StoredEvent> & Pick<StoredEvent, 'start' | 'timeZone'>,
): StoredEvent => {
  // The uid is settled first because the event's id is derived from it.
  const { uid = createUid() } = given
  // The given fields come last, so they win over the defaults and also over the derived id and the
  // main calendar.
  const event: StoredEvent = {
    id: eventIdOf(owner.accountId, uid),
    uid,
    accountId: owner.accountId,
    calendarId: calendars.listOf(owner)[0]?.id ?? '',
    ...USUAL_EVENT,
    ...given,
  }
  calendars.put(event)
  return event
}
