/*
 * Checks how a requested event is found when it is not simply on screen: as a copy in another
 * mailbox, in a hidden calendar, or in another week. Each test runs `useWantedEvent` in an effect
 * scope of its own, because its watchers have no component that would stop them. A request goes
 * through the store, and `findWanted` is then read until the watchers and the answers from the
 * main process have taken effect.
 */
import { expect, test } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { afterUse } from '#tests/support/after-use.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openCalendarAt } from '#tests/support/store/calendar-at.ts'
import { openWeek } from '#tests/support/store/open-calendar.ts'
import { useWantedEvent } from './wanted-event.ts'

test('a requested meeting that is found in a second mailbox opens the visible copy', async () => {
  const { calendar } = openCalendarAt('2024-05-06T12:00Z')
  const scope = effectScope()
  afterUse(() => scope.stop())
  const { findWanted } = scope.run(() => useWantedEvent()) ?? expect.fail()
  const [shown, other] = ['gmail-a', 'gmail-b'].map(accountId => exampleEvent({ accountId }))
  // Both copies are in the store, but only the first is visible, so a request for `gmail-b` has to
  // lead to the one from `gmail-a`.
  calendar.events = [shown, other].flatMap(event => event ?? [])
  const { id: eventId, startTime: startTimeIso } = exampleEvent()
  const request = { eventId, startTimeIso, source: 'google', openDetails: true } as const
  calendar.requestEventFocus({ ...request, accountId: 'gmail-b' })
  await nextTick()
  expect(findWanted()).toEqual(shown)
  // No copy belongs to this account, so the same id alone must not count as a match.
  calendar.requestEventFocus({ ...request, accountId: 'gmail-c' })
  await nextTick()
  expect(findWanted()).toBeNull()
})

test('a requested event in a hidden calendar is found, and its calendar is shown again', async () => {
  const { calendar, create } = await openWeek()
  const startTime = '2027-03-08T10:00:00Z'
  const { id: eventId, accountId = '', calendarId = '' } = await create({ startTime, endTime: startTime })
  calendar.toggleCalendarVisibility(accountId, calendarId)
  const scope = effectScope()
  afterUse(() => scope.stop())
  const { findWanted } = scope.run(() => useWantedEvent()) ?? expect.fail()
  // Without a `source`, the providers are asked one after the other until one knows the event.
  calendar.requestEventFocus({ eventId, startTimeIso: startTime })
  await expect.poll(findWanted).toMatchObject({ id: eventId })
  expect(calendar.isCalendarShown(accountId, calendarId)).toBe(true)
})

test('a requested event that was moved to another week is found there', async () => {
  const { calendar, create } = await openWeek()
  const startTime = '2027-04-14T10:00:00Z'
  const { id: eventId } = await create({ startTime, endTime: startTime })
  const scope = effectScope()
  afterUse(() => scope.stop())
  const { findWanted } = scope.run(() => useWantedEvent()) ?? expect.fail()
  // Asks for 8 March although the event is on 14 April. The answer from `getEvent` shows the
  // difference, and a second request with the present time follows.
  calendar.requestEventFocus({ eventId, startTimeIso: '2027-03-08T10:00:00Z', openDetails: true })
  await expect.poll(findWanted).toMatchObject({ id: eventId })
})

test('a moved event is not followed once the user has chosen another week', async () => {
  const { calendar, create, main } = await openWeek()
  const startTime = '2027-04-14T10:00:00Z'
  const { id: eventId, accountId = '', calendarId = '' } = await create({ startTime, endTime: startTime })
  calendar.toggleCalendarVisibility(accountId, calendarId)
  const scope = effectScope()
  afterUse(() => scope.stop())
  scope.run(() => useWantedEvent())
  // Holds back the answer, so that the week can change while the search is still waiting for it.
  const read = main.calendar.holdNext('getEvent')
  calendar.requestEventFocus({ eventId, startTimeIso: '2027-03-08T10:00:00Z' })
  await read.answered
  calendar.goToNextWeek()
  read.release()
  // The calendar is shown in the same step that decides about following the move, so once it is
  // visible the week checked below is final.
  await expect.poll(() => calendar.isCalendarShown(accountId, calendarId)).toBe(true)
  expect(calendar.rangeFirstDay).toBe('2027-03-14')
})
