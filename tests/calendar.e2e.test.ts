/*
 * Checks the copy of the calendar that the app keeps on the device: how it is filled in the
 * background, searched, changed, read without a backend and emptied. The tests compare three
 * sources, namely the requests that the backend has recorded, the app's log, and what the page
 * reads through the bridge. Held answers create the critical moments, such as a mailbox that is
 * removed while its events are on their way.
 */
import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import type { CalendarSearchParams } from '#shared/types/calendar-event.ts'
import { startApp } from './support/app/start-app.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const EVENTS = 'GET /api/ai-calendar/events'
const HOUR_MS = 60 * 60 * 1000
const WINDOWS = 7

test('half a year before and after today is fetched in the background, lets the user go first, and stays on the device', async () => {
  const browser = createUserBrowser()
  const app = await startApp({
    environment: browser.environment,
    sample: { messagesPerMailbox: 5, isLifelike: true },
  })
  const { faults, requests } = app.backend
  // This answer never comes, so the pass below has to complete although one request for events
  // hangs.
  faults.plan(EVENTS, { heldUntil: new Promise(() => {}) })
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, 'Mara Ellison')
  await app.page().getByRole('button', { name: 'Calendar', exact: true }).click()
  await app.page().getByRole('button', { name: 'Next week', exact: true }).click()

  // waitFor repeats the check until it gives something other than false, and then returns that
  // value: the list of windows.
  const pass = await waitFor('half a year to both sides', () => {
    const spans = requests.to(EVENTS).map(({ query }) => [query.get('start') ?? '', query.get('end') ?? ''])
    // Requests for the visible week end a millisecond before the next day, so they can be left out.
    const inBackground = spans.filter(([, end]) => !end?.endsWith('.999Z')) as [string, string][]
    // Keying by start counts a window once, even if it was requested again. ISO times in UTC sort
    // as text in the order of time, so the entries run from the oldest window to the newest.
    const ends = new Map(inBackground.toSorted(([one], [other]) => one.localeCompare(other)))
    return ends.size === WINDOWS && [...ends]
  })
  // Each window must begin exactly where the one before ends, without gap or overlap. For 7
  // windows this compares 6 joints.
  expect(pass.slice(1).map(([start]) => start)).toEqual(pass.slice(0, -1).map(([, end]) => end))
  const now = new Date().toISOString()
  // The start belongs to the window and the end does not, so a moment on a joint falls into just
  // one window.
  const [start, end] = pass.find(([from, to]) => from <= now && now < to) ?? ['', '']
  const window = { start, end, timezone: 'UTC' }

  // Reads a week from the device and searches it there. An empty query stands for the title of the
  // first stored event; the query used is returned, so that later calls can repeat the same
  // search.
  const readDevice = (query: string) =>
    app.page().evaluate(
      async ([week, text]) => {
        const { calendar } = vedovudBridge
        const cached = await calendar.listEventsCached(week)
        const events = cached.success ? cached.data.events : []
        // The search needs both ids for a scope, so events that lack one of them add none.
        const scopes = events.flatMap(({ accountId, calendarId }) =>
          accountId && calendarId ? [{ accountId, calendarId }] : [],
        )
        const search: CalendarSearchParams = { ...week, query: text || (events[0]?.title ?? ''), scopes }
        const found = await calendar.searchEventsLocal(search)
        return { events, query: search.query, hits: found.success ? found.data.events : found.error }
      },
      [window, query] as const,
    )
  // Looks for the background fetch in the log, because the window also stores this week, but only the visible
  // calendars.
  const isStored = new RegExp(`bg_refresh_done .*start:${start}`)
  await waitFor('this week on the device', () => isStored.test(app.process().output()))
  const online = await readDevice('')
  expect(online.events.length).toBeGreaterThan(3)
  // Search hits come without description and attendees, so both are taken out before the
  // comparison.
  const { description, attendees, ...found } = online.events[0] ?? {}
  expect(online.hits).toContainEqual(found)

  // Takes a plain event that can be moved: one with a time of day, outside any series, in a
  // calendar that allows changes.
  const meeting = online.events.find(
    ({ allDay, capabilities, recurring }) => !allDay && !recurring && capabilities?.canEdit,
  )
  // Three to four hours after the start of the window keeps the moved event inside the range that
  // is read again below.
  const startTime = new Date(Date.parse(start) + 3 * HOUR_MS).toISOString()
  const endTime = new Date(Date.parse(start) + 4 * HOUR_MS).toISOString()
  const change = {
    eventId: meeting?.id ?? '',
    platform: meeting?.source ?? '',
    timezone: 'UTC',
    startTime,
    endTime,
  }
  const moved = await app.page().evaluate(update => vedovudBridge.calendar.updateEvent(update), change)
  expect(moved).toMatchObject({ success: true, data: { event: { startTime } } })
  const changed = await readDevice(online.query)
  expect(changed.events).toContainEqual(expect.objectContaining({ id: meeting?.id, startTime, endTime }))

  await app.process().quit()
  // With the backend closed, the restarted app can answer only from the device, including the
  // change made before.
  await app.backend.close()
  await app.startAgain()
  expect(await readDevice(online.query)).toEqual(changed)
})

test('removing a mailbox removes its events, also one that is just arriving, and an emptied cache is filled again', async () => {
  const browser = createUserBrowser()
  const app = await startApp({
    environment: browser.environment,
    sample: { messagesPerMailbox: 1, isLifelike: true },
  })
  const { faults, requests, store } = app.backend
  const { accountId, owner } = store.of(mailboxes).of('gmail')
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, 'Mara Ellison')
  // These 200 days touch at least 7 calendar months, so the demand for more than 5 below leaves
  // room for a month without events.
  const [start = '', end = ''] = [-100, 100].map(days =>
    new Date(Date.now() + days * 24 * HOUR_MS).toISOString(),
  )
  const window = { start, end, timezone: 'UTC' }
  const listCached = async () => {
    const kept = await app.page().evaluate(asked => vedovudBridge.calendar.listEventsCached(asked), window)
    return kept.success ? kept.data.events : []
  }
  // Counts different months by the first seven characters of the start, such as "2030-04".
  const months = (events: Awaited<ReturnType<typeof listCached>>) =>
    new Set(events.map(({ startTime }) => startTime.slice(0, 7))).size
  const filled = await waitFor('months on the device', async () => {
    const events = await listCached()
    return months(events) > 5 && events
  })
  expect(filled.map(event => event.accountId)).toContain(accountId)

  const answer = Promise.withResolvers<void>()
  const before = requests.to(EVENTS).length
  faults.plan(EVENTS, { heldUntil: answer.promise }, 99)
  // The reading is not awaited yet, because its answer is held until the mailbox is gone.
  const reading = app.page().evaluate(asked => vedovudBridge.calendar.listEvents(asked), window)
  // The removal must happen while the question is under way. Removing the mailbox earlier would
  // not test a late answer.
  await waitFor('the question for events', () => requests.to(EVENTS).length > before)
  const removal = { email: owner.address, platform: 'gmail' }
  await app.page().evaluate(asked => vedovudBridge.mail.removeAccount(asked), removal)
  answer.resolve()
  expect(await reading).toMatchObject({ success: false })
  // The answer that arrived after the removal must not bring the events of this mailbox back into
  // the cache.
  expect((await listCached()).map(event => event.accountId)).not.toContain(accountId)

  await app.page().evaluate(() => vedovudBridge.cache.clearLocal())
  // The promise of the plan is already resolved, so requests it still catches are no longer
  // delayed and the cache can fill up.
  await waitFor('the months again', async () => months(await listCached()) > 5)
})
