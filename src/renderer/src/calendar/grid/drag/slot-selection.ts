// Rounds a click or a drag over free time to the time that the user means.

import { addMinutes } from '../../editor/time-range.ts'
import { DRAG_STEP_MIN } from './drag-times.ts'

/** Minutes since midnight. The end of the day is 1440. */
export type Slot = Readonly<{ startMin: number; endMin: number }>

const DEFAULT_SLOT_MIN = 30
const MAX_CLICK_START_MIN = 23 * 60 + 15
const MAX_SLOT_START_MIN = 23 * 60 + 30
const MAX_SLOT_END_MIN = 24 * 60
const HALF_HOUR_MIN = 30

const floorToStep = (minutes: number): number => Math.floor(minutes / DRAG_STEP_MIN) * DRAG_STEP_MIN
const ceilToStep = (minutes: number): number => Math.ceil(minutes / DRAG_STEP_MIN) * DRAG_STEP_MIN

const slotFrom = (startMin: number, endMin = startMin): Slot => ({
  startMin,
  endMin: endMin > startMin ? endMin : startMin + DEFAULT_SLOT_MIN,
})

export const clickedSlot = (minute: number): Slot =>
  slotFrom(Math.min(floorToStep(minute), MAX_CLICK_START_MIN))

/** The time between the press and the pointer, in either direction. */
export const draggedSlot = (one: number, other: number): Slot =>
  slotFrom(
    floorToStep(Math.min(one, other, MAX_SLOT_START_MIN)),
    ceilToStep(Math.min(Math.max(one, other), MAX_SLOT_END_MIN)),
  )

/** The half hours selected in the time-zone planner. */
export const plannedSlot = ({ start, end }: Readonly<{ start: number; end: number }>): Slot =>
  slotFrom(
    Math.min(start * HALF_HOUR_MIN, MAX_SLOT_START_MIN),
    Math.min(end * HALF_HOUR_MIN, MAX_SLOT_END_MIN),
  )

/** Local times such as "2024-05-06T09:30". A slot until the end of the day ends at the next day's midnight. */
export const slotClockTimes = (day: string, { startMin, endMin }: Slot) => {
  const midnight = `${day}T00:00`
  return { start: addMinutes(midnight, startMin), end: addMinutes(midnight, endMin) }
}
