/*
 * Runs the reminder check against a backend with a clock that stands 20 minutes before a meeting,
 * and expects one notification, for the event whose start has moved. The order matters: the check
 * must have seen both meetings before they change, since a late reminder is sent only for a start
 * that it did not know.
 */
import { expect, test } from 'vitest'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { notificationState } from '../mail/notification-state.ts'
import { startReminders } from './reminders.ts'

test('a meeting that moves closer than its reminder time reminds at once, unless it was that close before or lasts all day', async () => {
  const { api, backend } = await openCalendarApi({ messagesPerMailbox: 0 })
  const startsAt = Math.ceil(Date.now() / 60_000) * 60_000 + 120 * 60_000
  const timeAfter = (minutes: number) => new Date(startsAt + minutes * 60_000).toISOString()
  const create = (title: string, minutes: number) =>
    api.createEvent({
      platform: 'google',
      title,
      startTime: timeAfter(minutes),
      endTime: timeAfter(minutes + 30),
      timezone: 'UTC',
      reminder: { mode: 'custom', minutesBefore: 60 },
    })
  const { eventId: thereId } = await create('There already', 0)
  // This reminder is due 10 minutes before `startsAt`, which is still 10 minutes ahead on the
  // test's clock.
  const { eventId } = await create('Moved', 50)

  const nowMs = startsAt - 20 * 60_000
  let looks = 0
  // The first call of `now` is made at the start and the others by the checks. As checks do not
  // overlap, more than three calls mean that two checks have finished.
  startReminders(backend.store, { checkEveryMs: 5, now: () => nowMs + looks++ })
  await waitFor('the first looks', () => looks > 3)
  const reminder = { mode: 'custom', minutesBefore: 1440 } as const
  await api.updateEvent({ eventId: thereId, platform: 'google', reminder })
  const tomorrow = timeAfter(24 * 60).slice(0, 10)
  const wholeDay = { isAllDay: true, startTime: tomorrow, endTime: tomorrow, timezone: 'UTC' }
  await api.createEvent({ platform: 'google', title: 'Whole day', ...wholeDay, reminder })
  const times = { startTime: timeAfter(0), endTime: timeAfter(30), timezone: 'UTC' }
  // With the new start the reminder was due 40 minutes ago: 60 minutes before a meeting that is 20
  // minutes away.
  await api.updateEvent({ eventId, platform: 'google', ...times })
  const reminders = () =>
    (backend.store.of(notificationState).snapshotAfter('', '')?.deliveries ?? []).flatMap(delivery =>
      'title' in delivery ? [delivery.title] : [],
    )
  await waitFor('the reminder', () => reminders().length > 0)
  const seen = looks
  await waitFor('further looks', () => looks > seen + 3)
  expect(reminders()).toEqual(['Moved'])
})
