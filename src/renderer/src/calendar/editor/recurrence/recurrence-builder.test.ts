import { expect, test } from 'vitest'
import type { RecurrenceRule, WeekdayCode } from '#shared/types/calendar-event.ts'
import { changeEnd, changeFrequency, changeIndex, moveWithStart } from './recurrence-builder.ts'

const TUESDAY = '2025-03-11T09:00'
const DAILY: RecurrenceRule = { frequency: 'daily', interval: 2, count: 5 }
const MONTHLY: RecurrenceRule = { frequency: 'monthly', interval: 1 }
const SECOND_FRIDAY: RecurrenceRule = { ...MONTHLY, index: 'second', weekdays: ['FR'] }

test.each<
  [
    what: string,
    from: RecurrenceRule,
    to: RecurrenceRule['frequency'],
    before: WeekdayCode[],
    expected: object,
  ]
>([
  ['interval and end stay', DAILY, 'yearly', [], { ...DAILY, frequency: 'yearly' }],
  [
    'a week has the day of the event',
    DAILY,
    'weekly',
    [],
    { ...DAILY, frequency: 'weekly', weekdays: ['TU'] },
  ],
  [
    'or the days of the last weekly rule',
    SECOND_FRIDAY,
    'weekly',
    ['MO'],
    { frequency: 'weekly', interval: 1, weekdays: ['MO'] },
  ],
  [
    'the weekday of a month goes with it',
    SECOND_FRIDAY,
    'yearly',
    ['MO'],
    { frequency: 'yearly', interval: 1 },
  ],
])('another frequency: %s', (_, from, to, weekdaysBefore, expected) =>
  expect(changeFrequency(from, to, { startLocal: TUESDAY, weekdaysBefore })).toStrictEqual(expected),
)

test('a monthly rule repeats on its day, or on a weekday that stays when the index changes', () => {
  const onLeapDay = changeIndex(MONTHLY, 'last', '2024-02-29T09:00')
  expect(onLeapDay).toStrictEqual({ ...MONTHLY, index: 'last', weekdays: ['TH'] })
  expect(changeIndex(SECOND_FRIDAY, 'last', TUESDAY)).toStrictEqual({ ...SECOND_FRIDAY, index: 'last' })
  expect(changeIndex(SECOND_FRIDAY, null, TUESDAY)).toStrictEqual(MONTHLY)
})

test('a series has at most one kind of end', () => {
  const until = changeEnd(DAILY, 'on', '2024-02-29T09:00')
  expect(until).toStrictEqual({ frequency: 'daily', interval: 2, until: '2025-03-01' })
  expect(changeEnd(until, 'after', TUESDAY)).toStrictEqual({ frequency: 'daily', interval: 2, count: 10 })
  expect(changeEnd(DAILY, 'never', TUESDAY)).toStrictEqual({ frequency: 'daily', interval: 2 })
})

test.each<[weekdays: WeekdayCode[], moved: WeekdayCode[]]>([
  [['TU'], ['WE']],
  [['FR'], ['FR']],
  [
    ['TU', 'FR'],
    ['TU', 'FR'],
  ],
])('when the event moves from Tuesday to Wednesday, %s becomes %s', (weekdays, moved) => {
  const weekly: RecurrenceRule = { frequency: 'weekly', interval: 1, weekdays }
  expect(moveWithStart(weekly, TUESDAY, '2025-03-12T09:00').weekdays).toEqual(moved)
})
