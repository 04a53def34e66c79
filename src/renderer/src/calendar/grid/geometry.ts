// The arithmetic of the day grid: how tall an hour is, which hours show, and where to scroll. Hours are those of the
// clock: 9.5 is half past nine, 24 the end of the day. Lengths are pixels.

import { clamp } from '@vueuse/core'

export const MIN_HOURS_VISIBLE = 4
export const MAX_HOURS_VISIBLE = 24
export const DEFAULT_HOURS_VISIBLE = 10

const MIN_HOUR_HEIGHT_PX = 14
/** Until the grid has been measured. */
const FALLBACK_HOUR_HEIGHT_PX = 48

/** The hours that the grid shows: whole ones, the end later than the start. */
export type HourRange = Readonly<{ start: number; end: number }>

const FULL_DAY_RANGE: HourRange = { start: 0, end: 24 }

const _round = (px: number): number => Math.round(px * 10) / 10

const wholeHours = (hours: number, least: number): number =>
  Number.isFinite(hours) ? clamp(Math.round(hours), least, MAX_HOURS_VISIBLE) : DEFAULT_HOURS_VISIBLE

export const clampHoursVisible = (hours: number): number => wholeHours(hours, MIN_HOURS_VISIBLE)

/** A working day may be shorter than what the user can choose. */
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

/** How many hours the grid fits into its height. */
export const effectiveHoursVisible = (hoursVisible: number, range: HourRange): number =>
  Math.max(1, Math.min(hoursVisible, rangeHours(range)))

export const hourToPx = (hour: number, range: HourRange, hourHeight: number): number =>
  (hour - range.start) * hourHeight

/** Minutes since midnight. A place outside the grid counts as its nearest edge. */
export const pxToMinutes = (px: number, range: HourRange, hourHeight: number): number =>
  Math.round((range.start + clamp(px / hourHeight, 0, rangeHours(range))) * 60)

/** What of these hours shows, and where the range cuts them. Null when nothing does. */
export const clipSegment = (startHour: number, endHour: number, range: HourRange) =>
  classifyHidden(startHour, endHour, range)
    ? null
    : {
        startHour: Math.max(startHour, range.start),
        endHour: Math.min(endHour, range.end),
        clippedStart: startHour < range.start,
        clippedEnd: endHour > range.end,
      }

/** On which side of the range all of these hours lie. */
export const classifyHidden = (
  startHour: number,
  endHour: number,
  range: HourRange,
): 'before' | 'after' | null => {
  if (endHour <= range.start) return 'before'
  return startHour >= range.end ? 'after' : null
}

/** The present hour if it shows, else the middle of the range. */
export const centreHourFor = (hour: number, range: HourRange): number =>
  range.start <= hour && hour < range.end ? hour : range.start + rangeHours(range) / 2

/** The distance that a wheel has gone without earning a step of zoom yet. */
export type ZoomAccumulator = Readonly<{ deltaPx: number; atMs: number }>

export const EMPTY_ZOOM_ACCUMULATOR: ZoomAccumulator = { deltaPx: 0, atMs: 0 }

const ZOOM_DELTA_PER_STEP_PX = 45
const ZOOM_ACCUM_IDLE_MS = 300

/** At most one step an event: the notch of a mouse wheel goes as far as many small moves on a trackpad. */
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
  /** Without one, the height stays. */
  nextViewportHeight?: number
  /** From the top of the viewport; without one, its middle. */
  anchorOffset?: number
  nextContentHeight?: number
}>

/** Where to scroll so that the hour under the anchor stays there while hours or viewport change their height. */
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
