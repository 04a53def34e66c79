import { once } from 'node:events'
import { createServer, type ListenOptions, type Server } from 'node:net'

// Below the range from which the system picks ports by itself: no connection that opens meanwhile can take it.
const FIRST_PORT = 20_000
const LAST_PORT = 32_000

const opens = async (server: Server, address: ListenOptions): Promise<boolean> => {
  try {
    await once(server.listen(address), 'listening')
    return true
  } catch {
    return false
  }
}

/**
 * A program that is told its port takes it only seconds later. Until this process ends no other test is given the same one:
 * it would end up in the windows of another application. The name lies in no folder, and goes with the process.
 */
const reserve = (port: number): Promise<boolean> =>
  opens(createServer().unref(), { path: `\0vedovud-test-port-${port}` })

const isFree = async (port: number): Promise<boolean> => {
  const server = createServer()
  if (!(await opens(server, { port, host: '127.0.0.1' }))) return false
  await new Promise(done => server.close(done))
  return reserve(port)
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
