// Calendars that are shown beside the user's own events.

import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { SAMPLE_CALENDAR_SERVERS, SAMPLE_FEED } from '#local-backend/sample/calendars/sources.ts'
import { ELIF, GRACE, JONAS } from '#local-backend/sample/recent/people.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const HOLIDAYS = 'GET /holidays/PublicHolidays/{year}/{country}'
const COLLEAGUE = 'GET /api/ai-calendar/colleagues/events'
const SHARE = 'POST /api/ai-calendar/sharing/permissions'

const openCalendar = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5, isLifelike: true })
  const { app } = screen
  await screen.signIn()
  // Evaluates an expression on the calendar's Pinia store inside the page. The result goes through
  // JSON to leave a plain copy without Vue's proxies, and undefined becomes null first, because
  // JSON.parse cannot read it. The expression is awaited, so an action that rejects makes this
  // call reject too.
  const read = <Value>(expression: string): Promise<Value> =>
    app.page().evaluate(`(async () => {
      const { $pinia } = document.querySelector('#app').__vue_app__.config.globalProperties
      const calendar = $pinia._s.get('calendar')
      return JSON.parse(JSON.stringify((await calendar.${expression}) ?? null))
    })()`)
  const goTo = (mode: string) => app.page().getByRole('button', { name: mode, exact: true }).click()
  const chips = (title: string) => app.page().locator('[data-event-id]', { hasText: title })
  await goTo('Calendar')
  // The empty text matches every event, so this waits until something is shown at all.
  await chips('').first().waitFor()
  return {
    ...screen,
    read,
    /** Calls an action of the calendar's store. */
    call: (action: string, ...args: readonly unknown[]) =>
      read(`${action}(${args.map(value => JSON.stringify(value)).join()})`),
    goTo,
    chips,
    emails: () => read('colleagueOverlays.map(({ email }) => email)'),
  }
}

test("colleagues' events, holidays and a feed show beside the user's events, and cannot be moved", async () => {
  const { app, read, call, goTo, chips, emails } = await openCalendar()
  await app.page().getByRole('button', { name: 'Add other people’s calendars' }).click()
  const dialog = app.page().getByRole('dialog', { name: 'Add other people’s calendars' })
  await dialog.getByRole('combobox').click()
  // Mixes a comma and a semicolon between the addresses, and adds one that belongs to nobody.
  await app.page().keyboard.type(`${ELIF.address}, ${GRACE.address}; nobody@x.example`)
  await dialog.getByTitle(GRACE.address).waitFor()
  await dialog.getByRole('button', { name: 'Add', exact: true }).click()
  await app.page().getByRole('combobox', { name: 'Look up a person' }).fill('jonas')
  await app.page().getByRole('option', { name: JONAS.name }).click()
  // Gives one word per person in the order they were added: Elif's calendar is readable, Grace's
  // is forbidden, the third address is unknown, and Jonas shows only when he is busy.
  await expect
    .poll(() => read('colleagueOverlays.map(({ viewType, errorCode }) => viewType ?? errorCode)'))
    .toEqual(['full', 'colleague_calendar_forbidden', 'colleague_not_found', 'free_busy'])
  await app.page().getByTitle('Jonas Lindqvist is busy · Preview').first().waitFor()

  const desk = chips('Desk time, no calls').first()
  await desk.hover()
  // Measured after the hover, which may scroll the event into view. Measured earlier, the place
  // could be out of date.
  const place = await desk.boundingBox()
  const { mouse } = app.page()
  await mouse.down()
  await mouse.move((place?.x ?? 0) + 20, (place?.y ?? 0) + 200, { steps: 4 })
  // Looked for while the button is still down, since after the release a drag would be over in any
  // case.
  expect(await app.page().locator('.is-dragging').count()).toBe(0)
  await mouse.up()
  expect(await desk.boundingBox()).toEqual(place)
  await call('setViewMode', 'month')
  for (const title of ['Desk time, no calls', 'Busy'])
    await app.page().locator('.band', { hasText: title }).first().waitFor()
  await call('setViewMode', 'week')

  await goTo('Mail')
  await goTo('Calendar')
  // Jonas was only looked up and not added in the dialog, so he is gone after leaving the
  // calendar. The other three stay, even those whose calendars could not be read.
  expect(await emails()).toEqual([ELIF.address, GRACE.address, 'nobody@x.example'])
  const stored = await app.page().evaluate(() => JSON.stringify(localStorage))
  expect(stored).toContain(ELIF.address)
  // Looks through the whole local storage, so a person who was just looked up must have left no
  // trace under any key.
  expect(stored).not.toContain(JONAS.address)

  const feed = { kind: 'ics', url: `https://${SAMPLE_FEED.host}${SAMPLE_FEED.path}` }
  const unknown = call('connectCalendarSource', { ...feed, url: 'https://nowhere.example/a.ics' })
  // The failure must come back from the action itself, with words that can be shown to the user.
  await expect(unknown).rejects.toThrow('The server could not be reached')
  await call('connectCalendarSource', feed)
  await chips('Market on the quay').first().waitFor()

  await app.page().getByRole('button', { name: 'Add the holidays of a country' }).click()
  await app.page().getByRole('option', { name: 'Germany' }).click()
  const thisYear = new Date().getFullYear()
  // Two years are enough to choose from: New Year's Day moves on by one or two weekdays a year, so
  // it cannot be a Sunday twice in a row.
  const newYear = [thisYear + 1, thisYear + 2]
    .map(year => Temporal.PlainDate.from({ year, month: 1, day: 1 }))
    // The chosen week must be within one year.
    .find(({ dayOfWeek }) => dayOfWeek !== 7)
  // Goes back and forth around New Year, ending on it. For 1 January 2027 the days are 1 January,
  // 8 January, 1 January, 25 December 2026 and 1 January again, so both years are needed
  // repeatedly.
  for (const days of [0, 7, 0, -7, 0]) {
    const { year, month, day } = newYear?.add({ days }) ?? {}
    await call('goToWeekOf', year, month, day)
  }
  await chips('Neujahr').waitFor()
  // The year is the last part but one of the path: /holidays/PublicHolidays/2027/DE gives 2027.
  const years = app.backend.requests.to(HOLIDAYS).map(({ path }) => Number(path.split('/').at(-2)))
  expect(years).toEqual(expect.arrayContaining([newYear?.year, newYear?.subtract({ days: 1 }).year]))
  // Equal sizes mean that no year was asked for twice, despite the repeated visits.
  expect(new Set(years).size).toBe(years.length)

  await app.process().quit()
  await app.startAgain()
  await goTo('Calendar')
  // Neither the colleague nor the feed is added again, so both must have been kept over the
  // restart.
  await chips('Desk time, no calls').first().waitFor()
  await chips('Market on the quay').first().waitFor()
})

test('a calendar that another device has subscribed to takes new events', async () => {
  const { app, call, chips } = await openCalendar()
  // Shows some days from today on, because a new event begins at the next full hour, which can be tomorrow.
  await call('setDaysShown', 3)
  const { host = '', username = '', password = '' } = SAMPLE_CALENDAR_SERVERS[1] ?? {}
  const server = { url: `https://${host}/`, username, password, displayName: null, providerId: null }
  // Calls the bridge directly and not the store's connectCalendarSource, so the open calendar is
  // not the one that asked for the new source.
  await app
    .page()
    .evaluate(login => vedovudBridge.calendar.connectSource({ kind: 'caldav', ...login }), server)
  const card = app.page().getByRole('dialog', { name: 'New event' })
  await app.page().getByRole('button', { name: 'New event' }).click()
  await card.getByRole('button', { name: 'Calendar', exact: true }).click()
  await app.page().getByRole('menuitemradio', { name: 'Training' }).click()
  await card.getByRole('textbox', { name: 'Title' }).fill('Wash the boats')
  await card.getByRole('button', { name: 'Create event' }).click()
  // The chip's source tells that the event went into the subscribed calendar and not into one of
  // the user's mailboxes.
  await expect.poll(() => chips('Wash the boats').getAttribute('data-event-source')).toBe('caldav')
})

test('a late answer changes neither the list of another account nor that of the next user', async () => {
  const { app, browser, read, call, chips, emails } = await openCalendar()
  const { faults, requests, store } = app.backend
  const [outlook, gmail] = (['outlook', 'gmail'] as const).map(
    provider => store.of(mailboxes).of(provider).owner.address,
  )
  const people = () => read('sharingPermissions.map(({ email }) => email)')
  const sharing = Promise.withResolvers<void>()
  await call('loadSharingPermissions', outlook)
  faults.plan(SHARE, { heldUntil: sharing.promise })
  // Not awaited here: the call ends only once its held answer is released below, and waiting now
  // would block the test for good.
  const share = call('shareCalendarWith', 'nina@example.com', 'read')
  // The request must have reached the backend before the account changes, or there would be no
  // late answer to test.
  await expect.poll(() => requests.to(SHARE).length).toBe(1)
  await call('loadSharingPermissions', gmail)
  const own = await people()
  sharing.resolve()
  // The late answer arrives while Gmail's list is shown. The share ends without an error, and that
  // list stays as it was.
  expect([await share, await people()]).toEqual([null, own])
  await call('loadSharingPermissions', outlook)
  // Loading Outlook's list again shows that the share did take effect on the server and was only
  // kept out of the wrong list.
  expect(await people()).toContain('nina@example.com')

  const answer = Promise.withResolvers<void>()
  faults.plan(COLLEAGUE, { heldUntil: answer.promise })
  // Can be awaited although the answer is held, because adding a person does not wait for that
  // person's events.
  await call('addColleague', ELIF.address)
  await expect.poll(() => requests.to(COLLEAGUE).length).toBe(1)
  // Signs out while the colleague's events are still on their way, and releases them only when
  // that user is gone.
  await app.page().evaluate(() => vedovudBridge.auth.logout())
  answer.resolve()
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, 'Mara Ellison')
  await chips('').first().waitFor()
  // Both lists start empty for the next sign-in, so neither the added colleague nor the released
  // answer has been carried over.
  expect([await emails(), await people()]).toEqual([[], []])
  // Another colleague can still be added and shown, so the interrupted request has not blocked
  // later ones.
  await call('addColleague', JONAS.address)
  await chips('Busy').first().waitFor()
})
