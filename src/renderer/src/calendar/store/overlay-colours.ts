// Chooses colours for colleagues and holidays that are shown over the user's events. Events are drawn in a pale tint
// of their colour, so two colours count as alike when their tints are.

import { isValidHexColor } from '#shared/calendar/constants.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

/**
 * The preset colours of calendars, ordered so that neighbours look different. The first ones are those that calendars
 * seldom have.
 */
const COLLEAGUE_COLORS = [
  '#8e24aa',
  '#f6bf26',
  '#d50000',
  '#33b679',
  '#616161',
  '#e67c73',
  '#f4511e',
  '#0b8043',
  '#7986cb',
  '#039be5',
  '#3f51b5',
] as const

const CHIP_TINT = 0.16
const TINTED_MIN_DISTANCE = 18

type Coloured = Readonly<{ color: string }>

export const overlayColourAt = (index: number): string => colourAt(COLLEAGUE_COLORS, index)

export const nextOverlayColour = (
  overlays: readonly Coloured[],
  avoidColours: readonly string[] = [],
): string =>
  pickColleagueColor(
    COLLEAGUE_COLORS,
    overlays.map(({ color }) => color),
    avoidColours,
  )

/**
 * Picks a colour from a palette that is not empty: one that is used as rarely as possible and, if possible, unlike the
 * colours to avoid.
 */
export const pickColleagueColor = (
  palette: readonly string[],
  usedColours: readonly string[],
  avoidColours: readonly string[] = [],
): string => {
  const uses = Map.groupBy(usedColours, colour => colour.toLowerCase())
  const usesOf = (colour: string): number => uses.get(colour.toLowerCase())?.length ?? 0
  const leastUsed = palette
    .filter(colour => avoidColours.every(other => tintedDistance(colour, other) >= TINTED_MIN_DISTANCE))
    // The sort is stable: among equally used colours, the first of the palette wins.
    .sort((one, other) => usesOf(one) - usesOf(other))[0]
  const unused = palette.find(colour => usesOf(colour) === 0)
  return leastUsed ?? unused ?? colourAt(palette, usedColours.length)
}

const colourAt = (palette: readonly string[], index: number): string => palette[index % palette.length] ?? ''

/**
 * Distance of two colours in the RGB cube after each is mixed with white. Infinite if one of the texts is no colour.
 */
export const tintedDistance = (one: string, other: string): number => {
  const [from, to] = [channelsOf(one), channelsOf(other)]
  if (!from || !to) return Infinity
  return Math.hypot(...from.map((channel, index) => (channel - (to[index] ?? 0)) * CHIP_TINT))
}

const channelsOf = (colour: string): readonly number[] | null => {
  const digits = /^#?([\da-f]{6})$/i.exec(colour.trim())?.[1]
  return digits ? [0, 2, 4].map(start => Number.parseInt(digits.slice(start, start + 2), 16)) : null
}

type Overlay = Coloured & Readonly<{ events: readonly CalendarEvent[] }>

/**
 * Gives an overlay and its events a new colour. Returns the same object when nothing changes or the colour is invalid.
 */
export const recolourOverlay = <Kind extends Overlay>(overlay: Kind, color: string): Kind =>
  isValidHexColor(color) && color !== overlay.color
    ? { ...overlay, color, events: overlay.events.map(event => ({ ...event, color })) }
    : overlay
