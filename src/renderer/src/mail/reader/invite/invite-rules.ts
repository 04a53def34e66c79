// The rules of the invitation's card: which answers it offers, and how it describes the meeting.

import { bareAddressOf } from '#shared/mail/addresses.ts'
import { personLabel } from '#shared/mail/recipients.ts'
import type { AttendeeStatus, CalendarAttendee, CalendarInvitation } from '#shared/types/email.ts'

export type InviteChoice = 'ACCEPTED' | 'TENTATIVE' | 'DECLINED'

type Times = Pick<CalendarInvitation, 'startTime' | 'endTime' | 'isAllDay'>

const HOUR_MS = 3_600_000
const MINUTE_MS = 60_000
/** Below this time the distance is given in hours, also when the meeting is tomorrow. */
const CLOCK_LABEL_SPAN_MS = 12 * HOUR_MS
const FARTHEST_DAYS = 30

export const isCancelled = ({ method, status }: CalendarInvitation): boolean =>
  method === 'CANCEL' || status.toUpperCase() === 'CANCELLED'

export const isCounter = ({ method }: CalendarInvitation): boolean => method === 'COUNTER'

export const isRecurring = ({ recurrence, recurrenceRule }: CalendarInvitation): boolean =>
  recurrence !== 'none' || Boolean(recurrenceRule)

/** Whether the invitation is for a whole series. Its times are then those of the first date. */
export const isWholeSeries = ({ recurrenceRule }: CalendarInvitation): boolean => Boolean(recurrenceRule)

/** Whether the user must choose between one date and the series. With IMAP the message itself decides. */
export const asksScope = (invitation: CalendarInvitation, platform: string): boolean =>
  isRecurring(invitation) && platform !== 'imap'

export const seriesOnlyAnswer = (invitation: CalendarInvitation, platform: string): boolean =>
  platform === 'imap' && isWholeSeries(invitation)

/** Whether the user can accept a proposed time. Only Outlook tells which event it is about. */
export const canAcceptProposal = (invitation: CalendarInvitation, platform: string): boolean => {
  const { eventId, isAllDay, startTime, endTime } = invitation
  return (
    isCounter(invitation) &&
    !isCancelled(invitation) &&
    platform === 'outlook' &&
    Boolean(eventId) &&
    !isAllDay &&
    Date.parse(startTime) < Date.parse(endTime)
  )
}

/** Start and end in epoch milliseconds. A whole day begins at this device's midnight. Null without a valid start. */
export const readSpan = ({
  startTime,
  endTime,
  isAllDay,
}: Times): Readonly<{ start: number; end: number }> | null => {
  const read = (text: string) => {
    const time = Date.parse(text)
    if (!isAllDay || Number.isNaN(time)) return time
    const day = Temporal.Instant.fromEpochMilliseconds(time).toZonedDateTimeISO('UTC').toPlainDate()
    return day.toZonedDateTime(Temporal.Now.timeZoneId()).epochMilliseconds
  }
  const [start, end] = [read(startTime), read(endTime)]
  if (Number.isNaN(start)) return null
  const leastEnd = isAllDay ? start + 23 * HOUR_MS : start
  return { start, end: Math.max(end || leastEnd, leastEnd) }
}

export const meetingPhase = (times: Times, now: number): 'upcoming' | 'live' | 'ended' => {
  const span = readSpan(times)
  if (!span || now < span.start) return 'upcoming'
  return now < span.end ? 'live' : 'ended'
}

/** Describes how soon the meeting is. Empty when that is obvious. */
export const describeTiming = (
  invitation: CalendarInvitation,
  now: number,
  locale: string,
  t: (key: string) => string,
): string => {
  if (isCancelled(invitation) || isCounter(invitation)) return ''
  const phase = meetingPhase(invitation, now)
  if (phase === 'ended') return isWholeSeries(invitation) ? '' : t('mail.invite.ended')
  const start = readSpan(invitation)?.start
  if (start === undefined) return ''
  const days = dayOf(now).until(dayOf(start)).days
  // A running meeting of several days must not be called "yesterday".
  if (phase === 'live' && (!invitation.isAllDay || days < 0)) return t('mail.invite.inProgress')
  if (days >= FARTHEST_DAYS) return ''
  const untilStart = start - now
  if (invitation.isAllDay || (days >= 1 && untilStart >= CLOCK_LABEL_SPAN_MS))
    return formatRelative(locale, days, 'day')
  const minutes = Math.max(1, Math.round(untilStart / MINUTE_MS))
  return minutes >= 60
    ? formatRelative(locale, Math.floor(minutes / 60), 'hour')
    : formatRelative(locale, minutes, 'minute')
}

/** The message that tells who has answered. Null for an invitation that is no answer. */
export const responderLine = ({
  method,
  organizer,
  responder,
}: CalendarInvitation): Readonly<{ key: string; name: string }> | null => {
  if (method === 'DECLINECOUNTER')
    return organizer && { key: 'mail.invite.organizerDeclinedProposal', name: attendeeName(organizer) }
  const key = responder && RESPONDER_KEYS[method]?.[responder.status]
  return key ? { key, name: attendeeName(responder) } : null
}

const PROPOSED = 'mail.invite.responderProposed'
const RESPONDER_KEYS: Readonly<Partial<Record<string, Partial<Record<AttendeeStatus, string>>>>> = {
  COUNTER: {
    ACCEPTED: PROPOSED,
    'NEEDS-ACTION': PROPOSED,
    TENTATIVE: 'mail.invite.responderProposedTentative',
    DECLINED: 'mail.invite.responderProposedDeclined',
  },
  REPLY: {
    ACCEPTED: 'mail.invite.responderAccepted',
    TENTATIVE: 'mail.invite.responderTentative',
    DECLINED: 'mail.invite.responderDeclined',
  },
}

export const attendeeName = ({ name, email }: CalendarAttendee): string => personLabel(name, email)

/** Lists the people of the meeting, the organiser first and nobody twice. */
export const listPeople = ({ organizer, attendees }: CalendarInvitation): readonly CalendarAttendee[] => {
  const organizerAddress = bareAddressOf(organizer?.email)
  const people = new Map<string, CalendarAttendee>()
  if (organizer) people.set(organizerAddress, { ...organizer, isOrganizer: true })
  for (const attendee of attendees) {
    const address = bareAddressOf(attendee.email) || attendee.email
    if (!people.has(address)) people.set(address, attendee)
  }
  return [...people.values()]
}

const dayOf = (time: number): Temporal.PlainDate =>
  Temporal.Instant.fromEpochMilliseconds(time).toZonedDateTimeISO(Temporal.Now.timeZoneId()).toPlainDate()

const formatRelative = (locale: string, value: number, unit: 'day' | 'hour' | 'minute'): string => {
  try {
    return new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }).format(value, unit)
  } catch {
    return ''
  }
}
