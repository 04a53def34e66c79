/*
 * Checks when the calendar asks for events, which answer it shows, and what its loading flags and
 * message say meanwhile. `openWeeks` creates one event in each of five weeks, so the titles on
 * screen tell which week is shown. Its `start` then connects the store and waits until requests
 * name the known calendars. From there the tests hold, delay, change or refuse answers of the main
 * process and compare titles, flags and the number of requests. Where waiting times matter, they
 * replace the clock instead of waiting.
 */
import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { CalendarEventList } from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openCalendar } from '#tests/support/store/open-calendar.ts'
import { waitFor } from '#tests/support/wait-for.ts'

/**
 * Consecutive Sundays. Each is both the first day of a shown week and the title of that week's
 * only event.
 */
const WEEKS = ['2027-03-07', '2027-03-14', '2027-03-21', '2027-03-28', '2027-04-04'] as const
const FAILURE = { success: false, error: { message: 'HTTP 500', status: 500 } }
const HOUR_MS = 3_600_000

/** One event in each of the weeks, named by the week's first day. */
const openWeeks = async () => {
  const opened = await openCalendar()
  const { calendar, create, main } = opened
  for (const title of WEEKS)
    await create({ title, startTime: `${title}T10:00:00Z`, endTime: `${title}T11:00:00Z` })
  // With UTC as the zone, the bounds of a requested week are whole UTC days, which the expected
  // requests rely on.
  calendar.referenceTz = 'UTC'
  calendar.rangeFirstDay = WEEKS[0]
  await nextTick()
  // Returns after one tick, when the change of range has been noticed but its events need not have
  // arrived. Tests wait for those themselves.
  const goTo = async (firstDay: string) => {
    calendar.rangeFirstDay = firstDay
    await nextTick()
  }
  /**
   * Waits for the list of calendars: until it is loaded, requests cover all accounts, which makes them different
   * requests.
   */
  const start = async () => {
    await calendar.init()
    // The list is read again when the connection status arrives.
    await waitFor('the calendars', () => calendar.providerCalendarsLastAppliedFetchId === 2)
    // Asks once more now that the calendars are known, so that later requests of a test are
    // comparable with this one.
    await calendar.refresh()
  }
  return {
    ...opened,
    start,
    goTo,
    titles: () => calendar.visibleEvents.map(({ title }) => title),
    // In this order: loading a week that has nothing to show yet, refreshing one that was loaded
    // or tried before, and the message of the last failure.
    flags: () => [calendar.isLoading, calendar.isRefreshing, calendar.errorMessage],
    /** The latest request for events. */
    asked: () => main.calendar.callsOf('listEvents').at(-1),
  }
}

test('a week seen before appears at once, and after many steps only the last one counts', async () => {
  const { calendar, main, start, goTo, titles, flags, asked } = await openWeeks()
  // Before `init`, a change of week sends no request and sets no flag.
  await goTo(WEEKS[1])
  expect([main.calendar.callsOf('listEvents'), flags()]).toEqual([[], [false, false, null]])
  await start()
  expect([titles(), flags()]).toEqual([[WEEKS[1]], [false, false, null]])
  const ids = calendar.providerCalendars.map(({ id }) => id)
  expect(asked()).toMatchObject({
    start: '2027-03-14T00:00:00.000Z',
    end: '2027-03-20T23:59:59.999Z',
    timezone: 'UTC',
    calendarIds: ids,
    calendarScopes: calendar.providerCalendars.map(({ accountId, id }) => ({ accountId, calendarId: id })),
  })

  // An unseen week: one tick after the step no flag is set. While the answer is held, the old week
  // stays on screen and `isLoading` is true. The titles change only with the answer.
  const held = main.calendar.holdNext('listEvents')
  await goTo(WEEKS[2])
  expect(flags()).toEqual([false, false, null])
  await held.answered
  expect([titles(), flags()]).toEqual([[WEEKS[1]], [true, false, null]])
  held.release()
  await waitFor('the new week', () => titles()[0] === WEEKS[2])

  // A week seen before: its events are back while the request is still held, so `isRefreshing` is
  // set instead of `isLoading`.
  const again = main.calendar.holdNext('listEvents')
  await goTo(WEEKS[1])
  await again.answered
  expect([titles(), flags()]).toEqual([[WEEKS[1]], [false, true, null]])
  again.release()
  await waitFor('the answer', () => !calendar.isRefreshing)

  // Collects one release function per request, so that the answers can be let through in any
  // order.
  const answers: (() => void)[] = []
  main.calendar.intercept('listEvents', async answer => {
    const result = await answer()
    await new Promise<void>(resolve => answers.push(resolve))
    return result
  })
  for (const [steps, firstDay] of WEEKS.entries()) {
    await goTo(firstDay)
    // Without this wait, quick steps could be combined, and there would be fewer than five answers
    // to put out of order.
    await waitFor('the request', () => answers.length > steps)
  }
  // The newest answer is let through first and the older ones after it. None of these may replace
  // the last week.
  for (const answer of answers.toReversed()) {
    answer()
    await nextTick()
  }
  await waitFor('the last week', () => !calendar.isLoading && !calendar.isRefreshing)
  expect([titles(), flags()]).toEqual([[WEEKS[4]], [false, false, null]])
})

test('without the server, a week seen before stays with a message, and any other is empty', async () => {
  const { calendar, main, start, goTo, titles, flags } = await openWeeks()
  await start()
  const stop = main.calendar.intercept('listEvents', async () => FAILURE)
  const message = 'Your events could not be loaded.'
  // The first week was loaded by `start`, so its events remain beside the message. The next week
  // has never been loaded, so it ends up empty.
  await calendar.refresh()
  expect([titles(), flags()]).toEqual([[WEEKS[0]], [false, false, message]])
  await goTo(WEEKS[1])
  await waitFor('the failure', () => !calendar.isLoading && calendar.errorMessage)
  expect(titles()).toEqual([])

  stop()
  const held = main.calendar.holdNext('listEvents')
  const retry = calendar.refresh()
  await held.answered
  // A retry after a failure counts as refreshing, even though the week is empty, and the message
  // stays until the answer arrives.
  expect(flags()).toEqual([false, true, message])
  held.release()
  await retry
  expect([titles(), flags()]).toEqual([[WEEKS[1]], [false, false, null]])
})

test('events are loaded again if the mailboxes change during a request, and no failure is shown', async () => {
  const { calendar, calendarService, main, start, titles, flags } = await openWeeks()
  await start()
  // Stops itself at the first request, so the repeated one is answered normally. The reading is
  // started but not awaited before the roster is invalidated, so the change falls in the middle of
  // it.
  const stop = main.calendar.intercept('listEvents', answer => {
    stop()
    const reading = answer()
    calendarService.invalidateRosterSnapshot()
    return reading
  })
  const before = main.calendar.callsOf('listEvents').length
  await calendar.refresh()
  expect([titles(), flags()]).toEqual([[WEEKS[0]], [false, false, null]])
  // One request that the change made useless, and one that replaced it.
  expect(main.calendar.callsOf('listEvents')).toHaveLength(before + 2)
})

test.each(['runs', 'waits'])(
  'events are loaded again if a request for another day replaces theirs while it %s, and no failure is shown',
  async state => {
    const { calendar, start, titles, flags } = await openWeeks()
    await start()
    const day = { start: '2027-03-20T00:00:00.000Z', end: '2027-03-21T00:00:00.000Z', timezone: 'UTC' }
    // Goes to the main process directly, so the store does not know that its own request is being
    // replaced.
    const readDay = () => callMain(main => main.calendar?.listEvents(day))
    const isFirst = state === 'runs'
    // In 'runs', the store's request comes first and the day's request replaces it while it runs.
    // In 'waits', an earlier request for the day is already running, so the store's is replaced
    // while still in the queue.
    await Promise.all([!isFirst && readDay(), calendar.refresh(), readDay()])
    expect([titles(), flags()]).toEqual([[WEEKS[0]], [false, false, null]])
  },
)

test('events that could not be loaded appear as soon as the servers answer again', async () => {
  const { calendar, main, start } = await openWeeks()
  await start()
  const stop = main.calendar.intercept('listEvents', async () => FAILURE)
  await calendar.refresh()
  expect(calendar.errorMessage).not.toBeNull()
  stop()
  // Called while the failure still shows. The message goes away once the events have been loaded.
  await calendar.loadMissing()
  await waitFor('the events', () => calendar.errorMessage === null)
})

test('a poll does not replace a running request, but a push does', async () => {
  const { calendar, create, main, start, titles, flags } = await openWeeks()
  await start()
  const requests = () => main.calendar.callsOf('listEvents').length
  const before = requests()

  const held = main.calendar.holdNext('listEvents')
  const load = calendar.refresh()
  await held.answered
  // The poll finds a request on its way and adds none: the count stays at one and the flags do not
  // change.
  await calendar.refreshQuietly()
  expect([requests() - before, flags()]).toEqual([1, [false, true, null]])

  // The held answer was read before this event existed. The push must therefore send a new
  // request, whose answer shows the event while the old one is still held.
  await create({ title: 'New', startTime: '2027-03-08T10:00:00Z', endTime: '2027-03-08T11:00:00Z' })
  main.calendar.push('onEventsChanged', { action: 'mail', accountEmail: null })
  await waitFor('the new event', () => titles().includes('New'))
  // The outdated answer arrives last and must not remove the new event again.
  held.release()
  await load
  expect([titles(), flags()]).toEqual([
    [WEEKS[0], 'New'],
    [false, false, null],
  ])

  // The same answer again redraws nothing.
  const { events } = calendar
  await calendar.refresh()
  // Compares by identity: an equal answer has to leave the same array in place, since a new one
  // would make the views render again.
  expect(calendar.events).toBe(events)
})

test('many invitations in a row load the events at once and once more later, without cancelling slow answers', async () => {
  const { main, start } = await openWeeks()
  await start()
  const slow = Promise.withResolvers<void>()
  // All requests wait for the same promise, so none is answered until the test resolves it.
  main.calendar.intercept('listEvents', async () => {
    await slow.promise
    return { success: true, data: { events: [] } }
  })
  // `setImmediate` stays real, because `requests` uses it to let pending work finish before it
  // counts.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  afterUse(() => vi.useRealTimers())
  const before = main.calendar.callsOf('listEvents').length
  const requests = async () => {
    await new Promise(setImmediate)
    return main.calendar.callsOf('listEvents').length - before
  }
  for (let mail = 0; mail < 5; mail++)
    main.calendar.push('onEventsChanged', { action: 'mail', accountEmail: null })
  // The first of the five pushes asks at once. The other four are remembered, and together cause
  // one request after the slow answer.
  expect(await requests()).toBe(1)
  // Ten seconds without an answer neither cancel the request nor start a second one.
  vi.advanceTimersByTime(10_000)
  expect(await requests()).toBe(1)
  slow.resolve()
  await expect.poll(requests).toBe(2)
})

test('a new event appears at once, even if a slow server has not listed it yet', async () => {
  const { calendarService, main, start, titles } = await openWeeks()
  await start()
  const held = main.calendar.holdNext('listEvents')
  const times = { startTime: '2027-03-08T10:00:00Z', endTime: '2027-03-08T11:00:00Z', timezone: 'UTC' }
  // Created in the main process and not through the store, so the store has to learn of it from
  // there.
  await calendarService.createEvent({ platform: 'google', title: 'New', ...times })
  await held.answered
  // Polled before `release`, so the title cannot come from the held answer.
  await expect.poll(titles).toEqual([WEEKS[0], 'New'])
  held.release()
})

test.each(['deletion', 'minute'])('an event that its provider lists late stays until a %s', async end => {
  const { calendar, calendarService, main, start, titles } = await openWeeks()
  await start()
  const shown = Promise.withResolvers<void>()
  // Answers wait for `shown` and then leave out the new event, as a provider would whose list lags
  // behind. From here on, the list itself never contains 'New'.
  main.calendar.intercept('listEvents', async answer => {
    const listed = (await answer()) as IpcResult<CalendarEventList>
    await shown.promise
    if (!listed.success) return listed
    const events = listed.data.events.filter(({ title }) => title !== 'New')
    return { ...listed, data: { ...listed.data, events } }
  })
  const times = { startTime: '2027-03-08T10:00:00Z', endTime: '2027-03-08T11:00:00Z', timezone: 'UTC' }
  const { event, eventId } = await calendarService.createEvent({ platform: 'google', title: 'New', ...times })
  calendar.mergeMutationEvent(event)
  await waitFor('the new event', () => titles().includes('New'))
  shown.resolve()
  await calendar.refresh()
  expect(titles()).toEqual([WEEKS[0], 'New'])
  // Deleting a different event must remove that one alone. The new event stays, although the list
  // still lacks it.
  const other = calendar.events.find(({ title }) => title === WEEKS[0])
  await calendarService.deleteEvent({ platform: 'google', eventId: other?.id ?? '' })
  await calendar.refresh()
  expect(titles()).toEqual(['New'])

  // Two ways to end the waiting: the event is deleted, or 61 seconds pass, after which a list
  // without it is believed.
  if (end === 'deletion') await calendarService.deleteEvent({ platform: 'google', eventId })
  else vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 61_000)
  await calendar.refresh()
  expect(titles()).toEqual([])
})

test.each(['this', 'another'])('a new event of %s window stays until its provider lists it', async maker => {
  const { calendar, calendarService, main, start, goTo, titles } = await openWeeks()
  await start()
  main.calendar.intercept('listEvents', async answer => {
    const listed = (await answer()) as IpcResult<CalendarEventList>
    if (!listed.success) return listed
    const events = listed.data.events.filter(({ title }) => title !== 'New')
    return { ...listed, data: { ...listed.data, events } }
  })
  const times = { startTime: '2027-03-15T10:00:00Z', endTime: '2027-03-15T11:00:00Z', timezone: 'UTC' }
  const { event } = await calendarService.createEvent({ platform: 'google', title: 'New', ...times })
  // In the case 'another', the store is never handed the event, yet it must show it just the same.
  if (maker === 'this') calendar.mergeMutationEvent(event)
  const shown: unknown[] = []
  // Leaves for a week in May and comes back. The event must not appear in May, and must not be
  // lost on return, although both lists of its own week lack it.
  for (const firstDay of [WEEKS[1], '2027-05-02', WEEKS[1]]) {
    await goTo(firstDay)
    await calendar.refresh()
    shown.push(titles())
  }
  expect(shown).toEqual([[WEEKS[1], 'New'], [], [WEEKS[1], 'New']])
})

test('a calendar added on another device appears while the view stays open', async () => {
  const { calendar, main, start } = await openWeeks()
  await start()
  const [known] = calendar.providerCalendars
  if (!known) throw new Error('There is no calendar')
  main.calendar.intercept('listCalendars', () => ({
    success: true,
    data: [known, { ...known, id: 'training', isPrimary: false, isSelected: true, isActuallyOwned: true }],
  }))
  // The calendars were read moments ago, so a quiet refresh does not read them again. With the
  // clock 15 minutes ahead it does, and the events are then requested for the added calendar as
  // well.
  await calendar.refreshQuietly()
  const ids = () => calendar.providerCalendars.map(({ id }) => id)
  expect(ids()).not.toContain('training')
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 15 * 60_000)
  await calendar.refreshQuietly()
  expect(ids()).toContain('training')
  expect(main.calendar.callsOf('listEvents').at(-1)).toMatchObject({
    calendarIds: expect.arrayContaining(['training']),
  })
})

/**
 * Drops the calendars of one platform but still reports success, so only the content shows that
 * the list is incomplete. A failure is passed on as it is.
 */
const withoutOutlook = async (answer: () => unknown) => {
  const listed = (await answer()) as IpcResult<readonly CalendarEntry[]>
  return listed.success
    ? { ...listed, data: listed.data.filter(({ platform }) => platform !== 'outlook') }
    : listed
}

test('an incomplete list of calendars is loaded again after a minute, and then less and less often', async () => {
  const { calendar, main, start } = await openWeeks()
  const answerAgain = main.calendar.intercept('listCalendars', withoutOutlook)
  await start()
  const platforms = () => new Set(calendar.providerCalendars.map(({ platform }) => platform))
  await waitFor('the lists', () => platforms().has('google') && calendar.calendarAccounts.length > 0)
  const now = vi.spyOn(Date, 'now')
  const startedAt = Date.now()
  const readAtMinutes: number[] = []
  // The pauses double: reads happen at minutes 1, 3 and 7, which are 1, 2 and 4 minutes apart. The
  // full list is available from minute 7 on, and minute 8 brings no further read.
  for (let minute = 0; minute <= 8; minute++) {
    if (minute === 7) answerAgain()
    const before = main.calendar.callsOf('listCalendars').length
    now.mockReturnValue(startedAt + minute * 60_000)
    await calendar.refreshQuietly()
    if (main.calendar.callsOf('listCalendars').length > before) readAtMinutes.push(minute)
  }
  expect(readAtMinutes).toEqual([1, 3, 7])
  expect(platforms()).toContain('outlook')
})

test("an account's events are shown and searched even while its calendars cannot be listed", async () => {
  const { calendar, create, main, start, titles } = await openWeeks()
  const times = { startTime: '2027-03-08T12:00:00Z', endTime: '2027-03-08T13:00:00Z' }
  await create({ platform: 'outlook', title: 'Talk', ...times })
  main.calendar.intercept('listCalendars', withoutOutlook)
  await start()
  await waitFor('the accounts', () => calendar.calendarAccounts.length > 0)
  await calendar.refresh()
  expect(titles()).toEqual([WEEKS[0], 'Talk'])
  // The account without listed calendars still has an entry to search in.
  expect(calendar.searchCalendars.map(({ platform }) => platform)).toEqual(['google', 'outlook'])
})

test('after each answer, polling pauses as long as that answer took', async () => {
  const { calendar, main, start } = await openWeeks()
  await start()
  const requests = () => main.calendar.callsOf('listEvents').length
  const now = vi.spyOn(Date, 'now')
  const startedAt = Date.now()
  // Moves the clock during the request, which therefore seems to have taken 8 seconds.
  const stop = main.calendar.intercept('listEvents', answer => {
    now.mockReturnValue(startedAt + 8000)
    return answer()
  })
  now.mockReturnValue(startedAt)
  await calendar.refresh()
  stop()
  const before = requests()
  // The answer came at 8 seconds and took as long, so polling pauses until 16. At 13 seconds
  // nothing is asked, at 16 one request is sent.
  for (const [afterMs, asked] of [
    [5000, 0],
    [8000, 1],
  ] as const) {
    now.mockReturnValue(startedAt + 8000 + afterMs)
    await calendar.refreshQuietly()
    expect(requests() - before).toBe(asked)
  }
})

test('polling continues after the computer slept during a request, and after its clock was set back', async () => {
  const { calendar, main, start } = await openWeeks()
  await start()
  const now = vi.spyOn(Date, 'now')
  const startedAt = Date.now()
  const stop = main.calendar.intercept('listEvents', answer => {
    now.mockReturnValue(startedAt + 8 * HOUR_MS)
    return answer()
  })
  now.mockReturnValue(startedAt)
  await calendar.refresh()
  stop()
  // A pause as long as the answer would last 8 hours here, yet two minutes after it a poll asks
  // again. The second time lies an hour before that answer, and a negative waiting time must not
  // stop polling either.
  for (const time of [8 * HOUR_MS + 120_000, 7 * HOUR_MS]) {
    const before = main.calendar.callsOf('listEvents').length
    now.mockReturnValue(startedAt + time)
    await calendar.refreshQuietly()
    expect(main.calendar.callsOf('listEvents')).toHaveLength(before + 1)
  }
})
