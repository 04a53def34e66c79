/*
 * Checks the conversion between a place in the loop and a scene with its progress and fade, in
 * both directions. Jump values go back through resolveFrame, so the two must agree. The easing
 * curves are tested last.
 */
import { expect, test } from 'vitest'
import { bounce, spring } from './easing.ts'
import { handoverFractionOf, jumpValueFor, resolveFrame } from './timeline.ts'

/**
 * The sum of the scene lengths, 5 + 3.9 + 6 + 6, written out so that a changed length fails the
 * cases below.
 */
const LOOP = 20.9

// Place 0 lies 0.75 seconds into the first scene, hence 0.75 / 5 = 0.15. The 1e-9 steps clear of a
// boundary, where rounding could pick either scene.
test.each([
  { value: 0, scene: 0, p: 0.15, handover: 1 },
  { value: 1, scene: 0, p: 0.15, handover: 1 },
  { value: (5 - 0.75) / LOOP + 1e-9, scene: 1, p: 0, handover: 0 },
  { value: 20.15 / LOOP - 1e-9, scene: 3, p: 1, handover: 1 },
  { value: 20.15 / LOOP + 1e-9, scene: 0, p: 0, handover: 0 },
  { value: -0.25, scene: 3, p: (0.75 * LOOP + 0.75 - 14.9) / 6, handover: 1 },
])('$value of the loop shows scene $scene at $p', ({ value, scene, p, handover }) => {
  const frame = resolveFrame(value)
  // Adding 3 instead of subtracting 1 keeps scene 0 from giving -1.
  expect([frame.index, frame.previous]).toEqual([scene, (scene + 3) % 4])
  expect(frame.p).toBeCloseTo(p, 6)
  expect(frame.handover).toBeCloseTo(handover, 6)
})

test('a chosen scene appears without a cross-fade, and as a still picture it shows its end', () => {
  for (const scene of [0, 1, 2, 3]) {
    const moving = resolveFrame(jumpValueFor(scene, false))
    expect(moving.index).toBe(scene)
    expect(moving.p).toBeCloseTo(handoverFractionOf(scene))
    expect(moving.handover).toBeCloseTo(1)
    const still = resolveFrame(jumpValueFor(scene, true))
    expect(still.index).toBe(scene)
    expect(still.p).toBeCloseTo(0.95)
  }
})

test('a spring overshoots as far as its damping allows and settles at its end; an impulse fades out', () => {
  const steps = Array.from({ length: 1001 }, (_, step) => step / 1000)
  // An undefined damping selects the default of spring.
  const peak = (damping?: number) => Math.max(...steps.map(p => spring(p, 0.2, 0.8, damping)))
  expect([0.5, 0.7, undefined, 0.95].map(damping => Number(peak(damping).toFixed(3)))).toEqual([
    1.163, 1.046, 1.006, 1,
  ])
  expect([spring(0.2, 0.2, 0.8), spring(0.8, 0.2, 0.8)]).toEqual([0, 1])
  expect([bounce(0, 0, 0.5), bounce(0.5, 0, 0.5), bounce(0.1, 0, 0.5) > 0]).toEqual([0, 0, true])
})
