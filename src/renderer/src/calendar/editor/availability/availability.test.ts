/*
 * Checks the conversions that lead from free/busy times to what the editor shows. Blocks with
 * instants become minutes of one day in a zone, those minutes are compared with a slot to give a
 * status, and the statuses of several people add up to a verdict or to counts per stretch of time.
 * Suggested times take a separate path to a date and a start minute. The cases are fixed inputs
 * and share no state.
 */
import { expect, test } from 'vitest'
import type { FreeBusyBlock } from '#shared/types/calendar-accounts.ts'
import {
  aggregateBusyCounts,
  attendeeSlotStatus,
  blocksToDayBlocks,
  computeVerdict,
  type DayBlock,
  type SlotStatus,
  suggestionToChip,
} from './availability.ts'

const block = (start: string, end: string, status: FreeBusyBlock['status'] = 'busy'): FreeBusyBlock => ({
  status,
  start,
  end,
})
const minutes = (startMin: number, endMin: number, status: FreeBusyBlock['status'] = 'busy'): DayBlock => ({
  status,
  startMin,
  endMin,
})

// Minutes keep fractions: 23:30:30 is 23 * 60 + 30.5 = 1410.5, and an end on a later day is cut to
// 1440. In the repeated hour, 05:30Z reads 01:30 and 06:15Z reads 01:15, which would end before it
// starts, so the block widens to the whole hour from 60 to 120.
test.each([
  ['from the evening before', 'UTC', '2031-03-04', ['2031-03-03T23:00Z', '2031-03-04T01:00Z'], [0, 60]],
  ['until the next day', 'UTC', '2031-03-04', ['2031-03-04T23:30:30Z', '2031-03-06T01:00Z'], [1410.5, 1440]],
  ['that ends as the day begins', 'UTC', '2031-03-04', ['2031-03-03T23:00Z', '2031-03-04T00:00Z'], null],
  ['without an end', 'UTC', '2031-03-04', ['2031-03-04T09:00Z', 'soon'], null],
  ['that ends before it starts', 'UTC', '2031-03-04', ['2031-03-04T09:00Z', '2031-03-04T08:00Z'], null],
  // New York's clocks go forward at two on 9 March, and back at two on 2 November.
  [
    'after a short night',
    'America/New_York',
    '2031-03-09',
    ['2031-03-09T14:00Z', '2031-03-09T15:00Z'],
    [600, 660],
  ],
  [
    'after a long night',
    'America/New_York',
    '2031-11-02',
    ['2031-11-02T15:00Z', '2031-11-02T16:00Z'],
    [600, 660],
  ],
  [
    'in the hour that comes twice',
    'America/New_York',
    '2031-11-02',
    ['2031-11-02T05:30Z', '2031-11-02T06:15Z'],
    [60, 120],
  ],
] as const)('a block %s is placed by clock time', (_, zone, day, [start, end], expected) => {
  const placed = blocksToDayBlocks([block(start, end)], day, zone)
  expect(placed.map(({ startMin, endMin }) => [startMin, endMin])).toEqual(expected ? [expected] : [])
})

test.each<[string, SlotStatus, readonly DayBlock[]]>([
  ['tentative and busy', 'busy', [minutes(600, 630, 'tentative'), minutes(630, 660)]],
  ['out of office', 'busy', [minutes(0, 1440, 'oof')]],
  ['tentative', 'tentative', [minutes(645, 700, 'tentative')]],
  ['elsewhere', 'free', [minutes(0, 1440, 'working_elsewhere')]],
  ['busy until then and from then on', 'free', [minutes(540, 600), minutes(660, 720)]],
])('somebody who is %s counts as %s', (_, status, blocks) => {
  // The slot is 10:00 to 11:00. Overlap is strict at both ends, so blocks that end at 600 or start
  // at 660 leave it free.
  const slot = { startMin: 600, endMin: 660 }
  expect(attendeeSlotStatus({ status: 'known' }, blocks, slot)).toBe(status)
  // The same blocks are passed again, because a schedule that is not known must win over whatever
  // blocks come with it.
  expect(attendeeSlotStatus({ status: 'unknown' }, blocks, slot)).toBe('unknown')
})

test.each<[SlotStatus[], string, string[], number]>([
  [[], 'noData', [], 0],
  [['unknown', 'unknown'], 'noData', [], 2],
  [['unknown', 'free', 'unknown'], 'free', [], 2],
  [['tentative', 'busy', 'unknown', 'busy'], 'conflict', ['p1', 'Ada'], 1],
  [['tentative', 'free'], 'tentative', ['p0'], 0],
])('people who are %j: %s', (statuses, kind, names, unknownCount) => {
  // Only the fourth person has a name. The others show that the part of the address before the @
  // is used instead, as in p1.
  const entries = statuses.map((status, index) => ({
    email: `p${index}@example.com`,
    ...(index === 3 && { name: 'Ada' }),
    status,
  }))
  expect(computeVerdict(entries)).toEqual({ kind, names, unknownCount })
})

test("a suggested time is shown in the event's time zone, or not at all", () => {
  const suggestion = { start: '2031-03-04T00:00Z', end: '2031-03-04T00:45Z', outsideUsualHours: true }
  expect(suggestionToChip(suggestion, 'Asia/Tokyo')).toEqual({
    date: '2031-03-04',
    startMin: 540,
    durationMinutes: 45,
    outsideUsualHours: true,
  })
  // New York is still five hours behind UTC on this date, so midnight UTC is 19:00 on the day
  // before: 19 * 60 = 1140.
  expect(suggestionToChip(suggestion, 'America/New_York')).toMatchObject({
    date: '2031-03-03',
    startMin: 1140,
  })
  expect(suggestionToChip(suggestion, 'Nowhere/Land')).toBeNull()
  expect(suggestionToChip({ ...suggestion, end: suggestion.start }, 'UTC')).toBeNull()
})

test('people who are busy at the same time are counted once each', () => {
  const people = [
    [minutes(600, 660), minutes(0, 1440, 'working_elsewhere')],
    [minutes(630, 720, 'tentative'), minutes(600, 660), minutes(900, 930, 'oof')],
  ]
  // The second person's 600 to 660 and 630 to 720 merge into 600 to 720, so they add one and not
  // two. The gap from 720 to 900 has a count of zero and is left out, and working elsewhere is not
  // counted as busy.
  expect(aggregateBusyCounts(people)).toEqual([
    { startMin: 600, endMin: 660, count: 2 },
    { startMin: 660, endMin: 720, count: 1 },
    { startMin: 900, endMin: 930, count: 1 },
  ])
})
