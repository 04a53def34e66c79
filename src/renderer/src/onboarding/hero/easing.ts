// The curves along which everything in the animation moves. `p` is a progress; `begin` and `end` bound a section of it.

export const clamp01 = (x: number): number => Math.min(1, Math.max(0, x))

export const lerp = (a: number, b: number, t: number): number => a + (b - a) * t

/** Moves at an even speed through the section. */
export const segment = (p: number, begin: number, end: number): number => clamp01((p - begin) / (end - begin))

export const easeOut = (p: number, begin: number, end: number): number =>
  1 - (1 - segment(p, begin, end)) ** 3

export const easeIn = (x: number): number => clamp01(x) ** 2

const SPRING_DECAY = 7

/** Comes to rest at 1 after swinging past it: the lower the damping, the further. */
export const spring = (p: number, begin: number, end: number, damping = 0.85): number => {
  const x = segment(p, begin, end)
  if (x === 0 || x === 1) return x
  const frequency = (SPRING_DECAY / damping) * Math.sqrt(1 - damping ** 2)
  const swing = Math.cos(frequency * x) + (SPRING_DECAY / frequency) * Math.sin(frequency * x)
  return 1 - Math.exp(-SPRING_DECAY * x) * swing
}

/** A short kick that begins and ends at rest. */
export const bounce = (p: number, at: number, width: number): number => kick(p, at, width, 3, 1.25)

export const kick = (p: number, at: number, width: number, decay: number, turns: number): number => {
  const x = segment(p, at, at + width)
  if (x === 0 || x === 1) return 0
  return Math.exp(-decay * x) * Math.sin(2 * Math.PI * turns * x) * (1 - x)
}

/** Returns a CSS filter, or undefined for a blur that nobody sees: it would still cost a layer of its own. */
export const blurFilter = (pixels: number): string | undefined =>
  pixels < 0.05 ? undefined : `blur(${pixels.toFixed(2)}px)`
