/*
 * Checks the grid arithmetic with plain numbers, without a DOM. The wheel cases pass the state
 * returned for one event into the next; the other cases are independent calls.
 */
import { expect, test } from 'vitest'
import {
  accumulateZoomSteps,
  anchoredScrollTop,
  centreHourFor,
  clampHoursVisible,
  classifyHidden,
  clipSegment,
  EMPTY_ZOOM_ACCUMULATOR,
  effectiveHoursVisible,
  gridHourRange,
  hourHeightFor,
  hourToPx,
  pxToMinutes,
} from './geometry.ts'

const WORK = { start: 8, end: 18 }
const DAY = { start: 0, end: 24 }

test('the chosen number of hours fits into the height of the grid', () => {
  expect([3.6, 24.4, 9, Number.NaN].map(clampHoursVisible)).toEqual([4, 24, 9, 10])
  // A range of 9 hours can't show 12, so the range wins; in a full day the choice of 4 stands.
  expect([effectiveHoursVisible(12, { start: 8, end: 17 }), effectiveHoursVisible(4, DAY)]).toEqual([9, 4])
  const heights: readonly (readonly [height: number, hours: number])[] = [
    [0, 10],
    [Number.NaN, 10],
    [100, 10],
    [700, 9],
    [600, 2],
    [600, Number.NaN],
  ]
  // An unmeasured height gives the fallback of 48. 100 / 10 would be 10, below the minimum of 14.
  // Two hours are accepted here, though a user can't choose fewer than 4.
  expect(heights.map(args => hourHeightFor(...args))).toEqual([48, 48, 14, 77.8, 300, 60])
})

// Bounds round outwards, so 8.5 to 17.25 becomes 8 to 18. Reversed, outlying or NaN bounds fail
// the comparisons and give the full day.
test.each([
  [true, 8.5, 17.25, WORK],
  [true, 18, 8, DAY],
  [true, -1, 10, DAY],
  [true, 9, 25, DAY],
  [true, Number.NaN, 17, DAY],
  [false, 8, 18, DAY],
])('with folding %s and a working day from %d to %d, the grid shows %o', (isFolded, start, end, range) => {
  expect(gridHourRange(isFolded, start, end)).toEqual(range)
})

// Touching an edge doesn't count as shown: 6 to 8 lies before the range. An event without length
// is shown inside the range, but hidden at its start.
test.each([
  [7, 9, '8-9 <', null],
  [17, 19, '17-18 >', null],
  [7, 19, '8-18 <>', null],
  [12, 12, '12-12 ', null],
  [6, 8, null, 'before'],
  [8, 8, null, 'before'],
  [18, 19, null, 'after'],
])('of an event from %d to %d, %s is shown between 8 and 18', (startHour, endHour, shown, side) => {
  const clip = clipSegment(startHour, endHour, WORK)
  const cuts = clip && `${clip.clippedStart ? '<' : ''}${clip.clippedEnd ? '>' : ''}`
  expect(clip && `${clip.startHour}-${clip.endHour} ${cuts}`).toBe(shown)
  expect(classifyHidden(startHour, endHour, WORK)).toBe(side)
})

test('hours convert to pixels and back, within the grid', () => {
  expect(hourToPx(9.5, WORK, 60)).toBe(90)
  // 90 px is 1.5 hours after 8:00, so 570 minutes. The other two are clamped to 8:00 and 18:00.
  expect([90, -5, 700].map(px => pxToMinutes(px, WORK, 60))).toEqual([570, 480, 1080])
  expect([10.5, 18, 22.5].map(hour => centreHourFor(hour, WORK))).toEqual([10.5, 13, 13])
})

// A notch of 100 gives one step and drops the surplus, while 60 gathered from small moves leaves
// 60 - 45 = 15. A gap of exactly 300 ms still counts as continuous. A zero delta doesn't renew the
// time, so the move at 1301 comes too late.
test.each<
  [what: string, wheel: readonly (readonly [delta: number, atMs: number])[], steps: string, left: number]
>([
  ['a notch of a mouse is one step', [[100, 1000]], '1', 0],
  [
    'two notches are two',
    [
      [-100, 1000],
      [-100, 1010],
    ],
    '-1 -1',
    0,
  ],
  [
    'small moves add up',
    [
      [20, 1000],
      [20, 1300],
      [20, 1600],
    ],
    '0 0 1',
    15,
  ],
  [
    'a pause forgets them',
    [
      [20, 1000],
      [20, 1100],
      [20, 1401],
    ],
    '0 0 0',
    20,
  ],
  [
    'a turn forgets them',
    [
      [30, 1000],
      [-20, 1010],
    ],
    '0 0',
    -20,
  ],
  [
    'no move changes nothing',
    [
      [30, 1000],
      [0, 1200],
      [20, 1301],
    ],
    '0 0 0',
    20,
  ],
])('zooming with the wheel: %s', (_what, wheel, expected, left) => {
  let bank = EMPTY_ZOOM_ACCUMULATOR
  const steps = wheel.map(([delta, atMs]) => {
    const earned = accumulateZoomSteps(bank, delta, atMs)
    bank = earned.next
    return String(earned.steps)
  })
  expect([steps.join(' '), bank.deltaPx]).toEqual([expected, left])
})

test('the hour at the anchor keeps its place', () => {
  const zoomed = { scrollTop: 400, viewportHeight: 600, previousHourHeight: 60, nextHourHeight: 75 }
  // The anchor is at (400 + 300) / 60 hours, which is 875 px at the new height; less its offset of
  // 300, that gives 575.
  expect(anchoredScrollTop({ ...zoomed, anchorOffset: 300 })).toBe(575)
  expect(anchoredScrollTop({ ...zoomed, anchorOffset: 0 })).toBe(500)
  // The grid ends there.
  expect(anchoredScrollTop({ ...zoomed, nextContentHeight: 900 })).toBe(300)
  expect(anchoredScrollTop({ ...zoomed, scrollTop: 0, nextHourHeight: 30, anchorOffset: 300 })).toBe(0)
  // The anchor is the middle of a viewport that becomes smaller.
  expect(anchoredScrollTop({ ...zoomed, nextHourHeight: 60, nextViewportHeight: 300 })).toBe(550)
  // Without a previous height no hour can be worked out, so the scroll position is kept.
  expect(anchoredScrollTop({ ...zoomed, previousHourHeight: 0 })).toBe(400)
})
