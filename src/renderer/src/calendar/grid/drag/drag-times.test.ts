/*
 * Checks the arithmetic of a drag with plain numbers, without a page. Most time cases use hours of
 * 60 px, so pixels read as minutes before they are rounded to steps of 15. Times go in as text and
 * come back as UTC text, or as null if the event keeps its times. The cases around a change of the
 * clocks compare instants in Berlin, because clock time and elapsed time differ there. The preview
 * and the shift by days yield pixels, so they are checked on their own.
 */
import { expect, test } from 'vitest'
import { runInZone } from '#tests/support/run-in-zone.ts'
import { computeDragDayShift, computeDragPreview, computeDragTimes } from './drag-times.ts'

const HOUR_PX = 60

/** Drags an event where one minute is one pixel. "10:00-11:00" is on Monday, 6 May 2024. */
const drag = (
  hours: string,
  mode: 'move' | 'resize-start' | 'resize-end',
  deltaY: number,
  deltaDays = 0,
  timezone = 'UTC',
) => {
  const [start, end] = hours.split('-')
  const [startTime = '', endTime = ''] = [start, end].map(clock => `2024-05-06T${clock}:00Z`)
  const times = computeDragTimes({
    startTime,
    endTime,
    mode,
    deltaY,
    deltaDays,
    hourHeightPx: HOUR_PX,
    timezone,
  })
  // Null passes through, so a row can expect it. Otherwise the slices keep the day and the clock
  // time, such as "07T11:30".
  return times && `${times.startTime.slice(8, 16)} to ${times.endTime.slice(8, 16)}`
}

// Steps count from the event's own time, not from the grid: -8 px is -0.53 steps, rounded to -1,
// so 10:05 becomes 9:50. An edge stops 15 minutes from the other one, or at the present length if
// that is shorter, so the event of 5 minutes cannot shrink.
test.each<[what: string, times: string | null, expected: string | null]>([
  ['by an hour and a half, and a day', drag('10:00-11:00', 'move', 92, 1), '07T11:30 to 07T12:30'],
  ['upwards', drag('10:05-11:00', 'move', -8), '06T09:50 to 06T10:45'],
  ['by less than half a step', drag('10:00-11:00', 'move', 7), null],
  ['over midnight', drag('22:00-23:30', 'move', 60), '06T23:00 to 07T00:30'],
  ['at its end', drag('10:00-11:00', 'resize-end', 30, 3), '06T10:00 to 06T11:30'],
  ['at its end, beyond its start', drag('10:00-11:00', 'resize-end', -300), '06T10:00 to 06T10:15'],
  ['at its start', drag('10:00-11:00', 'resize-start', -30), '06T09:30 to 06T11:00'],
  ['at its start, beyond its end', drag('10:00-11:00', 'resize-start', 300), '06T10:45 to 06T11:00'],
  ['at its end, when it is too short already', drag('10:00-10:05', 'resize-end', -30), null],
  ['so that it grows', drag('10:00-10:05', 'resize-start', -15), '06T09:45 to 06T10:05'],
])('an event can be dragged %s', (_what, times, expected) => {
  expect(times).toBe(expected)
})

// In the last row, 01:00 plus three hours on the clock is 04:00 in summer time, or 02:00 UTC, only
// two hours later. The 20 seconds in another row must survive, although the clock is read to the
// minute.
test.each<[what: string, startTime: string, deltaDays: number, deltaY: number, expected: string]>([
  // In Berlin, clocks went forward in the night to 31 March 2024, and back in the night to 27 October.
  ['into summer', '2024-03-29T09:00:00+01:00', 3, 0, '2024-04-01T07:00:00.000Z'],
  ['back into winter', '2024-04-01T09:00:00+02:00', -3, 0, '2024-03-29T08:00:00.000Z'],
  ['into winter', '2024-10-25T09:00:20+02:00', 3, 30, '2024-10-28T08:30:20.000Z'],
  [
    'from the evening to one in the night',
    '2024-03-30T20:00:00+01:00',
    1,
    -19 * 60,
    '2024-03-31T00:00:00.000Z',
  ],
  [
    'down across the hour that is missing',
    '2024-03-31T01:00:00+01:00',
    0,
    3 * 60,
    '2024-03-31T02:00:00.000Z',
  ],
])(
  'an event lands at the time on the clock where it is dropped: %s',
  (_what, startTime, deltaDays, deltaY, expected) => {
    const endTime = new Date(Date.parse(startTime) + 3_600_000).toISOString()
    const input = {
      startTime,
      endTime,
      mode: 'move',
      deltaY,
      deltaDays,
      hourHeightPx: HOUR_PX,
      timezone: 'Europe/Berlin',
    }
    const times = computeDragTimes(input as Parameters<typeof computeDragTimes>[0])
    expect(times?.startTime).toBe(expected)
    expect(Date.parse(times?.endTime ?? '') - Date.parse(expected)).toBe(3_600_000)
    // The zone of the machine must not matter, so the same input is calculated again under New
    // York time.
    const expression = `rules.computeDragTimes(${JSON.stringify(input)})`
    expect(runInZone('America/New_York', new URL('drag-times.ts', import.meta.url), expression)).toEqual(
      times,
    )
  },
)

// In the row with 1.5 hours, 01:00 would become 02:30, which that night skips, so elapsed time
// counts and gives 03:30. The last row starts in the second pass of a repeated hour and must stay
// there.
test.each<[mode: 'resize-start' | 'resize-end', start: string, end: string, hours: number, expected: string]>(
  [
    ['resize-end', '2024-03-30T22:00+01:00', '2024-03-31T01:00+01:00', 3, '2024-03-31T04:00+02:00'],
    ['resize-end', '2024-03-30T22:00+01:00', '2024-03-31T01:00+01:00', 1.5, '2024-03-31T03:30+02:00'],
    ['resize-end', '2024-10-26T22:00+02:00', '2024-10-27T01:00+02:00', 3, '2024-10-27T04:00+01:00'],
    ['resize-start', '2024-10-27T04:00+01:00', '2024-10-27T06:00+01:00', -3, '2024-10-27T01:00+02:00'],
    ['resize-end', '2024-10-27T02:00+01:00', '2024-10-27T02:30+01:00', 0.25, '2024-10-27T02:45+01:00'],
  ],
)(
  'an edge lands where it is dropped beyond a change of the clocks: %s from %s to %s by %d hours',
  (mode, startTime, endTime, hours, expected) => {
    const way = { deltaY: hours * HOUR_PX, deltaDays: 0, hourHeightPx: HOUR_PX }
    const times = computeDragTimes({ startTime, endTime, mode, ...way, timezone: 'Europe/Berlin' })
    expect(times?.[mode === 'resize-end' ? 'endTime' : 'startTime']).toBe(new Date(expected).toISOString())
  },
)

test('nothing moves if a time is unreadable or the height of an hour is unknown', () => {
  const input = { mode: 'move', deltaY: 60, deltaDays: 1, timezone: 'UTC' } as const
  const times = { startTime: '2024-05-06T10:00:00Z', endTime: '2024-05-06T11:00:00Z' }
  // NaN fails both comparisons of the guard, the other heights fail one.
  for (const hourHeightPx of [0, -1, Number.NaN, Number.POSITIVE_INFINITY])
    expect(computeDragTimes({ ...input, ...times, hourHeightPx })).toBeNull()
  expect(computeDragTimes({ ...input, ...times, endTime: 'later', hourHeightPx: 60 })).toBeNull()
})

test('the edge that is not dragged keeps its time', () => {
  const preview = (mode: 'move' | 'resize-start' | 'resize-end', deltaY: number, originHeight = 60) =>
    Object.values(computeDragPreview({ mode, deltaX: 9, deltaY, originHeight, minHeight: 10 }))
  expect(preview('move', 20)).toEqual([9, 20, null])
  expect(preview('resize-end', 20)).toEqual([0, 0, 80])
  expect(preview('resize-end', -90)).toEqual([0, 0, 10])
  expect(preview('resize-start', 20)).toEqual([0, 20, 40])
  // The height stops at 10, so the chip moves down by only 60 - 10 = 50 and its lower edge stays
  // at 60.
  expect(preview('resize-start', 90)).toEqual([0, 50, 10])
  expect(preview('resize-end', 20, Number.NaN)).toEqual([0, 0, 20])
})

test.each<
  [deltaX: number, dirFactor: number, colWidth: number, expected: readonly [number, number, boolean]]
>([
  [130, 1, 100, [1, 100, false]],
  [50, 1, 100, [1, 100, false]],
  [-50, 1, 100, [0, 0, false]],
  [130, -1, 100, [-1, 100, false]],
  [900, 1, 100, [3, 300, true]],
  [-900, 1, 100, [-1, -100, true]],
  [130, 1, 0, [0, 0, false]],
])(
  '%i px with the direction %i and columns of %i px is a shift of %j',
  (deltaX, dirFactor, colWidth, expected) => {
    // With these limits, 900 px asks for day 2 + 9 = 11, is held at 5 and yields 3 days. Half a
    // column counts as a day to the right but not to the left, as Math.round turns 0.5 into 1 and
    // -0.5 into zero.
    const days = { originDayIndex: 2, firstDayIndex: 1, lastDayIndex: 5 }
    const { deltaDays, shiftPx, clamped } = computeDragDayShift({ deltaX, colWidth, dirFactor, ...days })
    expect([deltaDays, shiftPx, clamped]).toEqual(expected)
  },
)
