/*
 * Checks the changes that the store shows before the server's lists contain them: confirmed
 * events, reminders, removals, moves and colours. The tests change the store through its own
 * methods, then deliver outdated or newer data by `fetchEvents`, `refresh` or held answers, and
 * look at which side wins. The recurring rule is that a local change survives data from before it
 * but yields to a later change or after its time is up. Events assigned directly to
 * `calendar.events` exist only in the store.
 */
import { expect, test, vi } from 'vitest'
import { callMain } from '#renderer/core/bridge.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openCalendar, openWeek } from '#tests/support/store/open-calendar.ts'
import { waitFor } from '#tests/support/wait-for.ts'

test('the latest fifty confirmed events replace outdated ones from elsewhere', async () => {
  const { calendar } = await openCalendar()
  const row = (index: number) => exampleEvent({ id: `event-${index}`, etag: 'old' })
  const confirm = (index: number) =>
    calendar.mergeMutationEvent({ ...row(index), etag: 'new', title: 'Confirmed' })
  for (let index = 0; index < 50; index++) confirm(index)
  confirm(0)
  const titles = () => [0, 1, 50].map(index => calendar.resolveMutationEvent(row(index)).title)
  const { title } = row(0)
  expect(titles()).toEqual(['Confirmed', 'Confirmed', title])
  // The 51st event pushes out the one that was confirmed first. Confirming `event-0` a second time
  // did not renew its place, so it is dropped and `event-1` stays.
  confirm(50)
  expect(titles()).toEqual([title, 'Confirmed', 'Confirmed'])
  // With an equal etag nothing is outdated, so the very same object comes back.
  const same = { ...row(1), etag: 'new' }
  expect(calendar.resolveMutationEvent(same)).toBe(same)
})

test('a reminder and a removal show at once, and only their own events change', async () => {
  const { calendar } = await openCalendar()
  const [one, other] = [exampleEvent({ id: 'one', reminderSource: 'series' }), exampleEvent({ id: 'other' })]
  // The third event shares its id with the first and differs in its source, so matching by id
  // alone would change or remove both.
  calendar.events = [one, other, exampleEvent({ id: 'one', source: 'outlook' })]
  calendar.patchEventReminder(one, { mode: 'none' })
  expect(calendar.events[0]).toEqual({ ...one, reminder: { mode: 'none' } })
  const [changed] = calendar.events
  calendar.patchEventReminder(other, { mode: 'default' }, 'event')
  // `toBe` compares the object itself: a row that a change does not concern keeps its identity and
  // is not redrawn.
  expect(calendar.events[0]).toBe(changed)
  expect(calendar.events[1]).toEqual({ ...other, reminder: { mode: 'default' }, reminderSource: 'event' })
  calendar.removeEvent('google', 'one')
  expect(calendar.events.map(({ id, source }) => [id, source])).toEqual([
    ['other', 'google'],
    ['one', 'outlook'],
  ])
})

test('a moved event keeps its new time if its reminder is saved before the lists show the move', async () => {
  const { calendar, main } = await openCalendar()
  const listed = exampleEvent({ etag: '1' })
  main.calendar.intercept('listEvents', async () => ({ success: true, data: { events: [listed] } }))
  await calendar.init()
  const moved = { startTime: '2024-05-07T10:00:00Z', endTime: '2024-05-07T11:00:00Z' }
  // The server's list stays at etag 1 throughout, so from here on only the confirmed event knows
  // the new time.
  calendar.mergeMutationEvent({ ...listed, ...moved, etag: '2', reminder: { mode: 'default' } })
  await calendar.fetchEvents()
  // The event passed in still has the old time. Only its reminder may be taken over; replacing the
  // confirmed event with it would move the meeting back.
  calendar.patchEventReminder(listed, { mode: 'none' })
  const shown = { ...moved, reminder: { mode: 'none' } }
  expect(calendar.events).toMatchObject([shown])
  await calendar.fetchEvents()
  expect(calendar.events).toMatchObject([shown])
})

test('a confirmed occurrence is replaced by a later change of its series', async () => {
  const { calendar } = await openWeek({
    title: 'Tea',
    startTime: '2027-03-08T10:00:00Z',
    endTime: '2027-03-08T11:00:00Z',
    recurrence: { frequency: 'daily', interval: 1, count: 2 },
  })
  const titles = () => calendar.visibleEvents.map(({ title }) => title)
  // The default fails the test if the week is empty, and also rules out undefined for the type
  // checker.
  const [date = expect.fail()] = calendar.visibleEvents
  const renamed = await calendar.writeEvent(date, { title: 'Coffee' })
  calendar.mergeMutationEvent(renamed.success ? renamed.data.event : expect.fail())
  expect(titles()).toEqual(['Coffee', 'Tea'])
  const { id: eventId, source: platform } = date
  // Calls the main process directly instead of the store's own action, so the confirmed `Coffee`
  // is still there when the series changes. It must not cover the new title of its occurrence.
  await callMain(main => main.calendar?.updateEvent({ eventId, platform, title: 'Lunch', editScope: 'all' }))
  await expect.poll(titles).toEqual(['Lunch', 'Lunch'])
})

test('a deleted event stays hidden for a minute while lists still contain it', async () => {
  const { calendar } = await openWeek({ startTime: '2027-03-08T10:00:00Z', endTime: '2027-03-08T11:00:00Z' })
  const [event = expect.fail()] = calendar.events
  calendar.events = [event, { ...event, calendarId: 'a colleague' }]
  // Only the store removes the event. The backend keeps it, so every refresh below delivers it
  // again.
  calendar.removeEvent(event.source, event.id)
  const now = vi.spyOn(Date, 'now')
  const deletedAt = Date.now()
  const lists: number[] = []
  // At 0 and 59 seconds the removal still hides the event. At 61 the minute is over and the list
  // is believed, which gives the lengths 0, 0 and 1.
  for (const seconds of [0, 59, 61]) {
    now.mockReturnValue(deletedAt + seconds * 1000)
    await calendar.refresh()
    lists.push(calendar.events.length)
  }
  now.mockRestore()
  expect(lists).toEqual([0, 0, 1])
})

test('a meeting in two mailboxes moves in both, but a reminder belongs to one', async () => {
  const { calendar } = await openCalendar()
  const copyOf = (accountEmail: string) => exampleEvent({ accountEmail, accountId: `gmail-${accountEmail}` })
  const [guest, host] = [copyOf('guest@x.test'), copyOf('host@x.test')]
  const colleague = { ...host, calendarId: 'colleague', readOnly: true }
  calendar.events = [guest, colleague, host]
  // The calendar is named `primary` here. The reminder still reaches the host's own row, and
  // neither the guest's copy nor the one in the colleague's calendar.
  calendar.patchEventReminder({ ...host, calendarId: 'primary' }, { mode: 'none' })
  const [startTime, endTime] = ['2024-05-06T12:00:00Z', '2024-05-06T13:00:00Z']
  // Not awaited yet, because the new time has to show in the three rows while the request is still
  // running.
  const moving = calendar.rescheduleEvent({ event: host, startTime, endTime })
  const moved = { startTime, endTime }
  expect(calendar.events).toEqual([
    { ...guest, ...moved },
    { ...colleague, ...moved },
    { ...host, ...moved, reminder: { mode: 'none' } },
  ])
  // The change does not go through for these rows, so each copy returns to its old time, not just
  // the one that was moved.
  await moving
  expect(calendar.events.map(event => event.startTime)).toEqual(
    [guest, colleague, host].map(event => event.startTime),
  )
})

test('events get the colour that the provider has given their calendar', async () => {
  const { calendar, main } = await openWeek(
    { title: 'Tea', startTime: '2027-03-08T10:00:00Z', endTime: '2027-03-08T11:00:00Z' },
    { title: 'Red', startTime: '2027-03-09T10:00:00Z', endTime: '2027-03-09T11:00:00Z', colorId: '11' },
  )
  await waitFor('the accounts', () => calendar.calendarAccounts.length > 0)
  const { accountId = '', calendarId = '' } = calendar.visibleEvents[0] ?? {}
  const colours = () => calendar.visibleEvents.map(event => event.color)
  // `Red` has a `colorId` of its own, so its colour must stay the same while `Tea` follows the
  // calendar.
  const [, redBefore] = colours()
  expect([calendar.calendarColorCapability(accountId), calendar.eventColorCapability('gone')]).toEqual([
    'ok',
    'not_supported',
  ])

  main.calendar.intercept('updateCalendarColor', async () => ({
    success: true,
    data: { status: 'ok', color: '#0b8043' },
  }))
  // Asks for `#0b8044`, while the provider answers `#0b8043`. The answer is what the events and
  // the calendar entry show. `primary` also has to be resolved to the calendar's real id.
  const change = { accountId, calendarId: 'primary', color: '#0b8044' }
  expect(await calendar.setCalendarColor(change)).toEqual({ status: 'ok', color: '#0b8043' })
  expect(colours()).toEqual(['#0b8043', redBefore])
  expect(calendar.primaryCalendarEntryFor(accountId)).toMatchObject({ id: calendarId, color: '#0b8043' })

  main.calendar.intercept('updateCalendarColor', async () => ({
    success: true,
    data: { status: 'reconnect_required' },
  }))
  expect(await calendar.setCalendarColor(change)).toEqual({ status: 'reconnect_required' })
  // A failed call becomes a result with the status `error` instead of an exception, and the
  // colours remain as they were.
  main.calendar.intercept('updateCalendarColor', async () => ({ success: false, error: { message: 'No' } }))
  expect(await calendar.setCalendarColor(change)).toEqual({ status: 'error', message: 'No' })
  expect(colours()).toEqual(['#0b8043', redBefore])
})

test('a list of calendars requested before a change of colour does not undo the change', async () => {
  const { calendar, main } = await openWeek()
  await waitFor('the accounts', () => calendar.calendarAccounts.length > 0)
  const [{ accountId = '', id: calendarId = '' } = {}] = calendar.providerCalendars
  // Both lists are answered before the colour changes but delivered after it, so they carry the
  // old colour. The calendars are kept in two places, the provider's list and the accounts, and
  // the change has to survive in both.
  const held = (['listCalendars', 'listAccounts'] as const).map(name => main.calendar.holdNext(name))
  const reads = [calendar.refreshProviderCalendars(), calendar.refreshCalendarAccounts()]
  await Promise.all(held.map(({ answered }) => answered))
  const color = '#8e24aa'
  expect(await calendar.setCalendarColor({ accountId, calendarId, color })).toMatchObject({ status: 'ok' })
  for (const { release } of held) release()
  await Promise.all(reads)
  expect(calendar.calendarEntryFor(accountId, calendarId)).toMatchObject({ color })
  expect(calendar.calendarAccountFor(accountId)?.calendars[0]).toMatchObject({ color })
})

test('the categories of a mailbox are loaded once, unless that fails', async () => {
  const { calendar, main } = await openCalendar()
  const fail = main.calendar.intercept('listOutlookCategories', async () => ({
    success: false,
    error: { message: 'HTTP 500' },
  }))
  expect(await calendar.loadOutlookCategories('me@example.com')).toEqual([])
  fail()
  const categories = [{ name: 'Red', hex: '#ff0000' }]
  main.calendar.intercept('listOutlookCategories', async () => ({ success: true, data: categories }))
  for (let times = 0; times < 2; times++)
    expect(await calendar.loadOutlookCategories('me@example.com')).toEqual(categories)
  // One call failed and one succeeded. The empty result of the failure was not kept, and the
  // second pass of the loop needed no request.
  expect(main.calendar.callsOf('listOutlookCategories')).toHaveLength(2)
})
