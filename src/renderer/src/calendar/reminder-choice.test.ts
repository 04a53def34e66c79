import { expect, test } from 'vitest'
import type { EventReminder } from '#shared/types/calendar-event.ts'
import { occurrenceDefaultFallback, reminderChoiceLabel } from './reminder-choice.ts'

/**
 * Puts the plural number last, so one hour gives 'hoursBefore 1 1': first the count, then the
 * plural. An absent plural is filtered out.
 */
const t = (key: string, values: Record<string, unknown>, plural?: number): string =>
  [key.replace('agent.qorcal.reminder.', ''), ...Object.values(values), plural].filter(Boolean).join(' ')

test("a reminder's time is shown in the largest unit that fits", () => {
  // 90 stays in minutes because it is not a whole number of hours. Only exactly 1440 counts as a
  // day, so 2880 becomes 48 hours.
  const labels = ([null, 0, 60, 90, 120, 1440, 2880] as const).map(choice => reminderChoiceLabel(choice, t))
  expect(labels).toEqual([
    'noReminder',
    'atStartOfEvent',
    'hoursBefore 1 1',
    'minutesBefore 90',
    'hoursBefore 2 2',
    'oneDayBefore',
    'hoursBefore 48 48',
  ])
  expect(reminderChoiceLabel('default', t)).toBe('default')
  expect(reminderChoiceLabel('default', t, '5 min')).toBe('defaultWith 5 min')
})

// The 'unknown' kind for an event's own reminder needs both the source 'event' and a recurring
// event. The second row is recurring but has no source, so it falls back to the account.
test.for<[string, 'event' | 'series' | undefined, EventReminder, boolean, unknown]>([
  ['a single event', 'event', { mode: 'none' }, false, { kind: 'account' }],
  ['an event without a source', undefined, { mode: 'default' }, true, { kind: 'account' }],
  ['a date with its own reminder', 'event', { mode: 'none' }, true, { kind: 'unknown' }],
  ['a date of a series without a choice', 'series', { mode: 'default' }, true, { kind: 'unknown' }],
  [
    'a date of a series with 30 minutes',
    'series',
    { mode: 'custom', minutesBefore: 30 },
    true,
    { kind: 'series', choice: 30 },
  ],
  ['a date of a series with none', 'series', { mode: 'none' }, true, { kind: 'series', choice: null }],
])('the default reminder of %s', ([, reminderSource, reminder, recurring, fallback]) => {
  expect(occurrenceDefaultFallback({ reminderSource, reminder, recurring })).toEqual(fallback)
})
