/*
 * Runs the search state against an opened test calendar, with one event stored on the device and
 * another that only the server knows. The tests change the inputs or call run, cancel and resume,
 * then wait for a status or phase, because the device and the server answer independently. Held
 * and intercepted calls fix the order of the answers or make them fail. The last tests cover which
 * calendars are searched at all.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { json } from '#local-backend/answers.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openWeek } from '#tests/support/store/open-calendar.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { createCalendarSearchState } from './search-state.ts'

const day = (date: string, title: string) => ({
  title,
  startTime: `${date}T09:00:00`,
  endTime: `${date}T10:00:00`,
})

/** The regatta's week is stored on the device. Only the server knows the dinner. */
const openSearch = async () => {
  const opened = await openWeek(day('2027-03-09', 'Regatta meeting'), day('2027-05-04', 'Regatta dinner'))
  // The state registers watchers and a dispose hook, so it needs a scope. Stopping the scope after
  // the test also stops the timers.
  const scope = effectScope()
  afterUse(() => scope.stop())
  const state = scope.run(() => createCalendarSearchState(opened.calendar))
  if (!state) throw new Error('The scope has ended')
  // The default range depends on today's date and need not contain the events. With the query
  // still empty, setting the dates sends no request.
  state.from = '2027-01-01'
  state.through = '2027-12-31'
  const { calendar: calls } = opened.main
  return {
    ...opened,
    state,
    // Undefined while there is no view, which differs from an empty list of hits.
    titles: () => state.view?.hits.map(({ event }) => event.title),
    asked: () => [calls.callsOf('searchEventsLocal').length, calls.callsOf('searchEvents').length],
  }
}

test("fast typing sends one request to the device and one to the server, and the device's results show first", async () => {
  const { state, main, titles, asked } = await openSearch()
  const server = main.calendar.holdNext('searchEvents')
  // The watcher is synchronous, so each assignment stops both timers before it starts them again.
  // Only the last text lives long enough to be sent.
  for (const letters of ['r', 're', 'reg', 'rega', 'regat', 'regatt', 'regatta']) state.query = letters
  await server.answered
  await waitFor('the device', () => state.localStatus === 'done')
  expect([state.view?.phase, titles(), state.busy]).toEqual(['device', ['Regatta meeting'], true])
  server.release()
  await waitFor('the merged list', () => state.view?.phase === 'merged')
  expect(titles()).toEqual(['Regatta meeting', 'Regatta dinner'])
  expect(asked()).toEqual([1, 1])

  // Both answers still fit the inputs and no event has changed, so resuming starts no timer. A new
  // server search would show as "scheduled" at once.
  state.cancel()
  state.resume()
  expect([state.localStatus, state.serverStatus]).toEqual(['done', 'done'])
})

test('an answer for an earlier query is never shown, and the previous list stays until the next one arrives', async () => {
  const { state, main, titles } = await openSearch()
  state.query = 'meeting'
  await state.run()
  expect(titles()).toEqual(['Regatta meeting'])
  const late = main.calendar.holdNext('searchEvents')
  state.query = 'regatta'
  const running = state.run()
  await late.answered
  // Changing the query raises the request number, so the held answer no longer matches and cannot
  // reach the view when it is released.
  state.query = 'dinner'
  expect([state.stale, state.serverStatus]).toEqual([true, 'scheduled'])
  late.release()
  await running
  // The phase alone is not enough, since an earlier list that is still on display can be "merged"
  // too.
  await waitFor('the last answer', () => state.view?.phase === 'merged' && !state.stale)
  expect(titles()).toEqual(['Regatta dinner'])
})

test("without the server, the device's results are shown, and without both, none", async () => {
  const { state, main, titles } = await openSearch()
  const offline = async () => ({ success: false, error: { message: 'offline' } })
  main.calendar.intercept('searchEvents', offline)
  state.query = 'regatta'
  await state.run()
  // run() waits for the server only; the device search it starts may still be pending.
  await waitFor('the device', () => state.localStatus === 'done')
  expect([state.view?.phase, titles(), state.error]).toEqual(['device_fallback', ['Regatta meeting'], false])
  expect(state.view?.savedRange?.start).toContain('2027-03-09')

  main.calendar.intercept('searchEventsLocal', offline)
  state.query = 'dinner'
  await state.run()
  await waitFor('both failures', () => state.error)
  // The list for "regatta" is dropped once both searches have failed, whichever fails last.
  expect(state.view).toBeNull()
})

test('a search made without a network asks the server when it is opened again', async () => {
  const { state, world, titles } = await openSearch()
  world.backend.faults.plan('POST /api/ai-calendar/events/search', { answer: json({ status: 1 }, 409) })
  state.query = 'regatta'
  await state.run()
  await waitFor('the device', () => state.localStatus === 'done')
  expect([state.view?.phase, titles()]).toEqual(['device_fallback', ['Regatta meeting']])

  // The inputs and events are unchanged here. The server is asked again because its earlier answer
  // failed or did not cover every calendar.
  state.cancel()
  state.resume()
  await waitFor('the server', () => state.view?.phase === 'merged')
  expect(titles()).toEqual(['Regatta meeting', 'Regatta dinner'])
})

test('a reopened search finds what was deleted and moved since, and shows its old results until then', async () => {
  const { state, calendar, calendarService, titles } = await openSearch()
  state.query = 'regatta'
  await state.run()
  await waitFor('the device', () => state.localStatus === 'done')
  state.cancel()
  const [meeting, dinner] = state.view?.hits.map(({ event }) => event) ?? []
  if (!meeting || !dinner) throw new Error('The search has not found both events')

  await calendarService.deleteEvent({ platform: 'google', eventId: dinner.id })
  // Resuming first composes the view from the kept answers and then starts the timers, so the
  // deleted dinner is still listed right afterwards.
  state.resume()
  expect(titles()).toEqual(['Regatta meeting', 'Regatta dinner'])
  // The search is closed before any answer has arrived.
  state.cancel()
  // The kept answers still carry the old count of event changes, so this second opening schedules
  // the searches again.
  state.resume()
  await waitFor('the deletion', () => titles()?.length === 1)
  state.cancel()

  const times = { startTime: '2027-03-10T09:00:00.000Z', endTime: '2027-03-10T10:00:00.000Z' }
  expect(await calendar.rescheduleEvent({ event: meeting, ...times })).toBe('ok')
  state.resume()
  await waitFor('the move', () => state.view?.hits[0]?.event.startTime.startsWith('2027-03-10'))
  // One answer can be enough to show the move. Cancelling while the other is pending would discard
  // it, and the next opening would search again.
  await waitFor('both answers', () => state.localStatus === 'done' && state.serverStatus === 'done')
  state.cancel()
  state.resume()
  expect([state.localStatus, state.serverStatus]).toEqual(['done', 'done'])
})

test('the last calendar cannot be excluded, and another choice restarts the search', async () => {
  const { state, calendar } = await openSearch()
  expect(state.selected).toEqual(calendar.searchCalendars)
  state.query = 'regatta'
  await state.run()
  // Each calendar is excluded in turn until one is left, and that last toggle has no effect. Every
  // change of the selection also clears the view.
  for (const entry of state.eligible) state.toggle(entry)
  expect(state.selected).toEqual(state.eligible.slice(-1))
  expect([state.view, state.params?.scopes.length]).toEqual([null, 1])

  // The excluded calendars are the only ones left.
  const [first] = state.eligible
  // Switching off the account of the only selected calendar would leave nothing to search, so the
  // stored exclusions are ignored and all remaining calendars count as selected.
  if (first) calendar.setAccountEnabled(state.selected[0]?.accountId ?? '', false)
  expect(state.selected).toEqual(state.eligible)
  expect(state.selected.length).toBeGreaterThan(0)
})

test("a colleague's calendar is searched while it is shown, even if its account is switched off", async () => {
  const { calendar } = await openWeek()
  const [own, other] = calendar.providerCalendars
  if (!own || !other) throw new Error('There are no two calendars')
  const { accountId } = own
  const team = { ...own, id: 'team', isPrimary: false, isActuallyOwned: false }
  calendar.providerCalendars = [own, other, team]
  // This removes the user's own calendar. The team calendar of the same account is missing only
  // until it is made visible.
  calendar.setAccountEnabled(accountId, false)
  expect(calendar.searchCalendars).toEqual([other])
  calendar.toggleCalendarVisibility(accountId, team.id)
  expect(calendar.searchCalendars).toEqual([other, team])
})
