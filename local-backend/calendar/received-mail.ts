// Updates calendars from mail, as providers do: adds meetings from invitations, and records the answers of
// guests.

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
import { addGuest, updateGuest } from './guest-answers.ts'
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

/** Takes in the existing mail, the oldest first, and all that arrives from now on. */
export const followMail = (context: CalendarContext): void => {
  const mail = context.store.of(mailboxes)
  for (const mailbox of mail.known)
    for (const message of mailbox.messages.toReversed()) processMessage(context, mailbox, message)
  mail.onProviderChange(change => {
    if (change.type === 'added') processMessage(context, change.mailbox, change.message)
  })
}

/**
 * Takes in the mail about a meeting again, in the order in which it came: all of it, or only what followed a
 * certain message about the same dates.
 */
export const rereadMailAbout = (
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
  for (const message of mail.toReversed()) processMessage(context, mailbox, message)
}

const processMessage = (context: CalendarContext, mailbox: Mailbox, message: SampleMessage): void => {
  const { invitation } = message
  const isArrival = !sameEmail(message.from.address, mailbox.owner.address)
  if (!invitation || mailbox.provider === 'imap' || !isArrival) return
  const file = meetingFileOf(message)
  if (file) processMeetingFile(context, mailbox, message, file)
  else addSampleMeeting(context, mailbox, message, invitation)
}

/**
 * Reads the calendar file of an invitation. Generated mail has none that says more than the message itself.
 */
export const meetingFileOf = ({ invitation, attachments }: SampleMessage): InvitationFile | undefined =>
  invitation?.record && readInvitationFile(attachments.find(isCalendarFile)?.text ?? '')

const processMeetingFile = (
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
    if (occurrence) recordAnswer(context, mailbox, message, occurrence, record)
    return
  }
  // Any mail can name a meeting, but only its organiser may change it. For a calendar with an address of its
  // own, that is whoever has sent the invitation.
  const letter = mailbox.find(known?.letter?.id ?? '')
  // A copied meeting names no organiser, so the mail is asked.
  const organizer = known?.organizer?.address ?? letter?.invitation?.record?.organizer?.email
  const senders = [organizer, letter?.from.address]
  if (organizer && !senders.some(address => sameEmail(address, message.from.address))) return
  if (known && !recurrenceId && isOutdated(file, known)) {
    renewInvitations(context, mailbox, known.uid)
    return
  }
  const hasEarlier = hasEarlierMail(mailbox, message)
  if (record.method === 'CANCEL' && (known || hasEarlier)) {
    // The user may have deleted the meeting from the calendar.
    if (!occurrence) return
    const { event } = changeEvent(calendars, occurrence, { status: 'cancelled' }, 'single')
    if (!recurrenceId && event.letter)
      calendars.put({ ...event, letter: { ...event.letter, sequence: record.sequence, writtenAt } })
  } else if (record.start_time && record.attendees.some(({ email }) => calendars.isOwn(mailbox, email)))
    enterInvitation(context, mailbox, message, file, known)
  else if (record.start_time && occurrence && isCopy(occurrence, recurrenceId))
    enterInvitation(context, mailbox, message, file, known, fieldsWithoutPeople)
  if (hasEarlier && !recurrenceId) renewInvitations(context, mailbox, record.uid ?? '')
}

/**
 * Whether the user has copied this meeting from mail that invites others. A user who has only copied single
 * dates has no copy of the series: mail about single dates has no sequence number for it.
 */
const isCopy = ({ event: { letter }, guests }: Occurrence, recurrenceId?: string): boolean =>
  letter !== undefined && guests.length === 0 && (recurrenceId !== undefined || letter.sequence !== undefined)

const hasEarlierMail = ({ messages }: Mailbox, message: SampleMessage): boolean =>
  messages
    .slice(messages.indexOf(message) + 1)
    .some(({ invitation }) => invitation !== undefined && invitation.uid === message.invitation?.uid)

/**
 * Updates all earlier invitations to a meeting, so that they show it as it is now and are answered for that.
 */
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

/**
 * Whether a message is older than what the calendar knows. An invitation can arrive after its cancellation.
 */
const isOutdated = ({ record, writtenAt = Infinity }: InvitationFile, { letter }: StoredEvent): boolean => {
  const newest = letter?.sequence ?? 0
  return record.sequence < newest || (record.sequence === newest && writtenAt < (letter?.writtenAt ?? 0))
}

export const dateOf = ({ calendars }: CalendarContext, event: StoredEvent, recurrenceId?: string) =>
  recurrenceId && recurrenceId !== event.dateInSeries
    ? calendars.findStored(dateIdAt(event, Date.parse(recurrenceId)))
    : wholeEvent(event)

const recordAnswer = (
  { calendars }: CalendarContext,
  mailbox: Mailbox,
  message: SampleMessage,
  occurrence: Occurrence,
  { method, responder, comment, start_time: start, end_time: end, sequence }: FileRecord,
): void => {
  if (!responder) return
  const isCounter = method === 'COUNTER'
  // An answer to an earlier time does not count after the meeting was moved.
  const isOutdated =
    !isCounter &&
    sequence < occurrence.event.sequence &&
    start !== undefined &&
    Date.parse(start) !== spanOf(occurrence).startMs
  // The answer may come from somebody to whom a guest has forwarded the invitation.
  const isNew = !occurrence.guests.some(({ address }) => sameEmail(address, responder.email))
  if (isNew) addGuest(calendars, occurrence, guestOf(responder))
  updateGuest(calendars, calendars.get(occurrence.id), responder.email, {
    ...(!isOutdated && { response: isCounter ? 'tentative' : responseOf(responder.status) }),
    ...(comment && { comment }),
    ...(isCounter && start && end && { proposedStart: start, proposedEnd: end }),
  })
  if (isCounter) mailbox.updateInvitation(message.id, { originalStartsAt: spanOf(occurrence).startMs })
}

export const fieldsOf = (record: FileRecord) => {
  const [startMs, endMs] = [Date.parse(record.start_time ?? ''), Date.parse(record.end_time ?? '')]
  const { organizer, is_all_day: isAllDay = false } = record
  // An all-day event is a day in the time zone of the calendar's owner, also for reminders and free times.
  const timeZone = isAllDay ? systemTimeZone() : (record.timezone ?? 'UTC')
  return {
    title: record.summary ?? '',
    description: record.description ?? '',
    location: record.location ?? '',
    start: clockTimeOf(startMs, isAllDay ? 'UTC' : timeZone),
    lengthMs: endMs - startMs,
    isAllDay,
    timeZone,
    status: isCancellation(record) ? ('cancelled' as const) : ('confirmed' as const),
    ...(organizer && { organizer: { name: organizer.name ?? '', address: organizer.email } }),
    guests: record.attendees.map(guestOf),
    ...(record.conference_url && { meeting: { url: record.conference_url, type: 'viriroro' as const } }),
  }
}

export const fieldsWithoutPeople: typeof fieldsOf = record =>
  fieldsOf({ ...record, organizer: null, attendees: [] })

const isCancellation = ({ method, status }: FileRecord): boolean =>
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
    // The message adds a date to a known series, perhaps one that the user has deleted.
    const series = toSeries(known)
    const start = clockTimeOf(Date.parse(recurrenceId), series.isAllDay ? 'UTC' : series.timeZone)
    const added = { ...received, revision: 0, isAdded: true } as const
    calendars.put({ ...series, exceptions: { ...series.exceptions, [start]: added } })
    return
  }
  if (known?.dateInSeries && !recurrenceId) calendars.put(toSeries(known))
  const present = date ?? (known && !recurrenceId ? wholeEvent(known) : undefined)
  const needsNewAnswer = !present || hasNewTimeOrPlace(present, received, rule)
  const fields = needsNewAnswer
    ? { ...received, declinedBy: undefined }
    : keepAnswer(context, mailbox, message, present, received)
  if (date) {
    const changed = changeEvent(calendars, date, fields, 'single')
    if (needsNewAnswer) declineWhileAway(context, changed, known)
    return
  }
  const entered = {
    ...known,
    ...fields,
    revision: (known?.revision ?? 0) + 1,
    // A single date has a sequence number of its own.
    letter: {
      id: message.id,
      subject: message.subject,
      ...(!recurrenceId && { sequence: record.sequence, writtenAt }),
    },
  }
  const event = enterMeeting(context, mailbox, file, entered, readFields)
  if (needsNewAnswer) declineWhileAway(context, event, known)
}

/** Turns a single event into a series with one date, because mail has named another date. */
const toSeries = (event: StoredEvent): StoredEvent => {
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

/** Adds a meeting to the calendar with all of its dates. */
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
      ...keepChangedDates(calendars.findMeeting(owner.accountId, uid), { ...fields, rule }),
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
 * Keeps the changes to single dates when a new version of the series arrives at the same time. Many programs
 * send each changed date by itself and do not repeat it with the series.
 */
const keepChangedDates = (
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

/** Whether the time, the place or the rule has changed. Only then does the user have to answer again. */
const hasNewTimeOrPlace = (
  present: Occurrence,
  received: ReturnType<typeof fieldsOf>,
  rule: string | undefined,
): boolean => {
  const meetingOf = (fields: Parameters<typeof spanOf>[0] & { location: string }, repeats?: string) =>
    JSON.stringify([spanOf(fields), fields.location, repeats])
  const presentRule = present.originalStart === undefined ? present.event.rule : rule
  return meetingOf(present, presentRule) !== meetingOf(received, rule)
}

/** Keeps the user's answer, which the organiser may not have received yet. */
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

/** Adds the meeting of a generated invitation. Those that came through a mailing list are not added. */
const addSampleMeeting = (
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
