/*
 * Checks the arithmetic that ties an event's local start and end to a band over one day. Times
 * become minutes for drawing, pointer positions become minutes or a grip on the band, and a drag
 * or click becomes a new start and length. The cases cover the limits: midnight, the shown hours
 * and the shortest length.
 */
import { expect, test } from 'vitest'
import {
  bandZoneAt,
  centreSlotOn,
  clampStartToWindow,
  dragSlot,
  FULL_DAY,
  minutesAtClientX,
  placeSlot,
  slotMinutes,
  slotOn,
  WORK_HOURS,
} from './slot-band.ts'

const DAY = '2031-03-04'
const range = (start: string, end: string, endDay = DAY) => ({
  startLocal: `${DAY}T${start}`,
  endLocal: `${endDay}T${end}`,
  allDay: false,
})

test('an event moved to the end of its day stays within it, and regains its length when moved back', () => {
  const late = placeSlot(DAY, 2000, 60)
  // The start is held at 1440 - 60 = 1380, which is 23:00. The end would be midnight, so it is
  // written as 23:59, and `slotMinutes` adds the missing minute again.
  expect(late).toEqual({ startLocal: `${DAY}T23:00`, endLocal: `${DAY}T23:59` })
  expect(slotMinutes({ ...late, allDay: false })).toBe(60)
  expect(placeSlot(DAY, -30, 60)).toEqual({ startLocal: `${DAY}T00:00`, endLocal: `${DAY}T01:00` })
})

test('the band is on the day on which the event begins, until midnight at most', () => {
  const night = range('22:00', '03:00', '2031-03-05')
  // The event lasts 300 minutes from 1320, but the band is cut at 1440. Only the band is cut:
  // `slotMinutes` still gives 300.
  expect(slotOn(DAY, night)).toEqual({ startMin: 1320, endMin: 1440 })
  expect(slotOn('2031-03-05', night)).toBeNull()
  expect(slotOn(DAY, { ...range('00:00', '00:00'), allDay: true })).toBeNull()
  expect(slotMinutes(night)).toBe(300)
})

const hour = { startMin: 600, durationMinutes: 60 }

test.each([
  ['moved in steps of a quarter', 'move', 700, { startMin: 675, durationMinutes: 60 }],
  ['moved beyond the shown hours', 'move', 2000, { startMin: 1080, durationMinutes: 60 }],
  ['with its start pulled over its end', 'left', 800, { startMin: 645, durationMinutes: 15 }],
  ['with its start pulled back', 'left', 533, { startMin: 540, durationMinutes: 120 }],
  ['with its end pulled over its start', 'right', 500, { startMin: 600, durationMinutes: 15 }],
  ['with its end pulled to midnight', 'right', 1500, { startMin: 600, durationMinutes: 840 }],
] as const)('a slot %s', (_, zone, minute, expected) => {
  // The grab offset counts only for moves: 700 - 20 = 680 snaps to 675. A pulled edge snaps by
  // itself and may leave the shown hours, so an end at 1500 stops at 1440, a length of 840.
  expect(dragSlot(zone, minute, hour, { grabOffset: 20, shown: WORK_HOURS })).toEqual(expected)
})

test('a click centres the event on that time, within the visible hours', () => {
  expect(centreSlotOn(705, 60, WORK_HOURS)).toBe(675)
  expect(centreSlotOn(480, 60, WORK_HOURS)).toBe(480)
  expect(centreSlotOn(1439, 60, FULL_DAY)).toBe(1380)
  // 700 minutes do not fit into the 660 shown, so the event starts where the visible part starts.
  expect(clampStartToWindow(1200, 700, WORK_HOURS)).toBe(480)
})

test('a position in the window is a minute, except over the names', () => {
  const axis = { left: 100, right: 500, width: 400 }
  expect(minutesAtClientX(99, axis, FULL_DAY)).toBeNull()
  expect(minutesAtClientX(300, axis, FULL_DAY)).toBe(720)
  expect(minutesAtClientX(900, axis, WORK_HOURS)).toBe(1140)
  expect(minutesAtClientX(100, { left: 0, right: 0, width: 0 }, FULL_DAY)).toBeNull()
})

test('dragging an edge resizes the band, even if it is narrow', () => {
  // The grip on each edge is 8 pixels or an eighth of the width, whichever is less. At a width of
  // 16 that is 2 pixels, which leaves room in the middle for moving.
  const zonesOf = (width: number, places: readonly number[]) =>
    places.map(x => bandZoneAt(x, { left: 0, right: width, width }))
  expect(zonesOf(200, [-2, 8, 9, 191, 192])).toEqual(['left', 'left', 'move', 'move', 'right'])
  expect(zonesOf(16, [2, 3, 13, 14])).toEqual(['left', 'move', 'move', 'right'])
})
