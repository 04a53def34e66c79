// Calculates the new times of an event that is dragged in the day grid. Distances are in pixels, positive to the right
// and downwards.

import { clamp } from '@vueuse/core'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { zonedParts, zonedWallClockToUtc } from '#shared/calendar/zoned-time.ts'

/** The whole event is moved, or one of its edges. */
export type DragMode = 'move' | 'resize-start' | 'resize-end'

export type DraggedTimes = Readonly<{ startTime: string; endTime: string }>

type Drag = DraggedTimes &
  Readonly<{
    mode: DragMode
    deltaY: number
    deltaDays: number
    hourHeightPx: number
    /** The time zone that the grid shows. */
    timezone: string
    stepMin?: number
  }>

export const DRAG_STEP_MIN = 15
const MIN_EVENT_MIN = 15
const MIN_PREVIEW_HEIGHT_PX = 12
const MINUTE_MS = 60_000

/** Null when the event keeps its times. */
export const computeDragTimes = ({
  startTime,
  endTime,
  mode,
  deltaY,
  deltaDays,
  hourHeightPx,
  timezone,
  stepMin = DRAG_STEP_MIN,
}: Drag): DraggedTimes | null => {
  const [start, end] = [calendarTimeMs(startTime, timezone), calendarTimeMs(endTime, timezone)]
  if (start === null || end === null || !(hourHeightPx > 0 && hourHeightPx < Infinity)) return null
  const minutes = Math.round(((deltaY / hourHeightPx) * 60) / stepMin) * stepMin
  const next =
    mode === 'move'
      ? moveOnClock({ start, end }, deltaDays, minutes, timezone)
      : resize({ start, end }, mode, minutes, timezone)
  if (next.start === start && next.end === end) return null
  return { startTime: new Date(next.start).toISOString(), endTime: new Date(next.end).toISOString() }
}

type Instants = Readonly<{ start: number; end: number }>

/**
 * Moves an event by clock time: what begins at nine still does after a change of the clocks, although that day does
 * not have 24 hours.
 */
const moveOnClock = ({ start, end }: Instants, days: number, minutes: number, timezone: string): Instants => {
  if (days === 0 && minutes === 0) return { start, end }
  const { year, month, day, hour, minute } = zonedParts(new Date(start), timezone)
  const onMinute = zonedWallClockToUtc(year, month, day + days, hour, minute + minutes, timezone)
  const moved = onMinute.getTime() + (start % MINUTE_MS)
  return { start: moved, end: end + moved - start }
}

/** Moves one edge. An event that is already too short can only grow. */
const resize = (
  { start, end }: Instants,
  mode: 'resize-start' | 'resize-end',
  minutes: number,
  timezone: string,
): Instants => {
  const shortest = Math.min(MIN_EVENT_MIN * MINUTE_MS, end - start)
  return mode === 'resize-end'
    ? { start, end: Math.max(shiftOnClock(end, minutes, timezone), start + shortest) }
    : { start: Math.min(shiftOnClock(start, minutes, timezone), end - shortest), end }
}

/**
 * Moves a time by clock time, even across a change of the clocks. Within an hour that such a change skips, elapsed
 * time counts instead.
 */
const shiftOnClock = (time: number, minutes: number, timezone: string): number => {
  const offsetAt = (ms: number): number =>
    Temporal.Instant.fromEpochMilliseconds(ms).toZonedDateTimeISO(timezone).offsetNanoseconds / 1e6
  const passed = time + minutes * MINUTE_MS
  const onClock = passed + offsetAt(time) - offsetAt(passed)
  return offsetAt(onClock) === offsetAt(passed) ? onClock : passed
}

type PressedChip = Readonly<{
  mode: DragMode
  deltaX: number
  deltaY: number
  originHeight: number
  minHeight?: number
}>

/**
 * The position and height of the chip while it follows the pointer, which can be between two steps. A `height` of null
 * leaves it unchanged.
 */
export const computeDragPreview = ({
  mode,
  deltaX,
  deltaY,
  originHeight,
  minHeight = MIN_PREVIEW_HEIGHT_PX,
}: PressedChip): Readonly<{ translateX: number; translateY: number; height: number | null }> => {
  if (mode === 'move') return { translateX: deltaX, translateY: deltaY, height: null }
  const pressed = Number.isFinite(originHeight) ? Math.max(0, originHeight) : 0
  const height = Math.max(minHeight, mode === 'resize-end' ? pressed + deltaY : pressed - deltaY)
  return { translateX: 0, translateY: mode === 'resize-end' ? 0 : pressed - height, height }
}

type SidewaysDrag = Readonly<{
  deltaX: number
  colWidth: number
  /** 1, or -1 where the days run from right to left. */
  dirFactor: number
  originDayIndex: number
  firstDayIndex: number
  lastDayIndex: number
}>

/** How many days the event has been dragged, limited to the visible days. */
export const computeDragDayShift = ({
  deltaX,
  colWidth,
  dirFactor,
  originDayIndex,
  firstDayIndex,
  lastDayIndex,
}: SidewaysDrag): Readonly<{ deltaDays: number; shiftPx: number; clamped: boolean }> => {
  const columns = colWidth > 0 ? Math.round(deltaX / colWidth) : 0
  const wanted = originDayIndex + (columns * dirFactor || 0)
  const target = clamp(wanted, firstDayIndex, lastDayIndex)
  const deltaDays = target - originDayIndex
  return { deltaDays, shiftPx: deltaDays * dirFactor * colWidth || 0, clamped: target !== wanted }
}
