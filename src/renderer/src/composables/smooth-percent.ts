// A server's percent stands still for long and then jumps. What shows eases towards it, and never goes back.

/** The share of the gap that a step covers. */
const EASE = 0.08
/** In percent points. */
const MIN_STEP = 0.1

export const easePercent = (shown: number, target: number): number =>
  target <= shown ? shown : Math.min(target, shown + Math.max((target - shown) * EASE, MIN_STEP))
