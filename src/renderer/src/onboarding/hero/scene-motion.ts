// Computes where everything in a scene is at one moment. x counts from the side at which text begins, y from the top.

import { blurFilter, bounce, clamp01, easeIn, easeOut, lerp, segment, spring } from './easing.ts'
import {
  CANVAS_W,
  CONNECT_ICON_DROP,
  connectArrive,
  connectLaunch,
  ICON_DOCK,
  ICON_SEAT,
  sortArrive,
  sortLanded,
  sortLaunch,
} from './timeline.ts'

type MotionStyle = Readonly<Record<string, string | number | undefined>>

/** Returns a CSS `translate`. The canvas sets the direction of x. */
export const moveTo = (x: number, y: number): string => `calc(${x} * var(--hero-x)) ${y}px`

const placeAt = (x: number, y: number, width: number, height?: number): MotionStyle => ({
  insetInlineStart: `${x}px`,
  insetBlockStart: `${y}px`,
  inlineSize: `${width}px`,
  blockSize: height && `${height}px`,
})

/** Returns the style of a card that comes in. A spring carries it a little past its place. */
const emerge = (a: number, fromY = -26, fromScale = 0.94, blurAmount = 4): MotionStyle => {
  const c = clamp01(a)
  return {
    visibility: c === 0 ? 'hidden' : undefined,
    opacity: segment(c, 0, 0.6),
    translate: `0 ${(fromY * (1 - a)).toFixed(2)}px`,
    scale: (fromScale + (1 - fromScale) * a).toFixed(4),
    transformOrigin: '50% 0',
    filter: blurFilter(blurAmount * (1 - c) ** 2),
  }
}

// From one scene to the next

export const leavingScene = (handover: number): MotionStyle => {
  const out = easeIn(segment(handover, 0, 0.7))
  return { opacity: 1 - out, scale: (1 + 0.04 * out).toFixed(4), filter: blurFilter(6 * out) }
}

export const comingScene = (handover: number): MotionStyle => {
  const fade = easeOut(handover, 0.15, 0.75)
  return {
    opacity: fade,
    scale: (0.96 + 0.04 * spring(handover, 0.15, 1)).toFixed(4),
    filter: blurFilter(5 * (1 - fade)),
  }
}

// Mail and calendar services fly into the application's icon

const MARK_SIZE = 48
const CONNECT_REST = [
  { x: -150, y: -72 },
  { x: -56, y: -104 },
  { x: 56, y: -104 },
  { x: 150, y: -72 },
] as const
const DIVE_END_Y = -20

/** Returns the style of a service's logo. Null before it has come and after it has sunk into the icon. */
export const connectMark = (mark: number, p: number): MotionStyle | null => {
  const rest = CONNECT_REST[mark]
  const appear = spring(p, 0.02 + 0.04 * mark, 0.26 + 0.04 * mark, 0.7)
  const flight = spring(p, connectLaunch(mark), connectArrive(mark), 0.95)
  const sink = segment(flight, 0.72, 1)
  if (!rest || appear <= 0 || sink === 1) return null

  const bob = 3 * Math.sin(2 * Math.PI * (1.1 * p + 0.23 * mark)) * (1 - segment(flight, 0, 0.3))
  const [toRest, toControl, toEnd] = [(1 - flight) ** 2, 2 * (1 - flight) * flight, flight ** 2]
  const x = ICON_SEAT.x + rest.x * toRest + 0.95 * rest.x * toControl
  const y = ICON_SEAT.y + CONNECT_ICON_DROP + rest.y * toRest + 0.3 * rest.y * toControl + DIVE_END_Y * toEnd
  return {
    translate: moveTo(x - MARK_SIZE / 2, y + bob - 10 * (1 - appear) - MARK_SIZE / 2),
    inlineSize: `${MARK_SIZE}px`,
    blockSize: `${MARK_SIZE}px`,
    scale: ((0.6 + 0.4 * appear) * (1 - 0.55 * easeIn(sink))).toFixed(4),
    opacity: segment(appear, 0, 0.6) * (1 - segment(sink, 0.45, 1)),
    filter: blurFilter(3 * (1 - clamp01(appear))),
  }
}

// A date in an e-mail grows into an invitation

const CAL_CARD_W = 232
const CAL_CARD_H = 150
const CAL_CARD_CENTER = { x: 468, y: 140 } as const
const CAL_PILL_W = 108
const CAL_PILL_H = 28
const CAL_CHIP_CENTER = { x: 240, y: 164 } as const

const liftFadeOf = (p: number): number => segment(p, 0.29, 0.367)

export const calendarMail = (p: number): MotionStyle => ({
  ...placeAt(128, 96, 204),
  ...emerge(spring(p, 0.021, 0.279)),
  '--hero-extracted': liftFadeOf(p).toFixed(3),
})

/** Returns the style of the date that leaves the e-mail. Null as long as it is part of it. */
export const calendarPill = (p: number) => {
  const liftFade = liftFadeOf(p)
  if (liftFade === 0) return null
  const lift = spring(p, 0.29, 0.485, 0.72)
  const morph = spring(p, 0.495, 0.7, 0.9)
  const width = lerp(CAL_PILL_W, CAL_CARD_W, morph)
  const height = lerp(CAL_PILL_H, CAL_CARD_H, morph)
  const x = lerp(CAL_CHIP_CENTER.x, CAL_CARD_CENTER.x, lift) - width / 2
  const y = lerp(CAL_CHIP_CENTER.y, CAL_CARD_CENTER.y, lift) - height / 2
  return {
    style: {
      translate: moveTo(x, y),
      inlineSize: `${width}px`,
      blockSize: `${height}px`,
      opacity: liftFade,
      scale: ((0.85 + 0.15 * lift) * (1 - morph) + morph).toFixed(4),
      '--hero-morph': morph.toFixed(3),
    },
    dateOpacity: 1 - segment(morph, 0, 0.35),
    invitationOpacity: segment(morph, 0.3, 0.9),
    /** The invitation has its final size from the start: the growing frame uncovers it. */
    invitationPlace: placeAt((width - CAL_CARD_W) / 2, (height - CAL_CARD_H) / 2, CAL_CARD_W, CAL_CARD_H),
  }
}

// The assistant answers an e-mail

const CONTENT_X = 128
const CONTENT_W = CANVAS_W - CONTENT_X - 16

export const agentRequest = (p: number): MotionStyle => ({
  ...placeAt(CONTENT_X, 41.5, CONTENT_W, 49),
  ...emerge(spring(p, 0.02, 0.28)),
})

export const agentReply = (p: number): MotionStyle => ({
  ...placeAt(CONTENT_X, 106.5, CONTENT_W, 132),
  ...emerge(spring(p, 0.14, 0.42), -16),
})

export const typeText = (text: string, p: number) => {
  const typed = segment(p, 0.3, 0.78)
  const characters = [...text]
  return {
    text: characters.slice(0, Math.round(characters.length * typed)).join(''),
    hasCaret: typed < 1,
    isCaretLit: Math.floor(24 * p) % 2 === 0,
  }
}

export const agentAnswers = (p: number): MotionStyle => {
  const sendIn = spring(p, 0.8, 0.93, 0.62)
  return { opacity: segment(sendIn, 0, 0.5), scale: (0.6 + 0.4 * sendIn).toFixed(4) }
}

// Senders fly into their categories

const LANE_H = 64
const LANE_TOPS = [28, 108, 188] as const
const CHIP_W = 72
const NEWSLETTER_CHIP_W = 110
const CHIP_H = 22
const CHIP_GAP = 6
const CHIP_ORIGIN = { x: ICON_DOCK.x + 16, y: ICON_DOCK.y - CHIP_H / 2 } as const
/** Where each chip lands: its width, its lane, and its place there, counted from the end. */
const SORT_TARGETS = [
  { width: CHIP_W, lane: 0, slot: 0 },
  { width: CHIP_W, lane: 0, slot: 1 },
  { width: NEWSLETTER_CHIP_W, lane: 1, slot: 0 },
  { width: CHIP_W, lane: 2, slot: 0 },
] as const

const sortSlot = ({ width, lane, slot }: (typeof SORT_TARGETS)[number]) => ({
  x: CONTENT_X + CONTENT_W - 12 - width - (CHIP_W + CHIP_GAP) * slot,
  y: LANE_TOPS[lane] + (LANE_H - CHIP_H) / 2,
})

export const sortLane = (lane: number, p: number) => {
  const landings = SORT_TARGETS.flatMap((target, chip) => (target.lane === lane ? [sortLanded(chip)] : []))
  const light = Math.max(0, ...landings.map(landed => easeOut(p, landed - 0.04, landed + 0.02)))
  const pops = landings.map(landed => bounce(p, landed, 0.14))
  const pop = pops.reduce((one, other) => (Math.abs(other) > Math.abs(one) ? other : one), 0)
  return {
    style: {
      ...placeAt(CONTENT_X, LANE_TOPS[lane] ?? 0, CONTENT_W, LANE_H),
      ...emerge(spring(p, 0.02 + 0.05 * lane, 0.3 + 0.05 * lane), 14, 0.97, 2),
      '--hero-lit': light.toFixed(3),
    },
    count: landings.filter(landed => p >= landed).length,
    countScale: (1 + 0.5 * pop).toFixed(4),
  }
}

/** Returns the style of a chip. Null before it has left the icon. */
export const sortChip = (chip: number, p: number): MotionStyle | null => {
  const target = SORT_TARGETS[chip]
  const appear = segment(p, sortLaunch(chip), sortLaunch(chip) + 0.06)
  if (!target || appear === 0) return null
  const flight = spring(p, sortLaunch(chip), sortArrive(chip), 0.82)
  const slot = sortSlot(target)
  const arc = -14 * Math.sin(Math.PI * clamp01(flight))
  return {
    translate: moveTo(lerp(CHIP_ORIGIN.x, slot.x, flight), lerp(CHIP_ORIGIN.y, slot.y, flight) + arc),
    inlineSize: `${target.width}px`,
    blockSize: `${CHIP_H}px`,
    opacity: appear,
    scale: (0.6 + 0.4 * segment(flight, 0, 0.5)).toFixed(4),
    filter: blurFilter(3 * (1 - appear)),
    '--hero-lift': (1 - clamp01(flight)).toFixed(3),
  }
}
