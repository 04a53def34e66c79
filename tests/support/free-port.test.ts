/*
 * Checks that ports stay reserved when the random choice repeats itself.
 */
import { expect, test, vi } from 'vitest'
import { freePort, freePortPair } from './free-port.ts'

test('no port is assigned twice, although nobody listens there yet', async () => {
  // 0.5 leads to 20,000 + 0.5 * 12,000 = 26,000. The second call meets that claimed port twice,
  // then draws real random numbers.
  vi.spyOn(Math, 'random').mockReturnValueOnce(0.5).mockReturnValueOnce(0.5).mockReturnValueOnce(0.5)
  const [port, other, pair] = [await freePort(), await freePort(), await freePortPair()]
  expect(port).toBe(26_000)
  expect([port, other]).not.toContain(pair)
  expect([port, other]).not.toContain(pair + 1)
  expect(other).not.toBe(port)
})
