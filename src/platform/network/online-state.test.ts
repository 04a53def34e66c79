/*
 * Checks `isOnline` and `isReachable` with made-up network interfaces, so the machine's real
 * connection plays no part.
 */
import { expect, test } from 'vitest'
import { isOnline, isReachable } from './online-state.ts'

/**
 * The cast lets an address with this one property stand for a complete one.
 */
const address = (internal: boolean) => ({ internal }) as never

test('a network interface other than loopback makes the machine online; its own servers answer without one', () => {
  const alone = { lo: [address(true)] }
  const connected = { ...alone, wifi: [address(false)] }
  expect([isOnline(alone), isOnline({}), isOnline(connected)]).toEqual([false, false, true])

  const reachableAlone = (url: string) => isReachable(url, alone)
  const own = ['http://127.0.0.1:4870', 'http://localhost/x', 'https://a.localhost', 'http://[::1]:80']
  // Loopback names count only as the host itself, not as the beginning of another name or in a
  // query; text that is no address is unreachable.
  const foreign = [
    'https://127.0.0.1.viriroro.example',
    'https://viriroro.example/?localhost',
    'not an address',
  ]
  expect(own.filter(reachableAlone)).toEqual(own)
  expect(foreign.filter(reachableAlone)).toEqual([])
  expect(isReachable('https://viriroro.example', connected)).toBe(true)
})
