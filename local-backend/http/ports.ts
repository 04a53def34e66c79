import { once } from 'node:events'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'

/** The port at which the application expects the local backend by default. */
export const DEFAULT_PORT = 4870

/** Listens on 127.0.0.1 and returns the port. Port 0 takes any free one. */
export const listen = async (server: Server, port: number): Promise<number> => {
  await once(server.listen(port, '127.0.0.1'), 'listening')
  return (server.address() as AddressInfo).port
}

/** Closes the server and every open connection. */
export const stopListening = async (server: Server): Promise<void> => {
  const closed = once(server, 'close')
  server.close()
  server.closeAllConnections()
  await closed
}

/**
 * Listens on two neighbouring ports, because an application is told only the first. Returns that one. Port 0
 * takes any free pair.
 */
export const listenSideBySide = async (first: Server, second: Server, wanted: number): Promise<number> => {
  for (;;) {
    const port = await listen(first, wanted)
    try {
      await listen(second, port + 1)
      return port
    } catch (error) {
      await stopListening(first)
      if (wanted !== 0) throw error
    }
  }
}
