// The arithmetic of the day grid: how tall an hour is, which hours are shown, and where to scroll. Hours are clock
// hours: 9.5 is half past nine, 24 the end of the day. Lengths are in pixels.

import { clamp } from '@vueuse/core'

export const MIN_HOURS_VISIBLE = 4
export const MAX_HOURS_VISIBLE = 24
export const DEFAULT_HOURS_VISIBLE = 10

const MIN_HOUR_HEIGHT_PX = 14
/** Used until the grid has been measured. */
const FALLBACK_HOUR_HEIGHT_PX = 48

/** The hours that the grid shows. Both are whole, and the end is later than the start. */
export type HourRange = Readonly<{ start: number; end: number }>

const FULL_DAY_RANGE: HourRange = { start: 0, end: 24 }

const _round = (px: number): number => Math.round(px * 10) / 10

const wholeHours = (hours: number, least: number): number =>
  Number.isFinite(hours) ? clamp(Math.round(hours), least, MAX_HOURS_VISIBLE) : DEFAULT_HOURS_VISIBLE

export const clampHoursVisible = (hours: number): number => wholeHours(hours, MIN_HOURS_VISIBLE)

/** Like `clampHoursVisible`, but down to one hour: a working day may be shorter than what the user can choose. */
const _clampRenderableHours = (hours: number): number => wholeHours(hours, 1)

export const hourHeightFor = (viewportHeight: number, hours: number): number =>
  Number.isFinite(viewportHeight) && viewportHeight > 0
    ? _round(Math.max(MIN_HOUR_HEIGHT_PX, viewportHeight / _clampRenderableHours(hours)))
    : FALLBACK_HOUR_HEIGHT_PX

export const gridHourRange = (collapseOffHours: boolean, workStart: number, workEnd: number): HourRange => {
  const [start, end] = [Math.floor(workStart), Math.ceil(workEnd)]
  return collapseOffHours && 0 <= start && start < end && end <= 24 ? { start, end } : FULL_DAY_RANGE
}

export const rangeHours = ({ start, end }: HourRange): number => end - start

export const isFullDay = (range: HourRange): boolean => rangeHours(range) === 24

/** How many hours fit into the height of the grid. */
export const effectiveHoursVisible = (hoursVisible: number, range: HourRange): number =>
  Math.max(1, Math.min(hoursVisible, rangeHours(range)))

export const hourToPx = (hour: number, range: HourRange, hourHeight: number): number =>
  (hour - range.start) * hourHeight

/**
 * Converts a position in the grid to minutes since midnight. A position outside the grid counts as its nearest edge.
 */
export const pxToMinutes = (px: number, range: HourRange, hourHeight: number): number =>
  Math.round((range.start + clamp(px / hourHeight, 0, rangeHours(range))) * 60)

/** The part of these hours that is shown, and where the range cuts them. Null when none of them is shown. */
export const clipSegment = (startHour: number, endHour: number, range: HourRange) =>
  classifyHidden(startHour, endHour, range)
    ? null
    : {
        startHour: Math.max(startHour, range.start),
        endHour: Math.min(endHour, range.end),
        clippedStart: startHour < range.start,
        clippedEnd: endHour > range.end,
      }

/** On which side of the range these hours lie. Null when at least a part is inside. */
export const classifyHidden = (
  startHour: number,
  endHour: number,
  range: HourRange,
): 'before' | 'after' | null => {
  if (endHour <= range.start) return 'before'
  return startHour >= range.end ? 'after' : null
}

/** The current hour if it is shown, else the middle of the range. */
export const centreHourFor = (hour: number, range: HourRange): number =>
  range.start <= hour && hour < range.end ? hour : range.start + rangeHours(range) / 2

/** The distance that the wheel has turned since the last step of zoom. */
export type ZoomAccumulator = Readonly<{ deltaPx: number; atMs: number }>

export const EMPTY_ZOOM_ACCUMULATOR: ZoomAccumulator = { deltaPx: 0, atMs: 0 }

const ZOOM_DELTA_PER_STEP_PX = 45
const ZOOM_ACCUM_IDLE_MS = 300

/**
 * Converts wheel movements to steps of zoom. Each event gives one step at most, because the notch of a mouse wheel
 * moves as far as many small events of a trackpad.
 */
export const accumulateZoomSteps = (
  bank: ZoomAccumulator,
  deltaPx: number,
  atMs: number,
): Readonly<{ steps: number; next: ZoomAccumulator }> => {
  if (!Number.isFinite(deltaPx) || deltaPx === 0) return { steps: 0, next: bank }
  const isStale = atMs - bank.atMs > ZOOM_ACCUM_IDLE_MS
  const isReversed = bank.deltaPx * deltaPx < 0
  const banked = (isStale || isReversed ? 0 : bank.deltaPx) + deltaPx
  const earned = Math.trunc(banked / ZOOM_DELTA_PER_STEP_PX)
  const steps = clamp(earned, -1, 1)
  const rest = steps === earned ? banked - steps * ZOOM_DELTA_PER_STEP_PX : 0
  return { steps, next: { deltaPx: rest, atMs } }
}

type ScrollAnchor = Readonly<{
  scrollTop: number
  viewportHeight: number
  previousHourHeight: number
  nextHourHeight: number
  /** Height after the change. Absent when it stays the same. */
  nextViewportHeight?: number
  /** Distance of the anchor from the top of the viewport. By default its middle. */
  anchorOffset?: number
  nextContentHeight?: number
}>

/**
 * Where to scroll so that the hour at the anchor stays in place while the height of the hours or of the viewport
 * changes.
 */
export const anchoredScrollTop = ({
  scrollTop,
  viewportHeight,
  previousHourHeight,
  nextHourHeight,
  nextViewportHeight = 0,
  anchorOffset = viewportHeight / 2,
  nextContentHeight = Number.POSITIVE_INFINITY,
}: ScrollAnchor): number => {
  if (previousHourHeight <= 0 || nextHourHeight <= 0) return Math.max(0, scrollTop)
  const nextHeight = nextViewportHeight > 0 ? nextViewportHeight : viewportHeight
  const anchor = clamp(anchorOffset, 0, viewportHeight)
  const anchorFraction = viewportHeight > 0 ? anchor / viewportHeight : 0.5
  const anchoredHour = (scrollTop + anchor) / previousHourHeight
  const candidate = anchoredHour * nextHourHeight - anchorFraction * nextHeight
  return Math.max(0, _round(Math.min(candidate, nextContentHeight - nextHeight)))
}
