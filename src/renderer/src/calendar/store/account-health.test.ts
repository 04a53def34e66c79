/*
 * Checks the two pure functions behind the account warnings. The first test folds several answers
 * into the same earlier failures and compares the whole resulting map, so an account that should
 * vanish is checked as well as one that should stay. The second turns single failures into the
 * kind of warning. Both use one small roster.
 */
import { expect, test } from 'vitest'
import type { CalendarReadIssue } from '#shared/types/calendar-event.ts'
import { calendarAccountHealthKind, foldCalendarReadCoverage } from './account-health.ts'

/**
 * Account "a" has a main and a secondary calendar, so a request for either one covers the whole
 * account while "b" stays untouched.
 */
const ROSTER = [
  { id: 'ann', accountId: 'a', isPrimary: true },
  { id: 'club', accountId: 'a', isPrimary: false },
  { id: 'bob', accountId: 'b', isPrimary: true },
]

const issue = (
  accountId: string,
  calendarId?: string,
  reason = 'provider_read_failed',
): CalendarReadIssue => ({
  provider: 'google',
  reason,
  accountId,
  ...(calendarId && { calendarId }),
})
const wide = { reauth: false, accountWide: true, calendarIds: [] }
const reauth = { reauth: true, accountWide: false, calendarIds: [] }

test('an answer replaces what is known about its own accounts only', () => {
  const before = new Map([
    ['a', wide],
    ['b', reauth],
  ])
  // With undefined, every account counts as asked and the old map is dropped; with an empty list
  // none does, so both old entries survive. An issue for "b" when only "ann" was asked is merged
  // into the old entry of "b", which keeps its reauth flag.
  const cases: readonly [issues: CalendarReadIssue[], calendarIds: string[] | undefined, after: object][] = [
    [[], undefined, {}],
    [[], ['ann'], { b: reauth }],
    [[], [], { a: wide, b: reauth }],
    [
      [issue('a', 'club')],
      ['club'],
      { a: { ...wide, accountWide: false, calendarIds: ['club'] }, b: reauth },
    ],
    [[issue('b')], ['ann'], { b: { ...reauth, accountWide: true } }],
    [
      [issue('a', 'club'), issue('a', 'club')],
      undefined,
      { a: { ...wide, accountWide: false, calendarIds: ['club'] } },
    ],
    [[issue('a', 'outlook_primary')], undefined, { a: wide }],
    [[issue('a', 'club', 'reauth_required')], undefined, { a: reauth }],
    [
      [issue('a', 'ann', 'event_limit'), { provider: 'cloud', reason: 'coverage_unavailable' }],
      undefined,
      {},
    ],
  ]
  for (const [issues, calendarIds, after] of cases)
    expect(Object.fromEntries(foldCalendarReadCoverage(before, issues, calendarIds, ROSTER))).toEqual(after)
  // The fold must build a new map, since all cases share this one.
  expect(before.get('b')).toBe(reauth)
})

test('only an unreadable main calendar causes a warning', () => {
  const failed = (...calendarIds: string[]) => ({ reauth: false, accountWide: false, calendarIds })
  expect(calendarAccountHealthKind(undefined, ROSTER)).toBeNull()
  expect(calendarAccountHealthKind(failed('club'), ROSTER)).toBeNull()
  expect(calendarAccountHealthKind(failed('club', 'ann'), ROSTER)).toBe('unavailable')
  // An account-wide failure needs no roster to cause a warning.
  expect(calendarAccountHealthKind(wide, [])).toBe('unavailable')
  expect(calendarAccountHealthKind({ ...wide, reauth: true }, ROSTER)).toBe('reauth')
})
