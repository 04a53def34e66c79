import { claimPlace, listenIfFree } from './shared-machine.ts'

// Below the range from which the system chooses ports for connections, so that none of them can take it.
const FIRST_PORT = 20_000
const LAST_PORT = 32_000

/**
 * Also reserves a free port until this process ends, because a program opens its port only seconds later. Otherwise
 * another test could get the same port, and connect to the wrong application.
 */
const isFree = async (port: number): Promise<boolean> => {
  const server = await listenIfFree({ port, host: '127.0.0.1' })
  if (!server) return false
  await new Promise(done => server.close(done))
  return (await claimPlace(`port-${port}`)) !== undefined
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
