/*
 * Tests the calendar from three sides: through the client's API, through endpoints that `post`
 * calls directly, and through mail that is put into a mailbox. A test changes or receives an event
 * and then lists a fixed window of time, so it checks what a client would see. Tests that follow
 * mail from one mailbox to another call `startDelivery` first and wait for the effect with
 * `waitFor` or `expect.poll`. Calendar files are put together by `receiveFile`, and their effect
 * is expected at once, without waiting.
 */
import { expect, test } from 'vitest'
import type { CalendarEvent, CreateEventParams, UpdateEventParams } from '#shared/types/calendar-event.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import { runInZone } from '#tests/support/run-in-zone.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { attachCalendarFile, readAttachedInvitation } from '../mail/invitation-file.ts'
import { invitationRecord } from '../mail/invitation-record.ts'
import type { Mailbox } from '../mail/mailbox.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import { notificationState } from '../mail/notification-state.ts'
import { deliver, startDelivery } from '../mail/sending/delivery.ts'
import { SAMPLE_ALIAS, SAMPLE_SHARED_MAILBOX } from '../sample/identities.ts'
import { sessions } from '../sessions.ts'
import { openCalendar } from './calendar-route.ts'
import { updateGuest } from './guest-answers.ts'
import { startReminders } from './reminders.ts'
import { slotsOn } from './scheduling/slots.ts'

/** What a device gets for an invitation on its own mail server, or the agent's home for any invitation. */
type Prepared = Readonly<{
  invitation?: object
  reply?: Readonly<{ to: string; ics: string }>
  event_id?: string
}>

const open = async () => {
  const opened = await openCalendarApi({ messagesPerMailbox: 0 })
  const { api, backend } = opened
  const mail = backend.store.of(mailboxes)
  // Taken before the test does anything, so that `arrivals` leaves out what was there when the
  // backend opened.
  const start = mail.position
  const boxes = { gmail: mail.of('gmail'), outlook: mail.of('outlook'), imap: mail.of('imap') }
  // The window is given in UTC. Without a title, the list holds whatever lies in the window, which
  // suits tests that also want to see unexpected events.
  const list = async (from: string, to: string, title?: string) => {
    const { events } = await api.listEvents({ start: from, end: to, timezone: 'UTC' })
    return events.filter(event => !title || event.title === title)
  }
  return {
    ...opened,
    ...boxes,
    list,
    // The defaults come first, so a test can replace each of them. A time without an offset is a
    // clock time in Berlin unless the test names another zone.
    create: (event: Partial<CreateEventParams>) =>
      api.createEvent({ platform: 'google', title: 'Plans', timezone: 'Europe/Berlin', ...event }),
    update: (event: CalendarEvent, change: Partial<UpdateEventParams>) =>
      api.updateEvent({ eventId: event.id, platform: event.source, ...change }),
    /** Lists the mail that a mailbox has received since the start, the oldest first. */
    arrivals: (box: Mailbox) =>
      (mail.since(start) ?? []).flatMap(change =>
        change.mailbox === box && change.type === 'added' ? change.message : [],
      ),
    // For endpoints that the tests do not reach through `api`. The cookie carries a session of the
    // same store, so both ways lead to the same calendar.
    post: async (path: string, body: object): Promise<Prepared> => {
      const answer = await fetch(`${backend.origins.default}/api/vu-zodar/${path}`, {
        method: 'POST',
        headers: {
          cookie: `session_id=${backend.store.of(sessions).open()}`,
          'content-type': 'application/json',
        },
        body: JSON.stringify(body),
      })
      return (await answer.json()) as Prepared
    },
  }
}

/**
 * Cuts a time to the minute: '2027-03-22T08:00:00.000Z' becomes '2027-03-22T08:00'.
 */
const startsOf = (events: readonly CalendarEvent[]) => events.map(({ startTime }) => startTime.slice(0, 16))

/**
 * The first date is a Monday, six days before the clocks in Berlin go forward on 28 March. Nine
 * o'clock is therefore 08:00 in UTC on the first date and 07:00 on the later ones, which many
 * tests below rely on.
 */
const WEEKLY = {
  startTime: '2027-03-22T09:00:00',
  endTime: '2027-03-22T10:00:00',
  recurrence: { frequency: 'weekly', interval: 1 },
} as const
/**
 * Holds five dates of the weekly series: 22 and 29 March, and 5, 12 and 19 April. The window ends
 * as 20 April begins.
 */
const SPRING = ['2027-03-01T00:00:00Z', '2027-04-20T00:00:00Z'] as const

test('a series stays at nine when the clocks change, and every guest answers once by mail', async () => {
  const { backend, gmail, imap, create, list, arrivals, post } = await open()
  // The two people answer by themselves, here without a delay. For the IMAP mailbox nobody does,
  // so the test prepares the reply and delivers it, as a device would.
  startDelivery(backend.store, { guestAnswerDelayMs: 0 })
  const people = ['priya.raman@nordkai.example', 'tom.whitcombe@atelier9.example']
  await create({ ...WEEKLY, attendees: [imap.owner.address, ...people], notifyAttendees: true })

  const invited = await waitFor('the invitation', () => arrivals(imap)[0])
  const path = `mailbox/imap-smtp/accounts/${encodeURIComponent(imap.accountId)}/calendar/prepare`
  const ics = invited.attachments[0]?.text ?? ''
  const { invitation, reply } = await post(path, { ics, response: 'ACCEPTED' })
  expect(invitation).toMatchObject({
    method: 'REQUEST',
    start_time: '2027-03-22T08:00:00.000Z',
    timezone: 'Europe/Berlin',
    recurrence: 'weekly',
  })
  if (!reply) throw new Error('No reply')
  // The reply takes over the fields of the invitation. What must differ is replaced here and in
  // the call of `deliver`: the text, the id, the sender and the attached file.
  const answer = { ...invited, references: [], written: { html: null, text: '' }, isAutomatic: true }
  const attachments = [attachCalendarFile(reply.ics)]
  await deliver(backend.store, { ...answer, messageId: '<own@x>', from: imap.owner, attachments }, [reply.to])

  // Three guests were invited, so three answers are due: two from the people and one from the IMAP
  // mailbox.
  await waitFor('three answers', () => arrivals(gmail).length === 3)
  expect(arrivals(gmail).map(({ invitation }) => invitation?.method)).toEqual(['REPLY', 'REPLY', 'REPLY'])
  const dates = await list(...SPRING, 'Plans')
  // Nine in Berlin is 08:00 in UTC before the clocks change and 07:00 after it.
  expect(startsOf(dates).slice(0, 3)).toEqual(['2027-03-22T08:00', '2027-03-29T07:00', '2027-04-05T07:00'])
  // The third date is looked at because the answers were given to the series: they have to show on
  // a date other than the first as well.
  expect(dates[2]?.attendees?.map(({ responseStatus }) => responseStatus)).not.toContain('needsAction')
  expect(dates[2]?.attendees?.[0]).toMatchObject({ email: imap.owner.address, responseStatus: 'accepted' })
})

test('an answer to a meeting’s old time does not count for its new one', async () => {
  const { backend, imap, create, list, update, arrivals, post } = await open()
  startDelivery(backend.store)
  const times = { startTime: '2027-05-03T09:00:00Z', endTime: '2027-05-03T10:00:00Z' }
  await create({ ...times, attendees: [imap.owner.address], notifyAttendees: true })
  // The window spans both the old and the new day, so the same call finds the meeting before and
  // after its move.
  const find = async () =>
    (await list('2027-05-02T00:00:00Z', '2027-05-09T00:00:00Z', 'Plans'))[0] ?? expect.unreachable()
  const later = { startTime: '2027-05-04T09:00:00Z', endTime: '2027-05-04T10:00:00Z' }
  await update(await find(), { ...later, timezone: 'UTC', notifyAttendees: true })
  // Gives `false` until both invitations are there, which keeps `waitFor` waiting, and then the
  // invitations themselves, the oldest first.
  const invitations = await waitFor('both invitations', () => arrivals(imap).length === 2 && arrivals(imap))

  const answers: unknown[] = []
  for (const invited of invitations) {
    const path = `mailbox/imap-smtp/accounts/${encodeURIComponent(imap.accountId)}/calendar/prepare`
    const { reply = expect.unreachable() } = await post(path, {
      ics: invited.attachments[0]?.text ?? '',
      response: 'ACCEPTED',
    })
    const answer = { ...invited, references: [], written: { html: null, text: '' }, isAutomatic: true }
    const attachments = [attachCalendarFile(reply.ics)]
    await deliver(backend.store, { ...answer, messageId: `<${invited.id}>`, from: imap.owner, attachments }, [
      reply.to,
    ])
    // Notes the guest's status after each reply, so the list shows what each reply did by itself.
    // The first one accepts 3 May, when the meeting has already moved to 4 May, and must leave the
    // guest at 'needsAction'. The second one accepts the new time and counts.
    answers.push((await find()).attendees?.[0]?.responseStatus)
  }
  expect(answers).toEqual(['needsAction', 'accepted'])
})

test('a meeting between two of the user’s calendars follows its organiser and its guest', async () => {
  const { backend, api, outlook, create, list, update, arrivals } = await open()
  startDelivery(backend.store)
  await create({ ...WEEKLY, attendees: [outlook.owner.address] })
  // Both lists are read anew on each call, because the changes below reach the copy by mail and
  // take effect later.
  const copies = async () => (await list(...SPRING, 'Plans')).filter(({ source }) => source === 'outlook')
  const originals = async () => (await list(...SPRING, 'Plans')).filter(({ source }) => source === 'google')
  // Waits for the second date, not just for any copy: it shows that the whole series has arrived,
  // and its time of 07:00 shows that the zone came with it.
  const copy = await waitFor('the copy', async () => (await copies())[1])
  expect(copy).toMatchObject({ startTime: '2027-03-29T07:00:00.000Z', isOrganizer: false })

  await api.respondEvent({ eventId: copy.id, platform: 'outlook', response: 'declined', scope: 'single' })
  const answers = async () =>
    (await originals()).map(({ attendees }) => attendees?.[0]?.responseStatus).slice(0, 3)
  await waitFor('the answer', async () => (await answers()).includes('declined'))
  // The scope was 'single', so the organiser sees the decline on the second date and no answer on
  // its neighbours.
  expect(await answers()).toEqual(['needsAction', 'declined', 'needsAction'])

  const [, , third] = await originals()
  // Moves one date to 15:00 in Berlin, which is 13:00 in UTC by then. The copy has to follow for
  // this date too, although the rule of the series says another time.
  if (third) await update(third, { startTime: '2027-04-05T15:00:00', endTime: '2027-04-05T16:00:00' })
  await waitFor('the new time', async () => startsOf(await copies()).includes('2027-04-05T13:00'))
  expect(startsOf(await copies())).toEqual(startsOf(await originals()))

  const [, declined] = await originals()
  const later = {
    startTime: '2027-03-29T10:00:00',
    endTime: '2027-03-29T11:00:00',
    editScope: 'all',
  } as const
  // Starts from the second date but changes all of them: 10:00 instead of 09:00. The first date
  // thereby goes from 08:00 to 09:00 in UTC, which is what the next line waits for.
  if (declined) await update(declined, { ...later, timezone: 'Europe/Berlin' })
  await waitFor('the later series', async () => startsOf(await copies()).includes('2027-03-22T09:00'))
  expect(startsOf(await copies())).toEqual(startsOf(await originals()))
  // The answers are the same as before the move: the new hour of the series does not wipe out the
  // decline of one date.
  expect(await answers()).toEqual(['needsAction', 'declined', 'needsAction'])

  const [first] = await originals()
  await api.deleteEvent({
    eventId: first?.id ?? '',
    platform: 'google',
    deleteScope: 'all',
    deleteMode: 'cancel-for-all',
  })
  // For the guest, the dates stay in the calendar and are marked as cancelled, while the
  // organiser's own are gone.
  await waitFor('the cancellation', async () =>
    (await copies()).every(({ status }) => status === 'cancelled'),
  )
  expect(await originals()).toEqual([])
  // One mail for each step of the organiser: the creation, the move of one date, the move of the
  // series and the cancellation.
  expect(arrivals(outlook).map(({ invitation }) => invitation?.method)).toEqual([
    'REQUEST',
    'REQUEST',
    'REQUEST',
    'CANCEL',
  ])
})

// Each row holds the scope, the expected starts in UTC and the number of events with the new
// title. The second date goes from Monday, 29 March, 09:00 to Tuesday, 30 March, 11:00 in Berlin.
// With 'single', the others stay on their Mondays. With 'following', the first stays and the third
// goes to 6 April. With 'all', the first goes to 23 March, where 11:00 is still 10:00 in UTC.
test.for([
  ['single', ['03-22T08:00', '03-30T09:00', '04-05T07:00', '04-19T07:00'], 1],
  ['following', ['03-22T08:00', '03-30T09:00', '04-06T09:00'], 2],
  ['all', ['03-23T10:00', '03-30T09:00', '04-06T09:00'], 3],
] as const)(
  'a change of %s moves the right dates and restores no deleted one',
  async ([editScope, starts, renamed]) => {
    const { api, create, list, update } = await open()
    const weekdays = ['MO'] as const
    await create({ ...WEEKLY, recurrence: { ...WEEKLY.recurrence, weekdays, until: '2027-04-19' } })
    const [, second, , fourth] = await list(...SPRING, 'Plans')
    if (!second || !fourth) throw new Error('No series')
    // The fourth date, 12 April, is deleted before the change. If the change brought it back, it
    // would show up as 12 or 13 April, and no row has such a start.
    await api.deleteEvent({ eventId: fourth.id, platform: 'google' })
    const times = { startTime: '2027-03-30T11:00:00', endTime: '2027-03-30T12:00:00' }
    await update(second, { ...times, title: 'Moved', editScope, timezone: 'Europe/Berlin' })
    const events = (await list(...SPRING)).filter(({ title }) => title === 'Plans' || title === 'Moved')
    // A fifth date that moves along would fall on 20 April, after the end of the window, so it is
    // missing in the last two rows.
    expect(startsOf(events).map(time => time.slice(5))).toEqual(starts)
    expect(events.filter(({ title }) => title === 'Moved')).toHaveLength(renamed)
  },
)

test('the reminder and the online meeting of one date can be applied to all dates, and so can the lack of a meeting', async () => {
  const { create, list, update } = await open()
  await create(WEEKLY)
  const [, second = expect.unreachable()] = await list(...SPRING, 'Plans')
  const reminder = { mode: 'custom', minutesBefore: 5 } as const
  // The order matters: the first round gives the dates a meeting, and the second one has something
  // to take away.
  for (const addOnlineMeeting of [true, false]) {
    await update(second, { reminder, addOnlineMeeting })
    // Repeats the values that the second date has since the line above. A comparison with that
    // date alone would find nothing to change, yet the other dates still need the values.
    await update(second, { reminder, addOnlineMeeting, editScope: 'all' })
    const dates = await list(...SPRING, 'Plans')
    expect(dates.map(event => event.reminder)).toEqual(dates.map(() => reminder))
    expect(dates.map(event => event.meetingInfo !== undefined)).toEqual(dates.map(() => addOnlineMeeting))
    // All dates share one address for the meeting. In the second round the set holds just
    // `undefined`, which also makes a size of 1.
    expect(new Set(dates.map(event => event.meetingInfo?.meetingUrl)).size).toBe(1)
  }
})

test('a moved Outlook series keeps its zone, also when one date has another', async () => {
  const { create, list, update } = await open()
  await create({ ...WEEKLY, platform: 'outlook' })
  // Shifts the chosen date by whole hours from where it is now, and gives the first three starts
  // after that. The times go out in UTC although the series belongs to Berlin.
  const move = async (date: number, hours: number, editScope: 'single' | 'all', timezone = 'UTC') => {
    const event = (await list(...SPRING, 'Plans'))[date]
    if (!event) throw new Error('No event')
    const [startTime = '', endTime = ''] = [event.startTime, event.endTime].map(time =>
      Temporal.Instant.from(time).add({ hours }).toString(),
    )
    await update(event, { startTime, endTime, timezone, editScope })
    return startsOf(await list(...SPRING, 'Plans')).slice(0, 3)
  }
  // Moves the date by the offset of the zone, so that the clock time stays the same in UTC.
  expect(await move(0, 1, 'all')).toEqual(['2027-03-22T09:00', '2027-03-29T08:00', '2027-04-05T08:00'])
  const [, second] = await list(...SPRING, 'Plans')
  if (second)
    await update(second, {
      startTime: '2027-03-29T12:00:00',
      endTime: '2027-03-29T13:00:00',
      timezone: 'Asia/Tokyo',
    })
  // Moves the odd date by a day, and the series with it. The second date stays at its own 03:00,
  // one day later, and the others keep the hour of the series.
  expect(await move(1, 24, 'all')).toEqual(['2027-03-23T09:00', '2027-03-30T03:00', '2027-04-06T08:00'])
})

test('a series that gets another time zone takes place on the chosen day', async () => {
  const { create, update, list } = await open()
  const recurrence = { frequency: 'weekly', interval: 1, weekdays: ['MO'], count: 3 } as const
  // Nine in Tokyo on Monday, 22 March, is midnight in UTC, and in New York it is 20:00 on Sunday,
  // 21 March.
  await create({ ...WEEKLY, timezone: 'Asia/Tokyo', recurrence })
  const change = async (startTime: string, endTime: string, isAllDay = false) => {
    const [first] = await list(...SPRING, 'Plans')
    if (!first) throw new Error('The series is not there')
    await update(first, { editScope: 'all', timezone: 'America/New_York', startTime, endTime, isAllDay })
    return startsOf(await list(...SPRING, 'Plans')).map(start => start.slice(5))
  }
  // The same moment as before, now written for New York. There it is a Sunday, although the series
  // repeats on Mondays, so the weekday of the rule has to move along. Otherwise the dates would
  // land on other days than the chosen one.
  expect(await change('2027-03-21T20:00:00', '2027-03-21T21:00:00')).toEqual([
    '03-22T00:00',
    '03-29T00:00',
    '04-05T00:00',
  ])
  // The starts look the same as above but mean something else. These are whole days without a
  // zone, beginning with Monday, 22 March, so the weekday has to move once more, from Sunday back
  // to Monday.
  expect(await change('2027-03-22', '2027-03-22', true)).toEqual([
    '03-22T00:00',
    '03-29T00:00',
    '04-05T00:00',
  ])
})

test('a series that gets another time zone has the chosen hour on all dates, also after a clock change of the old zone', async () => {
  const { api, create, update, list } = await open()
  await create({ ...WEEKLY, recurrence: { ...WEEKLY.recurrence, count: 3 } })
  const [, second, third] = await list(...SPRING, 'Plans')
  if (!second || !third) throw new Error('No series')
  // The third date is deleted so that the test also notices if the change of zone restores it.
  await api.deleteEvent({ eventId: third.id, platform: 'google' })
  const times = { startTime: '2027-03-29T09:00:00', endTime: '2027-03-29T10:00:00' }
  await update(second, { ...times, editScope: 'all', timezone: 'Asia/Tokyo' })
  // Nine in Tokyo is midnight in UTC on both dates. The old starts were 08:00 and 07:00, as the
  // clocks in Berlin changed in between. Shifting both by the seven hours of the changed date
  // would leave the first at 01:00 instead.
  expect(startsOf(await list(...SPRING, 'Plans'))).toEqual(['2027-03-22T00:00', '2027-03-29T00:00'])
})

test('creating an event again from the form of its draft keeps the changes that were made since', async () => {
  const { create, update } = await open()
  const { event } = await create({
    draftId: 'one',
    startTime: '2027-05-03T09:00:00+02:00',
    endTime: '2027-05-03T10:00:00+02:00',
    description: 'Tea & cake\nfor two',
  })
  if (!event) throw new Error('No event')
  // Changes the title outside the form, which still holds the old one.
  await update(event, { title: 'Better plans' })
  const reminder = { mode: 'custom', minutesBefore: 5 } as const
  // Says the same as the first call in another form: Berlin is two hours ahead of UTC in May, so
  // the times are equal, and the HTML describes the same text. What the form really changes is the
  // reminder. Hence the reminder is taken over, while the unchanged title must not overwrite the
  // newer one.
  const again = await create({
    draftId: 'one',
    startTime: '2027-05-03T09:00:00',
    endTime: '2027-05-03T10:00:00',
    description: 'Tea &amp; cake<br>for two',
    descriptionContentType: 'html',
    reminder,
  })
  expect(again.event).toMatchObject({ id: event.id, title: 'Better plans', reminder })
})

test('writing to an outdated event, to somebody else’s meeting and for a known draft gives different answers', async () => {
  const { api, gmail, create, list, update } = await open()
  const draft = { startTime: '2027-05-03T09:00:00', endTime: '2027-05-03T10:00:00', draftId: 'one' }
  const first = await create({ ...draft, title: 'First thought' })
  // Both calls carry the known draft id, so they lead to the event that exists. The first of them
  // also brings another title, 'Plans' by default, which replaces 'First thought'.
  const [second, again] = [await create(draft), await create(draft)]
  expect([second.eventId, again.eventId]).toEqual([first.eventId, first.eventId])
  const [event, ...others] = await list('2027-05-03T00:00:00Z', '2027-05-04T00:00:00Z')
  expect(event?.title).toBe('Plans')
  if (!event) throw new Error('No event')
  // No other event on that day: three calls with the same draft have made one event.
  expect(others).toEqual([])

  const { etag = '' } = event
  await update(event, { reminder: { mode: 'custom', minutesBefore: 5 }, etag })
  // Still passes with the old tag, because the line above changed just the reminder, and that does
  // not outdate the event for a writer. The new title does, so the same tag leads to a conflict on
  // the next line.
  await update(event, { title: 'Better plans', etag })
  await expect(update(event, { title: 'Old plans', etag })).rejects.toMatchObject({ code: 'conflict' })
  await api.deleteEvent({ eventId: event.id, platform: 'google' })
  await expect(
    api.getEvent({ eventId: event.id, platform: 'google', reportFailure: true }),
  ).rejects.toMatchObject({ status: 404, code: 'event_not_found' })

  const startsAt = Date.parse('2027-05-05T09:00:00Z')
  const invitation = { uid: 'u', summary: 'Theirs', startsAt, endsAt: startsAt + 1, location: '' }
  gmail.deliver({ to: [gmail.owner], invitation })
  const [theirs] = await list('2027-05-05T00:00:00Z', '2027-05-06T00:00:00Z', 'Theirs')
  if (!theirs) throw new Error('No invitation')
  // The title belongs to the organiser. The colour and the reminder below concern the user alone,
  // and so they can be changed in a meeting of somebody else.
  await expect(update(theirs, { title: 'Mine' })).rejects.toMatchObject({ code: 'not_organizer' })
  const reminder = { mode: 'custom', minutesBefore: 5 } as const
  const own = await update(theirs, { colorId: '3', reminder })
  expect(own.event).toMatchObject({ providerEventColorId: '3', reminder })
})

/**
 * Counts the files received in this module, across its tests; it just has to grow.
 */
let received = 0

/**
 * Delivers a message with a calendar file. The UID is the same for each file, so several files in
 * one test are versions or dates of one meeting. The lines go inside the event, before its end, so
 * they can also close it and begin another. The sender is the one of the mail, who need not be the
 * organiser that the file names.
 */
const receiveFile = (
  mailbox: Mailbox,
  guest: string,
  lines: readonly string[],
  method = 'REQUEST',
  sender = 'ben@theirs.example',
) => {
  const event = ['UID:odd', 'SUMMARY:Odd', `ATTENDEE:mailto:${guest}`, ...lines]
  const calendar = ['BEGIN:VCALENDAR', `METHOD:${method}`, 'BEGIN:VEVENT', ...event]
  const file = [...calendar, 'END:VEVENT', 'END:VCALENDAR']
  const attachments = [attachCalendarFile(file.join('\r\n'))]
  const invitation = readAttachedInvitation(attachments)
  const from = { name: 'Ben', address: sender }
  // Each message gets a later time: of two in the same millisecond, either could be the newer one.
  const date = Date.now() + received++
  // A file that cannot be read as an invitation still arrives as mail, just without the field.
  return mailbox.deliver({ from, to: [mailbox.owner], attachments, date, ...(invitation && { invitation }) })
}

// The number is how many events named 'Odd' the week shows. A date that is named twice counts
// once: the rule gives 3 and 4 May, the lists add 4, 6 and 7 May, which makes four. Dates that
// cannot be read are passed over, and the two dates of that rule remain. For the last two rules,
// the meeting stays with its first date instead of failing or filling the calendar.
test.for([
  ['without a time', [], 0],
  ['that repeats twice', ['DTSTART:20270503T090000Z', 'RRULE:FREQ=DAILY;COUNT=2'], 2],
  [
    'that leaves out two of its dates',
    ['DTSTART:20270503T090000Z', 'RRULE:FREQ=DAILY;COUNT=4', 'EXDATE:20270504T090000Z,20270505T090000Z'],
    2,
  ],
  ['that leaves out nothing', ['DTSTART:20270503T090000Z', 'RRULE:FREQ=DAILY;COUNT=2', 'EXDATE:'], 2],
  [
    'that comes with another',
    ['DTSTART:20270503T090000Z', 'END:VEVENT', 'BEGIN:VEVENT', 'UID:other', 'DTSTART:20270504T090000Z'],
    1,
  ],
  [
    'with dates that are none',
    [
      'DTSTART:20270503T090000Z',
      'RRULE:FREQ=DAILY;COUNT=2',
      'EXDATE:soon',
      ...['END:VEVENT', 'BEGIN:VEVENT', 'UID:odd', 'RECURRENCE-ID:later', 'DTSTART:20270504T100000Z'],
    ],
    2,
  ],
  [
    'that lists dates beside its rule, one of them twice',
    [
      'DTSTART;TZID=Europe/Berlin:20270503T090000',
      'RRULE:FREQ=DAILY;COUNT=2',
      'RDATE;TZID=Europe/Berlin:20270504T090000,20270506T140000',
      'RDATE;TZID=Europe/Berlin;VALUE=PERIOD:20270507T090000/PT1H',
    ],
    4,
  ],
  ['that repeats every second', ['DTSTART:20270503T090000Z', 'RRULE:FREQ=SECONDLY'], 1],
  ['with a rule against the rules', ['DTSTART:20270503T090000Z', 'RRULE:FREQ=WEEKLY;BYYEARDAY=3'], 1],
] as const)('an invitation %s does no harm to the calendar', async ([, lines, dates]) => {
  const { gmail, list } = await open()
  receiveFile(gmail, gmail.owner.address, lines)
  expect(await list('2027-05-02T00:00:00Z', '2027-05-09T00:00:00Z', 'Odd')).toHaveLength(dates)
})

test('a forwarded meeting enters the calendar of its new guest, but not with mail that invites somebody else', async () => {
  const { api, backend, gmail, outlook, list, post } = await open()
  startDelivery(backend.store)
  const lines = ['DTSTART:20270503T090000Z', 'ORGANIZER:mailto:ada@theirs.example']
  const listOdd = () => list('2027-05-03T00:00:00Z', '2027-05-04T00:00:00Z', 'Odd')
  // The file names another guest, so the meeting stays out of the calendar. The answer below then
  // offers to import it instead.
  const { id } = receiveFile(gmail, 'ben@theirs.example', lines)
  expect(await listOdd()).toEqual([])
  const answer = { email_id: id, platform: 'gmail', response: 'ACCEPTED' }
  expect(await post('respond-calendar-invite', answer)).toMatchObject({ import_available: true })

  // The same meeting, this time with the owner of the mailbox as the guest, enters without being
  // asked for.
  receiveFile(gmail, gmail.owner.address, lines)
  const [{ id: eventId } = expect.unreachable()] = await listOdd()
  // Forwarding makes the Outlook address a guest, so the copy enters that calendar by itself.
  await api.forwardEvent({ eventId, platform: 'google', recipients: [outlook.owner.address] })
  await waitFor('the other copy', async () => (await listOdd()).some(({ source }) => source === 'outlook'))
})

test('a series that is forwarded as a whole enters the other calendar with all of its dates', async () => {
  const { api, backend, gmail, outlook, list } = await open()
  startDelivery(backend.store)
  const series = ['DTSTART;TZID=Europe/Berlin:20270503T090000', 'RRULE:FREQ=DAILY;COUNT=2']
  receiveFile(gmail, gmail.owner.address, [...series, 'ORGANIZER:mailto:ada@theirs.example'])
  const listOdd = async (source: string) => {
    const events = await list('2027-05-02T00:00:00Z', '2027-05-09T00:00:00Z', 'Odd')
    return events.filter(event => event.source === source)
  }
  // Takes the second date on purpose: forwarding with the scope 'all' has to send the series from
  // its beginning, not from the date that was chosen.
  const [, { id: eventId } = expect.unreachable()] = await listOdd('google')
  const inPlace = { scope: 'all', calendarId: null } as const
  await api.forwardEvent({ eventId, platform: 'google', recipients: [outlook.owner.address], inPlace })
  await waitFor('the other copy', async () => (await listOdd('outlook')).length > 0)
  expect(await listOdd('outlook')).toHaveLength(2)
})

test('a copy of a meeting keeps its whole days and all of its dates', async () => {
  const { gmail, list, post } = await open()
  // The end of a whole day is the day after, so each of the two dates lasts one day.
  const lines = ['DTSTART;VALUE=DATE:20270503', 'DTEND;VALUE=DATE:20270504', 'RRULE:FREQ=DAILY;COUNT=2']
  const { id } = receiveFile(gmail, 'ben@theirs.example', lines)
  await post('calendar-invite/import', { email_id: id, platform: 'gmail' })
  const copies = await list('2027-05-01T00:00:00Z', '2027-05-09T00:00:00Z', 'Odd')
  // The file names a guest, but the copy has none: it is an entry of the user's own.
  expect(copies.map(({ allDay, attendees = [] }) => [allDay, attendees.length])).toEqual([
    [true, 0],
    [true, 0],
  ])
})

test('copies of single dates stand beside each other, and the mail that cancels one reaches only that one', async () => {
  const { gmail, list, post } = await open()
  // Describes one date of a series that was at 09:00 and now takes place at 15:00.
  const linesOf = (day: string) => [`RECURRENCE-ID:202705${day}T090000Z`, `DTSTART:202705${day}T150000Z`]
  for (const day of ['03', '05']) {
    const { id } = receiveFile(gmail, 'ben@theirs.example', linesOf(day))
    await post('calendar-invite/import', { email_id: id, platform: 'gmail' })
  }
  // Cancels 3 May, so the copy of 5 May has to stay confirmed.
  receiveFile(gmail, 'ben@theirs.example', ['SEQUENCE:1', ...linesOf('03')], 'CANCEL')
  // Only single dates have been copied so far, not the series.
  const lines = ['DTSTART:20270503T090000Z', 'RRULE:FREQ=DAILY;COUNT=4']
  const { id } = receiveFile(gmail, 'ben@theirs.example', lines)
  const listCopies = () => list('2027-05-01T00:00:00Z', '2027-05-09T00:00:00Z', 'Odd')
  // The series has arrived by mail but has not been imported, so the calendar still shows the two
  // copied dates alone.
  expect((await listCopies()).map(({ status }) => status)).toEqual(['cancelled', 'confirmed'])
  await post('calendar-invite/import', { email_id: id, platform: 'gmail' })
  // The rule gives 3, 4, 5 and 6 May. Two of these dates were there already and must not appear
  // twice, so four is the right number, not six.
  expect(await listCopies()).toHaveLength(4)
})

test.for(['before', 'after', 'as a single date after'])(
  'a meeting that is copied into the calendar %s its organiser has moved it has the new time, also in the mail',
  async copied => {
    const { gmail, list, post } = await open()
    // Each call is a newer version if its sequence is higher. The guest in the file is somebody
    // else, so the meeting gets into the calendar through `copy` alone.
    const receiveAt = (day: string, sequence: number, sender?: string) => {
      const lines = [
        ...(copied.startsWith('as') ? ['RECURRENCE-ID:20270503T090000Z'] : []),
        `DTSTART:202705${day}T090000Z`,
        `SEQUENCE:${sequence}`,
        'ORGANIZER:mailto:ada@theirs.example',
      ]
      return receiveFile(gmail, 'ben@theirs.example', lines, 'REQUEST', sender)
    }
    const { id } = receiveAt('03', 0)
    const copy = () => post('calendar-invite/import', { email_id: id, platform: 'gmail' })
    if (copied === 'before') await copy()
    // Comes from the address that the file names as the organiser, so it counts. The next version
    // has a higher number but comes from a stranger, and must change neither the copy nor what the
    // mail shows.
    const moved = receiveAt('04', 1, 'ada@theirs.example')
    receiveAt('05', 2, 'eve@stranger.example')
    // Imports the first mail, which still says 3 May. The copy has to get 4 May all the same, as
    // the organiser's newer mail is known by then.
    if (copied !== 'before') await copy()
    const copies = await list('2027-05-02T00:00:00Z', '2027-05-09T00:00:00Z', 'Odd')
    expect(copies).toMatchObject([{ startTime: '2027-05-04T09:00:00.000Z', isOrganizer: true }])
    const shown = gmail.find(moved.id)?.invitation?.record
    expect(shown).toMatchObject({ start_time: '2027-05-04T09:00:00.000Z' })
  },
)

test('a copy from forwarded mail does not replace a meeting with its guests, but can be added once that is deleted', async () => {
  const { api, gmail, list, post } = await open()
  const lines = ['DTSTART:20270503T090000Z', 'ORGANIZER:mailto:ada@theirs.example']
  const find = async () => (await list('2027-05-02T00:00:00Z', '2027-05-09T00:00:00Z', 'Odd'))[0]
  // This mail invites the owner, so the meeting is in the calendar with its guests. The one below
  // is a forwarded mail about the same meeting, for another guest.
  receiveFile(gmail, gmail.owner.address, lines, 'REQUEST', 'ada@theirs.example')
  const { id } = receiveFile(gmail, 'ben@theirs.example', lines)
  const asked = { email_id: id, platform: 'gmail' }
  const answer = { ...asked, response: 'ACCEPTED' }
  const answered = await post('respond-calendar-invite', answer)
  expect(answered).not.toHaveProperty('import_available')
  // With this field, the user would be told that the meeting is not in the calendar.
  expect(answered).not.toHaveProperty('provider_updated')
  // The import finds the real meeting and leaves it alone, so the user stays a guest whose answer
  // is kept.
  expect(await post('calendar-invite/import', asked)).toMatchObject({ reason: 'already_on_calendar' })
  expect(await find()).toMatchObject({ myResponseStatus: 'accepted', isOrganizer: false })
  // The first round deletes the meeting itself, the second one the copy that took its place. After
  // both, the import works again and gives an event that the user organises.
  for (const title of ['the meeting', 'its copy']) {
    await api.deleteEvent({ eventId: (await find())?.id ?? '', platform: 'google' })
    await post('calendar-invite/import', asked)
    expect(await find(), `after ${title}`).toMatchObject({ isOrganizer: true })
  }
})

test('a deleted meeting returns to the calendar when its invitation is accepted', async () => {
  const { api, gmail, list, post } = await open()
  const find = async () => (await list('2027-05-02T00:00:00Z', '2027-05-09T00:00:00Z', 'Odd'))[0]
  const { id } = receiveFile(gmail, gmail.owner.address, ['DTSTART:20270503T090000Z'])
  // The meeting has moved to 4 May before it is deleted, but the test answers the first mail,
  // which says 3 May.
  receiveFile(gmail, gmail.owner.address, ['SEQUENCE:1', 'DTSTART:20270504T090000Z'])
  await api.deleteEvent({ eventId: (await find())?.id ?? '', platform: 'google' })
  const answer = async (response: string) => {
    await post('respond-calendar-invite', { email_id: id, platform: 'gmail', response })
    return find()
  }
  // Declining a deleted meeting gives no reason to show it again.
  expect(await answer('DECLINED')).toBeUndefined()
  // Accepting brings it back at its latest time, not at the one in the answered mail.
  const back = { startTime: '2027-05-04T09:00:00.000Z', myResponseStatus: 'accepted' }
  expect(await answer('ACCEPTED')).toMatchObject(back)
})

test('a deleted meeting does not return when it is cancelled, but does when it is moved', async () => {
  const { api, gmail, list } = await open()
  const times = async () =>
    (await list('2027-05-02T00:00:00Z', '2027-05-09T00:00:00Z')).map(({ startTime }) => startTime)
  const receive = (method: string, ...lines: string[]) =>
    receiveFile(gmail, gmail.owner.address, lines, method)
  const first = receive('REQUEST', 'DTSTART:20270503T090000Z')
  const [event] = await list('2027-05-02T00:00:00Z', '2027-05-09T00:00:00Z')
  await api.deleteEvent({ eventId: event?.id ?? '', platform: 'google' })
  // Newer than the invitation, but a cancelled meeting is nothing that the user would want back.
  receive('CANCEL', 'SEQUENCE:1', 'DTSTART:20270503T090000Z')
  expect(await times()).toEqual([])
  // A new time is news, so the meeting returns with it. The first mail shows the new time as well.
  receive('REQUEST', 'SEQUENCE:2', 'DTSTART:20270505T090000Z')
  expect(await times()).toEqual(['2027-05-05T09:00:00.000Z'])
  expect(gmail.find(first.id)?.invitation?.record).toMatchObject({ start_time: '2027-05-05T09:00:00.000Z' })
})

test('an invitation to another address of the mailbox enters its calendar, and can be answered there', async () => {
  const { gmail, list, post } = await open()
  // The file invites the alias, not the main address of the mailbox. Without knowing its aliases,
  // the mailbox would take this for somebody else's invitation and offer an import.
  const { id } = receiveFile(gmail, SAMPLE_ALIAS.address, ['DTSTART:20270503T090000Z'])
  const answer = { email_id: id, platform: 'gmail', response: 'ACCEPTED' }
  expect(await post('respond-calendar-invite', answer)).not.toHaveProperty('import_available')
  const events = await list('2027-05-03T00:00:00Z', '2027-05-04T00:00:00Z', 'Odd')
  expect(events).toMatchObject([{ myResponseStatus: 'accepted' }])
})

test('the newest version of a meeting wins in whatever order the mail arrives, also when it is a cancellation', async () => {
  const { gmail, list } = await open()
  const receive = async (...lines: string[]) => {
    // The organiser is a calendar with an address of its own, for which a person writes.
    receiveFile(gmail, gmail.owner.address, ['ORGANIZER:mailto:team@calendar.example', ...lines])
    const events = await list('2027-05-02T00:00:00Z', '2027-05-09T00:00:00Z')
    return events.map(({ startTime, status }) => [startTime.slice(0, 10), status])
  }
  await receive('SEQUENCE:1', 'DTSTART:20270504T090000Z')
  // The number 0 is lower than the known 1, so the late mail changes nothing, although it arrived
  // last.
  expect(await receive('SEQUENCE:0', 'DTSTART:20270503T090000Z')).toEqual([['2027-05-04', 'confirmed']])
  // The mail is a request by its method, and just its status says that the meeting is off. That
  // has to count like a cancellation.
  const off = ['SEQUENCE:2', 'DTSTART:20270504T090000Z', 'STATUS:CANCELLED']
  expect(await receive(...off)).toEqual([['2027-05-04', 'cancelled']])
})

test('a meeting whose cancellation arrives before its invitation stays cancelled until its organiser invites again', async () => {
  const { gmail, list } = await open()
  // None of these files has a sequence number, so the DTSTAMP, the time at which a file was
  // written, decides which is newer.
  const receive = async (method: string, ...lines: string[]) => {
    receiveFile(gmail, gmail.owner.address, ['DTSTART:20270503T090000Z', ...lines], method)
    return (await list('2027-05-02T00:00:00Z', '2027-05-09T00:00:00Z')).map(({ status }) => status)
  }
  expect(await receive('CANCEL', 'DTSTAMP:20270401T100000Z')).toEqual(['cancelled'])
  // Written at 09:00, before the cancellation of 10:00, so it is the older version although it
  // arrives later.
  expect(await receive('REQUEST', 'DTSTAMP:20270401T090000Z')).toEqual(['cancelled'])
  // Written at 11:00, after the cancellation, so the organiser has invited again. The last mail
  // repeats the cancellation of 10:00, which is outdated now.
  expect(await receive('REQUEST', 'DTSTAMP:20270401T110000Z')).toEqual(['confirmed'])
  expect(await receive('CANCEL', 'DTSTAMP:20270401T100000Z')).toEqual(['confirmed'])
})

test('an earlier invitation shows the meeting as it is now, and an answer to it counts for that', async () => {
  const { gmail, post } = await open()
  const receive = (method: string, ...lines: string[]) =>
    receiveFile(gmail, gmail.owner.address, lines, method)
  const first = receive('REQUEST', 'DTSTART:20270503T090000Z')
  await post('respond-calendar-invite', { email_id: first.id, platform: 'gmail', response: 'ACCEPTED' })
  // Makes the record anew on each call, from the message as the mailbox holds it then, since later
  // mail changes what an earlier one shows.
  const shown = ({ id } = first) => {
    const message = gmail.find(id) ?? expect.unreachable()
    return invitationRecord(message, gmail)
  }
  expect(shown()).toMatchObject({ start_time: '2027-05-03T09:00:00.000Z', user_response_status: 'ACCEPTED' })

  receive('REQUEST', 'SEQUENCE:2', 'DTSTART:20270505T090000Z')
  const late = receive('REQUEST', 'SEQUENCE:1', 'DTSTART:20270504T090000Z')
  // Expected for the first mail and for the late one: both show the version with the highest
  // number, at 5 May. The answer was given for 3 May and does not count for the new time, so there
  // is none.
  const moved = { start_time: '2027-05-05T09:00:00.000Z', user_response_status: undefined }
  expect([shown(), shown(late)]).toMatchObject([moved, moved])
  receive('CANCEL', 'SEQUENCE:3', 'DTSTART:20270505T090000Z')
  // The mail itself remains a request; what has changed is the state of the meeting.
  expect(shown()).toMatchObject({ method: 'REQUEST', status: 'CANCELLED' })
})

test('changes to a single date survive a new version of the series, whichever arrives first', async () => {
  const { api, gmail, list } = await open()
  const receive = (...lines: string[]) => receiveFile(gmail, gmail.owner.address, lines)
  const dates = async () =>
    (await list('2027-05-02T00:00:00Z', '2027-05-12T00:00:00Z', 'Odd')).map(
      ({ startTime, myResponseStatus }) => [startTime.slice(8, 13), myResponseStatus],
    )
  // A single date arrives before its series, and the change must not get lost when the series
  // comes.
  receive('RECURRENCE-ID:20270503T090000Z', 'DTSTART:20270503T120000Z')
  receive('DTSTART:20270503T090000Z', 'RRULE:FREQ=DAILY;COUNT=9')
  receive('RECURRENCE-ID:20270504T090000Z', 'DTSTART:20270504T150000Z')
  const [, , third, fourth] = await list('2027-05-02T00:00:00Z', '2027-05-12T00:00:00Z', 'Odd')
  if (!third || !fourth) throw new Error('No series')
  await api.respondEvent({ eventId: third.id, platform: 'google', response: 'declined' })
  await api.deleteEvent({ eventId: fourth.id, platform: 'google' })

  // The new version still starts at 09:00, so its dates are the same as before. Of 3 to 7 May, the
  // first two keep their own hours, the third keeps the decline, and 6 May stays deleted.
  receive('SEQUENCE:1', 'DTSTART:20270503T090000Z', 'RRULE:FREQ=DAILY;COUNT=5')
  expect(await dates()).toEqual([
    ['03T12', 'needsAction'],
    ['04T15', 'needsAction'],
    ['05T09', 'declined'],
    ['07T09', 'needsAction'],
  ])
  // Now the series starts at 10:00. The changes were made to dates at 09:00, which this version
  // does not have, so both dates follow the rule and are unanswered.
  receive('SEQUENCE:2', 'DTSTART:20270503T100000Z', 'RRULE:FREQ=DAILY;COUNT=2')
  expect(await dates()).toEqual([
    ['03T10', 'needsAction'],
    ['04T10', 'needsAction'],
  ])
})

test('an all-day invitation is a day of the guest’s own time zone', () => {
  const record = {
    start_time: '2027-05-03T00:00:00.000Z',
    end_time: '2027-05-04T00:00:00.000Z',
    is_all_day: true,
    timezone: 'UTC',
    attendees: [],
  }
  // The module runs in a process zone of Los Angeles, because the expected zone is the guest's and
  // not the one in the record. Midnight in UTC is 17:00 on 2 May there, so a plain conversion
  // would put the meeting on the wrong day.
  const module = new URL('./received-mail.ts', import.meta.url)
  const fields = runInZone('America/Los_Angeles', module, `rules.fieldsOf(${JSON.stringify(record)})`)
  expect(fields).toMatchObject({ start: '2027-05-03T00:00:00', timeZone: 'America/Los_Angeles' })
})

test('a date that arrives by itself joins the other dates of its series', async () => {
  const { api, gmail, list } = await open()
  const dates = () => list('2027-05-02T00:00:00Z', '2027-05-12T00:00:00Z', 'Odd')
  // Delivers one date of a series that has not arrived itself. The hour may differ from the 09:00
  // that identifies the date.
  const receiveDate = async (day: string, hour: string) => {
    receiveFile(gmail, gmail.owner.address, [
      `RECURRENCE-ID:202705${day}T090000Z`,
      `DTSTART:202705${day}T${hour}0000Z`,
    ])
    return (await dates()).map(({ startTime, myResponseStatus }) => [
      startTime.slice(8, 13),
      myResponseStatus,
    ])
  }
  await receiveDate('03', '12')
  const [first = expect.unreachable()] = await dates()
  // Answers the first date before the others arrive, to show that a date that joins later neither
  // takes over this answer nor removes it.
  await api.respondEvent({ eventId: first.id, platform: 'google', response: 'accepted' })
  await receiveDate('04', '09')
  expect(await receiveDate('05', '15')).toEqual([
    ['03T12', 'accepted'],
    ['04T09', 'needsAction'],
    ['05T15', 'needsAction'],
  ])
  const [, second = expect.unreachable()] = await dates()
  await api.deleteEvent({ eventId: second.id, platform: 'google' })
  // The deleted 4 May arrives again with a new hour. It returns, which makes three dates again.
  expect(await receiveDate('04', '16')).toHaveLength(3)
})

test('a date that a series lists beside its rule can be answered and cancelled like any other', async () => {
  const { api, gmail, list } = await open()
  // There is no repeating rule here, just a start and two listed dates, one of them at another
  // hour.
  const lines = ['DTSTART:20270503T090000Z', 'RDATE:20270505T090000Z,20270507T140000Z']
  receiveFile(gmail, gmail.owner.address, lines)
  const dates = () => list('2027-05-02T00:00:00Z', '2027-05-09T00:00:00Z')
  const [, second = expect.unreachable()] = await dates()
  await api.respondEvent({ eventId: second.id, platform: 'google', response: 'accepted', scope: 'single' })
  // Names the date by its own start at 14:00. The cancelled date stays in the list with its new
  // status, and the other two are left as they were.
  receiveFile(gmail, gmail.owner.address, ['RECURRENCE-ID:20270507T140000Z'], 'CANCEL')
  expect(
    (await dates()).map(({ startTime, status, myResponseStatus: answer }) => [
      startTime.slice(8, 13),
      status,
      answer,
    ]),
  ).toEqual([
    ['03T09', 'confirmed', 'needsAction'],
    ['05T09', 'confirmed', 'accepted'],
    ['07T14', 'cancelled', 'needsAction'],
  ])
})

test('a guest of a single date answers for that date alone, and is told when it is cancelled', async () => {
  const { api, backend, outlook, create, list, update } = await open()
  startDelivery(backend.store)
  await create(WEEKLY)
  const dates = async (source: string) =>
    (await list(...SPRING, 'Plans')).filter(event => event.source === source)
  const [, second = expect.unreachable()] = await dates('google')
  // Invites the guest to the second date alone, so the other dates of the series have no guests at
  // all.
  await update(second, { attendees: [outlook.owner.address], editScope: 'single', notifyAttendees: true })
  const copy = await waitFor('the copy', async () => (await dates('outlook'))[0])
  await api.respondEvent({ eventId: copy.id, platform: 'outlook', response: 'accepted' })
  const answers = async () =>
    (await dates('google')).map(({ attendees }) => attendees?.[0]?.responseStatus).slice(0, 3)
  await waitFor('the answer', async () => (await answers()).includes('accepted'))
  // `undefined` stands for a date without a guest, as opposed to 'needsAction' for a guest who has
  // not answered.
  expect(await answers()).toEqual([undefined, 'accepted', undefined])
  const letter = outlook.messages.find(({ invitation }) => invitation)
  expect(letter?.invitation?.occurrenceResponse).toBe('ACCEPTED')

  const cancelled = { deleteScope: 'single', deleteMode: 'cancel-for-all', notifyAttendees: true } as const
  // Ends just the date to which the guest was invited. The guest has no series to follow, so the
  // mail has to be about this date.
  await api.deleteEvent({ eventId: second.id, platform: 'google', ...cancelled })
  await waitFor('the end', async () => (await dates('outlook'))[0]?.status === 'cancelled')
})

// The three ways in which the guest's date can end: all dates are deleted, the following ones are
// deleted, or the guest is taken off.
test.for(['all', 'following', 'guest'] as const)(
  'a guest of a single date follows a change of all dates, and is told of the cancellation (%s)',
  async end => {
    const { api, backend, outlook, create, list, update } = await open()
    startDelivery(backend.store)
    const [everywhere, alone] = ['priya.raman@nordkai.example', outlook.owner.address]
    await create({ ...WEEKLY, attendees: [everywhere] })
    const dates = async (source: string) =>
      (await list(...SPRING, 'Plans')).filter(event => event.source === source)
    const copies = async () =>
      (await dates('outlook')).map(({ startTime, status }) => [startTime.slice(5, 16), status])
    const guests = async () =>
      (await dates('google')).slice(0, 3).map(({ attendees = [] }) => attendees.map(({ email }) => email))
    const [first = expect.unreachable(), second = expect.unreachable(), third = expect.unreachable()] =
      await dates('google')
    // Gives two dates guests of their own: the second gets one more, and the third loses the one
    // that the series has.
    await update(second, { attendeeChanges: { add: [alone], remove: [] } })
    await update(third, { attendeeChanges: { add: [], remove: [everywhere] } })
    await expect.poll(copies).toEqual([['03-29T07:00', 'confirmed']])

    const later = { startTime: '2027-03-22T11:00:00', endTime: '2027-03-22T12:00:00' }
    await update(first, { ...later, timezone: 'Europe/Berlin', editScope: 'all' })
    // The move of the series changes the time but not who is invited to which date.
    expect(await guests()).toEqual([[everywhere], [everywhere, alone], []])
    // For the guest, the old time is called off and the new one comes as another entry: 09:00 in
    // Berlin was 07:00 in UTC, and 11:00 is 09:00.
    const calledOff = ['03-29T07:00', 'cancelled']
    await expect.poll(copies).toEqual([calledOff, ['03-29T09:00', 'confirmed']])

    const [, moved = expect.unreachable()] = await dates('google')
    if (end === 'guest') {
      await update(moved, { attendeeChanges: { add: [], remove: [alone] }, editScope: 'all' })
      expect(await guests()).toEqual([[everywhere], [everywhere], []])
    } else {
      const event = { eventId: moved.id, platform: 'google' }
      await api.deleteEvent({ ...event, deleteScope: end, deleteMode: 'cancel-for-all' })
    }
    // Whichever way it ended, the guest hears of it, and the entry at the new time is cancelled
    // like the old one.
    await expect.poll(copies).toEqual([calledOff, ['03-29T09:00', 'cancelled']])
  },
)

test('a change of the guests of all dates also reaches the date that has guests of its own', async () => {
  const { create, list, update } = await open()
  const [priya, tom] = ['priya.raman@nordkai.example', 'tom.whitcombe@atelier9.example']
  await create({ ...WEEKLY, attendees: [priya, tom] })
  const dates = async () => (await list(...SPRING, 'Plans')).slice(0, 3)
  const [, second = expect.unreachable()] = await dates()
  // From here on, the second date has a list of guests that differs from the one of the series.
  await update(second, { attendeeChanges: { add: [], remove: [priya] } })
  // One guest is missing on the second date and present on the others; the other is present
  // everywhere but becomes optional. So the change has to add in one place and update in another.
  const add = [priya, { email: tom, optional: true }]
  await update(second, { attendeeChanges: { add, remove: [] }, editScope: 'all' })
  const guests = (await dates()).map(({ attendees = [] }) =>
    Object.fromEntries(attendees.map(({ email, optional = false }) => [email, optional])),
  )
  // All three dates end up with the same guests, whatever they had before.
  expect(guests).toEqual(Array(3).fill({ [priya]: false, [tom]: true }))
})

test('a guest’s proposal of another time for one date ends when the organiser moves the whole series', async () => {
  const { backend, create, list, update } = await open()
  const priya = 'priya.raman@nordkai.example'
  await create({ ...WEEKLY, attendees: [priya] })
  const proposals = async () =>
    (await list(...SPRING, 'Plans')).flatMap(({ attendees = [] }) =>
      attendees.flatMap(({ proposedStart = [] }) => proposedStart),
    )
  const [first = expect.unreachable(), { id } = expect.unreachable()] = await list(...SPRING, 'Plans')
  const { calendars } = await openCalendar(backend.store)
  const [proposedStart, proposedEnd] = ['2027-03-29T13:00:00.000Z', '2027-03-29T14:00:00.000Z']
  // Writes the proposal straight into the calendar, without mail from the guest.
  updateGuest(calendars, calendars.get(id), priya, { proposedStart, proposedEnd })
  expect(await proposals()).toEqual([proposedStart])
  const later = { startTime: '2027-03-22T11:00:00', endTime: '2027-03-22T12:00:00' }
  await update(first, { ...later, timezone: 'Europe/Berlin', editScope: 'all' })
  // The proposal of 13:00 was an alternative to the old time. Once the organiser has chosen a new
  // one, it has no meaning any more.
  expect(await proposals()).toEqual([])
})

test("an answer to an invitation that the agent's home shows counts for the whole series", async () => {
  const { api, gmail, list, post } = await open()
  const { address: email } = gmail.owner
  const series = ['DTSTART:20270503T090000Z', 'RRULE:FREQ=DAILY;COUNT=2']
  const { id } = receiveFile(gmail, email, ['ORGANIZER:mailto:ben@theirs.example', ...series])
  const { event_id: eventId = '' } = await post('emails/resolve-calendar-event', { email, message_id: id })
  const dates = () => list('2027-05-02T00:00:00Z', '2027-05-09T00:00:00Z', 'Odd')
  // The endpoint names the first date of the series for the message, so the answer below is given
  // with the id of that date.
  expect((await dates())[0]?.id).toBe(eventId)
  // No scope is given, and both dates have to be accepted.
  await api.respondEvent({ eventId, platform: 'google', response: 'accepted' })
  expect((await dates()).map(({ myResponseStatus }) => myResponseStatus)).toEqual(['accepted', 'accepted'])
})

test('an answer is kept when the invitation arrives again, unless its time or place has changed', async () => {
  const { gmail, list, post } = await open()
  const receive = (...lines: string[]) =>
    receiveFile(gmail, gmail.owner.address, ['DTSTART:20270503T090000Z', ...lines])
  // Reads the answer in both places where it shows, on the message and on the event, because they
  // have to agree.
  const answers = async ({ id }: { id: string }) => [
    gmail.find(id)?.invitation?.response,
    (await list('2027-05-03T00:00:00Z', '2027-05-04T00:00:00Z', 'Odd'))[0]?.myResponseStatus,
  ]
  const { id } = receive()
  await post('respond-calendar-invite', { email_id: id, platform: 'gmail', response: 'TENTATIVE' })
  // A new description does not touch whether the user can come, so the answer stays and shows on
  // the new message too.
  expect(await answers(receive('SEQUENCE:1', 'DESCRIPTION:Bring seeds'))).toEqual(['TENTATIVE', 'tentative'])
  // A new place may change the user's mind, so the answer is dropped in both places.
  expect(await answers(receive('SEQUENCE:2', 'LOCATION:Pier 4'))).toEqual([undefined, 'needsAction'])
})

test('an answer by mail counts for the requested date only, and reaches the organiser of a forwarded invitation', async () => {
  const { backend, gmail, imap, list, arrivals, post } = await open()
  startDelivery(backend.store)
  // The organiser is the IMAP mailbox, while the mail comes from the default sender. The answer
  // has to go to the former.
  const receive = (...lines: string[]) =>
    receiveFile(gmail, gmail.owner.address, [`ORGANIZER:mailto:${imap.owner.address}`, ...lines])
  const decline = ({ id }: { id: string }) =>
    post('respond-calendar-invite', {
      email_id: id,
      platform: 'gmail',
      response: 'DECLINED',
      scope: 'single',
    })
  const answers = async () =>
    (await list('2027-05-02T00:00:00Z', '2027-05-09T00:00:00Z', 'Odd')).map(event => event.myResponseStatus)

  const series = receive('DTSTART:20270503T090000Z', 'RRULE:FREQ=DAILY;COUNT=3')
  expect(await decline(series)).toMatchObject({ applied_scope: 'single' })
  // The mail is about the whole series, so 'single' means its first date.
  expect(await answers()).toEqual(['declined', 'needsAction', 'needsAction'])
  const [reply] = await waitFor('the answer', () => arrivals(imap).length > 0 && arrivals(imap))
  expect(reply?.invitation).toMatchObject({ method: 'REPLY', isOccurrence: true })

  // This mail is about 5 May alone. Declining it changes the third date and leaves 4 May open.
  await decline(receive('SEQUENCE:1', 'RECURRENCE-ID:20270505T090000Z', 'DTSTART:20270505T150000Z'))
  expect(await answers()).toEqual(['declined', 'needsAction', 'declined'])
})

test('a meeting that is accepted in an IMAP mailbox can be added once to its provider’s calendar, and follows its organiser there', async () => {
  const { backend, imap, post } = await open()
  const ask = (operation: string, body: object) =>
    post(`mailbox/imap-smtp/accounts/${encodeURIComponent(imap.accountId)}/calendar/${operation}`, body)
  const answer = (response: string) => ask('record', { uid: 'odd', response, message_id: 'm' })
  // Puts the file into the mailbox as mail and also hands it out, as these endpoints take the file
  // itself.
  const write = (...lines: string[]) => ({
    ics: receiveFile(imap, imap.owner.address, ['ORGANIZER:mailto:ada@theirs.example', ...lines])
      .attachments[0]?.text,
  })
  const { listMailboxEvents } = await openCalendar(backend.store)
  const entered = () =>
    listMailboxEvents(imap.accountId, 0, 730)
      .filter(({ title }) => title === 'Odd')
      .map(({ start, status }) => [`${Object(start).datetime}`.slice(5, 16), status])

  const series = write('DTSTART:20270503T090000Z', 'RRULE:FREQ=DAILY;COUNT=2')
  // Nothing to add for a declined meeting. The offer comes with the acceptance, and it ends once
  // the import is done, so that the same meeting is not added twice.
  expect(await answer('DECLINED')).toMatchObject({ import_available: false })
  const offered = { import_target: { platform: 'caldav', label: 'Home' } }
  expect(await answer('ACCEPTED')).toMatchObject({ import_available: true, ...offered })
  expect(await ask('import', series)).toMatchObject({ imported: true, ...offered })
  expect(await answer('TENTATIVE')).toMatchObject({ import_available: false })
  expect(await ask('import', series)).toMatchObject({ imported: false, reason: 'already_on_calendar' })

  const moved = write('SEQUENCE:1', 'RECURRENCE-ID:20270504T090000Z', 'DTSTART:20270504T150000Z')
  // The new version of one date reaches the provider's calendar when the mail is prepared, without
  // another import. Just 4 May moves, to 15:00.
  await ask('prepare', { ...moved, response: 'ACCEPTED' })
  expect(entered()).toEqual([
    ['05-03T09:00', 'confirmed'],
    ['05-04T15:00', 'confirmed'],
  ])
  const { ics = '' } = write('SEQUENCE:2', 'DTSTART:20270503T090000Z')
  // Turns the request into a cancellation by its method. It names no single date, so both dates
  // are cancelled, the moved one too.
  await ask('prepare', { ics: ics.replace('REQUEST', 'CANCEL') })
  expect(entered().map(([, status]) => status)).toEqual(['cancelled', 'cancelled'])
})

test('a time window contains the events that reach into it, and all-day events of every zone', async () => {
  const { create, list } = await open()
  // Begins before the window and ends inside it, so it belongs there. 'Past' begins at the same
  // time but is over at 21:00, three hours before the window opens.
  await create({ title: 'Night', startTime: '2027-06-01T20:00:00Z', endTime: '2027-06-02T04:00:00Z' })
  // In zones behind UTC, 1 June lasts into 2 June of UTC, so the day must be in the window.
  await create({ title: 'Day', startTime: '2027-06-01', endTime: '2027-06-01', isAllDay: true })
  await create({ title: 'Past', startTime: '2027-06-01T20:00:00Z', endTime: '2027-06-01T21:00:00Z' })
  const events = await list('2027-06-02T00:00:00Z', '2027-06-03T00:00:00Z')
  expect(events.map(({ title }) => title)).toEqual(['Day', 'Night'])
  // The last day was given as 1 June, inclusive; the event ends where the next day begins.
  expect(events[0]).toMatchObject({ startTime: '2027-06-01T00:00:00', endTime: '2027-06-02T00:00:00' })
})

test('an answer on the message shows in the event, whose reminder brings one notification', async () => {
  const { backend, gmail, list, update, post } = await open()
  // The next full minute plus two hours. A reminder of 120 minutes is therefore due at about the
  // present moment.
  const startsAt = Math.ceil(Date.now() / 60_000) * 60_000 + 120 * 60_000
  const invitation = { uid: 'u', summary: 'Tea', startsAt, endsAt: startsAt + 1, location: '' }
  const { id } = gmail.deliver({ to: [gmail.owner], invitation })
  const find = async () => {
    const [event] = await list(new Date(startsAt).toISOString(), new Date(startsAt + 1).toISOString(), 'Tea')
    if (!event) throw new Error('No event')
    return event
  }
  expect((await find()).myResponseStatus).toBe('needsAction')
  await post('respond-calendar-invite', { email_id: id, platform: 'gmail', response: 'TENTATIVE' })
  const event = await find()
  expect(event.myResponseStatus).toBe('tentative')

  const reminders = () =>
    (backend.store.of(notificationState).snapshotAfter('', '')?.deliveries ?? []).filter(
      delivery => 'title' in delivery && delivery.title === 'Tea',
    )
  await update(event, { reminder: { mode: 'custom', minutesBefore: 120 } })
  // The clock of the reminders goes on by a millisecond with each look, from three before the due
  // time to some after it. So the looks come before, at and after that moment, and still there
  // must be one notification.
  let looks = -3
  startReminders(backend.store, { checkEveryMs: 5, now: () => startsAt - 120 * 60_000 + looks++ })
  await waitFor('several looks', () => looks > 5)
  expect(reminders()).toMatchObject([
    {
      event_id: event.id,
      calendar_provider: 'google',
      body: expect.stringContaining(new Date(startsAt).toLocaleTimeString('en', { timeStyle: 'short' })),
      occurred_at: new Date(startsAt).toISOString(),
    },
  ])
})

test('an out-of-office block declines for the user, who can still accept', async () => {
  const { api, backend, outlook, gmail, create, list, arrivals } = await open()
  startDelivery(backend.store)
  const [from, to] = ['2027-07-05T00:00:00', '2027-07-07T00:00:00']
  const invite = (box: Mailbox, summary: string, start: string) => {
    const startsAt = Date.parse(start)
    const invitation = { uid: summary, summary, startsAt, endsAt: startsAt + 1, location: '' }
    // Mail to the Gmail mailbox comes from the Outlook user, so that the answers arrive where
    // `heard` can read them.
    box.deliver({ to: [box.owner], invitation, ...(box === gmail && { from: outlook.owner }) })
  }
  // The same meeting in two calendars: the block is in the Google one and may decline just the
  // invitation there.
  for (const box of [gmail, outlook]) invite(box, 'Budget', '2027-07-05T09:00:00Z')
  invite(gmail, 'Lunch', '2027-07-06T10:00:00Z')
  invite(gmail, 'Review', '2027-07-07T09:00:00Z')
  const [lunch] = await list(`${from}Z`, `${to}Z`, 'Lunch')
  // Declined by hand before the block exists. It lies inside the absence but must not be listed as
  // declined by it.
  await api.respondEvent({ eventId: lunch?.id ?? '', platform: 'google', response: 'declined' })
  const block = await create({
    startTime: from,
    endTime: to,
    eventType: 'out_of_office',
    oooAutoDecline: 'all',
  })
  const asked = { eventId: block.eventId, platform: 'google' }
  const { meetings } = await api.listDeclinedMeetings(asked)
  // 'Review' is missing because it takes place on 7 July at 09:00, after the block has ended.
  expect(meetings).toMatchObject([{ title: 'Budget', canChangeResponse: true }])
  const budgets = await list(`${from}Z`, `${to}Z`, 'Budget')
  expect(budgets.map(({ myResponseStatus }) => myResponseStatus).sort()).toEqual(['declined', 'needsAction'])

  await api.respondEvent({ eventId: meetings[0]?.id ?? '', platform: 'google', response: 'accepted' })
  expect((await api.listDeclinedMeetings(asked)).meetings).toEqual([])

  const longer = { startTime: from, endTime: '2027-07-08T00:00:00', timezone: 'Europe/Berlin' }
  // The longer block reaches 'Review', which is now declined. 'Budget' has been accepted by the
  // user and is not declined again.
  await api.updateEvent({ ...asked, ...longer, oooDeclineMessage: 'Back on Thursday' })
  expect((await api.listDeclinedMeetings(asked)).meetings).toMatchObject([{ title: 'Review' }])
  const heard = () =>
    arrivals(outlook).flatMap(({ subject, from: { address } }) =>
      address === gmail.owner.address ? subject : [],
    )
  await expect
    .poll(heard)
    .toEqual(['Declined: Lunch', 'Declined: Budget', 'Accepted: Budget', 'Declined: Review'])
})

test('a meeting that moves into an absence is declined, and one that moves out of it is unanswered again', async () => {
  const { api, gmail, create, list } = await open()
  const absence = {
    startTime: '2027-05-03T00:00:00',
    endTime: '2027-05-05T00:00:00',
    eventType: 'out_of_office',
    oooAutoDecline: 'new',
  } as const
  const block = await create(absence)
  // A second, equal absence. The meetings are asked for through the first one, and each must still
  // be counted once.
  await create(absence)
  // Gives the number of meetings that the absence has declined, followed by the user's answers in
  // the order of the dates.
  const receive = async (day: string, ...lines: string[]) => {
    receiveFile(gmail, gmail.owner.address, [
      'ORGANIZER:mailto:ben@theirs.example',
      `DTSTART:202705${day}T090000Z`,
      `DTEND:202705${day}T100000Z`,
      ...lines,
    ])
    const { meetings } = await api.listDeclinedMeetings({ eventId: block.eventId, platform: 'google' })
    const events = await list('2027-05-01T00:00:00Z', '2027-05-31T00:00:00Z', 'Odd')
    return [meetings.length, ...events.map(({ myResponseStatus }) => myResponseStatus)]
  }
  expect(await receive('10')).toEqual([0, 'needsAction'])
  expect(await receive('03', 'SEQUENCE:1')).toEqual([1, 'declined'])
  // Moves within the absence, so it stays declined.
  expect(await receive('04', 'SEQUENCE:2')).toEqual([1, 'declined'])
  expect(await receive('10', 'SEQUENCE:3', 'RRULE:FREQ=DAILY;COUNT=2')).toEqual([
    0,
    'needsAction',
    'needsAction',
  ])
  // Names the second date, 11 May. Moved to 3 May, it is declined and comes first in the list,
  // while 10 May stays open. Moved on to 12 May, it is out of the absence and open again.
  const date = 'RECURRENCE-ID:20270511T090000Z'
  expect(await receive('03', 'SEQUENCE:4', date)).toEqual([1, 'declined', 'needsAction'])
  expect(await receive('12', 'SEQUENCE:5', date)).toEqual([0, 'needsAction', 'needsAction'])

  // Replaces the series by a single meeting inside the absence, so one date is left.
  expect(await receive('03', 'SEQUENCE:6')).toEqual([1, 'declined'])
  const [meeting] = await list('2027-05-01T00:00:00Z', '2027-05-31T00:00:00Z', 'Odd')
  await api.respondEvent({ eventId: meeting?.id ?? '', platform: 'google', response: 'accepted' })
  // A user who has accepted anyway is only told of the new room.
  expect(await receive('03', 'SEQUENCE:7', 'LOCATION:Room 2')).toEqual([0, 'needsAction'])
})

test('deleting a booked meeting frees its time, and cancelling a booking without a guest deletes its meeting', async () => {
  const { api, backend } = await open()
  const { scheduling, calendars } = await openCalendar(backend.store)
  const { id } = scheduling.createLink({ name: 'Visit', max_bookings_per_day: 1 })
  const nextWeek = Temporal.Now.zonedDateTimeISO().add({ weeks: 1 }).withPlainTime({ hour: 10 })
  // Goes to the next Monday: from a Monday, 8 - 1 adds seven days, from a Sunday, 8 - 7 adds one.
  const monday = nextWeek.add({ days: 8 - nextWeek.dayOfWeek }).epochMilliseconds
  const book = () => scheduling.book(id, monday, { name: 'Ada Quill', email: 'ada@quill.example' })
  const first = book()
  // The same guest asks for the same time again and gets the booking that exists, although the
  // link allows one a day.
  expect(book()).toEqual(first)
  await api.deleteEvent({ eventId: first.eventId, platform: 'google' })
  expect(await api.listSchedulingBookings()).toMatchObject([{ status: 'cancelled' }])
  // The cancelled booking no longer counts against that limit, so the time can be booked anew,
  // with an event of its own.
  const again = book()
  expect(again.eventId).not.toBe(first.eventId)
  expect(await api.getEvent({ eventId: again.eventId, platform: 'google' })).toMatchObject({
    title: 'Visit: Ada Quill',
  })

  // Takes the guest off the event first, so the cancellation has nobody to go by and still has to
  // delete the meeting.
  await api.updateEvent({ eventId: again.eventId, platform: 'google', attendees: [] })
  expect(scheduling.cancelBooking(again.id)).toEqual({ calendar_sync_failed: false })
  expect(calendars.find(again.eventId)).toBeUndefined()
})

test('booking links with names in any script have addresses of their own', async () => {
  const { backend } = await open()
  const { scheduling } = await openCalendar(backend.store)
  const slugs = ['見学', 'Прогулка', 'Café visit'].map(name => scheduling.createLink({ name }).slug)
  // The first name has nothing that the slug could keep, so it gets eight hexadecimal digits. For
  // the second it is enough that something is there. The third loses its accent and gets a hyphen
  // for the space.
  expect(slugs).toEqual([expect.stringMatching(/^[\da-f]{8}$/), expect.stringMatching(/./), 'cafe-visit'])
})

test('an invitation to a mailbox that the user has removed is there when the mailbox is connected again', async () => {
  const { backend, gmail, outlook, create, list, arrivals } = await open()
  startDelivery(backend.store)
  const mail = backend.store.of(mailboxes)
  // Removed before the invitation is sent. The mail still arrives in the mailbox, and the
  // organiser gets no mail back.
  mail.disconnect(outlook.accountId)
  await create({ ...WEEKLY, attendees: [outlook.owner.address] })
  await waitFor('the invitation', () => arrivals(outlook).length === 1)
  expect(arrivals(gmail).map(({ subject }) => subject)).toEqual([])
  mail.reconnect(outlook.accountId)
  // The event shows up after the reconnection without a new invitation.
  expect((await list(...SPRING, 'Plans')).some(({ source }) => source === 'outlook')).toBe(true)
})

test('a link without an end can be booked for years, but not for ever', async () => {
  const { backend } = await open()
  const { scheduling } = await openCalendar(backend.store)
  const { id } = scheduling.createLink({ name: 'Visit', scheduling_window_type: 'unlimited' })
  const link = scheduling.context.links.get(id)
  const isOpenIn = (years: number) => {
    const day = Temporal.Now.plainDateISO().add({ years })
    // The three days are all Mondays, so the distance in years is what tells them apart.
    const monday = day.add({ days: 8 - day.dayOfWeek })
    return link && slotsOn(scheduling.context, link, monday).length > 0
  }
  // Even without an end, there is a limit between four and six years from now.
  expect([4, 6, 7000].map(isOpenIn)).toEqual([true, false, false])
})

test('an event of the second Outlook mailbox is in the calendar of that mailbox', async () => {
  // Does not use `open`, which has no way to ask for the shared mailbox.
  const { api } = await openCalendarApi({ messagesPerMailbox: 0, hasSharedMailbox: true })
  const accountEmail = SAMPLE_SHARED_MAILBOX.address
  const event = { platform: 'outlook', accountEmail, title: 'Open day', timezone: 'UTC' }
  const [startTime, endTime] = ['2030-05-06T09:00:00Z', '2030-05-06T10:00:00Z']
  expect(await api.createEvent({ ...event, startTime, endTime })).toMatchObject({ event: { accountEmail } })
})
