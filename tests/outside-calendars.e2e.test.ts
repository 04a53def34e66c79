// Calendars that belong neither to Gmail nor to Outlook.

import { expect, test } from 'vitest'
import { calendarServerPasswords } from '#local-backend/calendar/sources.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { MAILBOX_CALENDAR_SERVER, SAMPLE_FEED } from '#local-backend/sample/calendars/sources.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import type { SourceConnectParams } from '#shared/types/calendar-accounts.ts'
import type { CalendarSearchParams } from '#shared/types/calendar-event.ts'
import { startApp } from './support/app/start-app.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'
import { waitFor } from './support/wait-for.ts'
import { findSecrets, readFiles } from './support/written-texts.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const SNAPSHOT = 'POST /api/vu-zodar/mailbox/imap-smtp/accounts/{accountId}/calendar/changes'
const CONNECT = 'POST /api/ai-calendar/sources'
const CREDENTIALS = 'POST /api/ai-calendar/sources/{id}/credentials'
const DAY_MS = 24 * 60 * 60 * 1000
const TITLE = 'Chimney sweep'

const daysFromNow = (days: number): string => new Date(Date.now() + days * DAY_MS).toISOString()
/**
 * Computed once when the module loads, so that reads without a window of their own ask for exactly
 * the same span and can be compared.
 */
const WINDOW = { start: daysFromNow(-7), end: daysFromNow(14), timezone: 'UTC' }

const { host, username, password, sourceId } = MAILBOX_CALENDAR_SERVER
/**
 * The sample's IMAP mailbox has its calendar on this same server. Connected by hand, it could
 * therefore show twice, and the first test expects its events under the source alone.
 */
const account: SourceConnectParams = {
  kind: 'caldav',
  url: `https://${host}/`,
  displayName: null,
  username,
  password,
  providerId: null,
}

const openSignedIn = async () => {
  const browser = createUserBrowser()
  const app = await startApp({
    environment: browser.environment,
    sample: { messagesPerMailbox: 1, isLifelike: true },
  })
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, 'Mara Ellison')
  await app.page().getByRole('button', { name: 'Calendar', exact: true }).waitFor()
  const listEvents = (window = WINDOW) =>
    app.page().evaluate(async asked => vedovudBridge.calendar.listEvents(asked), window)
  /** Lists all events. Repeated if the window reads its own week meanwhile, which cancels other reads. */
  const listAll = (window = WINDOW) =>
    waitFor('the events', async () => {
      const listed = await listEvents(window)
      // A failed read gives false and is repeated. An empty list is truthy and ends the wait,
      // which lets listSweeps report that nothing is left.
      return listed.success && listed.data.events
    })
  const listSweeps = async () => (await listAll()).filter(({ title }) => title === TITLE)
  return { app, listEvents, listAll, listSweeps }
}

test('the calendar of an IMAP mailbox shows once beside the others, and is removed with the mailbox', async () => {
  const { app, listEvents, listAll, listSweeps } = await openSignedIn()
  const { faults, requests, store } = app.backend
  const { accountId, owner } = store.of(mailboxes).of('imap')

  const [sweep, ...more] = await waitFor('the events of the mailbox', async () => {
    const found = await listSweeps()
    // Here an empty list does not end the wait, because the events of the mailbox may arrive later
    // than those of other calendars.
    return found.length > 0 && found
  })
  expect(more).toEqual([])
  expect(sweep).toMatchObject({ source: 'caldav', accountId, readOnly: true })
  const search: CalendarSearchParams = {
    ...WINDOW,
    query: 'chimney',
    scopes: [{ accountId, calendarId: sweep?.calendarId ?? '' }],
  }
  // Searches on the device and through the backend. A failed search gives its error in place of
  // the ids, so the comparison below shows the reason.
  const hits = await app.page().evaluate(async asked => {
    const { calendar } = vedovudBridge
    const answers = [await calendar.searchEventsLocal(asked), await calendar.searchEvents(asked)]
    return answers.map(answer => (answer.success ? answer.data.events.map(({ id }) => id) : answer.error))
  }, search)
  expect(hits).toEqual([[sweep?.id], [sweep?.id]])

  // After the restart the device knows the mailbox, but not yet its provider.
  await app.process().quit()
  await app.startAgain()
  // Read from the cache before anything is listed again, so the event must have outlived the
  // restart on the device.
  const cached = await app.page().evaluate(asked => vedovudBridge.calendar.listEventsCached(asked), WINDOW)
  expect(cached).toMatchObject({ data: { events: expect.arrayContaining([sweep]) } })
  expect(await listSweeps()).toEqual([sweep])

  // Only the mailbox's calendar does not go back that far.
  const long = await listAll({ ...WINDOW, start: daysFromNow(-731) })
  // listAll returns only a read that succeeded, so the limit of one calendar must not spoil the
  // answer for the others.
  const sources = new Set(long.map(({ source }) => source))
  expect([...sources]).toEqual(expect.arrayContaining(['google', 'outlook']))

  // Plans as many as 99 failures, because listAll may repeat its read and the window reads too.
  // The returned function ends the outage early.
  const endOutage = faults.plan(SNAPSHOT, { answer: { status: 502 } }, 99)
  expect(await listSweeps()).toEqual([sweep])
  endOutage()

  // The device deletes at once what no longer shows, because no later answer would do so.
  const listCachedAccounts = async () => {
    const kept = await app.page().evaluate(asked => vedovudBridge.calendar.listEventsCached(asked), WINDOW)
    // A cached read that fails gives an empty set, on which untilCached goes on waiting.
    return new Set(kept.success ? kept.data.events.map(event => event.accountId) : [])
  }
  /** Waits for the cached events. A read that was cancelled by the window's own does not change the cache. */
  const untilCached = (wantedId: string) =>
    waitFor(`the events of ${wantedId} on the device`, async () => {
      await listAll()
      return (await listCachedAccounts()).has(wantedId)
    })
  // Without this wait the check after connecting could pass merely because the events had never
  // reached the cache.
  await untilCached(accountId)
  await app.page().evaluate(asked => vedovudBridge.calendar.connectSource(asked), account)
  // Looks at the cache before the next listing, so that connecting itself must have removed the
  // mailbox's events.
  expect(await listCachedAccounts()).not.toContain(accountId)
  // The same event now belongs to the source and can be changed, while the mailbox offered it as
  // read-only.
  expect(await listSweeps()).toMatchObject([{ accountId: sourceId, readOnly: false }])
  await untilCached(sourceId)
  await app.page().evaluate(id => vedovudBridge.calendar.deleteSource(id), sourceId)
  expect(await listCachedAccounts()).not.toContain(sourceId)
  // With the source gone, the mailbox's calendar shows again, with the same event as at the start.
  expect(await listSweeps()).toEqual([sweep])

  const answer = Promise.withResolvers<void>()
  // Counts the earlier requests, so that the wait below ends with a new one and not with one from
  // before.
  const before = requests.to(SNAPSHOT).length
  faults.plan(SNAPSHOT, { heldUntil: answer.promise }, 9)
  // Not awaited, because the mailbox has to be removed while this read is still under way.
  const reading = listEvents()
  await waitFor('the read of the calendar', () => requests.to(SNAPSHOT).length > before)
  const removal = { email: owner.address, platform: 'imap' }
  const removed = await app.page().evaluate(asked => vedovudBridge.mail.removeAccount(asked), removal)
  expect(removed).toMatchObject({ success: true })
  answer.resolve()
  // The held answer arrives after the removal. The read must fail and not bring back events of a
  // mailbox that is gone.
  expect(await reading).toMatchObject({ success: false })
  expect(await listSweeps()).toEqual([])
})

test('each subscription is requested once, and its secrets are in no file and no usage event', async () => {
  const { app, listSweeps } = await openSignedIn()
  const { faults, requests, store, trackedEvents } = app.backend
  const passwords = store.of(calendarServerPasswords)
  // The first three are passwords, taken by position in the next line. The path of the feed counts
  // as a secret too, because it must not be found in the files either.
  const secrets = ['soot and ashes', 'a wild guess', 'brush and ladder', SAMPLE_FEED.path]
  const [first = '', wrong = '', second = ''] = secrets
  // Sets the password that the calendar server accepts from now on.
  passwords.set(sourceId, first)
  const connect = (source: SourceConnectParams) =>
    app.page().evaluate(asked => vedovudBridge.calendar.connectSource(asked), source)
  const reconnect = (typed: string) =>
    app
      .page()
      .evaluate(([id, secret]) => vedovudBridge.calendar.replaceSourceCredentials(id, { password: secret }), [
        sourceId,
        typed,
      ] as const)

  faults.plan(CONNECT, { drop: 'before-effect' })
  expect(await connect({ ...account, password: first })).toMatchObject({ success: false })
  // The lost request is not repeated by itself, since a single one was counted.
  expect(requests.to(CONNECT)).toHaveLength(1)
  expect(await connect({ ...account, password: wrong })).toMatchObject({ error: { code: 'auth_failed' } })
  expect(await connect({ ...account, password: first })).toMatchObject({ data: { status: 'active' } })
  const feed = { ...account, kind: 'ics', url: `https://${SAMPLE_FEED.host}${SAMPLE_FEED.path}` } as const
  expect(await connect(feed)).toMatchObject({ data: { kind: 'ics' } })
  // The lost request, the wrong password, the right one and the feed make 4.
  expect(requests.to(CONNECT)).toHaveLength(4)

  // Changes the password on the server alone. The refresh with the old one fails until the new one
  // is typed in.
  passwords.set(sourceId, second)
  const refreshed = await app.page().evaluate(id => vedovudBridge.calendar.refreshSource(id), sourceId)
  expect(refreshed).toMatchObject({ success: false })
  expect(await reconnect(wrong)).toMatchObject({ error: { code: 'auth_failed' } })
  expect(await reconnect(second)).toMatchObject({ data: { status: 'active' } })
  // One request for the wrong password and one for the right one.
  expect(requests.to(CREDENTIALS)).toHaveLength(2)

  const [sweep] = await listSweeps()
  // Changes an event after the reconnection, which shows that the new password also serves for
  // writing.
  const change = { eventId: sweep?.id ?? '', platform: 'caldav', title: TITLE, location: 'Roof' }
  const changed = await app.page().evaluate(asked => vedovudBridge.calendar.updateEvent(asked), change)
  expect(changed).toMatchObject({ success: true })
  expect(await listSweeps()).toMatchObject([{ location: 'Roof' }])

  // The application is ended before its folder is read, so that it writes nothing more meanwhile.
  await app.process().quit()
  const files = readFiles(app.userDataFolder)
  // Shows that the search does find text in these files. Otherwise the empty result below could
  // come from files that were not read.
  expect(findSecrets(files, ['connectCalendarSource'])).not.toEqual([])
  // Gives the usage events the shape of a file, so that one search covers both.
  const events = { place: 'the usage events', text: JSON.stringify(trackedEvents) }
  expect(findSecrets([...files, events], secrets)).toEqual([])
})
