/*
 * Sends badge numbers over a private message bus and checks what a listening dock receives, then
 * repeats the call with a bus that cannot be reached.
 */
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { startPrivateBus } from '#tests/support/desktop/private-bus.ts'
import { showBadge } from './badge.ts'
import { openMessageBus } from './system/message-bus.ts'

test('docks receive the number for the icon, and nothing fails without a bus', async () => {
  const { address: busAddress } = await startPrivateBus()
  const open = (address: string) => {
    const bus = openMessageBus({ busAddress: address })
    afterUse(() => bus.close())
    return bus
  }
  const [sessionBus, dock] = [open(busAddress), open(busAddress)]
  const heard: unknown[] = []
  const { promise: both, resolve } = Promise.withResolvers<void>()
  // Awaited before the first badge is sent, so that no signal is missed. `push` returns the new
  // length, so the second signal resolves `both`.
  await dock.onSignal({ interface: 'com.canonical.Unity.LauncherEntry', member: 'Update' }, (...values) => {
    if (heard.push(values) === 2) resolve()
  })
  await showBadge(sessionBus, 'vedovud', 7)
  await showBadge(sessionBus, 'vedovud', 0)
  await both
  const name = 'application://vedovud.desktop'
  expect(heard).toEqual([
    [name, { count: 7n, 'count-visible': true }],
    [name, { count: 0n, 'count-visible': false }],
  ])
  // Passes if the promise resolves: `showBadge` swallows the failed connection.
  await showBadge(open('unix:path=/nowhere'), 'vedovud', 7)
})
