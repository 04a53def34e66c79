import { once } from 'node:events'
import { createServer, type ListenOptions, type Server } from 'node:net'

// Below the range from which the system chooses ports for connections, so that none of them can take it.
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
 * Reserves a port until this process ends, because a program opens its port only seconds later. Otherwise another test
 * could get the same port, and connect to the wrong application. The reservation is a socket without a file, which
 * disappears with the process.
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
 * Returns a free loopback port, for programs that need to be told their port, or that restart on the same one. The
 * tests' own servers listen on port 0 instead.
 */
export const freePort = (): Promise<number> => findNeighbours(1)

/** Returns the first of two free neighbouring ports, which a local backend needs. */
export const freePortPair = (): Promise<number> => findNeighbours(2)
