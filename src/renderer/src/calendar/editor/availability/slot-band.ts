// The time of an event as a band over one day: its position, and how it changes when the user moves or resizes it.

import { clamp } from '@vueuse/core'
import { addMinutes, minutesBetween, type TimeRange } from '../time-range.ts'
import { DAY_MINUTES, type MinuteSpan } from './availability.ts'

/** The part of the day that is shown by default. */
export const WORK_HOURS: MinuteSpan = { startMin: 8 * 60, endMin: 19 * 60 }
export const FULL_DAY: MinuteSpan = { startMin: 0, endMin: DAY_MINUTES }

export type BandZone = 'left' | 'move' | 'right'

const SNAP_MINUTES = 15
const RESIZE_INSIDE_PX = 8
const LAST_MINUTE = '23:59'

const minuteOf = (clockTime: string): number =>
  Number(clockTime.slice(11, 13)) * 60 + Number(clockTime.slice(14, 16))

/** An event in this form cannot end at midnight, so 23:59 stands for it. */
export const slotMinutes = ({ startLocal, endLocal }: TimeRange): number =>
  Math.max(1, minutesBetween(startLocal, endLocal) + (endLocal.endsWith(LAST_MINUTE) ? 1 : 0))

/** Null on days on which the event does not begin. */
export const slotOn = (day: string, range: TimeRange): MinuteSpan | null => {
  if (range.allDay || !range.startLocal.startsWith(day)) return null
  const startMin = minuteOf(range.startLocal)
  return { startMin, endMin: Math.min(DAY_MINUTES, startMin + slotMinutes(range)) }
}

export const isWithin = (slot: MinuteSpan, shown: MinuteSpan): boolean =>
  slot.startMin >= shown.startMin && slot.endMin <= shown.endMin

const minutesToWallClock = (day: string, minute: number): string => addMinutes(`${day}T00:00`, minute)

const clampEndWithinStartDay = (startLocal: string, endLocal: string): string => {
  const day = startLocal.slice(0, 10)
  return endLocal.startsWith(day) ? endLocal : `${day}T${LAST_MINUTE}`
}

export const placeSlot = (
  day: string,
  startMin: number,
  durationMinutes: number,
): Pick<TimeRange, 'startLocal' | 'endLocal'> => {
  const startLocal = minutesToWallClock(day, clamp(startMin, 0, Math.max(0, DAY_MINUTES - durationMinutes)))
  return { startLocal, endLocal: clampEndWithinStartDay(startLocal, addMinutes(startLocal, durationMinutes)) }
}

const snapMinutes = (minute: number): number => Math.round(minute / SNAP_MINUTES) * SNAP_MINUTES

/** An event that is longer than the visible part starts with it. */
export const clampStartToWindow = (startMin: number, durationMinutes: number, shown: MinuteSpan): number =>
  Math.max(shown.startMin, Math.min(startMin, shown.endMin - durationMinutes))

/** Distance from the left end of the visible part, in percent. */
export const percentInWindow = (minute: number, shown: MinuteSpan): number =>
  clamp(((minute - shown.startMin) / (shown.endMin - shown.startMin)) * 100, 0, 100)

export const placeInWindow = (
  { startMin, endMin }: MinuteSpan,
  shown: MinuteSpan,
): Readonly<{ left: string; width: string }> => {
  const left = percentInWindow(startMin, shown)
  return { left: `${left}%`, width: `${percentInWindow(endMin, shown) - left}%` }
}

type Extent = Readonly<Pick<DOMRect, 'left' | 'right' | 'width'>>

/** Null to the left of the times, and before the layout is known. */
export const minutesAtClientX = (
  clientX: number,
  { left, width }: Extent,
  shown: MinuteSpan,
): number | null => {
  if (width <= 0 || clientX < left) return null
  const minute = shown.startMin + ((clientX - left) / width) * (shown.endMin - shown.startMin)
  return Math.min(minute, shown.endMin)
}

export const bandZoneAt = (clientX: number, { left, right, width }: Extent): BandZone => {
  const tolerance = Math.min(RESIZE_INSIDE_PX, width / 8)
  if (clientX <= left + tolerance) return 'left'
  return clientX >= right - tolerance ? 'right' : 'move'
}

type Slot = Readonly<{ startMin: number; durationMinutes: number }>

/** `minute` is the time under the pointer; `grabOffset` is how far into the slot it was pressed. */
export const dragSlot = (
  zone: BandZone,
  minute: number,
  { startMin, durationMinutes }: Slot,
  { grabOffset, shown }: Readonly<{ grabOffset: number; shown: MinuteSpan }>,
): Slot => {
  if (zone === 'move') {
    const moved = clampStartToWindow(snapMinutes(minute - grabOffset), durationMinutes, shown)
    return { startMin: moved, durationMinutes }
  }
  const endMin = startMin + durationMinutes
  if (zone === 'left') {
    const next = Math.max(0, Math.min(endMin - SNAP_MINUTES, snapMinutes(minute)))
    return { startMin: next, durationMinutes: endMin - next }
  }
  const duration = Math.max(SNAP_MINUTES, snapMinutes(minute) - startMin)
  return { startMin, durationMinutes: Math.min(duration, DAY_MINUTES - startMin) }
}

export const centreSlotOn = (minute: number, durationMinutes: number, shown: MinuteSpan): number =>
  clampStartToWindow(snapMinutes(minute - durationMinutes / 2), durationMinutes, shown)
