// Follows an event from the card through server, cache and grid to a guest's mail, and compares the time at each step.

import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { startDelivery } from '#local-backend/mail/sending/delivery.ts'
import type { SampleMessage } from '#local-backend/sample/records.ts'
import { callMain } from '#renderer/core/bridge.ts'
import type { CalendarEvent, CreateEventParams } from '#shared/types/calendar-event.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openCalendar } from '#tests/support/store/open-calendar.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { calendarEventToQorcal } from '../editor/seeds.ts'
import { buildAllDayEventSegments, buildTimedEventSegments, type GridDay } from '../grid/segments.ts'

/** Each event lasts an hour or the whole day. */
const EVENTS: readonly (readonly [zone: string, clock: string, instant: string])[] = [
  ['Asia/Kolkata', '2027-03-10T09:30', '2027-03-10T04:00'],
  ['Asia/Kathmandu', '2027-03-10T09:45', '2027-03-10T04:00'],
  ['Pacific/Chatham', '2027-03-10T09:00', '2027-03-09T19:15'],
  // Here, the clocks change by half an hour.
  ['Australia/Lord_Howe', '2027-04-03T09:00', '2027-04-02T22:00'],
  ['Australia/Lord_Howe', '2027-04-04T09:00', '2027-04-03T22:30'],
  ['America/New_York', '2027-03-13T09:00', '2027-03-13T14:00'],
  ['America/New_York', '2027-03-14T09:00', '2027-03-14T13:00'],
  // 1:30 occurs twice on this day; the first one is meant.
  ['America/New_York', '2027-11-07T01:30', '2027-11-07T05:30'],
  ['America/New_York', '2027-11-07T09:00', '2027-11-07T14:00'],
  ['Pacific/Kiritimati', '2027-03-10T09:00', '2027-03-09T19:00'],
  ['Pacific/Pago_Pago', '2027-03-10T20:00', '2027-03-11T07:00'],
  ['Pacific/Kiritimati', '2027-03-10', '2027-03-10'],
  ['Pacific/Pago_Pago', '2027-03-10', '2027-03-10'],
  ['America/New_York', '2027-03-14', '2027-03-14'],
]

// The table gives the wall clock in the event's zone and the same moment in UTC. Server, cache and
// mail must show the second, grid and card the first. An event of a whole day has no instant, so
// its date must be the same everywhere.
test('server, cache, grid, card and mail agree on the instant, even if the computer travels', async () => {
  const { world, calendar, create } = await openCalendar()
  const [gmail, outlook] = [world.mail.of('gmail'), world.mail.of('outlook')]
  // The invitations reach the guest's mailbox only through this delivery, and invite waits for
  // them.
  startDelivery(world.backend.store)
  afterUse(() => vi.unstubAllEnvs())
  vi.stubEnv('TZ', 'Asia/Tokyo')
  await calendar.init()
  await waitFor('the calendars', () => calendar.providerCalendarsLastAppliedFetchId === 2)

  /** An event in one account's calendar, with the other account as its guest. */
  const invite = async (platform: string, guest: typeof gmail, event: Partial<CreateEventParams>) => {
    const { id } = await create({ ...event, platform, attendees: [guest.owner.address] })
    // The mail is found by its subject alone, so each title must be unique: it names clock and
    // zone, and the second meeting adds a word.
    const isInvitation = ({ subject }: SampleMessage) => subject === `Invitation: ${event.title}`
    const { id: emailId } = await waitFor('the invitation', () => guest.messages.find(isInvitation))
    // Apart from the event's id, these fields are what readEmail needs to open the mail in the
    // guest's account.
    return { id, accountId: guest.accountId, accountEmail: guest.owner.address, emailId }
  }

  for (const [zone, clock, instant] of EVENTS) {
    const isAllDay = !clock.includes('T')
    // The hour is added to the wall clock without a zone, as a user would type it. A whole day
    // ends on the date on which it starts.
    const endTime = isAllDay ? clock : String(Temporal.PlainDateTime.from(clock).add({ hours: 1 }))
    const times = { startTime: clock, endTime, timezone: zone, isAllDay }
    // Each provider is the host once and the guest once, so both ways of writing and reading a
    // time are covered.
    const meetings = [
      await invite('google', outlook, { ...times, title: `${clock} in ${zone}` }),
      await invite('outlook', gmail, { ...times, title: `${clock} in ${zone} too` }),
    ]
    // Grid and card show times in the reference zone. With the event's own zone there, they must
    // repeat the clock of the table.
    calendar.setReferenceTz(zone)
    calendar.rangeFirstDay = clock.slice(0, 10)
    await nextTick()

    // Neither zone may leak into a result. The offset of St. John's is not a whole number of
    // hours, so a mistake would show in the minutes too.
    for (const computer of ['America/St_Johns', 'Asia/Tokyo']) {
      vi.stubEnv('TZ', computer)
      // The zone is set before this, so the events are read and converted anew under it.
      await calendar.refresh()
      // Asks the main process directly, because the events in the store do not tell whether they
      // came from the cache.
      const cached = await callMain(main => main.calendar?.listEventsCached(calendar.visibleWindow()))
      for (const { id, ...message } of meetings) {
        const event = await waitFor('the event', () => calendar.events.find(shown => shown.id === id))
        const { calendarInvitation } = await world.api.readEmail(message)
        const seen = {
          server: event.startTime,
          cache: cached.success && cached.data.events.find(kept => kept.id === id)?.startTime,
          mail: calendarInvitation?.startTime,
          grid: placeInGrid(event, calendar.weekDays, zone),
          card: calendarEventToQorcal(event, 'modify', zone).startTime,
        }
        // Cuts each time to the precision of the table: 16 characters up to the minute, or 10 for
        // a date. A missing time becomes a text such as "undefined", so the comparison names the
        // place that lacks it.
        const toMinutes = Object.entries(seen).map(([place, time]) => [
          place,
          `${time}`.slice(0, clock.length),
        ])
        expect(Object.fromEntries(toMinutes), `${event.title}, seen in ${computer}`).toEqual({
          server: instant,
          cache: instant,
          mail: instant,
          grid: clock,
          card: clock,
        })
      }
    }
  }
})

/** The place of an event by the hour labels at the side of the grid. */
const placeInGrid = (event: CalendarEvent, days: readonly GridDay[], zone: string): string | undefined => {
  // An event yields either a timed piece or an all-day bar. If it has neither, the index falls
  // back to -1, where there is no day.
  const [piece] = buildTimedEventSegments([event], days, zone)
  const [bar] = buildAllDayEventSegments([event], days)
  const day = days[piece?.dayIndex ?? bar?.startIndex ?? -1]
  if (!day) return undefined
  const { year, month, dayNum } = day
  // A start hour of 9.75 gives 585 minutes, thus 09:45. The sum has no zone, so a clock change
  // that night does not shift it, just as the labels stay in place. A bar counts from midnight.
  return String(
    new Temporal.PlainDateTime(year, month, dayNum).add({ minutes: 60 * (piece?.startHour ?? 0) }),
  )
}
