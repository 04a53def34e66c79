// The colours in which colleagues and holidays lie over the user's events. Events are drawn in a pale tint of their
// colour, so two colours count as alike when their tints are.

import { isValidHexColor } from '#shared/calendar/constants.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

/**
 * The presets of calendars, in an order in which neighbours look different. It begins with those that calendars seldom
 * have.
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

/** Of a palette that is not empty. As rarely used as possible, and unlike those to avoid as long as that is possible. */
export const pickColleagueColor = (
  palette: readonly string[],
  usedColours: readonly string[],
  avoidColours: readonly string[] = [],
): string => {
  const uses = Map.groupBy(usedColours, colour => colour.toLowerCase())
  const usesOf = (colour: string): number => uses.get(colour.toLowerCase())?.length ?? 0
  const leastUsed = palette
    .filter(colour => avoidColours.every(other => tintedDistance(colour, other) >= TINTED_MIN_DISTANCE))
    // The sort is stable: of two that are used as often, the first of the palette wins.
    .sort((one, other) => usesOf(one) - usesOf(other))[0]
  const unused = palette.find(colour => usesOf(colour) === 0)
  return leastUsed ?? unused ?? colourAt(palette, usedColours.length)
}

const colourAt = (palette: readonly string[], index: number): string => palette[index % palette.length] ?? ''

/** In the RGB cube, after each colour is mixed with white. Infinite for what is no colour. */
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

/** The same overlay when the colour is none or the one that it has. */
export const recolourOverlay = <Kind extends Overlay>(overlay: Kind, color: string): Kind =>
  isValidHexColor(color) && color !== overlay.color
    ? { ...overlay, color, events: overlay.events.map(event => ({ ...event, color })) }
    : overlay
