/*
 * Checks how permission and account status combine into a colour mode, and that swatches are
 * dropped when nobody waits for them any more.
 */
import { expect, test } from 'vitest'
import { exampleEvent } from '#tests/support/example-event.ts'
import { eventColorMode, loadEventSwatches } from './event-color.ts'

test("an event's colour can be changed if both the user and the account may do so", () => {
  const own = exampleEvent()
  // The event's own permission is tested first, so reconnecting is not proposed for an event that
  // stays read-only anyway.
  const foreign = exampleEvent({ capabilities: { canRecolor: false } })
  expect([
    eventColorMode(own, 'ok'),
    eventColorMode(own, 'reconnect_required'),
    eventColorMode(own, 'not_supported'),
    eventColorMode(foreign, 'ok'),
    eventColorMode(foreign, 'reconnect_required'),
  ]).toEqual(['writable', 'reauth', 'readonly', 'readonly', 'readonly'])
})

test('categories that arrive too late are ignored', async () => {
  const categories = [{ name: 'Site visit', hex: '#ca5010' }]
  const load = async () => categories
  // `toBe` compares identity: the loaded array is passed on, not copied.
  expect(await loadEventSwatches('me@example.com', load, () => true)).toBe(categories)
  expect(await loadEventSwatches('me@example.com', load, () => false)).toBeNull()
})
