/*
 * Checks the rules that keep a time range valid while its start, end, days or all-day state
 * change, and the reading and showing of clock times by locale. The move functions return only the
 * changed fields, which the tests merge into the earlier range or compare directly. Text goes
 * through a reader first, and for an end the result is then passed to `moveEnd`, which has the
 * last word on the day and the minimum length.
 */
import { expect, test } from 'vitest'
import {
  addMinutes,
  formatClockTime,
  formatDay,
  listEndTimes,
  moveEnd,
  moveEndDay,
  moveStart,
  moveStartDay,
  readClockTime,
  readEndTime,
  type TimeRange,
  toClockTimes,
  toWholeDays,
} from './time-range.ts'

/** "10T14:00" is a time in March 2025, "10" a whole day. */
const at = (text: string): string => `2025-03-${text.includes('T') ? text : `${text}T00:00`}`
/**
 * Whether the range is all-day is judged by the start alone, so both arguments must have the same
 * form. The end of an all-day range is its last day: "10" to "10" is one day.
 */
const range = (start: string, end: string): TimeRange => ({
  startLocal: at(start),
  endLocal: at(end),
  allDay: !start.includes('T'),
})
const afterwards = (before: TimeRange, change: Partial<TimeRange>): readonly string[] => {
  const { startLocal, endLocal, allDay } = { ...before, ...change }
  return [startLocal, endLocal].map(time => time.slice(8, allDay ? 10 : undefined))
}

// A timed event keeps its length when its start moves; one without length gets 30 minutes. An end
// of 00:30 after a start at 22:00 means the next day, but 13:00 after 14:00 gives just half an
// hour. For whole days a new start leaves the last day alone unless it passes it: 10 to 12 with
// start 14 becomes 14 to 14.
test.each<[change: string, from: [string, string], to: [string, string]]>([
  ['start 10T16:00', ['10T14:00', '10T14:45'], ['10T16:00', '10T16:45']],
  ['start 10T16:00', ['10T14:00', '10T14:00'], ['10T16:00', '10T16:30']],
  ['end 10T15:15', ['10T14:00', '10T14:30'], ['10T14:00', '10T15:15']],
  // Past midnight.
  ['end 10T00:30', ['10T22:00', '10T23:00'], ['10T22:00', '11T00:30']],
  ['end 10T13:00', ['10T14:00', '10T15:00'], ['10T14:00', '10T14:30']],
  ['start day 12', ['10T14:00', '10T15:00'], ['12T14:00', '12T15:00']],
  ['start day 14', ['10', '12'], ['14', '14']],
  ['start day 08', ['10', '12'], ['08', '12']],
  ['end day 12', ['10T14:00', '10T15:00'], ['10T14:00', '12T15:00']],
  ['end day 08', ['10T14:00', '11T09:00'], ['10T14:00', '10T14:30']],
  ['end day 08', ['10', '12'], ['10', '10']],
])('%s turns %j into %j', (change, from, to) => {
  const before = range(...from)
  // Splits at the last space, so "start day 12" gives "start day" and "12". An unknown name would
  // change nothing and fail, as every row expects a different range from the one it begins with.
  const [, field = '', value = ''] = /^(.*) (\S+)$/.exec(change) ?? []
  // Functions, so that only the named change runs: a value with a clock time would make no plain
  // date for the day changes.
  const changes: Readonly<Record<string, () => Partial<TimeRange>>> = {
    start: () => moveStart(before, at(value)),
    end: () => moveEnd(before, at(value)),
    'start day': () => moveStartDay(before, `2025-03-${value}`),
    'end day': () => moveEndDay(before, `2025-03-${value}`),
  }
  expect(afterwards(before, changes[field]?.() ?? {})).toEqual(to)
})

// On a 12-hour clock, a bare number means its first occurrence after the start: 5 after 09:00 is
// 17:00, and 1 after 22:00 is 01:00 the next day. The last three rows name a time before the
// start, so they end at the minimum of 30 minutes.
test.each([
  ['en-US', '10T09:00', '5', '10T17:00'],
  ['en-US', '10T11:00', '12', '10T12:00'],
  ['en-US', '10T11:00', '1:30', '10T13:30'],
  ['en-US', '10T22:00', '1', '11T01:00'],
  ['en-US', '10T23:00', '12:30', '11T00:30'],
  ['ar-EG', '10T09:00', '٥', '10T17:00'],
  // The text itself says which half of the day is meant.
  ['en-US', '10T09:00', '5am', '10T09:30'],
  ['en-US', '10T14:00', '13:00', '10T14:30'],
  ['de-DE', '10T14:00', '9', '10T14:30'],
])('in %s, with a start at %s, an end typed as "%s" is %s', (locale, start, text, expected) => {
  const before = { ...range(start, start), endLocal: addMinutes(at(start), 30) }
  const typed = readEndTime(text, before, locale)
  // Text that cannot be read must not reach `moveEnd`; the empty result then fails the comparison.
  expect(typed && moveEnd(before, typed)).toEqual({ endLocal: at(expected) })
})

test('an all-day event that becomes timed again regains its times, unless it was moved to another day', () => {
  const oneDay = { multiDay: false }
  const severalDays = { multiDay: true }
  const short = range('10T09:30', '10T10:00')
  const long = range('10T09:30', '12T08:00')
  const evening = range('10T20:00', '11T00:00')

  expect(toWholeDays(short, oneDay)).toEqual(range('10', '10'))
  expect(toClockTimes(range('10', '10'), short, oneDay)).toEqual(short)
  // On another day the old times are dropped for 09:00 to 09:30, the same as with no remembered
  // times in the next line.
  expect(toClockTimes(range('11', '11'), short, oneDay)).toEqual(range('11T09:00', '11T09:30'))
  expect(toClockTimes(range('10', '10'), null, oneDay)).toEqual(range('10T09:00', '10T09:30'))

  expect([toWholeDays(long, oneDay), toWholeDays(long, severalDays)]).toEqual([
    range('10', '10'),
    range('10', '12'),
  ])
  expect(toClockTimes(range('10', '12'), long, severalDays)).toEqual(long)
  // Reduced to one day, the range keeps its remembered start of 09:30, but the end on the 12th
  // gives way to one 30 minutes later.
  expect(toClockTimes(range('10', '12'), long, oneDay)).toEqual(range('10T09:30', '10T10:00'))
  expect(toClockTimes(range('08', '08'), short, severalDays)).toEqual(range('08T09:00', '08T09:30'))

  // Midnight ends the day before.
  expect(toWholeDays(evening, severalDays)).toEqual(range('10', '10'))
  // The remembered end is dated the 11th, yet it must count as the 10th here, or the event would
  // seem moved and lose its times.
  expect(toClockTimes(range('10', '10'), evening, severalDays)).toEqual(evening)
})

test('the listed ends begin after the start and continue past midnight', () => {
  const evening = listEndTimes(range('10T23:00', '10T23:30'))
  expect(evening.slice(0, 3)).toEqual([at('10T23:30'), at('11T00:00'), at('11T00:30')])
  // When the end lies on a later day, the list begins at midnight of that day, not shortly after
  // the start.
  expect(listEndTimes(range('10T23:00', '13T10:00'))[0]).toBe(at('13'))
})

test.each([
  ['en-US', '2:05 PM', '10'],
  ['de-DE', '14:05', '10'],
  ['zh-TW', '下午2:05', '10'],
  ['ko-KR', '오후 2:05', '10'],
  ['ar-EG', '٢:٠٥ م', '١٠'],
  ['id-ID', '14.05', '10'],
])('in %s, a field shows 2:05 PM as %s', (locale, text, day) => {
  // Some locale data puts a narrow no-break space before PM, which `\s` matches too.
  expect(formatClockTime(at('10T14:05'), locale).replace(/\s/, ' ')).toBe(text)
  expect(formatDay(at('10T14:05'), locale)).toContain(day)
  // The previous time is always in the other half of the day, so the shown text alone must be
  // enough to read the same time back.
  for (const [time, previous] of [
    ['10T02:05', '10T14:05'],
    ['10T14:05', '10T02:05'],
  ] as const)
    expect(readClockTime(formatClockTime(at(time), locale), at(previous), locale)).toBe(at(time))
})

// German uses a 24-hour clock, so 9 does not follow the afternoon of 14:00 and 12:00 is noon even
// after 09:00. A written pm still counts.
test.each([
  ['9', '14:00', '09:00'],
  ['12:00', '09:00', '12:00'],
  ['3pm', '09:00', '15:00'],
])('in German, "%s" typed in place of %s is %s', (text, previous, expected) => {
  expect(readClockTime(text, at(`10T${previous}`), 'de-DE')).toBe(at(`10T${expected}`))
})

// The previous time is in the morning, so each afternoon result comes from the text. Hour words
// separate like a colon, 半 and 반 stand for 30 minutes, and 1530 is split into hour and minutes.
test.each([
  ['en-US', '7.30 p.m.', '19:30'],
  ['en-US', '9:15', '09:15'],
  ['de-DE', '15.30 Uhr', '15:30'],
  ['de-DE', '9 Uhr 15', '09:15'],
  ['fr-FR', '15h30', '15:30'],
  ['fr-FR', '15 h', '15:00'],
  ['es-ES', '3 p. m.', '15:00'],
  ['pl-PL', '1530', '15:30'],
  ['ja-JP', '午後3時30分', '15:30'],
  ['ja-JP', '９時半', '09:30'],
  ['ja-JP', '9時5分', '09:05'],
  ['ko-KR', '오후 3시 반', '15:30'],
  ['zh-CN', '15点30分', '15:30'],
  ['he-IL', '3:30 אחה״צ', '15:30'],
])('in %s, "%s" is %s', (locale, text, expected) => {
  expect(readClockTime(text, at('10T09:00'), locale)).toBe(at(`10T${expected}`))
})
