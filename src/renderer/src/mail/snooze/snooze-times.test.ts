/*
 * Checks how typed text becomes a snooze time, which preset times are offered, and how the hint
 * words a distance. Each case passes its own `now`, zone and locale, so no result depends on the
 * clock of the machine. Tables pair expected times with the texts that mean them, and clock
 * changes are covered with New York times.
 */
import { expect, test } from 'vitest'
import { parseSnoozeInput } from './snooze-input.ts'
import { snoozePresets } from './snooze-times.ts'
import { relativeHint } from './time-labels.ts'

/** The present time of all cases, a Wednesday. */
const NOW = '2026-11-18T10:00:45'

const inZone = (time: string, zone = 'Asia/Kolkata') => Temporal.ZonedDateTime.from(`${time}[${zone}]`)
/**
 * Gives the local time without zone and offset, or null for a refused text. Seconds are cut off
 * here, so a result with leftover seconds would still match.
 */
const parse = (text: string, { now = NOW, zone = 'Asia/Kolkata', locale = 'en-US' } = {}) =>
  parseSnoozeInput(text, inZone(now, zone), locale)?.toPlainDateTime().toString({ smallestUnit: 'minute' }) ??
  null

// A day without a time means 8:00, while a bare time means its next occurrence: at 10:00:45,
// "11:30" is today but "8am" is tomorrow. A date that has passed moves to the next year, as "jan
// 5" does.
test.each([
  ['2026-11-21T08:00', ['in 3 days', '3d', ' 3  DAYS', '3天后', '3天', '3天後', '３天后', 'sat', 'this sat']],
  ['2026-11-18T12:00', ['2h', '2 hrs', '2小时', '2个小时后', '2個小時後', 'noon', '中午12点', 'today 12pm']],
  ['2026-11-18T11:30', ['90 min', 'in 90m', '90分钟', '11:30', '上午11点半', '11：30', '１１：３０']],
  ['2026-12-02T08:00', ['2w', 'in 2 weeks', '2周', '2个星期后', '12/2', '2 dec']],
  ['2026-11-18T17:00', ['5pm', '17:00', '١٧:٠٠', 'wed 5pm', '下午5点', '晚上5点']],
  ['2026-11-18T13:00', ['中午1点', '1 p']],
  ['2026-11-18T18:00', ['tonight', '今晚']],
  ['2026-11-18T20:15', ['今晚8点15分', 'today 8:15pm', '晚上8点15']],
  ['2026-11-19T00:00', ['12am', '晚上12点', '今晚12点', '晚上0点']],
  ['2026-11-19T03:30', ['3点半', '3點半']],
  ['2026-11-19T08:00', ['tomorrow', 'tmr', '明天', '明早', 'th', '8am']],
  ['2026-11-19T18:00', ['明晚', '明晚6点', '明天下午6点', 'tomorrow 6pm']],
  ['2026-11-25T08:00', ['wed', 'next wed', 'wed 8am']],
  ['2026-11-23T09:00', ['mon 9am', 'next mon 9:00', '9 am monday']],
  ['2026-11-27T08:00', ['next fri']],
  [
    '2026-12-25T08:00',
    ['12/25', '12-25', 'dec 25th', 'december 25', 'dec. 25', '25 dec', '12月25日', '12月25'],
  ],
  ['2027-01-05T08:00', ['jan 5', '1/5']],
  ['2027-11-18T08:00', ['nov 18']],
])('%s is meant by %j', (time, texts) => {
  // Each text stays beside its result, so that a failure shows which text was misread.
  expect(texts.map(text => [text, parse(text)])).toEqual(texts.map(text => [text, time]))
})

test.each([
  [
    'no day or time',
    ['', ' ', 'xyz', 't', 's', 'next', 'friday at 3pm', '周五', '25.12', 'x'.repeat(10_000)],
  ],
  ['no such time', ['13pm', '0pm', '9:75', '9:75pm', '25:00', '3点75分', '117:00', '12/25 24:00']],
  ['no such day', ['2/30', '13/1', '2/29', '0/5', '4/31', 'dec 0']],
  ['already past', ['0 m', 'today 9am', 'tonight 9:59']],
  ['the day alone, which has begun', ['today', '今天']],
  ['more than a year ahead', ['1000 m', '366 d', '53w', '999 weeks']],
])('nothing is meant by %s', (_reason, texts) => {
  // Keeps the texts that were wrongly understood, so a failure lists exactly those.
  expect(texts.filter(text => parse(text) !== null)).toEqual([])
})

test('each language has its own names of days and its own order of day and month', () => {
  // English names work in the other languages too, as "fri" does in German. The date "25.12",
  // refused for en-US above, is read here because German writes the day first. For the same reason
  // "12/25" is no date in Spanish.
  for (const [locale, text, time] of [
    ['zh-CN', '周五', '2026-11-20T08:00'],
    ['zh-CN', '下周一', '2026-11-23T08:00'],
    ['zh-TW', '週一 9點', '2026-11-23T09:00'],
    ['zh-TW', '下個禮拜天', '2026-11-29T08:00'],
    ['de-DE', 'Mittwoch 17:00', '2026-11-18T17:00'],
    ['de-DE', 'fri', '2026-11-20T08:00'],
    ['pl-PL', 'pon 17:00', '2026-11-23T17:00'],
    ['pt-BR', 'sab', '2026-11-21T08:00'],
    ['ru-RU', 'пт 9:00', '2026-11-20T09:00'],
    ['de-DE', '25.12', '2026-12-25T08:00'],
    // Martes, not March.
    ['es-ES', 'mar', '2026-11-24T08:00'],
    ['es-ES', '25/12', '2026-12-25T08:00'],
    ['es-ES', '12/25', null],
  ] as const)
    expect([text, parse(text, { locale })]).toEqual([text, time])
})

test('a clock change moves no morning, and a time that it skips is refused', () => {
  // In New York the clock jumps from 2 to 3 on the 14th of March 2027.
  const before = { now: '2027-03-13T22:00', zone: 'America/New_York' }
  // Days are counted on the calendar and hours by elapsed time. "tomorrow" stays at 8:00 although
  // the night is an hour shorter, whereas five hours after 22:00 the clock shows 4:00.
  for (const [text, time] of [
    ['tomorrow', '2027-03-14T08:00'],
    ['tomorrow 2:30am', null],
    ['sun 2:30am', null],
    ['5h', '2027-03-14T04:00'],
    ['3/14 2:30am', null],
    ['2:30', null],
  ] as const)
    expect([text, parse(text, before)]).toEqual([text, time])
  // Once the 14th has begun, its missing 2:30 is passed over and the next day's is taken.
  expect(parse('2:30', { ...before, now: '2027-03-14T01:00' })).toBe('2027-03-15T02:30')
  // On this day the hour from 1 to 2 comes twice.
  const second = Temporal.ZonedDateTime.from('2026-11-01T01:10:30-05:00[America/New_York]')
  // Compares the full text to check seconds and offset: 1:10:30 plus 5 minutes is 1:15:30, cut to
  // 1:15:00. The offset must stay -05:00, since building the time anew from the wall clock would
  // pick the earlier 1:15.
  expect(parseSnoozeInput('5 min', second, 'en-US')?.toString()).toBe(
    '2026-11-01T01:15:00-05:00[America/New_York]',
  )
})

test.each([
  [
    'a Monday',
    '2026-11-16T17:59:30',
    'later_today 16T20:59, tomorrow 17T08:00, this_weekend 21T08:00, next_week 23T08:00',
  ],
  ['a Thursday evening', '2026-11-19T18:00', 'tomorrow 20T08:00, this_weekend 21T08:00, next_week 23T08:00'],
  ['a Friday', '2026-11-20T06:00', 'later_today 20T09:00, tomorrow 21T08:00, next_week 23T08:00'],
  ['a Sunday night', '2026-11-22T23:00', 'tomorrow 23T08:00, next_week 23T08:00'],
])('the usual times on %s', (_day, now, offers) => {
  const presets = snoozePresets(inZone(now))
  // Characters 8 to 15 of the ISO text are the day and the time, such as "16T20:59".
  expect(presets.map(({ id, atLocal }) => `${id} ${atLocal.toString().slice(8, 16)}`).join(', ')).toBe(offers)
  // The last offer is the same Monday in all rows: 8:00 in Kolkata is 2:30 in UTC.
  expect(presets.at(-1)?.atIso).toBe('2026-11-23T02:30:00.000Z')
})

test('the hint counts minutes, then hours, then days', () => {
  const hintFor = (time: string) => relativeHint(inZone(time), inZone(NOW), 'en-US')
  // NOW has 45 seconds, so 10:01 is 15 seconds away and is raised to 1 minute. 21:59 on the next
  // day is just under 36 hours and rounds to 36, while 22:01 is past that limit and counts
  // calendar days.
  expect(
    ['18T10:01', '18T10:59', '18T11:01', '19T21:59', '19T22:01', '21T08:00'].map(end =>
      hintFor(`2026-11-${end}`),
    ),
  ).toEqual(['in 1 minute', 'in 58 minutes', 'in 1 hour', 'in 36 hours', 'tomorrow', 'in 3 days'])
})
