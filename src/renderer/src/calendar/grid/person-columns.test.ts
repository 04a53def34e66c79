/*
 * Checks how colleagues' overlays become columns, and how events find their way into them.
 * `personColumns` fixes the order of the people, and `personColumnIndex` maps event keys to column
 * ids; grouping and all-day placement need both. An event whose person has no column falls back to
 * the user's own. The last table covers the conditions under which days can be split at all.
 */
import { expect, test } from 'vitest'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import type { ColleagueOverlay } from '../store/state.ts'
import {
  allDayKeysInGridOrder,
  colleagueChipLabels,
  colleagueDisplayName,
  groupSegmentsByPerson,
  personColumnIndex,
  personColumns,
  placeAllDayByPerson,
  splitByPersonStatus,
} from './person-columns.ts'

const overlay = (email: string, fields: Partial<ColleagueOverlay> = {}): ColleagueOverlay => ({
  email,
  visible: true,
  viewType: 'full',
  events: [],
  isLoading: false,
  errorCode: null,
  color: '#d50000',
  preview: false,
  name: null,
  ...fields,
})

const eventOf = (id: string): CalendarEvent => exampleEvent({ id })

// A stored name that contains an @ is passed over, so the second case takes its name from the
// address. In the last case, the fallback cuts off the domain only if a character precedes the @;
// otherwise nothing would be left to show.
test.each([
  ['ben@example.com', 'Ben Adler', 'Ben Adler'],
  ['team.lead+news@example.com', 'someone@example.com', 'Team Lead'],
  ['123@example.com', null, '123'],
  ['@example', null, '@example'],
])('%s with the stored name %s is shown as %s', (email, name, expected) => {
  expect(colleagueDisplayName(email, name)).toBe(expected)
})

test('each visible colleague has a column with their events', () => {
  const [bens, cys, own] = [eventOf('b'), eventOf('c'), eventOf('own')]
  const overlays = [
    overlay('Ben@example.com', { events: [bens], viewType: 'free_busy' }),
    overlay('ben@example.com '),
    overlay('cy@example.com', { events: [cys], visible: false }),
    overlay(' '),
  ]
  // Both spellings of Ben's address fold to one id, and the first overlay wins, which is why
  // `freeBusy` is true. The hidden colleague and the blank address get no column.
  const people = personColumns(overlays)
  expect(people.map(({ id, name, readOnly, freeBusy }) => [id, name, readOnly, freeBusy])).toEqual([
    ['own', '', false, false],
    ['colleague:ben@example.com', 'Ben', true, true],
  ])
  const index = personColumnIndex(overlays)
  const idsIn = (columns: typeof people) =>
    [...groupSegmentsByPerson([{ ev: own }, { ev: bens }, { ev: cys }], columns, index)].map(
      ([id, segments]) => `${id}: ${segments.map(({ ev }) => ev.id)}`,
    )
  expect(idsIn(people)).toEqual(['own: own,c', 'colleague:ben@example.com: b'])
  // The index still points b to Ben's column, but that column is not in the list, so b joins the
  // user's events instead of being lost.
  expect(idsIn(people.slice(0, 1))).toEqual(['own: own,b,c'])

  const labels = colleagueChipLabels(overlays)
  expect([...labels.keys()]).toEqual([calendarEventKey(bens)])
  expect(labels.get(calendarEventKey(bens))).toEqual({
    name: 'Ben',
    initial: 'B',
    color: '#d50000',
    freeBusy: true,
  })
})

test("an empty column says why the colleague's events are missing", () => {
  const people = personColumns([
    overlay('ben@example.com', { errorCode: 'colleague_not_found', viewType: null }),
    overlay('cy@example.com', { isLoading: true, viewType: null }),
  ])
  // A failure needs an error code: a colleague who is still loading has none, and neither has the
  // user.
  expect(people.map(({ failureKey }) => failureKey)).toEqual([
    undefined,
    'calendar.others.notFound',
    undefined,
  ])
})

test('all-day events are stacked separately for each person', () => {
  const overlays = [overlay('ben@example.com', { events: [eventOf('b')] })]
  const place = (...bars: readonly (readonly [id: string, startIndex: number, span: number])[]) => {
    const segments = bars.map(([id, startIndex, span], position) => {
      return { key: `${id}${position}`, eventKey: calendarEventKey(eventOf(id)), startIndex, span }
    })
    return placeAllDayByPerson(segments, personColumns(overlays), personColumnIndex(overlays), 7)
  }
  const placesOf = ({ byKey, rows }: ReturnType<typeof place>) => [
    ...[...byKey.values()].map(({ column, span, row }) => `${column}+${span} row ${row}`),
    `${rows} rows`,
  ]
  // Ben is at position 1 and each person has 7 days, so his bar is in column 1 * 7 + 1 = 8. Rows
  // are counted per person, so both bars can be in row 0.
  expect(placesOf(place(['own', 1, 2], ['b', 1, 2]))).toEqual(['1+2 row 0', '8+2 row 0', '1 rows'])
  expect(placesOf(place(['own', 1, 2], ['own', 3, 2]))).toEqual(['1+2 row 0', '3+2 row 0', '1 rows'])
  // Ben's bars cover days 3-4 and 1-3. They share day 3, so the second one moves to row 1. Rows
  // follow the order of the input, whereas the keyboard order below goes by column: 5, 8, 10.
  const stacked = place(['b', 3, 2], ['b', 1, 3], ['own', 5, 1])
  expect(placesOf(stacked)).toEqual(['10+2 row 0', '8+3 row 1', '5+1 row 0', '2 rows'])
  expect(allDayKeysInGridOrder(['lost', ...stacked.byKey.keys()], stacked.byKey)).toEqual([
    'own2',
    'b1',
    'b0',
    'lost',
  ])
  expect(placesOf(place())).toEqual(['0 rows'])
})

// The number saved includes the user, and a fifth value adds previewed people. The view is tested
// before the limit of 5, so a month with 6 people is unavailable, not blocked.
test.each<[expected: string, ...Parameters<typeof splitByPersonStatus>]>([
  ['on', true, 'week', 5],
  ['off', false, 'day', 2],
  ['on', true, '3day', 1, 1],
  ['unavailable', true, 'week', 1],
  ['unavailable', true, 'month', 6],
  ['unavailable', true, 'agenda', 2],
  ['blocked', true, 'workweek', 6],
  ['crowded', true, 'week', 5, 1],
])('split by person is %s: wanted %s, view %s, %d saved', (expected, ...args) => {
  expect(splitByPersonStatus(...args)).toBe(expected)
})
