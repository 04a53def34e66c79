/*
 * Checks how the notification settings are translated between the application and the server.
 * Answers are queued in advance, then the API is called, and both its result and the recorded
 * request bodies are compared. The first test covers what an update sends or refuses, the second
 * how gaps in an answer are read.
 */
import { expect, test } from 'vitest'
import type { CalendarNotificationSettings } from '#shared/types/calendar-accounts.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'

const READ = 'GET /api/vu-zodar/settings'
const WRITE = 'PATCH /api/vu-zodar/settings/calendar_notification_settings'

/**
 * Called without a section, it gives an answer that reports success but has no settings in it.
 */
const answerOf = (section?: object) => ({
  status: 0,
  settings: { calendar_notification_settings: section },
})

test('only changed settings are sent, and null is a valid choice', async () => {
  const { api, answerNext, backend } = await openCalendarApi()
  for (const change of [
    { enabled: false },
    { defaultReminderMinutes: null },
    { defaultReminderMinutes: 0 },
  ] as const) {
    // The answer is the same in each round and differs from what was sent. Sending 0 still returns
    // null, which shows that the result is read from the server's answer.
    answerNext(WRITE, answerOf({ default_reminder_minutes: null, enabled: false }))
    expect(await api.updateNotificationSettings({ enabled: undefined, ...change })).toEqual({
      defaultReminderMinutes: null,
      enabled: false,
    })
  }
  const refused: [object, string][] = [
    [{ defaultReminderMinutes: 45 }, 'Invalid default reminder'],
    [{ enabled: 'no' }, 'Invalid notification enabled flag'],
    [{ enabled: undefined }, 'Calendar settings update is empty'],
  ]
  for (const [change, message] of refused)
    await expect(
      api.updateNotificationSettings(change as Partial<CalendarNotificationSettings>),
    ).rejects.toMatchObject({ name: 'CalendarApiError', message, status: -1 })
  // Three bodies for six calls: the refused changes were stopped before a request. The undefined
  // `enabled` does not appear either.
  expect(backend.requests.to(WRITE).map(request => request.json())).toEqual([
    { enabled: false },
    { default_reminder_minutes: null },
    { default_reminder_minutes: 0 },
  ])
})

test('an unknown lead time becomes 15 minutes, and a server without these settings is a failure', async () => {
  const { api, answerNext } = await openCalendarApi()
  answerNext(READ, answerOf({ default_reminder_minutes: 45 }))
  expect(await api.getNotificationSettings()).toEqual({ defaultReminderMinutes: 15, enabled: true })
  answerNext(READ, answerOf())
  await expect(api.getNotificationSettings()).rejects.toThrow(
    'getNotificationSettings: calendar_notification_settings missing',
  )
})
