/*
 * Checks the limits of the stall rules at their edges.
 */
import { expect, test } from 'vitest'
import { capFrames, classifyStall, stallOverlapsWindow } from './watch-rules.ts'

test('late ticks are counted by their delay, and a stall covers the time before it was noticed', () => {
  expect([499, 500, 1_999, 2_000, 9_999, 10_000].map(classifyStall)).toEqual([-1, 0, 0, 1, 1, 2])
  const stall = { atMs: 5_000, durationMs: 2_000 }
  // The stall lasts from 3_000 to 5_000, so it ends 10 ms before the window and only a slack of 10
  // reaches it.
  expect([0, 10].map(slackMs => stallOverlapsWindow(stall, 5_010, 6_000, slackMs))).toEqual([false, true])
  // This window ends 1 ms before the stall starts.
  expect(stallOverlapsWindow(stall, 1_000, 2_999, 0)).toBe(false)
  expect(capFrames(Array(151).fill('f'))).toMatchObject({ frames: { length: 150 }, cut: 1 })
})
