/*
 * Checks the texts made from search results: the time of a hit, the day of a stored time, and the
 * notices about the source of the list. The time cases use fixed locales and zones. Each notice
 * case fills a partial view up to a whole one and joins the returned names with blanks, so that
 * one string checks both the choice and the order.
 */
import { expect, test } from 'vitest'
import { exampleEvent } from '#tests/support/example-event.ts'
import { searchNotices, searchResultWhen, searchSavedDay } from './result-texts.ts'
import type { CalendarSearchView } from './use-calendar-search.ts'

test("an all-day event shows its stored date, and other times are shown in the calendar's zone", () => {
  // Midnight UTC is 20:00 on 30 April in New York. The expected May 1 therefore shows that the
  // date is cut from the text and not converted.
  const day = { allDay: true, startTime: '2024-05-01T00:00:00Z' }
  expect(searchResultWhen(day, 'en-US', 'America/New_York', 'all day')).toBe('May 1, 2024 · all day')
  const hour = { allDay: false, startTime: '2024-05-01T02:00:00Z' }
  expect(searchResultWhen(hour, 'en-GB', 'America/New_York', 'all day')).toBe('30 Apr 2024, 22:00')
})

// A value with an offset is converted: 02:00 at +09:00 is 17:00 UTC, or 13:00 in New York, on the
// day before. Text that is no day is cut to ten characters, which leaves the blank at the end.
test.each([
  ['2024-05-01', 'May 1, 2024'],
  ['2024-05-01T23:30:00', 'May 1, 2024'],
  ['2024-05-01T02:00:00Z', 'Apr 30, 2024'],
  ['2024-05-01T02:00:00+09:00', 'Apr 30, 2024'],
  ['some time ago', 'some time '],
])('the saved time %s is shown as %s', (value, shown) => {
  expect(searchSavedDay(value, 'en-US', 'America/New_York')).toBe(shown)
})

const HIT = { event: exampleEvent(), key: 'one', origin: 'server' } as const
const FAILED = { provider: 'google', reason: 'provider_read_failed' }
const COPY = { provider: 'caldav', reason: 'cached_projection' }

/**
 * Null issues mean complete coverage. An empty list means incomplete coverage without a stated
 * reason, which counts as partial.
 */
const merged = (
  issues: readonly (typeof FAILED)[] | null,
  hits: CalendarSearchView['hits'] = [],
): Partial<CalendarSearchView> => ({
  phase: 'merged',
  hits,
  response: {
    events: [],
    totalCount: 0,
    range: { start: '', end: '', timezone: 'UTC' },
    readCoverage: { complete: issues === null, issues: issues ?? [] },
  },
})

test.each<[notices: string, view: Partial<CalendarSearchView>, status?: 'idle' | 'scheduled' | 'pending']>([
  ['deviceSearching', { phase: 'device', hits: [HIT] }, 'scheduled'],
  ['deviceNoHitsSearching', { phase: 'device' }, 'pending'],
  ['deviceIdle', { phase: 'device', hits: [HIT] }],
  ['deviceNoHitsIdle', { phase: 'device' }],
  ['deviceFallback', { phase: 'device_fallback', hits: [HIT] }],
  ['deviceFallbackNoHits', { phase: 'device_fallback' }],
  ['', merged(null, [HIT])],
  ['noHits', merged(null)],
  ['cached', merged([COPY], [HIT])],
  ['cached noHits', merged([COPY])],
  ['partial cached deviceMixed', merged([FAILED, COPY], [{ ...HIT, origin: 'device' }])],
  ['partial noPartialHits', merged([])],
])('the notices are "%s"', (notices, view, serverStatus = 'idle') => {
  const whole: CalendarSearchView = {
    inputs: '',
    phase: 'merged',
    hits: [],
    response: null,
    savedRange: null,
    ...view,
  }
  expect(searchNotices({ view: whole, serverStatus }).join(' ')).toBe(notices)
})
