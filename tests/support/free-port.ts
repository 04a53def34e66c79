import { once } from 'node:events'
import { createServer } from 'node:net'

// Below the range from which the system picks ports by itself: no connection that opens meanwhile can take it.
const FIRST_PORT = 20_000
const LAST_PORT = 32_000

const isFree = async (port: number): Promise<boolean> => {
  const server = createServer()
  try {
    await once(server.listen(port, '127.0.0.1'), 'listening')
    return true
  } catch {
    return false
  } finally {
    await new Promise(done => server.close(done))
  }
}

const findNeighbours = async (count: number): Promise<number> => {
  for (;;) {
    const first = FIRST_PORT + Math.floor(Math.random() * (LAST_PORT - FIRST_PORT))
    const ports = Array.from({ length: count }, (_, index) => first + index)
    if ((await Promise.all(ports.map(isFree))).every(Boolean)) return first
  }
}

/**
 * A loopback port on which nobody listens, for programs that have to be told theirs, or that start again on the same one.
 * Own servers listen on port 0.
 */
export const freePort = (): Promise<number> => findNeighbours(1)

/** The first of two neighbouring ones, which a local backend takes. */
export const freePortPair = (): Promise<number> => findNeighbours(2)
