import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterUse } from './after-use.ts'

/** On loopback. It ends with the test, whoever is still connected. */
export const startWebServer = async (answer: RequestListener) => {
  const server = createServer(answer).listen(0, '127.0.0.1')
  afterUse(() => server.close().closeAllConnections())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  return { server, port, origin: `http://127.0.0.1:${port}` }
}
