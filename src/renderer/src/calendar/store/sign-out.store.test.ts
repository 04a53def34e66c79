/*
 * Signs out in the middle of requests and checks what is left in the store and on the device. The
 * first test fills the store, lets old answers arrive after the sign-out, then signs in another
 * user whose requests fail, so that anything left over would show. The second ends the session
 * from the server's side and expects the same user to find their choices again.
 */
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import { useCalendar } from '#renderer/calendar/store/use-calendar.ts'
import { openCalendar } from '#tests/support/store/open-calendar.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const FAILURE = { success: false, error: { message: 'HTTP 500', status: 500 } }
const LISTS = ['listEvents', 'listAccounts', 'listCalendars', 'connectionStatus'] as const

test("the next user finds none of the previous user's data, but the device's settings", async () => {
  const { create, main } = await openCalendar()
  // Set before the window restarts, so that the snapshot below already contains these settings as
  // read from the device.
  Object.assign(useCalendar(), { referenceTz: 'America/New_York', viewMode: 'month' })
  main.restartWindow()
  const calendar = useCalendar()
  // The copy is taken before `init`, so it holds no data of the user. The state after the sign-out
  // is compared with it.
  const firstState = { ...calendar.$state }
  const today = { startTime: new Date().toISOString(), endTime: new Date().toISOString() }
  await create({ title: 'Secret', ...today })
  await calendar.init()
  await waitFor('the calendars', () => calendar.providerCalendars.length > 0 && calendar.knownAccounts[0])
  await waitFor('the connection', () => calendar.hasFetchedConnection)
  const [{ accountId = '', id = '' } = {}] = calendar.providerCalendars
  calendar.setAccountEnabled(accountId, false)
  expect(calendar.visibleEvents).toEqual([])
  // An account that is in no list stays switched off, while the real one is switched on again.
  // Only this choice can therefore be found later.
  calendar.setAccountEnabled('gone', false)
  calendar.setAccountEnabled(accountId, true)
  calendar.toggleCalendarVisibility(accountId, id)
  calendar.monthFirstDay = '2027-12-01'
  await nextTick()

  // All four requests have been answered for the first user, but the answers reach the store only
  // after the sign-out.
  const held = LISTS.map(operation => main.calendar.holdNext(operation))
  const late = [calendar.init(), calendar.recheckConnection()]
  await Promise.all(held.map(({ answered }) => answered))
  const requests = main.calendar.callsOf('listEventsCached').length
  main.signOut()
  for (const { release } of held) release()
  await Promise.all(late)
  await nextTick()
  // Without a user, a refresh asks for no events: the count of cached reads stays what it was
  // before the sign-out.
  await calendar.refresh()
  // Only the clock and the number of the last applied fetch may differ from the snapshot.
  expect({ ...calendar.$state }).toEqual({
    ...firstState,
    now: expect.any(Number),
    providerCalendarsLastAppliedFetchId: expect.any(Number),
  })
  expect([calendar.visibleEvents, main.calendar.callsOf('listEventsCached').length]).toEqual([[], requests])

  main.signIn('next')
  // With each list failing and the cache empty, events or accounts in the store could only come
  // from the previous user.
  for (const operation of LISTS) main.calendar.intercept(operation, async () => FAILURE)
  main.calendar.intercept('listEventsCached', async () => ({ success: true, data: { events: [] } }))
  await calendar.init()
  expect([calendar.events, calendar.providerCalendars, calendar.calendarAccounts]).toEqual([[], [], []])
  // The choice among accounts survives the sign-out, whereas the hidden calendars are forgotten.
  expect([...calendar.disabledAccountIds]).toEqual(['gone'])
  expect(calendar.calendarVisibility.size).toBe(0)

  main.restartWindow()
  const restarted = useCalendar()
  expect(restarted.$state).toMatchObject({ referenceTz: 'America/New_York', viewMode: 'month' })
  expect([...restarted.disabledAccountIds]).toEqual(['gone'])
})

test('colleagues and hidden calendars are kept when the server has ended the session', async () => {
  const { main } = await openCalendar()
  const calendar = useCalendar()
  await calendar.init()
  await waitFor('the calendars', () => calendar.providerCalendars.length > 0)
  const [{ accountId = '', id = '' } = {}] = calendar.providerCalendars
  calendar.toggleCalendarVisibility(accountId, id)
  calendar.addColleague('ben@post.example')
  // Lets the watchers run before the session ends.
  await nextTick()
  const choices = () => [
    calendar.colleagueOverlays.map(({ email }) => email),
    calendar.calendarVisibility.size,
  ]

  // With this reason, the choices leave the store but stay on the device, and the next `init`
  // reads them again.
  main.signOut('session_invalid')
  expect(choices()).toEqual([[], 0])
  main.signIn('ada')
  await calendar.init()
  expect(choices()).toEqual([['ben@post.example'], 1])
})
