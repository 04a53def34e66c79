// What mail does to a calendar: providers enter an invitation by themselves, and note what guests answer.

import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { AttendeeResponse } from '#shared/types/calendar-event.ts'
import {
  type InvitationFile,
  isCalendarFile,
  readChangedDates,
  readInvitationFile,
} from '../mail/invitation-file.ts'
import { invitationRecord } from '../mail/invitation-record.ts'
import type { Mailbox } from '../mail/mailbox.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import type { SampleInvitation, SampleMessage } from '../sample/records.ts'
import type { CalendarContext } from './calendars.ts'
import { changeEvent } from './event-changes.ts'
import { eventIdOf } from './event-ids.ts'
import { ownGuest } from './event-record.ts'
import { addGuest, noteGuest } from './guest-answers.ts'
import { FILE_RESPONSES } from './meeting-file.ts'
import { createEvent } from './new-event.ts'
import { clockTimeOf, countDatesBefore, dateIdAt, spanOf, wholeEvent } from './occurrences.ts'
import { declineWhileAway } from './out-of-office.ts'
import type { CalendarOwner, Guest, Occurrence, StoredEvent } from './records.ts'
import { FIRST_DATE_ALONE, ruleFromFile } from './repetition.ts'

type FileRecord = InvitationFile['record']

const RESPONSES: Readonly<Record<string, AttendeeResponse>> = {
  ACCEPTED: 'accepted',
  TENTATIVE: 'tentative',
  DECLINED: 'declined',
}
const WEEKS_BEFORE = 6

const responseOf = (status: string | undefined): AttendeeResponse => RESPONSES[status ?? ''] ?? 'needsAction'

/** From the mail that is there, the oldest first, and from all that comes. */
export const followMail = (context: CalendarContext): void => {
  const mail = context.store.of(mailboxes)
  for (const mailbox of mail.known)
    for (const message of mailbox.messages.toReversed()) takeMessage(context, mailbox, message)
  mail.onProviderChange(change => {
    if (change.type === 'added') takeMessage(context, change.mailbox, change.message)
  })
}

/** Once more, in the order in which it came: all of it, or what has followed a message about the same dates. */
export const takeMailAbout = (
  context: CalendarContext,
  mailbox: Mailbox,
  uid: string,
  earlier?: SampleMessage,
): void => {
  const dateInSeries = earlier?.invitation?.dateInSeries
  const mail = mailbox.messages.filter(
    ({ invitation, date }) =>
      invitation?.uid === uid &&
      date > (earlier?.date ?? -Infinity) &&
      (dateInSeries === undefined || invitation.dateInSeries === dateInSeries),
  )
  for (const message of mail.toReversed()) takeMessage(context, mailbox, message)
}

const takeMessage = (context: CalendarContext, mailbox: Mailbox, message: SampleMessage): void => {
  const { invitation } = message
  const isArrival = !sameEmail(message.from.address, mailbox.owner.address)
  if (!invitation || mailbox.provider === 'imap' || !isArrival) return
  const file = meetingFileOf(message)
  if (file) takeFile(context, mailbox, message, file)
  else takeSampleInvitation(context, mailbox, message, invitation)
}

/** Generated mail has none that says more than its invitation. */
export const meetingFileOf = ({ invitation, attachments }: SampleMessage): InvitationFile | undefined =>
  invitation?.record && readInvitationFile(attachments.find(isCalendarFile)?.text ?? '')

const takeFile = (
  context: CalendarContext,
  mailbox: Mailbox,
  message: SampleMessage,
  file: InvitationFile,
): void => {
  const { calendars } = context
  const { record, recurrenceId, writtenAt } = file
  const known = calendars.findMeeting(mailbox.accountId, record.uid ?? '')
  const occurrence = known && dateOf(context, known, recurrenceId)
  if (record.method === 'REPLY' || record.method === 'COUNTER') {
    if (occurrence) noteAnswer(context, mailbox, message, occurrence, record)
    return
  }
  // Any mail can name a meeting. Only that of its organiser changes it, who may write for a calendar with its own address.
  const letter = mailbox.find(known?.letter?.id ?? '')
  // A copy names nobody.
  const organizer = known?.organizer?.address ?? letter?.invitation?.record?.organizer?.email
  const senders = [organizer, letter?.from.address]
  if (organizer && !senders.some(address => sameEmail(address, message.from.address))) return
  if (known && !recurrenceId && isOutdated(file, known)) {
    renewInvitations(context, mailbox, known.uid)
    return
  }
  const hasEarlier = hasEarlierMail(mailbox, message)
  if (record.method === 'CANCEL' && (known || hasEarlier)) {
    // The user may have taken it out of the calendar.
    if (!occurrence) return
    const { event } = changeEvent(calendars, occurrence, { status: 'cancelled' }, 'single')
    if (!recurrenceId && event.letter)
      calendars.put({ ...event, letter: { ...event.letter, sequence: record.sequence, writtenAt } })
  } else if (record.start_time && record.attendees.some(({ email }) => calendars.isOwn(mailbox, email)))
    enterInvitation(context, mailbox, message, file, known)
  else if (record.start_time && occurrence && isCopy(occurrence, recurrenceId))
    enterInvitation(context, mailbox, message, file, known, withoutPeople)
  if (hasEarlier && !recurrenceId) renewInvitations(context, mailbox, record.uid ?? '')
}

/**
 * The user has entered it from mail that invites others. Who has copied single dates, whose mail has no count for the
 * series, has not asked for all of them.
 */
const isCopy = ({ event: { letter }, guests }: Occurrence, recurrenceId?: string): boolean =>
  letter !== undefined && guests.length === 0 && (recurrenceId !== undefined || letter.sequence !== undefined)

const hasEarlierMail = ({ messages }: Mailbox, message: SampleMessage): boolean =>
  messages
    .slice(messages.indexOf(message) + 1)
    .some(({ invitation }) => invitation !== undefined && invitation.uid === message.invitation?.uid)

/** Whoever opens an earlier mail about a meeting sees it as it is now, and answers for that. */
const renewInvitations = ({ calendars }: CalendarContext, mailbox: Mailbox, uid: string): void => {
  const meeting = calendars.findMeeting(mailbox.accountId, uid)
  const newest = mailbox.find(meeting?.letter?.id ?? '')?.invitation
  if (!newest?.record || newest.isOccurrence) return
  const { response, occurrenceResponse } = newest
  const record = { ...newest.record, ...(meeting?.status === 'cancelled' && { status: 'CANCELLED' }) }
  for (const { id, invitation } of mailbox.messages)
    if (invitation?.uid === uid && invitation.method === 'REQUEST' && !invitation.isOccurrence)
      mailbox.updateInvitation(id, { ...newest, response, occurrenceResponse, record })
}

/** Mail can overtake other mail: the invitation may come after its end. */
const isOutdated = ({ record, writtenAt = Infinity }: InvitationFile, { letter }: StoredEvent): boolean => {
  const newest = letter?.sequence ?? 0
  return record.sequence < newest || (record.sequence === newest && writtenAt < (letter?.writtenAt ?? 0))
}

export const dateOf = ({ calendars }: CalendarContext, event: StoredEvent, recurrenceId?: string) =>
  recurrenceId && recurrenceId !== event.dateInSeries
    ? calendars.findStored(dateIdAt(event, Date.parse(recurrenceId)))
    : wholeEvent(event)

const noteAnswer = (
  { calendars }: CalendarContext,
  mailbox: Mailbox,
  message: SampleMessage,
  occurrence: Occurrence,
  { method, responder, comment, start_time: start, end_time: end, sequence }: FileRecord,
): void => {
  if (!responder) return
  const isCounter = method === 'COUNTER'
  // Nobody has said yet whether they can come at the time to which it was moved since.
  const isOutdated =
    !isCounter &&
    sequence < occurrence.event.sequence &&
    start !== undefined &&
    Date.parse(start) !== spanOf(occurrence).startMs
  // Somebody to whom a guest has passed the invitation on.
  const isNew = !occurrence.guests.some(({ address }) => sameEmail(address, responder.email))
  if (isNew) addGuest(calendars, occurrence, guestOf(responder))
  noteGuest(calendars, calendars.get(occurrence.id), responder.email, {
    ...(!isOutdated && { response: isCounter ? 'tentative' : responseOf(responder.status) }),
    ...(comment && { comment }),
    ...(isCounter && start && end && { proposedStart: start, proposedEnd: end }),
  })
  if (isCounter) mailbox.updateInvitation(message.id, { originalStartsAt: spanOf(occurrence).startMs })
}

export const fieldsOf = (record: FileRecord) => {
  const [startMs, endMs] = [Date.parse(record.start_time ?? ''), Date.parse(record.end_time ?? '')]
  const { organizer, is_all_day: isAllDay = false } = record
  // A whole day is that of whoever has it in the calendar, also for reminders and for what else they can do then.
  const timeZone = isAllDay ? systemTimeZone() : (record.timezone ?? 'UTC')
  return {
    title: record.summary ?? '',
    description: record.description ?? '',
    location: record.location ?? '',
    start: clockTimeOf(startMs, isAllDay ? 'UTC' : timeZone),
    lengthMs: endMs - startMs,
    isAllDay,
    timeZone,
    status: isOff(record) ? ('cancelled' as const) : ('confirmed' as const),
    ...(organizer && { organizer: { name: organizer.name ?? '', address: organizer.email } }),
    guests: record.attendees.map(guestOf),
    ...(record.conference_url && { meeting: { url: record.conference_url, type: 'viriroro' as const } }),
  }
}

export const withoutPeople: typeof fieldsOf = record =>
  fieldsOf({ ...record, organizer: null, attendees: [] })

const isOff = ({ method, status }: FileRecord): boolean =>
  method === 'CANCEL' || status?.toUpperCase() === 'CANCELLED'

const guestOf = ({
  email,
  name,
  status,
  is_optional: isOptional,
}: FileRecord['attendees'][number]): Guest => ({
  address: email,
  name: name ?? '',
  response: responseOf(status),
  ...(isOptional && { isOptional }),
})

export const enterInvitation = (
  context: CalendarContext,
  mailbox: Mailbox,
  message: SampleMessage,
  file: InvitationFile,
  known: StoredEvent | undefined,
  readFields = fieldsOf,
): void => {
  const { calendars } = context
  const { record, recurrenceId, writtenAt } = file
  const received = readFields(record)
  const rule = ruleOf(file)
  const date = known && recurrenceId ? dateOf(context, known, recurrenceId) : undefined
  if (known && recurrenceId && !date) {
    // One more date, perhaps one that they have taken out of their calendar.
    const series = asSeries(known)
    const start = clockTimeOf(Date.parse(recurrenceId), series.isAllDay ? 'UTC' : series.timeZone)
    const added = { ...received, revision: 0, isAdded: true } as const
    calendars.put({ ...series, exceptions: { ...series.exceptions, [start]: added } })
    return
  }
  if (known?.dateInSeries && !recurrenceId) calendars.put(asSeries(known))
  const present = date ?? (known && !recurrenceId ? wholeEvent(known) : undefined)
  const asksAnew = !present || isElsewhere(present, received, rule)
  const fields = asksAnew
    ? { ...received, declinedBy: undefined }
    : keepAnswer(context, mailbox, message, present, received)
  if (date) {
    const changed = changeEvent(calendars, date, fields, 'single')
    if (asksAnew) declineWhileAway(context, changed, known)
    return
  }
  const entered = {
    ...known,
    ...fields,
    revision: (known?.revision ?? 0) + 1,
    // One date has a count of its own.
    letter: {
      id: message.id,
      subject: message.subject,
      ...(!recurrenceId && { sequence: record.sequence, writtenAt }),
    },
  }
  const event = enterMeeting(context, mailbox, file, entered, readFields)
  if (asksAnew) declineWhileAway(context, event, known)
}

/** Of a meeting that was alone, as far as this calendar knew. */
const asSeries = (event: StoredEvent): StoredEvent => {
  if (event.rule) return event
  const { title, description, location, lengthMs, isAllDay, timeZone, status, guests, dateInSeries } = event
  const start = dateInSeries
    ? clockTimeOf(Date.parse(dateInSeries), isAllDay ? 'UTC' : timeZone)
    : event.start
  const own = {
    title,
    description,
    location,
    start: event.start,
    lengthMs,
    isAllDay,
    timeZone,
    status,
    guests,
  }
  return {
    ...event,
    start,
    rule: FIRST_DATE_ALONE,
    dateInSeries: undefined,
    exceptions: { [start]: { ...own, revision: event.revision } },
  }
}

/** With each of its dates. */
export const enterMeeting = (
  context: CalendarContext,
  owner: CalendarOwner,
  file: InvitationFile,
  fields: Partial<StoredEvent> & Pick<StoredEvent, 'start' | 'timeZone'>,
  readFields = fieldsOf,
): Occurrence => {
  const { calendars } = context
  const uid = file.record.uid ?? ''
  const { changed, added, leftOut } = readChangedDates(file)
  const clock = fields.isAllDay ? 'UTC' : fields.timeZone
  const rule = ruleOf(file)
  const addedDates = added.map(
    instant => [clockTimeOf(Date.parse(instant), clock), { revision: 0, isAdded: true }] as const,
  )
  const event = createEvent(calendars, owner, {
    ...fields,
    id: eventIdOf(owner.accountId, uid),
    uid,
    rule,
    dateInSeries: file.recurrenceId,
    exceptions: {
      ...keptDates(calendars.findMeeting(owner.accountId, uid), { ...fields, rule }),
      ...Object.fromEntries(addedDates),
    },
  })
  for (const instant of leftOut) {
    const { originalStart } = dateOf(context, event, instant) ?? {}
    const present = calendars.get(event.id).event
    if (originalStart)
      calendars.put({ ...present, exceptions: { ...present.exceptions, [originalStart]: null } })
  }
  for (const change of changed) {
    const changedDate = dateOf(context, calendars.get(event.id).event, change.recurrenceId)
    if (changedDate && change.record.start_time)
      changeEvent(calendars, changedDate, readFields(change.record), 'single')
  }
  return calendars.get(event.id)
}

/**
 * What has become of single dates, while the series keeps its time: many programs write of each date by itself, and do
 * not repeat it with the series.
 */
const keptDates = (
  known: StoredEvent | undefined,
  { start, timeZone, rule }: Pick<StoredEvent, 'start' | 'timeZone' | 'rule'>,
): StoredEvent['exceptions'] => {
  if (!known || (known.start !== start && known.rule !== FIRST_DATE_ALONE)) return {}
  if (known.timeZone !== timeZone && !known.isAllDay) return {}
  const series = { ...known, rule, exceptions: {} }
  const dates = Object.entries(known.exceptions)
  return Object.fromEntries(dates.filter(([date]) => countDatesBefore(series, date) !== undefined))
}

const ruleOf = ({ event, record }: InvitationFile): string | undefined => {
  const { timeZone, start, isAllDay } = fieldsOf(record)
  const clock = isAllDay ? 'UTC' : timeZone
  const rule = record.recurrence_rule && ruleFromFile(record.recurrence_rule, clock, start)
  return rule || (event.hasProperty('rdate') ? FIRST_DATE_ALONE : undefined)
}

/** The organizer asks again only with another time or place. */
const isElsewhere = (
  present: Occurrence,
  received: ReturnType<typeof fieldsOf>,
  rule: string | undefined,
): boolean => {
  const meetingOf = (fields: Parameters<typeof spanOf>[0] & { location: string }, repeats?: string) =>
    JSON.stringify([spanOf(fields), fields.location, repeats])
  const presentRule = present.originalStart === undefined ? present.event.rule : rule
  return meetingOf(present, presentRule) !== meetingOf(received, rule)
}

/** The organizer may not have heard of it yet. */
const keepAnswer = (
  { calendars }: CalendarContext,
  mailbox: Mailbox,
  message: SampleMessage,
  present: Occurrence,
  received: ReturnType<typeof fieldsOf>,
): ReturnType<typeof fieldsOf> => {
  const { response = 'needsAction' } = ownGuest(calendars, present) ?? {}
  if (response === 'needsAction') return received
  const status = FILE_RESPONSES[response]
  const isOneDate = present.originalStart !== undefined || present.event.dateInSeries !== undefined
  mailbox.updateInvitation(message.id, isOneDate ? { occurrenceResponse: status } : { response: status })
  return {
    ...received,
    guests: received.guests.map(guest =>
      calendars.isOwn(present.event, guest.address) ? { ...guest, response } : guest,
    ),
  }
}

/** Of the generated mail. One that has come through a list is in no calendar. */
const takeSampleInvitation = (
  { calendars }: CalendarContext,
  mailbox: Mailbox,
  message: SampleMessage,
  invitation: SampleInvitation,
): void => {
  const record = invitationRecord(message, mailbox)
  const { uid, method, startsAt, endsAt, originalStartsAt, isOccurrence } = invitation
  const isKnown = calendars.findMeeting(mailbox.accountId, uid) !== undefined
  const isGuest = message.to.some(({ address }) => sameEmail(address, mailbox.owner.address))
  if (!record || !('organizer' in record) || isKnown || !isGuest || !(endsAt >= startsAt)) return
  const timeZone = systemTimeZone()
  const isCounter = method === 'COUNTER'
  const date = clockTimeOf(originalStartsAt ?? startsAt, timeZone)
  const organizer = isCounter ? mailbox.owner : message.from
  const people = isCounter ? [message.from] : message.to
  const statuses = record.attendees as readonly Readonly<{ status: string }>[]
  createEvent(calendars, mailbox, {
    id: eventIdOf(mailbox.accountId, uid),
    uid,
    title: invitation.summary,
    description: message.paragraphs.join('\n'),
    location: invitation.location,
    start: isOccurrence ? String(Temporal.PlainDateTime.from(date).subtract({ weeks: WEEKS_BEFORE })) : date,
    lengthMs: endsAt - startsAt,
    timeZone,
    status: method === 'CANCEL' ? 'cancelled' : 'confirmed',
    organizer,
    guests: people.map((person, index) => ({
      ...person,
      response: responseOf(statuses[index]?.status),
      ...(isCounter && {
        proposedStart: new Date(startsAt).toISOString(),
        proposedEnd: new Date(endsAt).toISOString(),
      }),
    })),
    ...(isOccurrence && { rule: 'FREQ=WEEKLY' }),
    letter: { id: message.id, subject: message.subject },
  })
}
