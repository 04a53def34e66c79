/*
 * Checks both steps that prepare sound for the speech service: the change of rate, and the
 * limiting and scaling to 16 bits.
 */
import { expect, test } from 'vitest'
import { resampleForSpeech, toPcm16 } from './pcm.ts'

const numbersOf = (bytes: Uint8Array<ArrayBuffer>) => [...new Int16Array(bytes.buffer)]

test('samples become 16-bit numbers whose fraction is dropped', () => {
  // 0.5 * 32,767 is 16,383.5 and becomes 16,383; -1.5 and 7 are first limited to -1 and 1.
  const samples = Float32Array.of(-1, -0.5, 0, 0.5, 1, -1.5, 7)
  expect(numbersOf(toPcm16(samples))).toEqual([-32_768, -16_384, 0, 16_383, 32_767, -32_768, 32_767])
})

test.each([
  [24_000, 4096],
  [48_000, 2048],
  [44_100, 2229],
  [16_000, 6144],
])('a block of 4,096 at %i Hz has %i at 24 kHz, and a rising tone still rises evenly', (rate, length) => {
  const rising = Float32Array.from({ length: 4096 }, (_, index) => index / 4096)
  const resampled = resampleForSpeech(rising, rate)
  expect(resampled).toHaveLength(length)
  // At 48,000 Hz, for instance, each result lies two samples after the one before, a rise of 2 /
  // 4096.
  const step = rate / 24_000 / 4096
  for (const index of [0, 1, 1001, length - 3]) expect(resampled[index]).toBeCloseTo(index * step, 5)
  expect(resampled.at(-1)).toBeLessThanOrEqual(rising.at(-1) ?? 0)
})
