// Tests the calendar files that are sent with invitations, both those that we write and those of other
// programs.

import ICAL from 'ical.js'
import { expect, test } from 'vitest'
import type { CreateEventParams } from '#shared/types/calendar-event.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { attachCalendarFile, readAttachedInvitation } from '../mail/invitation-file.ts'
import type { Mailbox } from '../mail/mailbox.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import { startDelivery } from '../mail/sending/delivery.ts'
import { ruleFromFile } from './repetition.ts'

/**
 * Chosen because its clocks change on 14 March 2027, in the middle of the series below.
 */
const NEW_YORK = 'America/New_York'
/**
 * The comma, semicolon, backslash and emoji have to survive iCalendar escaping, and the 90
 * characters of repeated text exceed the 75 bytes at which a line is folded.
 */
const TITLE = `Tea, cake; and \\ 🍰 for ${'everybody '.repeat(9)}`
const [MARCH, MAY] = ['2027-03-01T00:00:00Z', '2027-05-01T00:00:00Z']

/**
 * Opens a backend with empty mailboxes and starts delivery, so that mail sent from one mailbox
 * really arrives in the other. The Gmail owner organises and the Outlook owner is the guest.
 */
const open = async () => {
  const { api, backend } = await openCalendarApi({ messagesPerMailbox: 0 })
  startDelivery(backend.store)
  const mail = backend.store.of(mailboxes)
  const [organizer, guest] = [mail.of('gmail'), mail.of('outlook')]
  return {
    api,
    organizer,
    guest,
    // The given fields come last, so a test can replace even the title or the attendees.
    create: (event: Partial<CreateEventParams>) =>
      api.createEvent({ platform: 'google', title: TITLE, attendees: [guest.owner.address], ...event }),
    // The guest's copies are in the same listing, so it is narrowed to the organiser's own events.
    async listDates() {
      const { events } = await api.listEvents({ start: MARCH, end: MAY, timezone: 'UTC' })
      return events.filter(({ source }) => source === 'google')
    },
    /** Waits for this many messages about the meeting, and reads the calendar file of the newest one. */
    readFile: async (mailbox: Mailbox, count: number) => {
      // The count has to match exactly: a mailbox that already holds more messages about the
      // meeting does not satisfy it. Subjects are compared by their end because a prefix such as
      // "Invitation: " precedes the title.
      const file = await waitFor('the file', () => {
        const messages = mailbox.messages.filter(({ subject }) => subject.endsWith(TITLE))
        return messages.length === count && messages[0]?.attachments[0]?.text
      })
      const calendar = new ICAL.Component(ICAL.parse(file))
      // The series is written before its changed dates, so the first event is the main one and the
      // rest are exceptions to it.
      const [first, ...exceptions] = calendar.getAllSubcomponents('vevent')
      if (!first) throw new Error('The file has no event')
      return {
        method: calendar.getFirstPropertyValue('method'),
        event: new ICAL.Event(first, { exceptions }),
      }
    },
  }
}

/**
 * Expands the series as a receiving program would, in the format that the API uses for times, so
 * that both lists can be compared directly.
 */
const datesOf = (event: ICAL.Event): readonly string[] => {
  const dates: string[] = []
  const iterator = event.iterator()
  // The limit of ten stops a rule without an end from looping forever.
  for (let next = iterator.next(); next && dates.length < 10; next = iterator.next()) {
    const { startDate, endDate } = event.getOccurrenceDetails(next)
    dates.push([startDate, endDate].map(time => time.toJSDate().toISOString()).join(' to '))
  }
  return dates
}

test('guests see a formatted description without HTML tags, in the mail and in the calendar', async () => {
  const { create, guest, readFile } = await open()
  const description = '<p>Bring <b>cups</b> to <a href="https://zoom.us/j/1">our call</a></p>'
  await create({
    startTime: '2027-03-08T09:00:00Z',
    endTime: '2027-03-08T10:00:00Z',
    description,
    descriptionContentType: 'html',
  })
  const { event } = await readFile(guest, 1)
  const letter = guest.messages.find(({ subject }) => subject.endsWith(TITLE))
  const text = 'Bring cups to our call (https://zoom.us/j/1)'
  expect([event.description, letter?.written?.text]).toEqual([text, text])
})

// The rule gives 2, 9, 16, 23 and 30 March. The second date moves to 10 March at 15:00 and the
// fourth is deleted, which leaves four.
test('a series has the same dates in its file, across a clock change, with one moved and one left out', async () => {
  const { api, create, listDates, guest, organizer, readFile } = await open()
  await create({
    startTime: '2027-03-02T09:00:00',
    endTime: '2027-03-02T09:45:00',
    timezone: NEW_YORK,
    recurrence: { frequency: 'weekly', interval: 1, count: 5 },
    description: 'One\nTwo',
  })
  // Both dates are looked up before the changes, since a deletion would shift the positions in the
  // list.
  const [, second, , fourth] = await listDates()
  if (!second || !fourth) throw new Error('No series')
  const moved = { startTime: '2027-03-10T15:00:00', endTime: '2027-03-10T16:00:00', timezone: NEW_YORK }
  await api.updateEvent({ eventId: second.id, platform: 'google', ...moved })
  await api.deleteEvent({ eventId: fourth.id, platform: 'google' })
  // A change to the whole series must not undo the moved date or bring back the deleted one.
  await api.updateEvent({ eventId: second.id, platform: 'google', location: 'Pier 4', editScope: 'all' })

  // The creation and the two updates make three messages. The deletion names no `deleteMode` and
  // is not expected to add one.
  const { method, event } = await readFile(guest, 3)
  const { summary, description, location, uid } = event
  expect({ method, summary, description, location }).toEqual({
    method: 'REQUEST',
    summary: TITLE,
    description: 'One\nTwo',
    location: 'Pier 4',
  })
  const dates = (await listDates()).map(({ startTime, endTime }) => `${startTime} to ${endTime}`)
  expect(dates).toHaveLength(4)
  expect(datesOf(event)).toEqual(dates)
  // A fixed value as well, because two lists that are wrong in the same way would still be equal.
  // After 14 March, 09:00 in New York is 13:00 UTC instead of 14:00.
  expect(dates).toContain('2027-03-16T13:00:00.000Z to 2027-03-16T13:45:00.000Z')

  const copies = await api.listEvents({ start: MARCH, end: MAY, timezone: 'UTC' })
  const copy = copies.events.findLast(({ source }) => source === 'outlook')
  await api.respondEvent({
    eventId: `${copy?.id}`,
    platform: 'outlook',
    response: 'declined',
    scope: 'single',
  })
  const reply = await readFile(organizer, 1)
  const [attendee] = reply.event.attendees
  expect([reply.method, reply.event.uid, attendee?.getParameter('partstat')]).toEqual([
    'REPLY',
    uid,
    'DECLINED',
  ])
  // The recurrence id holds the original start of a date. It equals the start of the copy only
  // because this date was not moved.
  expect(reply.event.recurrenceId.toJSDate().toISOString()).toBe(copy?.startTime)
})

// The API counts the last day in, but DTEND in a file is the day after it, so 15 March becomes 16
// March. The zone is 14 hours ahead of UTC, so a conversion to UTC would show up as a date one day
// too early.
test('all-day events are written as dates', async () => {
  const { create, guest, readFile } = await open()
  await create({
    startTime: '2027-03-13',
    endTime: '2027-03-15',
    isAllDay: true,
    timezone: 'Pacific/Kiritimati',
  })
  const { startDate, endDate } = (await readFile(guest, 1)).event
  expect([startDate, endDate].map(String)).toEqual(['2027-03-13', '2027-03-16'])
})

test('an answer to one date of an all-day series applies to that date, and so does its cancellation', async () => {
  const { api, create, guest, organizer, listDates, readFile } = await open()
  await create({
    startTime: '2027-03-13',
    endTime: '2027-03-13',
    isAllDay: true,
    timezone: 'Europe/Berlin',
    recurrence: { frequency: 'weekly', interval: 1, count: 3 },
  })
  // The copies exist only after the invitation has arrived, so this waits for it.
  await readFile(guest, 1)
  const listCopies = async () => {
    const { events } = await api.listEvents({ start: MARCH, end: MAY, timezone: 'UTC' })
    return events.filter(({ source }) => source === 'outlook')
  }
  const [, copy] = await listCopies()
  await api.respondEvent({
    eventId: copy?.id ?? '',
    platform: 'outlook',
    response: 'declined',
    scope: 'single',
  })
  // The answer travels by mail too, and has to arrive before the organiser's list can show it.
  await readFile(organizer, 1)
  const answers = (await listDates()).map(({ attendees }) => attendees?.[0]?.responseStatus)
  expect(answers).toEqual(['needsAction', 'declined', 'needsAction'])

  const [, , last] = await listDates()
  await api.deleteEvent({ eventId: last?.id ?? '', platform: 'google', deleteMode: 'cancel-for-all' })
  await readFile(guest, 2)
  // A cancelled date stays in the guest's calendar with another status, so there are still three
  // copies.
  expect((await listCopies()).map(({ status }) => status)).toEqual(['confirmed', 'confirmed', 'cancelled'])
})

/**
 * This is not an IANA zone name, so date functions do not accept it as it stands.
 */
const ZONE = 'TZID="Eastern Standard Time"'
/**
 * The offset changes from -05:00 to -04:00 on the second Sunday in March, which is 14 March in
 * 2027.
 */
const ZONE_RULES = [
  'BEGIN:VTIMEZONE',
  'TZID:Eastern Standard Time',
  'BEGIN:STANDARD',
  'DTSTART:16010101T020000',
  'TZOFFSETFROM:-0400',
  'TZOFFSETTO:-0500',
  'RRULE:FREQ=YEARLY;BYDAY=1SU;BYMONTH=11',
  'END:STANDARD',
  'BEGIN:DAYLIGHT',
  'DTSTART:16010101T020000',
  'TZOFFSETFROM:-0500',
  'TZOFFSETTO:-0400',
  'RRULE:FREQ=YEARLY;BYDAY=2SU;BYMONTH=3',
  'END:DAYLIGHT',
  'END:VTIMEZONE',
]

test('a series of another program keeps its hour and its exceptions, and only its organiser changes it', async () => {
  const { listDates, organizer: mailbox } = await open()
  let sender = 'ada@theirs.example'
  // Puts a message straight into the mailbox, without the delivery queue. `sender` is read at each
  // call and is used both for the mail and as the organiser in the file, so a later change of it
  // imitates a stranger who claims the same meeting.
  const receive = (method: string, ...events: readonly (readonly string[])[]): void => {
    const people = [`ORGANIZER:mailto:${sender}`, `ATTENDEE:mailto:${mailbox.owner.address}`]
    const common = ['UID:theirs', 'SUMMARY:Theirs', ...people]
    // Each group of lines becomes one event. All share a UID, which makes them parts of one
    // series.
    const lines = events.flatMap(event => ['BEGIN:VEVENT', ...common, ...event, 'END:VEVENT'])
    const file = ['BEGIN:VCALENDAR', `METHOD:${method}`, ...ZONE_RULES, ...lines, 'END:VCALENDAR']
    const attachments = [attachCalendarFile(file.join('\r\n'))]
    const invitation = readAttachedInvitation(attachments)
    const from = { name: '', address: sender }
    mailbox.deliver({ from, to: [mailbox.owner], attachments, ...(invitation && { invitation }) })
  }
  // For example, `at('DTSTART', '02T0900')` ends in `:20270302T090000`.
  const at = (name: string, clock: string) => `${name};${ZONE}:202703${clock}00`
  // Of the five weekly dates, 9 March is left out and 16 March moves to the 17th at 15:00.
  receive(
    'REQUEST',
    [at('DTSTART', '02T0900'), 'DURATION:PT1H', 'RRULE:FREQ=WEEKLY;COUNT=5', at('EXDATE', '09T0900')],
    [at('RECURRENCE-ID', '16T0900'), at('DTSTART', '17T1500'), at('DTEND', '17T1600')],
  )
  receive('CANCEL', [at('RECURRENCE-ID', '23T0900'), at('DTSTART', '23T0900'), 'STATUS:CANCELLED'])
  // The next two messages come from someone who is not the organiser, and must change nothing.
  sender = 'eve@strangers.example'
  receive('CANCEL', [at('RECURRENCE-ID', '30T0900'), at('DTSTART', '30T0900'), 'STATUS:CANCELLED'])
  receive('REQUEST', [at('DTSTART', '02T1100'), 'DURATION:PT1H', 'RRULE:FREQ=WEEKLY;COUNT=5'])
  // 09:00 is 14:00 UTC on 2 March and 13:00 UTC after the clock change. If the stranger's messages
  // counted, 30 March would be cancelled and the series would begin at 16:00 UTC.
  expect((await listDates()).map(({ startTime, status }) => [startTime.slice(5, 16), status])).toEqual([
    ['03-02T14:00', 'confirmed'],
    ['03-17T19:00', 'confirmed'],
    ['03-23T13:00', 'cancelled'],
    ['03-30T13:00', 'confirmed'],
  ])
})

// A rule can be valid and still never give a date: 30 February does not exist, every seventh day
// from a Tuesday is never a Wednesday, and week 40 is not in February. The search must give up on
// these, yet still reach 29 February, which next comes in 2028.
test.each([
  ['FREQ=DAILY;BYDAY=MO,TU', true],
  ['FREQ=DAILY;BYMONTH=2;BYMONTHDAY=29', true],
  ['FREQ=DAILY;BYMONTH=2;BYMONTHDAY=30', false],
  ['FREQ=DAILY;INTERVAL=7;BYDAY=WE', false],
  ['FREQ=WEEKLY;BYMONTH=2;BYWEEKNO=40', false],
])('the search for the dates of %s ends', (rule, comesAgain) => {
  // The series begins on a Tuesday.
  expect(ruleFromFile(rule, 'UTC', '2027-03-02T09:00:00') !== undefined).toBe(comesAgain)
})
