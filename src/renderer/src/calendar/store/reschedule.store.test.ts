/*
 * Moves events through the store against a local backend and checks both the result of each move
 * and the time on screen. A move shows at once, before the server has answered, so the tests hold,
 * refuse or lose answers and serve old lists to see which time wins. Changes made through
 * `calendarApi` or the backend's own functions bypass the store, as if they came from another
 * device.
 */
import { expect, test, vi } from 'vitest'
import { watch } from 'vue'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { updateGuest } from '#local-backend/calendar/guest-answers.ts'
import type { CalendarEvent, CreateEventParams } from '#shared/types/calendar-event.ts'
import { openWeek } from '#tests/support/store/open-calendar.ts'

const FAILURE = { success: false, error: { message: 'HTTP 500', status: 500 } }
/**
 * The hour is not padded, so it needs two digits: 9 would give an invalid time.
 */
const at = (hour: number): string => `2027-03-08T${hour}:00:00.000Z`

/** Creates an event at ten o'clock. */
const openMoves = async (event: Partial<CreateEventParams> = {}) => {
  const opened = await openWeek({ title: 'Tea', startTime: at(10), endTime: at(11), ...event })
  const { calendar } = opened
  const row = (): CalendarEvent => {
    const found = calendar.visibleEvents[0]
    if (!found) throw new Error('The event is not on screen')
    return found
  }
  return {
    ...opened,
    row,
    hour: () => new Date(row().startTime).getUTCHours(),
    // By default the event is read from the screen at the time of the call, so the second of two
    // successive moves starts from the time that the first one already shows.
    moveTo: (hour: number, event = row()) =>
      calendar.rescheduleEvent({ event, startTime: at(hour), endTime: at(hour + 1) }),
  }
}

test('fast successive moves are all accepted, and a late list never shows an old time', async () => {
  const { calendar, main, hour, moveTo } = await openMoves()
  const shown: number[] = []
  // The watcher runs synchronously, so that even a short return to ten o'clock would be recorded.
  const stop = watch(hour, time => shown.push(time), { flush: 'sync' })
  // Taken before the first move, this list keeps saying ten o'clock until `catchUp` ends the
  // interception.
  const oldList = { success: true, data: { events: calendar.events } }
  const catchUp = main.calendar.intercept('listEvents', async () => oldList)

  const write = main.calendar.holdNext('updateEvent')
  const first = moveTo(12)
  expect(hour()).toBe(12)
  await write.answered
  // The server has the move, but the store does not have its answer yet. The move is not accepted
  // at this point, so the old list must not settle it.
  await calendar.refresh()
  const second = moveTo(14)
  write.release()
  expect(await Promise.all([first, second])).toEqual(['ok', 'ok'])
  for (let lists = 0; lists < 3; lists++) await calendar.refresh()
  expect(await moveTo(16)).toBe('ok')
  await calendar.refresh()
  catchUp()
  await calendar.refresh()
  stop()
  expect(shown).toEqual([12, 14, 16])
})

test('quitting waits for the last of several moves', async () => {
  const { main, calendarApi, row, moveTo } = await openMoves()
  const write = main.calendar.holdNext('updateEvent')
  const moves = [moveTo(12), moveTo(14)]
  await write.answered
  // Asked while the first answer is held and the second move still waits. The server must have 14
  // o'clock as soon as this resolves, before the test awaits the moves themselves.
  const quit = main.wouldQuitLoseWords()
  write.release()
  expect(await quit).toBe(false)
  const { id: eventId, source: platform } = row()
  expect(await calendarApi.getEvent({ eventId, platform })).toMatchObject({ startTime: at(14) })
  await Promise.all(moves)
})

test('a refused move returns to the last accepted time', async () => {
  const { calendar, main, hour, moveTo } = await openMoves()
  // A refused change never reaches the backend, because `answer` is not called. The returned
  // function ends the interception.
  const refuse = (hours: readonly number[]) =>
    main.calendar.intercept('updateEvent', async (answer, change) =>
      hours.some(refused => at(refused) === (change as { startTime: string }).startTime) ? FAILURE : answer(),
    )
  refuse([12])
  expect([await moveTo(12), hour()]).toEqual(['failed', 10])

  const moves = [moveTo(12), moveTo(13)]
  expect([await Promise.all(moves), hour()]).toEqual([['failed', 'ok'], 13])

  // This takes the place of the earlier interception: 12 is accepted from here on, and only 14 is
  // refused.
  const accept = refuse([14])
  const around = [moveTo(12), moveTo(14), moveTo(13)]
  expect([await Promise.all(around), hour()]).toEqual([['ok', 'failed', 'ok'], 13])
  accept()

  refuse([15, 16])
  // After two refusals the event must return to 14, the last accepted time, and not to 15, which
  // was on screen before 16 but was refused too.
  const later = [moveTo(14), moveTo(15), moveTo(16)]
  expect([await Promise.all(later), hour()]).toEqual([['ok', 'failed', 'failed'], 14])
  await calendar.refresh()
  expect(hour()).toBe(14)
})

test("a move that conflicts with another device's change shows that change, and works on the next attempt", async () => {
  const { calendarApi, row, hour, moveTo } = await openMoves()
  const { id: eventId, source: platform } = row()
  await calendarApi.updateEvent({ eventId, platform, startTime: at(17), endTime: at(18), timezone: 'UTC' })
  expect(await moveTo(12)).toBe('failed')
  // Polled because the other device's time may arrive only after the move has returned.
  await expect.poll(hour).toBe(17)
  expect([await moveTo(12), hour()]).toEqual(['ok', 12])
})

test('a meeting can be moved although a guest has answered since it was listed', async () => {
  const { world, row, hour, moveTo } = await openMoves({ attendees: ['ben@example.com'] })
  const { calendars } = await openCalendar(world.backend.store)
  // The answer changes the stored event but not its times, and must not count as a conflict.
  updateGuest(calendars, calendars.get(row().id), 'ben@example.com', { response: 'accepted' })
  expect([await moveTo(12), hour()]).toEqual(['ok', 12])
})

test('an event that gets another time right after a move shows that time', async () => {
  const { calendar, calendarApi, row, hour, moveTo } = await openMoves()
  await moveTo(12)
  const { id: eventId, source: platform } = row()
  const change = { eventId, platform, startTime: at(17), endTime: at(18), timezone: 'UTC' }
  const { event } = await calendarApi.updateEvent(change)
  // No list is loaded here: the merged event must itself replace the time that the move has left.
  calendar.mergeMutationEvent(event)
  expect(hour()).toBe(17)
})

test('a change made elsewhere after a move appears a minute later', async () => {
  const { calendar, calendarApi, row, hour, moveTo } = await openMoves()
  await moveTo(12)
  const { id: eventId, source: platform } = row()
  await calendarApi.updateEvent({ eventId, platform, startTime: at(17), endTime: at(18), timezone: 'UTC' })
  const movedAt = Date.now()
  const now = vi.spyOn(Date, 'now')
  // The two times lie on either side of `LISTS_CATCH_UP_MS`. After 50 seconds the list's 17
  // o'clock still counts as late and the confirmed 12 wins; after 61 seconds the list wins.
  for (const [seconds, expected] of [
    [50, 12],
    [61, 17],
  ] as const) {
    now.mockReturnValue(movedAt + seconds * 1000)
    await calendar.refresh()
    expect(hour()).toBe(expected)
  }
  expect(await moveTo(18)).toBe('ok')
})

test('an event that cannot be moved is not sent', async () => {
  const { main, row, moveTo } = await openMoves()
  const event = row()
  // In turn: the time that the event already has, an event that is not loaded, and one that the
  // user may not change.
  expect([
    await moveTo(10),
    await moveTo(12, { ...event, id: 'gone' }),
    await moveTo(12, { ...event, role: 'invitee', capabilities: {} }),
  ]).toEqual(['noop', 'stale', 'denied'])
  expect(main.calendar.callsOf('updateEvent')).toEqual([])
})

test.each([
  ['google', 'Europe/Berlin', 'Europe/Berlin'],
  ['outlook', 'Europe/Berlin', 'UTC'],
  // Servers refuse a zone that only the program that created the event knows.
  ['google', 'Customized Time Zone', 'UTC'],
])('an event of %s in the zone %s is moved with the zone %s', async (platform, timeZone, sent) => {
  const { main, row, moveTo } = await openMoves({ platform })
  expect(await moveTo(12, { ...row(), timeZone })).toBe('ok')
  expect(main.calendar.callsOf('updateEvent')).toEqual([expect.objectContaining({ timezone: sent })])
})

test('a series moves as a whole', async () => {
  const { calendar, row } = await openMoves({ recurrence: { frequency: 'daily', interval: 1, count: 4 } })
  const move = { event: row(), startTime: at(12), endTime: at(13), editScope: 'all' } as const
  expect(await calendar.rescheduleEvent(move)).toBe('ok')
  await calendar.refresh()
  // Characters 8 to 13 of the start are the day and the hour, such as 08T12. All four occurrences
  // keep their day.
  expect(calendar.visibleEvents.map(({ startTime }) => startTime.slice(8, 13))).toEqual([
    '08T12',
    '09T12',
    '10T12',
    '11T12',
  ])
})

test.for(['single', 'following', 'all'] as const)(
  'a move that has arrived although its answer was lost shows with the next list (%s)',
  async editScope => {
    const { calendar, main, row, hour } = await openMoves({
      recurrence: { frequency: 'daily', interval: 1, count: 4 },
    })
    // The backend carries out the change before the failure is returned. The store can only undo
    // the move, so ten o'clock shows until a list brings 12; the test does not ask for that list
    // itself.
    main.calendar.intercept('updateEvent', async answer => {
      await answer()
      return FAILURE
    })
    const move = { event: row(), startTime: at(12), endTime: at(13), editScope }
    expect(await calendar.rescheduleEvent(move)).toBe('failed')
    expect(hour()).toBe(10)
    await expect.poll(hour).toBe(12)
  },
)

test('a move that is still waiting at sign-out is not sent for the next user', async () => {
  const { calendar, main, moveTo } = await openMoves()
  const held = main.calendar.holdNext('updateEvent')
  const moves = [moveTo(12), moveTo(13)]
  // The server has answered the first move before the sign-out, so it still ends as ok. The second
  // has not been sent, and the single call shows that it never is.
  await held.answered
  main.signOut()
  held.release()
  expect(await Promise.all(moves)).toEqual(['ok', 'failed'])
  expect([main.calendar.callsOf('updateEvent').length, calendar.events]).toEqual([1, []])
})
