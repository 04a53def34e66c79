/*
 * Pins down how senders and times read in the row of a to-do. The current time is either passed in
 * or faked, starting from one Sunday evening, and the date format is fixed, so the labels can be
 * compared as plain text.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { useDateFormat } from '#renderer/core/i18n/date-locale.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import { createFeedContext } from './context.ts'
import { formatTodoAbsoluteTime, formatTodoSender, rowTexts } from './row-texts.ts'

/** A Sunday. */
const NOW = new Date(2026, 2, 15, 18, 0).getTime()
const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS

beforeAll(() => {
  vi.stubGlobal('localStorage', createMemoryStorage())
  useDateFormat(i18n.global.locale).setDateFormat('MDY')
  // Vitest runs a function returned from beforeAll after the last test, which removes the stub
  // again.
  return () => vi.unstubAllGlobals()
})

// An address is split off only at the very end of the text, so “and others” keeps the whole text.
// Quotes are stripped at both ends only, which leaves the one after “Ann” in the second case.
test.each([
  ['"Ann Lee" <ann@mail.test>', 'Ann Lee'],
  [`'"Ann" Lee' <ann@mail.test>  `, 'Ann" Lee'],
  ['"Lee, Ann <Sales>" <ann@mail.test>', 'Lee, Ann <Sales>'],
  ['"" <ann@mail.test>', 'ann@mail.test'],
  ['<ann@mail.test>', 'ann@mail.test'],
  [' ann@mail.test ', 'ann@mail.test'],
  ['Ann <ann@mail.test> and others', 'Ann <ann@mail.test> and others'],
  ['  ', ''],
  [undefined, ''],
])('the sender %s shows as “%s”', (from, name) => {
  expect(formatTodoSender(from)).toBe(name)
})

// Mar 10 is less than seven days back and shows its weekday, while Mar 8 at 18:00 is exactly seven
// days back and shows the date. A value without a colon has no clock time to show.
test.each([
  ['2026-03-15T09:05', 'Today at 9:05 AM'],
  ['2026-03-15T23:59', 'Today at 11:59 PM'],
  ['2026-03-14T00:00', 'Yesterday at 12:00 AM'],
  ['2026-03-16T09:05', 'Mar 16, 9:05 AM'],
  ['2026-03-10T09:05', 'Tuesday 9:05 AM'],
  ['2026-03-08T18:00', 'Mar 8'],
  ['2025-03-08T18:00', 'Mar 8, 2025'],
  ['2026-03-15', 'Mar 15'],
  ['soon', ''],
  [null, ''],
])('at six in the evening the time %s reads “%s”', (time, label) => {
  expect(formatTodoAbsoluteTime(time, NOW)).toBe(label)
})

test('a cached label is updated when the day or the language changes', () => {
  const label = () => formatTodoAbsoluteTime('2026-03-15T09:05', Date.now())
  vi.useFakeTimers({ now: NOW })
  onTestFinished(() => {
    vi.useRealTimers()
    i18n.global.locale.value = 'en-US'
  })
  expect(label()).toBe('Today at 9:05 AM')
  // Six hours after 18:00 it is midnight, so the same time now belongs to yesterday. The current
  // day is part of the cache key, which keeps the first label from being used again.
  vi.setSystemTime(NOW + 6 * HOUR_MS)
  expect(label()).toBe('Yesterday at 9:05 AM')
  vi.setSystemTime(NOW + 24 * 2 * HOUR_MS)
  expect(label()).toBe('Sunday 9:05 AM')
  // The weekday follows the language of the interface, but the clock follows the date format,
  // which stays the same.
  i18n.global.locale.value = 'de-DE'
  expect(label()).toBe('Sonntag 9:05 AM')
})

test('the time since a change uses larger units as it grows, and then the date', () => {
  vi.useFakeTimers({ now: NOW })
  onTestFinished(() => void vi.useRealTimers())
  setActivePinia(createPinia())
  const { todoUpdatedLabel } = rowTexts({ ...createFeedContext(), actions: {} })
  const labelAfter = (ageMs: number) =>
    todoUpdatedLabel({ updatedAt: new Date(NOW - ageMs).toISOString() } as AgentTodo)
  // The negative age is a change that lies in the future, and it counts as less than a minute.
  // Units are rounded down: 61 minutes give 1 h, and 36 hours give one day.
  const ages = [
    -HOUR_MS,
    59_000,
    59 * MINUTE_MS,
    61 * MINUTE_MS,
    36 * HOUR_MS,
    48 * HOUR_MS,
    8 * 24 * HOUR_MS,
  ]
  expect(ages.map(labelAfter)).toEqual([
    'Just now',
    'Just now',
    '59 min ago',
    '1 h ago',
    'Yesterday',
    '2 days ago',
    'Mar 7',
  ])
})
