// Lets test runs that go on side by side share one computer.

import { once } from 'node:events'
import { createServer, type ListenOptions, type Server } from 'node:net'
import { availableParallelism, totalmem } from 'node:os'
import { setTimeout as pause } from 'node:timers/promises'

/** As long as another run may need for all its end-to-end tests. */
export const LONGEST_TURN_MS = 3_600_000
const PAUSE_MS = 200

/** How many applications, each with its browser, this computer can run at a time. */
export const countApplications = (): number =>
  Math.max(1, Math.floor(Math.min(availableParallelism(), totalmem() / 2 ** 30 / 2.5)))

/** Listens without keeping the process open. Returns undefined if the address is taken. */
export const listenIfFree = async (address: ListenOptions): Promise<Server | undefined> => {
  const server = createServer().unref()
  try {
    await once(server.listen(address), 'listening')
    return server
  } catch {
    return undefined
  }
}

/** Takes a place with a socket without a file, which disappears with the process. */
export const claimPlace = (place: string): Promise<Server | undefined> =>
  listenIfFree({ path: `\0vedovud-test-${place}` })

/** Waits for one of the places, which no other test then gets. The returned function leaves it again. */
export const waitForPlace = async (places: readonly string[]): Promise<() => void> => {
  for (;;) {
    for (const place of places) {
      const server = await claimPlace(place)
      if (server) return () => void server.close()
    }
    await pause(PAUSE_MS)
  }
}
