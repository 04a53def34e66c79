/*
 * Checks which times a booking link offers and what happens when they are booked, partly through
 * the public web page and partly by calling the scheduling directly. Each test opens a backend of
 * its own, so no booking carries over to another test. Many of them follow one pattern: set the
 * hours or create a link, look for a day with free times using `slotsOn`, book one, and then see
 * what is still offered or refused.
 */
import { expect, test } from 'vitest'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { startDelivery } from '../../mail/sending/delivery.ts'
import { openCalendar } from '../calendar-route.ts'
import { type Slot, slotsOn } from './slots.ts'

test('a form that is sent twice books once and says so, and nobody else gets that time', async () => {
  const { api } = await openCalendarApi({ messagesPerMailbox: 0 })
  const { id } = await api.createSchedulingEventType({ name: 'Tea', minNoticeHours: 0 })
  const { links } = await api.getSchedulingLinkInfo()
  const address = links.find(link => link.eventTypeId === id)?.publicUrl ?? ''
  // Takes the first free time from the links of the page, as a guest would by following one.
  const [, start = ''] = (await (await fetch(address)).text()).match(/[?]start=([^"]+)/) ?? []
  const book = async (name: string) => {
    const body = new URLSearchParams({ start, name, email: `${name}@quill.example` })
    return (await fetch(address, { method: 'POST', body })).status
  }
  // The requests are sent together and the results come in the order of the list. The second "ada"
  // has the same guest and time as the first and gets the existing booking, while "bea" is
  // refused; the list below confirms that there is one booking.
  expect(await Promise.all([book('ada'), book('ada'), book('bea')])).toEqual([200, 200, 409])
  expect(await api.listSchedulingBookings({ eventTypeId: id })).toMatchObject([{ inviteeName: 'ada' }])
})

test('overlapping hours offer each time once, in the right order', async () => {
  const { api } = await openCalendarApi({ messagesPerMailbox: 0 })
  await api.createSchedulingEventType({ name: 'Tea', minNoticeHours: 0, startTimeIncrementMinutes: 60 })
  const [schedule] = await api.listSchedulingSchedules()
  // The windows share the hour from 10:00 to 11:00 and are given with the later one first, so the
  // result shows both the removal of duplicates and the sorting.
  const day = {
    enabled: true,
    windows: [
      { startTime: '10:00', endTime: '12:00' },
      { startTime: '09:00', endTime: '11:00' },
    ],
  }
  // Gives all weekdays the same hours, so the result does not depend on the day on which the test
  // runs.
  const weeklyHours = Object.fromEntries(Object.keys(schedule?.weeklyHours ?? {}).map(name => [name, day]))
  await api.updateSchedulingSchedule(schedule?.id ?? '', { weeklyHours })
  const { links } = await api.getSchedulingLinkInfo()
  const page = await (await fetch(links[0]?.publicUrl ?? '')).text()
  // Looks at the last day shown, because on the first one some hours may have passed. The pattern
  // takes a time only directly before a tag, which leaves out the times within the addresses.
  const times = page
    .match(/<nav>.*?<\/nav>/g)
    ?.at(-1)
    ?.match(/\d\d:\d\d(?=<)/g)
  expect(times).toEqual(['09:00', '10:00', '11:00'])
})

test('hours can end at midnight, and a booking keeps its pauses free on other links too', async () => {
  const { api, backend } = await openCalendarApi({ messagesPerMailbox: 0 })
  const { scheduling } = await openCalendar(backend.store)
  // As a default value, `expect.unreachable()` throws when the value is missing, so the test fails
  // at this point.
  const [schedule = expect.unreachable()] = await api.listSchedulingSchedules()
  // The application's time field writes the end of the day as 23:59.
  const day = { enabled: true, windows: [{ startTime: '21:00', endTime: '23:59' }] }
  const weeklyHours = Object.fromEntries(Object.keys(schedule.weeklyHours).map(name => [name, day]))
  await api.updateSchedulingSchedule(schedule.id, { weeklyHours, timezone: 'Asia/Kolkata' })
  const length = { duration_minutes: 30, start_time_increment_minutes: 30, min_notice_hours: 0 }
  const visit = scheduling.createLink({ ...length, name: 'Visit', buffer_after_minutes: 20 })
  const call = scheduling.createLink({ ...length, name: 'Call' })
  // The date is taken in the zone of the schedule, where it may already be the next day.
  const date = Temporal.Now.plainDateISO('Asia/Kolkata').add({ days: 3 })
  const listTimes = ({ id }: { id: string }) =>
    slotsOn(scheduling.context, scheduling.context.links.get(id) ?? expect.unreachable(), date).map(
      ({ startMs }) =>
        new Date(startMs).toLocaleTimeString('en-GB', { timeZone: 'Asia/Kolkata', timeStyle: 'short' }),
    )
  // A visit at 23:30 needs the time until midnight, so an end of 23:59 has to count as the end of
  // the day. Its pause of 20 minutes may run past the hours.
  expect(listTimes(visit)).toEqual(['21:00', '21:30', '22:00', '22:30', '23:00', '23:30'])

  const start = date.toZonedDateTime({ timeZone: 'Asia/Kolkata', plainTime: '22:00' }).epochMilliseconds
  scheduling.book(visit.id, start, { name: 'Ada', email: 'ada@quill.example' })
  // The booking takes 22:00 to 22:30 and its pause lasts until 22:50, which rules out 22:30. A
  // visit at 21:30 is gone as well: it would end at 22:00, but its own pause would run until
  // 22:20.
  expect(listTimes(visit)).toEqual(['21:00', '23:00', '23:30'])
  // A call has no pause of its own, so 21:30 remains and ends just as the visit begins. 22:30 is
  // gone because the pause of the visit counts here too.
  expect(listTimes(call)).toEqual(['21:00', '21:30', '23:00', '23:30'])
})

test('declining the invitation cancels a booking: another time can be booked, and the old form no longer claims success', async () => {
  const { api, backend } = await openCalendarApi({ messagesPerMailbox: 0 })
  // The invitation and its answer travel as mail, so the delivery has to run for this test.
  startDelivery(backend.store)
  const { scheduling } = await openCalendar(backend.store)
  const { id } = scheduling.createLink({ name: 'Tea', min_notice_hours: 0, max_bookings_per_day: 1 })
  const link = scheduling.context.links.get(id) ?? expect.unreachable()
  // The guest is the owner of the Outlook mailbox, so the invitation arrives in a calendar that
  // the test itself can answer from.
  const { owner } = backend.store.of(mailboxes).of('outlook')
  let day = Temporal.Now.plainDateISO().add({ days: 2 })
  // Passes over days without hours. Starting two days ahead keeps the current time of day out of
  // the result.
  while (slotsOn(scheduling.context, link, day).length === 0) day = day.add({ days: 1 })
  // Takes the first and the fourth time of the same day, which matters for the limit of one
  // booking a day.
  const [first = expect.unreachable(), , , other = expect.unreachable()] = slotsOn(
    scheduling.context,
    link,
    day,
  )
  const book = ({ startMs }: Slot) => scheduling.book(id, startMs, { name: owner.name, email: owner.address })
  const { start_time: start, end_time: end } = book(first)

  // Searches just the booked span. The source tells the guest's copy of the meeting from the
  // organizer's own event.
  const findCopy = async () =>
    (await api.listEvents({ start, end, timezone: 'UTC' })).events.find(({ source }) => source === 'outlook')
  const copy = await waitFor('the invitation', findCopy)
  await api.respondEvent({ eventId: copy.id, platform: 'outlook', response: 'declined' })
  await waitFor('the answer', async () => (await api.listSchedulingBookings())[0]?.status === 'cancelled')
  // The same guest and time would return the existing booking while it stands. Once it is
  // cancelled, the form must be refused instead of reporting success.
  expect(() => book(first)).toThrow('no longer free')
  // Succeeds only if the cancelled booking no longer counts towards the limit for the day.
  expect(book(other)).toMatchObject({ status: 'confirmed' })
})

test('a time is never booked twice, even if its calendar does not count or is no longer connected', async () => {
  const { api, backend } = await openCalendarApi({ messagesPerMailbox: 0 })
  const { scheduling, calendars } = await openCalendar(backend.store)
  const [schedule = expect.unreachable()] = await api.listSchedulingSchedules()
  // With no account left to count as busy, the meeting in the calendar blocks nothing, and the
  // booking itself has to keep the time taken.
  await api.updateSchedulingSchedule(schedule.id, { busyAccountIds: [] })
  const { id } = scheduling.createLink({ name: 'Tea', min_notice_hours: 0 })
  const link = scheduling.context.links.get(id) ?? expect.unreachable()
  let day = Temporal.Now.plainDateISO().add({ days: 2 })
  while (slotsOn(scheduling.context, link, day).length === 0) day = day.add({ days: 1 })
  const [slot = expect.unreachable()] = slotsOn(scheduling.context, link, day)
  const book = (name: string) => scheduling.book(id, slot.startMs, { name, email: `${name}@quill.example` })
  const booking = book('ada')
  expect(() => book('bea')).toThrow('no longer free')

  // Finds the account whose calendar holds the meeting, so that exactly this one is disconnected.
  const { accountId } = calendars.mailboxOf(calendars.get(booking.eventId).event)
  backend.store.of(mailboxes).disconnect(accountId)
  expect(() => book('bea')).toThrow('no longer free')
  // Ada's repeated booking still returns the first one, although its calendar can no longer be
  // reached.
  expect(book('ada').id).toBe(booking.id)
  // The meeting is still in that calendar, and the guest has not been told.
  expect(await api.cancelSchedulingBooking(booking.id)).toEqual({ calendarSyncFailed: true })
})

test('no time is offered without a calendar for the booking', async () => {
  const { backend } = await openCalendarApi({ messagesPerMailbox: 0 })
  const { scheduling, calendars } = await openCalendar(backend.store)
  const { id } = scheduling.createLink({ name: 'Tea', min_notice_hours: 0 })
  const link = scheduling.context.links.get(id) ?? expect.unreachable()
  const today = Temporal.Now.plainDateISO()
  // Seven days in a row include each weekday once, so some of them have hours whatever today is.
  const listTimes = () =>
    [1, 2, 3, 4, 5, 6, 7].flatMap(days => slotsOn(scheduling.context, link, today.add({ days })))
  // Shows that times are offered at first, so that the empty list below results from disconnecting
  // the accounts.
  expect(listTimes()).not.toEqual([])
  for (const { accountId } of calendars.mailboxes) backend.store.of(mailboxes).disconnect(accountId)
  expect(listTimes()).toEqual([])
})
