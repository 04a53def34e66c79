/*
 * Checks the recurrence helpers against fixed rules and one fixed start. The small builders below
 * make the rules, and each table row pairs an input with the result expected of it. Normalising
 * comes first because comparing rules and matching presets both rest on it. No test shares
 * changing state, so they can run in any order.
 */
import { expect, test } from 'vitest'
import type { RecurrenceRule } from '#shared/types/calendar-event.ts'
import {
  dayOfMonthForDate,
  matchedPreset,
  normalizeRule,
  presetRule,
  ruleProblem,
  sameRule,
  toggleWeekday,
  weekdayCodeForDate,
} from './recurrence.ts'

/**
 * 6 May 2024 is a Monday, so the weekly preset for this start repeats on MO. The tests of end
 * dates compare with its date alone.
 */
const MONDAY = '2024-05-06T09:30'

/**
 * Called without arguments it gives an empty weekday list, not a missing one, which is the state
 * that 'weekly-no-day' reports.
 */
const weekly = (...weekdays: NonNullable<RecurrenceRule['weekdays']>): RecurrenceRule => ({
  frequency: 'weekly',
  interval: 1,
  weekdays,
})
const monthly: RecurrenceRule = { frequency: 'monthly', interval: 1 }
const daily: RecurrenceRule = { frequency: 'daily', interval: 1 }

test.each<[given: Parameters<typeof normalizeRule>[0], expected: RecurrenceRule]>([
  [{ frequency: 'daily' }, daily],
  [{ frequency: 'daily', interval: 0 }, daily],
  [{ frequency: 'daily', interval: 'often' }, daily],
  [{ frequency: 'daily', interval: -5 }, daily],
  [
    { frequency: 'daily', interval: 2.9 },
    { ...daily, interval: 2 },
  ],
  [
    { frequency: 'daily', interval: 1500 },
    { ...daily, interval: 999 },
  ],
  [{ ...daily, weekdays: ['MO'], index: 'first' }, daily],
  [{ ...weekly(), weekdays: ['FR', 'MO', 'FR', 'XX'] }, weekly('MO', 'FR')],
  [
    { ...weekly(), index: 'first' },
    { frequency: 'weekly', interval: 1 },
  ],
  [
    { ...monthly, index: 'last', weekdays: ['FR'] },
    { ...monthly, index: 'last', weekdays: ['FR'] },
  ],
  [{ ...monthly, index: 'first', weekdays: ['MO', 'TU'] }, monthly],
  [{ ...monthly, weekdays: ['MO'] }, monthly],
  [
    { ...daily, count: 2.7, until: '2024-06-01' },
    { ...daily, count: 2 },
  ],
  [
    { ...daily, count: 5000 },
    { ...daily, count: 999 },
  ],
  [
    { ...daily, count: 0, until: '2024-06-01T00:00:00Z' },
    { ...daily, until: '2024-06-01' },
  ],
  [{ ...daily, until: '' }, daily],
])('normalises %j to %j', (given, expected) => {
  // An interval of 0 or 'often' falls back to 1, -5 is raised to 1, and 2.9 is cut to 2. A usable
  // count wins over an end date; a count of 0 is dropped, so the end date stays.
  expect(normalizeRule(given)).toEqual(expected)
})

test('compares rules by their meaning', () => {
  // Every field differs in form from the rule below, even the order of the keys. Normalising cuts
  // 1.5 to 1, sorts the weekdays, shortens the end to its date and writes the keys in one order,
  // which the comparison of JSON texts needs.
  const inWords = {
    until: '2024-06-01T10:00',
    weekdays: ['TU', 'MO'],
    interval: 1.5,
    frequency: 'weekly',
  } as const
  expect(sameRule({ ...weekly('MO', 'TU'), until: '2024-06-01' }, inWords)).toBe(true)
  expect(sameRule(weekly('MO', 'TU'), inWords)).toBe(false)
  // Null and undefined both stand for no rule, so they are equal to each other but to no real
  // rule.
  expect([sameRule(null, undefined), sameRule(null, daily), sameRule(daily, undefined)]).toEqual([
    true,
    false,
    false,
  ])
})

test('recognises a rule that follows from the start as a preset', () => {
  const presets = ['daily', 'weekly', 'monthly'] as const
  expect(presets.map(preset => matchedPreset(presetRule(preset, MONDAY), MONDAY))).toEqual(presets)
  // Near misses: a weekday other than that of the start, a second weekday, a longer interval or a
  // count each rule out a preset.
  for (const rule of [
    null,
    weekly('TU'),
    weekly('MO', 'TU'),
    { ...daily, interval: 2 },
    { ...daily, count: 3 },
  ])
    expect(matchedPreset(rule, MONDAY), JSON.stringify(rule)).toBeNull()
})

test('a weekly rule keeps its last weekday', () => {
  // MO comes first although it was added last, since the list is rebuilt in the order of
  // WEEKDAY_CODES.
  expect(toggleWeekday(weekly('FR'), 'MO')).toEqual(weekly('MO', 'FR'))
  expect(toggleWeekday(weekly('MO', 'FR'), 'MO')).toEqual(weekly('FR'))
  expect(toggleWeekday(weekly('FR'), 'FR')).toEqual(weekly('FR'))
})

test.each<[problem: string | null, rule: RecurrenceRule | null]>([
  [null, null],
  [null, weekly('MO')],
  ['weekly-no-day', weekly()],
  ['index-no-weekday', { ...weekly('MO'), index: 'first' }],
  ['index-no-weekday', { ...monthly, index: 'first', weekdays: ['MO', 'TU'] }],
  [null, { ...monthly, index: 'first', weekdays: ['MO'] }],
  ['until-before-start', { ...daily, until: '2024-05-05' }],
  [null, { ...daily, until: '2024-05-06' }],
])('finds what is wrong with a rule: %s, %j', (problem, rule) => {
  // An index needs a monthly or yearly rule with exactly one weekday. An end on the day of the
  // start is allowed, because only an earlier date counts as a problem.
  expect(ruleProblem(rule, MONDAY)).toBe(problem)
})

test('returns the weekday and the day of the month of a start', () => {
  // 'soon' gives no valid date, so the fallbacks MO and 1 apply.
  expect(['2024-02-29', '2024-03-03T00:00', 'soon'].map(weekdayCodeForDate)).toEqual(['TH', 'SU', 'MO'])
  expect(['2024-02-29', '2024-03-03T00:00', 'soon'].map(dayOfMonthForDate)).toEqual([29, 3, 1])
})
