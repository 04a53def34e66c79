import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterUse } from './after-use.ts'

/** Starts a web server on loopback. It ends with the test, also if there are open connections. */
export const startWebServer = async (answer: RequestListener) => {
  const server = createServer(answer).listen(0, '127.0.0.1')
  afterUse(() => server.close().closeAllConnections())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  return { server, port, origin: `http://127.0.0.1:${port}` }
}
