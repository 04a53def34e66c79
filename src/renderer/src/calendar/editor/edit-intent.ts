// Reduces the request for an edited event to what the user has changed, so that nothing else is overwritten.

import { omitUndefined } from '#shared/read-fields.ts'
import type { QorcalConfirmPayload } from '#shared/types/calendar-confirm.ts'
import type { AttendeeInput } from '#shared/types/calendar-event.ts'
import { normalizeAttendeeEmail } from './guests.ts'

/** These fields change nothing: they identify the event, or say how to read the other fields. */
const NO_CHANGES: readonly string[] = [
  'action',
  'platform',
  'eventId',
  'etag',
  'account',
  'calendarId',
  'scope',
  'response',
  'descriptionContentType',
] satisfies readonly (keyof QorcalConfirmPayload)[]

type Change = Exclude<keyof QorcalConfirmPayload, 'action' | 'platform'>

const changesIn = (request: QorcalConfirmPayload): readonly Change[] =>
  (Object.keys(request) as Change[]).filter(field => !NO_CHANGES.includes(field))

type Draft = { -readonly [Field in keyof QorcalConfirmPayload]: QorcalConfirmPayload[Field] }

/**
 * `baseline` is the request of the untouched form. `explicitRoles` contains the guests for whom the user has chosen
 * "required" or "optional".
 */
export const calendarEditIntent = (
  request: QorcalConfirmPayload,
  baseline: QorcalConfirmPayload,
  explicitRoles: ReadonlySet<string>,
): QorcalConfirmPayload => {
  const intent: Draft = { ...request }
  for (const field of changesIn(request))
    if (JSON.stringify(request[field]) === JSON.stringify(baseline[field])) delete intent[field]
  delete intent.attendees

  // Without this field the location stays as it is; an empty text clears it.
  if (intent.location === null) intent.location = ''
  if (intent.description === undefined) delete intent.descriptionContentType

  const areTimesChanged = (['startTime', 'endTime', 'isAllDay', 'timezone'] as const).some(
    field => intent[field] !== undefined,
  )
  if (areTimesChanged) {
    intent.startTime = request.startTime
    intent.endTime = request.endTime
    intent.timezone = request.timezone
  }
  return omitUndefined({ ...intent, ...attendeeIntent(request, baseline, explicitRoles) })
}

export const hasCalendarChanges = (intent: QorcalConfirmPayload): boolean => changesIn(intent).length > 0

/**
 * The changes to the guests. Only a CalDAV server takes the whole list; with others, guests who were added meanwhile
 * would be lost.
 */
const attendeeIntent = (
  { platform, attendees }: QorcalConfirmPayload,
  baseline: QorcalConfirmPayload,
  explicitRoles: ReadonlySet<string>,
): Pick<QorcalConfirmPayload, 'attendees' | 'attendeeChanges'> => {
  if (!attendees) return {}
  const [before, after] = [rolesOf(baseline.attendees), rolesOf(attendees)]
  const add = [...after].flatMap(([address, { email, isOptional }]): readonly AttendeeInput[] => {
    const known = before.get(address)
    if (known?.isOptional === isOptional) return []
    const namesRole = known !== undefined || isOptional || explicitRoles.has(address)
    return [namesRole ? { email, optional: isOptional } : email]
  })
  const remove = [...before].filter(([address]) => !after.has(address)).map(([, { email }]) => email)
  if (add.length + remove.length === 0) return {}
  return platform === 'caldav' ? { attendees } : { attendeeChanges: { add, remove } }
}

const rolesOf = (
  attendees: readonly AttendeeInput[] = [],
): ReadonlyMap<string, Readonly<{ email: string; isOptional: boolean }>> =>
  new Map(
    attendees.map(entry => {
      const { email, optional = false } = typeof entry === 'string' ? { email: entry } : entry
      return [normalizeAttendeeEmail(email) || email.toLowerCase(), { email, isOptional: optional }]
    }),
  )
