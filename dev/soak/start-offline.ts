// Kills the application and starts it without a network. It must show everything that was on the device
// before.

import { deepStrictEqual } from 'node:assert'
import { dataOf } from '#tests/support/data-of.ts'
import { readLists } from './folders.ts'
import { WINDOW } from './work/calendar/agenda.ts'
import { cutNetwork } from './work/troubles.ts'
import type { World } from './world.ts'

const readDevice = async (world: World) => {
  const { call } = world
  const [{ events }, { todos }, { items }] = await Promise.all([
    dataOf(call('calendar', 'listEventsCached', WINDOW)),
    dataOf(call('nativeAgent', 'homeTodosCached')),
    dataOf(call('nativeAgent', 'recentsListCache', { offset: 0, limit: 200 })),
  ])
  return { mail: await readLists(world), events, todos, conversations: items }
}

export const startOffline = async (world: World): Promise<void> => {
  const { app } = world
  // The snapshot comes before the cut and the kill, so it holds what the running application had
  // stored while it was still connected.
  const before = await readDevice(world)
  const mendNetwork = cutNetwork(world)
  await app.process().kill()
  await app.startAgain()
  deepStrictEqual(await readDevice(world), before)
  // Until here the second snapshot could only come from the device. The extra restart hands the
  // caller an application that was started with a network.
  mendNetwork()
  await app.process().kill()
  await app.startAgain()
}
