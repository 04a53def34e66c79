// Recognises a change that has already worked. After a lost connection a change is sent again; if the first request has
// worked, the server refuses the second as if somebody else had changed or deleted the event.

import { isDeepStrictEqual } from 'node:util'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { sameRule } from '#shared/calendar/recurrence.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import { recordOf, type WireRecord } from '#shared/read-fields.ts'
import type {
  AttendeeInput,
  CalendarEvent,
  CalendarMutationResult,
  RecurrenceRule,
  UpdateEventParams,
} from '#shared/types/calendar-event.ts'
import { parseCalendarEvent } from './event-parser.ts'
import { settingsForWire } from './event-wire-form.ts'
import { type CalendarTransport, codeOf, eventPath, isNotFound, payloadOf, readAnswer } from './transport.ts'

type SentChange = Readonly<{
  client: Awaited<ReturnType<CalendarTransport['put']>>
  params: UpdateEventParams
  body: WireRecord
}>

type EventAddress = Pick<UpdateEventParams, 'eventId' | 'platform' | 'accountEmail' | 'calendarId'>

/** Fields that change nothing: they say which event is meant, or how to read the other fields. */
const NO_CHANGES: readonly string[] = [
  'etag',
  'account_email',
  'description_content_type',
  'online_meeting_provider',
]

/** Reads an event from its provider. The server's own copy can be older, and for some events there is none. */
export const readAtProvider = (
  transport: CalendarTransport,
  { eventId, platform, accountEmail, calendarId }: EventAddress,
) =>
  transport.get('getEvent', eventPath(eventId), {
    platform,
    refresh_provider: 'true',
    account_email: accountEmail || undefined,
    calendar_id: calendarId || undefined,
  })

/** Returns the result of a change that has worked before. Null when it has not, or when that cannot be found out. */
export const readEarlierChange = async (
  transport: CalendarTransport,
  { client, params, body }: SentChange,
): Promise<CalendarMutationResult | null> => {
  const code = codeOf(recordOf(client.data)) ?? ''
  if (client.isRepeated && /(^|_)not_found$/.test(code) && changesEventIds(params))
    return { eventId: params.eventId, htmlLink: '' }
  if (!/(^|_)conflict$/.test(code)) return null
  if (client.isRepeated) return readChange(transport, params, body)
  // After a longer time without a network, the user has sent the change again. For several dates, one event cannot show
  // whether it has worked.
  const isOneDate = (params.editScope ?? 'single') === 'single'
  return isOneDate ? readChange(transport, params, body).catch(() => null) : null
}

/** Returns the result of a change that got no answer. Null when the event does not show it. */
export const readChange = async (
  transport: CalendarTransport,
  params: UpdateEventParams,
  body: WireRecord,
): Promise<CalendarMutationResult | null> => {
  const { eventId } = params
  const read = await readAtProvider(transport, params)
  if (isNotFound(read) && changesEventIds(params)) return { eventId, htmlLink: '' }
  const event = read.ok ? parseCalendarEvent(payloadOf(readAnswer(read, 'getEvent'))) : null
  return event && showsChange(event, body) ? { eventId, htmlLink: '', event } : null
}

/**
 * Whether the events get new ids: those of a series depend on its rule, and the later dates become a series of their
 * own.
 */
const changesEventIds = ({ editScope, startTime, recurrence }: UpdateEventParams): boolean =>
  editScope === 'following' || (editScope === 'all' && (Boolean(startTime) || recurrence !== undefined))

const showsChange = (event: CalendarEvent, { timezone = 'UTC', ...body }: WireRecord): boolean => {
  const timeOf = (time: unknown): number | null => calendarTimeMs(String(time), String(timezone))
  return Object.entries(body).every(([name, value]) => {
    switch (name) {
      case 'start_time':
        return timeOf(value) === timeOf(event.startTime)
      case 'end_time':
        return timeOf(event.allDay ? dayAfter(String(value)) : value) === timeOf(event.endTime)
      case 'is_all_day':
        return value === event.allDay
      case 'calendar_id':
        return value === event.calendarId
      case 'title':
      case 'location':
        return value === (event[name] ?? '')
      case 'description':
        return value === event.descriptionHtml || value === (event.description ?? '')
      case 'color_id':
        return value === (event.providerEventColorId ?? '')
      case 'recurrence':
        // Null stands also for a rule that the application cannot represent.
        return event.recurrenceRule !== null && sameRule(event.recurrenceRule, value as RecurrenceRule | null)
      case 'add_online_meeting':
        return value === (event.meetingInfo?.isOnlineMeeting === true)
      case 'attendee_changes':
        return showsGuests(event, value as NonNullable<UpdateEventParams['attendeeChanges']>)
      default:
        return NO_CHANGES.includes(name) || isDeepStrictEqual(value, settingsForWire(event)[name])
    }
  })
}

/** Returns the next day. A change names the last whole day, while the event ends on the day after it. */
const dayAfter = (day: string): string => String(Temporal.PlainDate.from(day.slice(0, 10)).add({ days: 1 }))

const showsGuests = (
  { attendees = [] }: CalendarEvent,
  { add, remove }: NonNullable<UpdateEventParams['attendeeChanges']>,
): boolean => {
  const find = (address: string) => attendees.find(({ email }) => sameEmail(email, address))
  const isAdded = (guest: AttendeeInput): boolean => {
    if (typeof guest === 'string') return find(guest) !== undefined
    return find(guest.email)?.optional === (guest.optional ?? false)
  }
  return add.every(isAdded) && !remove.some(find)
}
