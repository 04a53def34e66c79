/*
 * Connects subscriptions, a feed and a CalDAV server from the sample data, to the calendar store
 * and follows them through hiding, removal, polling, refusals and sign-out. `openSources` opens a
 * week and adds two readers, one for the titles on screen and one for the polls sent. Where the
 * order of answers matters, a test holds one with `holdNext`, acts in the meantime and then
 * releases it. Tests of background work use `expect.poll`, because no promise tells when that work
 * is done.
 */
import { expect, test, vi } from 'vitest'
import { calendarServerPasswords } from '#local-backend/calendar/sources.ts'
import { SAMPLE_CALENDAR_SERVERS, SAMPLE_FEED } from '#local-backend/sample/calendars/sources.ts'
import type { SourceConnectParams } from '#shared/types/calendar-accounts.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openWeek } from '#tests/support/store/open-calendar.ts'

const FEED: SourceConnectParams = {
  kind: 'ics',
  url: `https://${SAMPLE_FEED.host}${SAMPLE_FEED.path}`,
  displayName: null,
  username: null,
  password: null,
  providerId: null,
}
const [, CLUB] = SAMPLE_CALENDAR_SERVERS
/**
 * Takes the fields that stay null from the feed and replaces the rest with the login of the second
 * sample server.
 */
const CLUB_LOGIN: SourceConnectParams = {
  ...FEED,
  kind: 'caldav',
  url: `https://${CLUB?.host}/`,
  username: CLUB?.username ?? '',
  password: CLUB?.password ?? '',
}

const openSources = async () => {
  const opened = await openWeek()
  const { calendar, main } = opened
  return {
    ...opened,
    // Each title counts once however many events bear it, and sorting makes the result independent
    // of their order.
    titles: () => [...new Set(calendar.visibleEvents.map(({ title }) => title))].sort(),
    // One entry for each request, namely the id of the subscription that was to be read anew.
    polls: () => main.calendar.callsOf('refreshSource'),
  }
}

test("a subscription's events appear at once, except those of hidden calendars, and disappear with it", async () => {
  const { calendar, main, titles } = await openSources()
  const { sourceId } = await calendar.connectCalendarSource(CLUB_LOGIN)
  await calendar.connectCalendarSource(FEED)
  expect(titles()).toEqual(['Early row', 'Market on the quay'])
  const training = calendar.calendarSources.find(source => source.sourceId === sourceId)?.calendars[0]
  await calendar.setCalendarSourceEnabled(sourceId, training?.calendarId ?? '', false)
  expect(titles()).toEqual(['Market on the quay'])
  expect(calendar.calendarSources[0]?.calendars[0]?.enabled).toBe(false)

  // This list still contains the feed. It is answered before the removal starts and delivered
  // while the removal is running.
  const oldList = main.calendar.holdNext('listSources')
  const polled = calendar.refreshCalendarSources()
  await oldList.answered
  // Keeps the removal from finishing, so that the state halfway through can be checked.
  const held = main.calendar.holdNext('listAccounts')
  const removal = calendar.removeCalendarSource(SAMPLE_FEED.sourceId)
  // The mark is set before the first wait inside the removal, so it is there as soon as the call
  // returns.
  expect([...calendar.calendarSourceBusy]).toEqual([[SAMPLE_FEED.sourceId, 'deleting']])
  await held.answered
  oldList.release()
  await polled
  // The late list must not bring the removed feed back.
  expect(calendar.calendarSources.map(source => source.sourceId)).toEqual([sourceId])
  held.release()
  await removal
  expect([titles(), calendar.calendarSourceBusy.size]).toEqual([[], 0])
})

test('a hidden calendar of a subscription that a reminder has shown can be hidden again', async () => {
  const { calendar, titles } = await openSources()
  const { sourceId: accountId, calendars } = await calendar.connectCalendarSource(CLUB_LOGIN)
  const calendarId = calendars[0]?.calendarId ?? ''
  // Used twice: the second call must work although the calendar was shown again by another route
  // than `setCalendarSourceEnabled`.
  const hide = () => calendar.setCalendarSourceEnabled(accountId, calendarId, false)
  await hide()
  // Returns before the calendar is shown, hence the polling on the next line.
  calendar.showCalendarOf(exampleEvent({ source: 'caldav', accountId, calendarId }))
  await expect.poll(titles).toEqual(['Early row'])
  expect(calendar.calendarSources[0]?.calendars[0]?.enabled).toBe(true)
  await hide()
  expect(titles()).toEqual([])
})

test('the device stores the next months of a subscription as soon as it is added or shown again', async () => {
  const inDays = (days: number) => new Date(Date.now() + days * 24 * 60 * 60 * 1000).toISOString()
  // Two weeks that begin 120 days from now, far outside the week on screen. Only the background
  // sync can have stored events for them.
  const later = { start: inDays(120), end: inDays(134), timezone: 'UTC' }
  const { calendar, calendarService, calendarSync, create } = await openSources()
  // Day 125 lies between 120 and 134. The lecture shows that the first sync has come this far
  // before a subscription is added.
  await create({ title: 'Lecture', startTime: inDays(125), endTime: inDays(125) })
  const titles = async () =>
    [...new Set((await calendarService.listCached(later)).events.map(({ title }) => title))].sort()
  calendarSync.start()
  // Stops the sync after the test, also when an expectation fails.
  afterUse(() => calendarSync.stop())
  await expect.poll(titles).toEqual(['Lecture'])

  const { sourceId, calendars } = await calendar.connectCalendarSource(CLUB_LOGIN)
  await expect.poll(titles).toEqual(['Early row', 'Lecture'])
  // Hiding must take the events off the device, and showing must store them again. The lecture
  // stays in both cases.
  for (const isShown of [false, true]) {
    await calendar.setCalendarSourceEnabled(sourceId, calendars[0]?.calendarId ?? '', isShown)
    await expect.poll(titles).toEqual(isShown ? ['Early row', 'Lecture'] : ['Lecture'])
  }
})

test('a subscription counts as a connected calendar even if the accounts cannot be read', async () => {
  const { calendar, main } = await openSources()
  const failure = { success: false, error: { message: 'HTTP 500' } } as const
  // Only the subscription itself can now make the calendar count as connected.
  main.calendar.intercept('listAccounts', async () => failure)
  await calendar.connectCalendarSource(FEED)
  expect(calendar.sourcesConnected).toBe(true)
})

test("a refusal has the server's own message", async () => {
  const { calendar, main } = await openSources()
  const { sourceId } = await calendar.connectCalendarSource(CLUB_LOGIN)
  const wrong = { ...CLUB_LOGIN, password: 'wrong' }
  const refusal = 'The username or password was refused'
  await expect(calendar.connectCalendarSource(wrong)).rejects.toThrow(refusal)
  await expect(calendar.reconnectCalendarSource(sourceId, { password: 'wrong' })).rejects.toThrow(refusal)
  await expect(calendar.refreshCalendarSource('gone')).rejects.toThrow('This subscription was not found')
  await expect(calendar.removeCalendarSource('gone')).rejects.toThrow('This subscription was not found')
  // The mark for a running operation is cleared after failures too.
  expect(calendar.calendarSourceBusy.size).toBe(0)

  const answer = (message: string) => async () => ({ success: false, error: { message } })
  main.calendar.intercept('updateSource', answer(''))
  const hiding = calendar.setCalendarSourceEnabled(sourceId, 'training', false)
  await expect(hiding).rejects.toThrow('Could not update that calendar')
  // This one message means that the search found nothing, which is a result and gives null. Other
  // failures, like the one below, are thrown.
  main.calendar.intercept('discoverSource', answer('discoverCalendarSource returned no usable endpoint'))
  expect(await calendar.discoverCalendarSource('nowhere.example')).toBeNull()
  main.calendar.intercept('discoverSource', answer('The host could not be reached'))
  await expect(calendar.discoverCalendarSource('nowhere.example')).rejects.toThrow('could not be reached')
})

test('a refused refresh shows at once that the password is no longer valid', async () => {
  const { calendar, world } = await openSources()
  const { sourceId } = await calendar.connectCalendarSource(CLUB_LOGIN)
  // Changes the password on the server alone, so that the login kept for the subscription no
  // longer fits.
  world.backend.store.of(calendarServerPasswords).set(sourceId, 'changed there')
  await expect(calendar.refreshCalendarSource(sourceId)).rejects.toThrow('was refused')
  // The new status may arrive only after the refresh has been rejected.
  await expect.poll(() => calendar.calendarSources[0]?.status).toBe('auth_failed')
})

test('a CalDAV server is polled once a minute while the calendar is visible, a feed never', async () => {
  const { calendar, main, polls } = await openSources()
  // Only the date is faked. Real timers keep running, so that requests can still be answered.
  vi.useFakeTimers({ toFake: ['Date'] })
  try {
    await calendar.connectCalendarSource(FEED)
    const { sourceId } = await calendar.connectCalendarSource(CLUB_LOGIN)
    const lists = () => main.calendar.callsOf('listSources').length
    // Moves the clock and then does one quiet refresh, which decides by the new time whether a
    // poll is due.
    const wait = async (seconds: number) => {
      vi.setSystemTime(Date.now() + seconds * 1000)
      await calendar.refreshQuietly()
    }
    await wait(58)
    expect(polls()).toEqual([])
    const listed = lists()
    // 58 and 3 seconds make 61, more than a minute since the connection. Only the CalDAV server is
    // asked, not the feed.
    await wait(3)
    expect(polls()).toEqual([sourceId])
    await wait(58)
    // 58 seconds after the last poll, none is due. Over the last two waits the list was read once.
    expect([polls(), lists()]).toEqual([[sourceId], listed + 1])

    // Now this clock is behind the server's.
    await wait(-3600)
    // With the clock an hour back, the last poll seems to lie in the future. The server is polled
    // at once instead of an hour later.
    expect(polls()).toHaveLength(2)
    await wait(58)

    const held = main.calendar.holdNext('refreshSource')
    // Again 61 seconds after a poll, so the third one goes out and stays under way.
    const slow = wait(3)
    await held.answered
    // Another minute passes, but no second poll starts while the first has no answer: the count
    // stays at three.
    await wait(61)
    expect(polls()).toHaveLength(3)
    main.signOut()
    // Counted after the sign-out. The answer that arrives next must lead to no reading of
    // subscriptions or events.
    const requests = [lists(), main.calendar.callsOf('listEvents').length]
    held.release()
    await slow
    expect([lists(), main.calendar.callsOf('listEvents').length]).toEqual(requests)
    expect(calendar.calendarSources).toEqual([])
  } finally {
    // Restores the real clock even after a failure, as later tests in this process would otherwise
    // run with a false date.
    vi.useRealTimers()
  }
})

test('a subscription created after the sign-out is not shown to the next user', async () => {
  const { calendar, main } = await openSources()
  const held = main.calendar.holdNext('connectSource')
  const late = calendar.connectCalendarSource(FEED)
  await held.answered
  // The server has already created the subscription at this point, but the store has not heard of
  // it.
  main.signOut()
  const requests = main.calendar.callsOf('listSources').length
  held.release()
  // The caller still gets the result, while the store stays empty and does not ask for the list.
  expect(await late).toMatchObject({ kind: 'ics' })
  expect([calendar.calendarSources, main.calendar.callsOf('listSources').length]).toEqual([[], requests])
})
