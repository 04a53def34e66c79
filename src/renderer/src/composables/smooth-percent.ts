// Smooths a progress bar. The percentage of a server stands still for long and then jumps; the shown one eases towards
// it, and never goes back.

/** The share of the gap that one step covers. */
const EASE = 0.08
/** The least step, in percentage points. */
const MIN_STEP = 0.1

export const easePercent = (shown: number, target: number): number =>
  target <= shown ? shown : Math.min(target, shown + Math.max((target - shown) * EASE, MIN_STEP))
