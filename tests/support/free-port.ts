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

/** A loopback port on which nobody listens, for programs that have to be told theirs. Own servers listen on port 0. */
export const freePort = async (): Promise<number> => {
  for (;;) {
    const port = FIRST_PORT + Math.floor(Math.random() * (LAST_PORT - FIRST_PORT))
    if (await isFree(port)) return port
  }
}
