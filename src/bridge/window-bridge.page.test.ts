/*
 * Starts the bridge on a host that records what is sent, and checks the first visibility report
 * and the one after a change event.
 */
import { expect, test } from 'vitest'
import startBridge from './window-bridge.ts'

test('a page reports whether it is visible, at once and at each change', () => {
  const sent: unknown[] = []
  // Must be configurable, or the second call could not redefine the property.
  const show = (visibilityState: string) =>
    Object.defineProperty(document, 'visibilityState', { value: visibilityState, configurable: true })
  show('hidden')
  startBridge({
    startValues: {},
    call: async () => undefined,
    send: (channel, args) => sent.push([channel, ...args]),
    listen() {},
  })
  show('visible')
  document.dispatchEvent(new Event('visibilitychange'))
  expect(sent).toEqual([
    ['perfPageVisibility', false],
    ['perfPageVisibility', true],
  ])
})
