/*
 * Builds each slot while the table is set up, then turns it into clock text through
 * `slotClockTimes`, so rounding and conversion to local times are checked together.
 */
import { expect, test } from 'vitest'
import { clickedSlot, draggedSlot, plannedSlot, type Slot, slotClockTimes } from './slot-selection.ts'

const at = (hour: number, minute = 0): number => hour * 60 + minute

const hoursOf = (slot: Slot): string => {
  // Only the end on the same day loses its date, so a slot until midnight shows that it ends on
  // the next day.
  const { start, end } = slotClockTimes('2024-12-31', slot)
  return `${start.slice(11)} to ${end.replace('2024-12-31T', '')}`
}

// The click at 23:59 is capped at a start of 23:15. The drag from 9:00 to 9:00 has no length after
// rounding, so it gets the default 30 minutes.
test.each<[what: string, slot: Slot, expected: string]>([
  ['a click', clickedSlot(at(9, 14)), '09:00 to 09:30'],
  ['a click at the end of the day', clickedSlot(at(23, 59)), '23:15 to 23:45'],
  ['a drag', draggedSlot(at(9, 14), at(10, 1)), '09:00 to 10:15'],
  ['the same drag upwards', draggedSlot(at(10, 1), at(9, 14)), '09:00 to 10:15'],
  ['a drag within a step', draggedSlot(at(9, 5), at(9, 10)), '09:00 to 09:15'],
  ['a drag that ends where it began', draggedSlot(at(9), at(9)), '09:00 to 09:30'],
  ['a drag to the end of the day', draggedSlot(at(23, 50), at(24)), '23:30 to 2025-01-01T00:00'],
  ['the planner', plannedSlot({ start: 19, end: 21 }), '09:30 to 10:30'],
  ['the last half hour of the planner', plannedSlot({ start: 47, end: 48 }), '23:30 to 2025-01-01T00:00'],
])('%s selects the right time', (_what, slot, expected) => {
  expect(hoursOf(slot)).toBe(expected)
})
