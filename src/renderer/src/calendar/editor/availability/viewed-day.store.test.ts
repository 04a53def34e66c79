/*
 * Runs `useViewedDay` against a calendar backend for tests, and checks which days are requested
 * and what is shown meanwhile. Each test opens the day in an effect scope of its own, then changes
 * the date or the question and waits for the answer. Requests are counted from the recorded calls
 * to the backend, so reuse, loading in advance, repeats and pauses all show up as dates that are
 * present or absent. Answers can outlive a scope, so the order of steps within a test matters.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick, reactive } from 'vue'
import { LUCY, NIAMH } from '#local-backend/sample/recent/people.ts'
import { openCalendar } from '#tests/support/store/open-calendar.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useViewedDay } from './viewed-day.ts'

const FIRST = '2031-03-03'

const openDay = async (attendees: readonly string[] = [LUCY.address]) => {
  const { main, world, calendar, calendarService } = await openCalendar()
  // Reactive, so that a changed length or list of attendees gives a new question while the day is
  // open.
  const asked = reactive({ attendees, durationMinutes: 30 })
  const question = (date: string) => ({
    platform: 'google',
    timezone: 'UTC',
    accountEmail: '',
    date,
    attendees: [...asked.attendees],
    durationMinutes: asked.durationMinutes,
  })
  const open = () => {
    // The scope stands in for a component. Stopping it ends the day's effects, and `open` can then
    // be called again as if the panel were reopened.
    const scope = effectScope()
    const day = scope.run(() => useViewedDay(FIRST, question))
    if (!day) throw new Error('The scope has ended')
    return { ...day, scope }
  }
  const dates = () =>
    main.calendar.callsOf('attendeeFreeBusy').map(request => (request as { date: string }).date)
  return { main, world, calendar, calendarService, asked, open, dates }
}

test('a day that could not be loaded without a network is loaded once the server answers', async () => {
  const { main, open } = await openDay()
  const restore = main.calendar.intercept('attendeeFreeBusy', async () => {
    throw new Error('No connection')
  })
  const { answer, isLoading } = open()
  main.push('onOpsNetworkStateChanged', { state: 'offline' })
  await waitFor('the failure', () => !isLoading.value)
  // The backend must work again before the network is reported as online, since nothing else in
  // this test prompts another request.
  restore()
  main.push('onOpsNetworkStateChanged', { state: 'online' })
  await waitFor('the day', () => answer.value)
})

test('each day is requested once, and its neighbours are loaded in advance', async () => {
  const { open, dates, asked } = await openDay()
  const { date, answer, isLoading, suggestions, scope } = open()
  expect([isLoading.value, answer.value]).toEqual([true, null])
  await waitFor('the first day', () => answer.value)
  for (const day of [4, 5, 6, 7, 6, 5, 4, 3]) {
    date.value = `2031-03-0${day}`
    await nextTick()
    await waitFor('the day', () => answer.value)
  }
  // The visits cover the 3rd to the 7th, and the neighbours add the 2nd and the 8th. Going back
  // over the same days adds no second request.
  expect(dates().toSorted()).toEqual([2, 3, 4, 5, 6, 7, 8].map(day => `2031-03-0${day}`))

  // Another length of the meeting has other suggestions; the busy times are reused.
  asked.durationMinutes = 60
  await nextTick()
  // Checked before the new answer arrives: the schedule is still there, while suggestions for the
  // old length are already gone.
  expect([answer.value?.schedules.length, suggestions.value]).toEqual([1, []])
  await waitFor('the free slots', () => suggestions.value.length > 0)
  scope.stop()
  // A new scope finds the day loaded at once, so the answer was not tied to the scope that was
  // stopped.
  expect(open().isLoading.value).toBe(false)
})

test('an answer for a day that the user has left is ignored, and a failed request is repeated', async () => {
  const { main, open, dates } = await openDay()
  const late = main.calendar.holdNext('attendeeFreeBusy')
  const { date, answer, isLoading } = open()
  // The first answer now exists but is held back. The failure set up next therefore affects later
  // requests only.
  await late.answered
  const stop = main.calendar.intercept('attendeeFreeBusy', async () => {
    throw new Error('The bridge is down')
  })
  date.value = '2031-03-20'
  await waitFor('the failure', () => !isLoading.value)
  late.release()
  await nextTick()
  // The released answer belongs to the first day and must not appear under the 20th.
  expect(answer.value).toBeNull()
  stop()
  date.value = FIRST
  await waitFor('the first day', () => answer.value)
  date.value = '2031-03-20'
  await waitFor('the day again', () => !isLoading.value && answer.value)
  // One request failed and one was made on return. A stored failure would have left only the
  // first.
  expect(dates().filter(day => day === '2031-03-20')).toHaveLength(2)
  const reasons = main
    .usageEvents()
    .flatMap(([name, properties]) =>
      name === 'calendar_freebusy_query_failed' ? [(properties as { reason: string }).reason] : [],
    )
  expect(reasons).toEqual(['exception'])
})

test('a meeting that was created or moved since makes its time busy when the day is shown again', async () => {
  const { calendar, calendarService, open } = await openDay()
  // Opens the day anew each time and stops it afterwards, so each result shows what a reopened
  // panel would get.
  const takenTimes = async () => {
    const { answer, scope } = open()
    const { schedules } = await waitFor('the day', () => answer.value)
    scope.stop()
    return schedules.flatMap(({ blocks }) => blocks.map(({ start }) => start.slice(11, 16)))
  }
  const at = (hour: number) => ({
    startTime: `${FIRST}T${hour}:00:00Z`,
    endTime: `${FIRST}T${hour + 1}:00:00Z`,
    timezone: 'UTC',
  })
  expect(await takenTimes()).toEqual([])
  const { eventId } = await calendarService.createEvent({
    ...at(10),
    platform: 'google',
    title: 'Tea',
    attendees: [LUCY.address],
  })
  expect(await takenTimes()).toEqual(['10:00'])
  const { event } = await calendarService.updateEvent({ ...at(14), eventId, platform: 'google' })
  // The moved event is handed to the calendar store before the day is read again. Its old time at
  // 10:00 must vanish as well as the new one appear.
  calendar.mergeMutationEvent(event)
  expect(await takenTimes()).toEqual(['14:00'])
})

test('a throttled provider gets no further requests for that day for five minutes, and the next user starts afresh', async () => {
  // Only the date is faked. Timers keep running, so waiting still works while the clock stands
  // still.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { main, asked, open, dates } = await openDay([LUCY.address, NIAMH.address])
  const { answer, suggestions } = open()
  await waitFor('the answer', () => answer.value?.throttled)
  expect(suggestions.value).not.toEqual([])
  asked.durationMinutes = 60
  await nextTick()
  await waitFor('the same answer', () => answer.value?.schedules.length === 2)
  // The new length is answered from the paused group: the schedules stay, the suggestions for the
  // old length are dropped, and no request is sent. The neighbouring days are not requested
  // either.
  expect([suggestions.value, dates()]).toEqual([[], [FIRST]])

  // The clock alone triggers nothing, so the length changes too. Exactly five minutes is enough
  // for a new request.
  vi.setSystemTime(Date.now() + 5 * 60_000)
  asked.durationMinutes = 90
  await waitFor('a new question', () => dates().length === 2)
  await waitFor('its answer', () => suggestions.value.length > 0)
  // The clock does not move again before the third request, so signing out, and not the passing of
  // time, is what precedes it.
  main.signOut()
  asked.durationMinutes = 60
  await waitFor('the question of the next user', () => dates().length === 3)
})
