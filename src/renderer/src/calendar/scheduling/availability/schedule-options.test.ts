/*
 * Checks the texts and rows offered for choosing a schedule: the one-line summary of days, hours
 * and time zone, the order and values of the rows, and the note about mailboxes. Small helpers
 * build schedules with defaults, so a case spells out just the fields it is about. The expected
 * texts are English, so the tests depend on an English UI language.
 */
import { expect, test } from 'vitest'
import type { SchedulingSchedule } from '#shared/types/scheduling.ts'
import { useSchedulePickerOptions } from './schedule-options.ts'

const { scheduleOptionsFor, scheduleDetail, mailboxSummary } = useSchedulePickerOptions()

/**
 * Called without hours, it gives a day that is enabled but has no windows, which the summary
 * treats as closed.
 */
const open = (...hours: readonly (readonly [string, string])[]) => ({
  enabled: true,
  windows: hours.map(([startTime, endTime]) => ({ startTime, endTime })),
})
const NINE_TO_FIVE = open(['09:00', '17:00'])

/**
 * The given fields come last and replace whole defaults: a `weeklyHours` without Monday leaves
 * Monday closed instead of adding to the default day.
 */
const schedule = (id: string, fields: Partial<SchedulingSchedule> = {}): SchedulingSchedule => ({
  id,
  name: `Hours ${id}`,
  timezone: 'Europe/Berlin',
  isDefault: false,
  weeklyHours: { monday: NINE_TO_FIVE },
  dateOverrides: [],
  busyAccountIds: null,
  ...fields,
})

const [monday, tuesday, wednesday, friday, sunday] = Array<typeof NINE_TO_FIVE>(5).fill(NINE_TO_FIVE)

test.each<[string, Partial<SchedulingSchedule>, string]>([
  [
    'days in a row',
    { weeklyHours: { monday, tuesday, wednesday, friday } as never },
    'Mon–Wed, Fri · 9:00–17:00 · Central European Time',
  ],
  [
    'other hours on one day',
    { weeklyHours: { sunday, monday: open(['10:00', '12:00']) } as never },
    'Mon, Sun · Central European Time',
  ],
  [
    'a break',
    { weeklyHours: { monday: open(['08:30', '12:00'], ['13:00', '17:00']) } },
    'Mon · 8:30–12:00, 13:00–17:00 · Central European Time',
  ],
  [
    'no open day',
    { weeklyHours: { monday: open(), tuesday: { ...NINE_TO_FIVE, enabled: false } } },
    'No days open · Central European Time',
  ],
  ['an unknown zone', { timezone: 'Mars/Olympus_Mons' }, 'Mon · 9:00–17:00 · Olympus Mons'],
  ['no zone', { timezone: '' }, 'Mon · 9:00–17:00 · UTC'],
])('the summary of a schedule: %s', (_words, fields, line) => {
  // Sunday with 9:00–17:00 and Monday with 10:00–12:00 yield two different hour texts, so that
  // summary names the days and no hours.
  expect(scheduleDetail(schedule('a', fields))).toBe(line)
})

test("a link follows the default schedule, whether it stores that schedule's id or none", () => {
  // The default schedule is passed second, so finding it first proves that the rows are sorted.
  const [first, second, ...others] = scheduleOptionsFor([schedule('b'), schedule('a', { isDefault: true })])
  expect(first).toMatchObject({ value: '', name: 'Hours a', aliases: ['a'], tags: ['Default'] })
  expect([second?.value, others]).toEqual(['b', []])

  const withoutDefault = scheduleOptionsFor([schedule('b')])
  expect(withoutDefault.map(({ value, name }) => [value, name])).toEqual([
    ['', 'Default schedule'],
    ['b', 'Hours b'],
  ])
})

test('the summary says how many of the connected mailboxes count', () => {
  const connected = ['gmail-ada', 'outlook-ada']
  const summary = (busyAccountIds: readonly string[] | null) =>
    mailboxSummary(schedule('a', { busyAccountIds }), connected)
  expect(summary(null)).toBeUndefined()
  // The first id matches "gmail-ada" despite its spaces and capitals, while "gmail-gone" is not
  // connected, which makes 1 of 2.
  expect(summary([' Gmail-ADA ', 'gmail-gone'])).toBe('1 of 2 mailboxes')
  expect(summary(['gmail-gone'])).toBe('only bookings count as busy')
  expect(summary([])).toBe('only bookings count as busy')
  // An empty list of connected ids still adds the mailbox text, whereas leaving the argument out
  // would not.
  const [, row] = scheduleOptionsFor([schedule('a', { busyAccountIds: [] })], [])
  expect(row?.detail).toContain('only bookings')
})
