/*
 * Runs the calendar store against the API that `openWeek` hands out, to check that successive
 * changes of one event neither conflict with each other nor hide somebody else's. A test writes
 * through `calendarApi` where the store must not learn of the change directly, and through
 * `calendar` otherwise. Several store calls start before earlier ones have ended, which makes them
 * queue.
 */
import { expect, test, vi } from 'vitest'
import { openWeek } from '#tests/support/store/open-calendar.ts'

/**
 * Hours need two digits, as nothing pads them: 12 gives 2027-03-08T12:00:00.000Z, while 9 would
 * give no valid ISO time.
 */
const at = (hour: number): string => `2027-03-08T${hour}:00:00.000Z`

test("an event can be moved during and after the user's answer to it", async () => {
  const { calendar, calendarApi } = await openWeek({ title: 'Tea', startTime: at(10), endTime: at(11) })
  const shown = () => {
    const [event] = calendar.visibleEvents
    if (!event) throw new Error('The event is not on screen')
    return event
  }
  const answerThenMove = async (hour: number, waits: boolean) => {
    const event = shown()
    const { id: eventId, source: platform } = event
    const { answer, readBack } = calendar.changeOwnPart(event, async () => {
      // Like an answer, this changes the event on the server without telling the window how.
      await calendarApi.updateEvent({ eventId, platform, colorId: String(hour - 9) })
      return { success: true, data: hour }
    })
    if (waits) await readBack
    // Without the wait, this copy still has the `etag` from before the answer. The move succeeds
    // because it queues behind the read-back and takes the `etag` found there.
    const moved = calendar.rescheduleEvent({ event: shown(), startTime: at(hour), endTime: at(hour + 1) })
    // The colour is read last, after both awaits. For hour 12 it is 12 - 9, hence '3'.
    return [(await answer).success, await moved, shown().providerEventColorId]
  }
  const reads = vi.spyOn(calendarApi, 'getEvent')
  expect(await answerThenMove(12, false)).toEqual([true, 'ok', '3'])
  expect(await answerThenMove(14, true)).toEqual([true, 'ok', '5'])
  // The copy that is shown, among the copies in the user's mailboxes.
  const { accountEmail } = shown()
  // Keeps the next check from comparing two missing values.
  expect(accountEmail).toContain('@')
  expect(reads.mock.lastCall?.[0]).toMatchObject({ accountEmail })
})

test('a change that has reached the server shows at once although its answer was lost', async () => {
  const { calendar, calendarApi } = await openWeek({ title: 'Tea', startTime: at(10), endTime: at(11) })
  const [event = expect.unreachable()] = calendar.visibleEvents
  const { id: eventId, source: platform } = event
  const { answer } = calendar.changeOwnPart(event, async () => {
    await calendarApi.updateEvent({ eventId, platform, colorId: '3' })
    return { success: false, error: { message: 'ENETWORK' } }
  })
  expect(await answer).toMatchObject({ success: false })
  // A failed answer is not read back. It starts a quiet load that nothing awaits, so the colour
  // has to be polled for.
  await expect.poll(() => calendar.visibleEvents[0]?.providerEventColorId).toBe('3')
})

test('a new time is kept when a reminder is set before the server has stored that time', async () => {
  const { calendar, calendarApi } = await openWeek({ title: 'Tea', startTime: at(10), endTime: at(11) })
  const [event = expect.unreachable()] = calendar.visibleEvents
  const { id: eventId, source: platform } = event
  const kept = await calendarApi.getEvent({ eventId, platform })
  expect(await calendar.rescheduleEvent({ event, startTime: at(12), endTime: at(13) })).toBe('ok')
  // From here on, a single read returns the copy from before the move, with its old `etag`.
  vi.spyOn(calendarApi, 'getEvent').mockResolvedValue(kept)
  const [moved = expect.unreachable()] = calendar.visibleEvents
  const { readBack } = calendar.changeOwnPart(moved, async () => ({ success: true, data: null }))
  // `readBack` hands over what was read, but the store does not merge it: that version already has
  // a successor made by the user.
  expect(await readBack).toMatchObject({ startTime: at(10) })
  expect(calendar.visibleEvents).toMatchObject([{ startTime: at(12) }])
  await calendar.fetchEvents()
  expect(calendar.visibleEvents).toMatchObject([{ startTime: at(12) }])
})

test("somebody else's changes are not overwritten after the user has chosen another colour", async () => {
  const { calendar, calendarApi } = await openWeek({ title: 'Tea', startTime: at(10), endTime: at(11) })
  const [event] = calendar.visibleEvents
  if (!event) throw new Error('The event is not on screen')
  const { id: eventId, source: platform, etag } = event
  await calendarApi.updateEvent({ eventId, platform, title: 'Tea and cake' })
  expect(await calendar.setEventColor({ event, colorId: '3', hex: '#8e24aa' })).toBe('ok')
  // The answer to the colour change carried the other title, so it was not recorded as a successor
  // of `event`. Otherwise this rename would go out with the newer `etag` and pass.
  expect(await calendar.writeEvent(event, { title: 'Coffee', etag })).toMatchObject({ success: false })
})

test('an occurrence can be moved, reminded and renamed before the server has answered the first move of its series', async () => {
  const recurrence = { frequency: 'daily', interval: 1, count: 3 } as const
  const { calendar, calendarApi } = await openWeek({
    title: 'Choir',
    startTime: at(10),
    endTime: at(11),
    recurrence,
  })
  const [event] = calendar.visibleEvents
  if (!event) throw new Error('The series is not on screen')
  // All five changes start from the same old `event` and so share one queue. Each takes the id and
  // `etag` that the one before has left.
  const moves = [12, 14].map(hour =>
    calendar.rescheduleEvent({ event, startTime: at(hour), endTime: at(hour + 1), editScope: 'all' }),
  )
  // The id comes from the argument, not from `event`, because moving a series gives its
  // occurrences other ids.
  const { readBack } = calendar.changeOwnPart(event, async ({ id: eventId, source: platform }) => {
    const reminder = { mode: 'custom', minutesBefore: 5 } as const
    return { success: true, data: await calendarApi.updateEvent({ eventId, platform, reminder }) }
  })
  const renames = ['Rehearsal', 'Concert'].map(title =>
    calendar.writeEvent(event, { title, etag: event.etag }),
  )
  expect(await Promise.all(moves)).toEqual(['ok', 'ok'])
  expect(await readBack).toMatchObject({ startTime: at(14) })
  expect(await Promise.all(renames)).toMatchObject([{ success: true }, { success: true }])
  await calendar.fetchEvents()
  expect(calendar.visibleEvents.map(({ startTime }) => startTime.slice(11, 13))).toEqual(['14', '14', '14'])
})
