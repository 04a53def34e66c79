// How the application's icon moves above the scenes: it takes in the services, then makes room for the others.

import { bounce, easeOut, kick, lerp, spring } from './easing.ts'
import {
  CONNECT_DONE,
  CONNECT_ICON_DROP,
  CONNECT_MARK_COUNT,
  CONNECT_RISE,
  connectContact,
  type HeroFrame,
  ICON_DOCK,
  ICON_DOCK_SCALE,
  ICON_SEAT,
  SCENE_KEYS,
} from './timeline.ts'

const contacts = Array.from({ length: CONNECT_MARK_COUNT }, (_, mark) => connectContact(mark))

const sumOver = (moments: readonly number[], toAmount: (moment: number) => number): number =>
  moments.reduce((sum, moment) => sum + toAmount(moment), 0)

/** Returns how far the icon has moved: 0 at the centre, 1 at the side. */
const dockOf = ({ index, p }: Pick<HeroFrame, 'index' | 'p'>): number => {
  const glide = spring(p, 0, 0.24)
  if (SCENE_KEYS[index] === 'connect') return 1 - glide
  return SCENE_KEYS[index] === 'calendar' ? glide : 1
}

export const iconMotion = (frame: Pick<HeroFrame, 'index' | 'p'>) => {
  const connectP = SCENE_KEYS[frame.index] === 'connect' ? frame.p : 1
  const dock = dockOf(frame)
  const rise = spring(connectP, CONNECT_RISE, CONNECT_RISE + 0.11, 0.8)
  const pulse =
    (sumOver(contacts, contact => bounce(connectP, contact, 0.16)) +
      1.6 * bounce(connectP, CONNECT_DONE, 0.2)) *
    (1 - dock)
  const wobble = sumOver(contacts, contact => kick(connectP, contact, 0.14, 4, 2)) * (1 - dock)
  const badge = spring(connectP, CONNECT_DONE, CONNECT_DONE + 0.12, 0.5)
  return {
    /** The centre of the icon. */
    x: lerp(ICON_SEAT.x, ICON_DOCK.x, dock),
    y: lerp(ICON_SEAT.y + CONNECT_ICON_DROP * (1 - rise), ICON_DOCK.y, dock),
    scale: lerp(1, ICON_DOCK_SCALE, dock) * (1 + 0.06 * pulse),
    radians: 0.07 * wobble,
    /** The scale of the check mark on the icon; 0 without one. */
    badgeScale: badge * (1 - easeOut(connectP, 0.92, 0.99)) * (1 - dock),
  }
}
