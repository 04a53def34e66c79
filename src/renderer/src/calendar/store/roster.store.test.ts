/*
 * Runs the calendar store against a main process that the test controls, and checks how the roster
 * of accounts and calendars is loaded, changed, stored and read back. Answers are held, replaced
 * or pushed through main.calendar, and main.restartWindow() followed by useCalendar() gives a
 * store that starts from what the device kept. The store starts many requests without awaiting
 * them, so the tests wait for a visible result or for a higher count of listEvents calls.
 */
import { expect, test, vi } from 'vitest'
import { calendarPrefKey } from '#shared/calendar/event-identity.ts'
import type { CalendarConnectionStatus } from '#shared/types/calendar-accounts.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openCalendar, openWeek } from '#tests/support/store/open-calendar.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useCalendar } from './use-calendar.ts'

const FAILURE = { success: false, error: { message: 'HTTP 500', status: 500 } }

test('only the newest list of calendars counts, and a failed request changes nothing', async () => {
  const { calendar, main } = await openCalendar()
  // Holding the first answer back lets the second request overtake it.
  const held = main.calendar.holdNext('listCalendars')
  const older = calendar.refreshProviderCalendars()
  await held.answered
  expect(await calendar.refreshProviderCalendars()).toBe(true)
  const { providerCalendars } = calendar
  held.release()
  // The held call took fetch id 1 and the newer one id 2. When the old answer arrives, its fence
  // is no longer the newest, so it returns false and the applied id stays 2.
  expect([await older, calendar.providerCalendarsLastAppliedFetchId]).toEqual([false, 2])

  main.calendar.intercept('listCalendars', async () => FAILURE)
  main.calendar.intercept('listAccounts', async () => FAILURE)
  await calendar.refreshCalendarAccounts()
  // Only a successful reading of the accounts sets hasFetchedSubscriptions, and the one attempt
  // here has failed.
  expect([await calendar.refreshProviderCalendars(), calendar.hasFetchedSubscriptions]).toEqual([
    false,
    false,
  ])
  // A failed answer returns before anything is assigned, so this has to be the very same list and
  // not just an equal one.
  expect(calendar.providerCalendars).toBe(providerCalendars)
})

test('showing a calendar loads its events, hiding it does not, and the device keeps both choices', async () => {
  const { calendar, create, main } = await openCalendar()
  const now = new Date().toISOString()
  await create({ title: 'Tea', startTime: now, endTime: now })
  await calendar.init()
  await waitFor('the calendars', () => calendar.providerCalendars.length > 0)
  await calendar.refresh()
  const { accountId = '', calendarId = '' } = calendar.visibleEvents[0] ?? {}
  const requests = () => main.calendar.callsOf('listEvents').length
  const before = requests()

  expect(calendar.toggleCalendarVisibility(accountId, 'unknown')).toBeUndefined()
  expect(calendar.toggleCalendarVisibility(accountId, calendarId)).toBe(false)
  // Hiding filters events that are already loaded, so the count of requests must not move.
  expect([calendar.visibleEvents, calendar.isCalendarShown(accountId, calendarId), requests()]).toEqual([
    [],
    false,
    before,
  ])
  main.restartWindow()
  // The map holds just the user's own choice. Defaults taken from the provider's list are stored
  // under another name and must not turn up here.
  expect(useCalendar().calendarVisibility).toEqual(new Map([[calendarPrefKey(accountId, calendarId), false]]))

  expect(calendar.toggleCalendarVisibility(accountId, calendarId)).toBe(true)
  // The toggle returns before the request it triggers has been sent, hence the wait.
  await waitFor('the events', () => requests() > before)
})

test("a new event's calendar is shown together with its account, but a colleague's calendar without it", async () => {
  const { calendar } = await openWeek()
  const [own] = calendar.providerCalendars
  if (!own) throw new Error('There is no calendar')
  const { accountId } = own
  // The second entry belongs to the same account but is not the user's own, which is what lets it
  // be shown while the account stays off.
  calendar.providerCalendars = [own, { ...own, id: 'team', isPrimary: false, isActuallyOwned: false }]
  calendar.toggleCalendarVisibility(accountId, own.id)
  calendar.setAccountEnabled(accountId, false)
  // Returns three flags in this order: the account is enabled, the colleague's calendar is shown,
  // the user's own calendar is shown.
  const show = (calendarId: string) => {
    calendar.showCalendarOf(exampleEvent({ accountId, calendarId }))
    const isShown = ['team', own.id].map(id => calendar.isCalendarShown(accountId, id))
    return [calendar.enabledAccountIds.has(accountId), ...isShown]
  }
  expect(show('team')).toEqual([false, true, false])
  // The alias "primary" is matched by isPrimary and not by id, so it finds the user's own
  // calendar. That switches the account on and the hidden calendar back on.
  expect(show('primary')).toEqual([true, true, true])

  // The provider cannot list its calendars at the moment.
  calendar.toggleCalendarVisibility(accountId, own.id)
  // The list must not be empty, because knownCalendars stays empty until a list is loaded. With an
  // entry of another account in it, the calendars of the missing account are taken from
  // calendarAccounts.
  calendar.providerCalendars = [{ ...own, accountId: 'another' }]
  calendar.showCalendarOf(exampleEvent({ accountId, calendarId: own.id }))
  // The choice is read directly, since isCalendarShown looks only in the provider's list and would
  // return false here.
  expect(calendar.calendarVisibility.get(calendarPrefKey(accountId, own.id))).toBe(true)
})

test('a meeting in two mailboxes is still shown when one of them is switched off', async () => {
  const { calendar, calendarApi } = await openWeek()
  // The backend keeps the first of two events with the same id.
  vi.spyOn(calendarApi, 'listEvents').mockImplementation(async ({ calendarScopes = [] }) => ({
    events: calendarScopes.map(scope => exampleEvent({ ...scope, startTime: '2027-03-08T10:00:00Z' })),
  }))
  await calendar.refresh()
  const shownIn = () => calendar.visibleEvents.map(({ accountId }) => accountId)
  const [first = ''] = shownIn()
  calendar.setAccountEnabled(first, false)
  await waitFor('the other copy', () => calendar.visibleEvents.length === 1)
  // A single event could also be the copy that was just switched off, so its account is compared
  // too.
  expect(shownIn()).not.toEqual([first])
  calendar.setAccountEnabled(first, true)
  await waitFor('the first copy', () => shownIn()[0] === first)
})

test('a calendar hidden by the provider does not flash up at the next start', async () => {
  const { calendar, create, main } = await openCalendar()
  const now = new Date().toISOString()
  await create({ title: 'Tea', startTime: now, endTime: now })
  await calendar.refreshProviderCalendars()
  // Neither primary nor selected: without a choice by the user, such a calendar is hidden.
  // Refreshing with this list stores that default on the device.
  const data = calendar.providerCalendars.map(entry => ({ ...entry, isPrimary: false, isSelected: false }))
  main.calendar.intercept('listCalendars', async () => ({ success: true, data }))
  await calendar.refreshProviderCalendars()

  main.restartWindow()
  const restarted = useCalendar()
  // The list is requested again as soon as the connection status is known.
  const { promise: released, resolve: release } = Promise.withResolvers<void>()
  // While this answer is held back, the stored default is all that can tell the new store that the
  // calendar is hidden.
  main.calendar.intercept('listCalendars', answer => released.then(answer))
  await restarted.init()
  // The event is loaded and the list is still empty, yet nothing is visible.
  expect([restarted.events.length, restarted.providerCalendars, restarted.visibleEvents]).toEqual([1, [], []])
  release()
})

test("an account's main calendar is the one with a real id", async () => {
  const { calendar } = await openCalendar()
  await Promise.all([calendar.refreshCalendarAccounts(), calendar.refreshProviderCalendars()])
  const [account] = calendar.calendarAccounts
  const [listed] = calendar.providerCalendars
  expect(calendar.primaryCalendarEntryFor(listed?.accountId ?? '')).toBe(listed)
  // With only the alias as id, the listed entry gives way to the calendar that the account itself
  // names.
  calendar.providerCalendars = calendar.providerCalendars.map(entry => ({ ...entry, id: 'primary' }))
  expect(calendar.primaryCalendarEntryFor(account?.id ?? '')).toBe(account?.calendars[0])
  calendar.calendarAccounts = []
  // Without accounts, the entry with the alias is the last resort.
  expect(calendar.primaryCalendarEntryFor(account?.id ?? '')?.id).toBe('primary')
})

const NEEDS_RECONNECT: CalendarConnectionStatus = {
  google: { connected: false, oauthUrl: null, connectionState: 'needs_reconnect' },
  outlook: { connected: true, oauthUrl: null },
  anyConnected: true,
}

test('a new connection adds its calendars, and a failed check keeps what was known', async () => {
  const { calendar, main } = await openCalendar()
  main.calendar.intercept('connectionStatus', async () => FAILURE)
  await calendar.init()
  await waitFor('the calendars', () => calendar.providerCalendars.length > 0)
  await calendar.recheckConnection()
  expect(calendar.hasFetchedConnection).toBe(false)

  // Emptied, so that only the pushed status can fill the list again.
  calendar.providerCalendars = []
  main.calendar.push('onConnectionUpdated', NEEDS_RECONNECT)
  await waitFor('the calendars again', () => calendar.providerCalendars.length > 0)
  expect([calendar.connection, calendar.platformsNeedingReconnect]).toEqual([NEEDS_RECONNECT, ['google']])
  // This check fails like the first one, but the status that was pushed in between still counts as
  // fetched.
  await calendar.recheckConnection()
  expect(calendar.hasFetchedConnection).toBe(true)

  // Events are requested for the calendars that are known.
  const eventRequests = () => main.calendar.callsOf('listEvents').length
  const before = eventRequests()
  // With one calendar dropped, the reloaded list brings it back, and its events need another
  // request.
  calendar.providerCalendars = calendar.providerCalendars.slice(1)
  main.calendar.push('onConnectionUpdated', NEEDS_RECONNECT)
  await waitFor('the events of the other calendar', () => eventRequests() > before)

  calendar.calendarAccounts = []
  const requests = eventRequests()
  main.push('onAccountsChanged', undefined)
  await waitFor('the accounts and the events', () => {
    return calendar.calendarAccounts.length > 0 && eventRequests() > requests
  })
})

test('after a start without a network, all lists load once the servers answer, even if a request is still running', async () => {
  const { calendar, main } = await openCalendar()
  const names = ['listAccounts', 'listCalendars', 'listSources', 'connectionStatus'] as const
  // Each intercept returns a function that lifts it again.
  const goOnline = names.map(name => main.calendar.intercept(name, async () => FAILURE))
  const slow = Promise.withResolvers<typeof FAILURE>()
  goOnline.push(main.calendar.intercept('listSources', () => slow.promise))
  await calendar.init()
  expect(calendar.providerCalendars).toEqual([])
  for (const answerAgain of goOnline) answerAgain()
  // Called while the request for the sources from init is still running. That request then fails,
  // and the sources must be loaded all the same.
  const missing = calendar.loadMissing()
  slow.resolve(FAILURE)
  await missing
  await waitFor('the lists', () => calendar.providerCalendars.length > 0 && calendar.calendarSourcesLoaded)
  expect(calendar.calendarAccounts).not.toEqual([])

  const requests = main.calendar.callsOf('listEvents').length
  // Nothing is missing any more, so no events may be requested.
  await calendar.loadMissing()
  expect(main.calendar.callsOf('listEvents')).toHaveLength(requests)
})

test('unreadable values on the device count as not stored', async () => {
  const { main } = await openCalendar()
  const { $state: first } = useCalendar()
  // A copy, because the state itself is live.
  const expected = { ...first }
  const store = (name: string, text: string) => localStorage.setItem(`vedovud.calendar.${name}`, text)
  for (const text of ['{', '"Mars/Base"', '[1, "Mars/Base"]', '{"start":9,"end":9}', '12.5', 'null']) {
    for (const name of [
      'disabledAccounts',
      'visibility',
      'defaultVisibility',
      'referenceTimezone',
      'acknowledgedTimezone',
      'pinnedTimezones',
      'timezoneLayout',
      'viewMode',
      'daysShown',
      'weekStart',
      'hideWeekends',
      'workHours',
      'collapseOffHours',
      'hoursVisible',
    ])
      store(name, text)
    // The only valid value among these.
    if (text.startsWith('[')) store('disabledAccounts', 'null')
    // A record where a list is expected also has to read as no disabled accounts.
    if (text.startsWith('"')) store('disabledAccounts', '{"a":1}')
    main.restartWindow()
    // The clock differs between two starts, so it is levelled out on both sides.
    expect({ ...useCalendar().$state, now: 0 }).toEqual({ ...expected, now: 0 })
  }

  // Valid parts of a damaged value survive: the empty text and the number are dropped, which
  // leaves "a" and "b".
  store('disabledAccounts', '["a","",3,"b"]')
  // Only real booleans count, so "yes" and 0 are dropped and not converted.
  store('visibility', '{"a":true,"b":"yes","c":0,"d":false}')
  // The unknown zone and the duplicate go, and the reference zone stored below joins the pinned
  // ones.
  store('pinnedTimezones', '["Asia/Tokyo","Mars/Base","Asia/Tokyo"]')
  store('referenceTimezone', '"America/New_York"')
  store('hideWeekends', '1')
  main.restartWindow()
  expect({ ...useCalendar().$state }).toMatchObject({
    disabledAccountIds: new Set(['a', 'b']),
    calendarVisibility: new Map([
      ['a', true],
      ['d', false],
    ]),
    pinnedTimezones: ['Asia/Tokyo', 'America/New_York'],
    hideWeekends: true,
  })
})
