// Carries large data between main process and browser. In the messages of the debugging pipe it would be copied three
// times and hold up both. This server on the loopback address answers only requests that know a secret.

import { hash, randomBytes } from 'node:crypto'
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Log } from '#shared/types/log.ts'

// An import would evaluate everything that the module offers, and so load Node's HTTP client too: a tenth of the start.
const { createServer } = process.getBuiltinModule('node:http')

/** The limit for headers. Addresses of widget documents have up to two million characters and arrive in a header. */
const MAX_HEADER_BYTES = 4 * 1024 * 1024

/** The header with the secret, for a request whose address has to be the same at each start. */
export const SECRET_HEADER = 'x-loopback-secret'

/**
 * The first of the usual ports. No other program relies on these, and Linux gives none to an outgoing connection, which
 * could still hold it at our next start.
 */
const FIRST_PORT = 61_000
const PORT_COUNT = 4500

/** `path` is what follows the secret part, without its first slash. */
export type LoopbackHandler = (
  request: IncomingMessage,
  response: ServerResponse,
  path: string,
) => Promise<void>

export type LoopbackServer = Readonly<{
  origin: string
  /** Lets the handler answer every request below the returned address, which nobody can guess, until `stop`. */
  serve(handler: LoopbackHandler): Readonly<{ address: string; secret: string; stop(): void }>
  close(): Promise<void>
}>

/** Starts the server, with the same port at each start for the same owner, unless another program has taken it. */
export const startLoopbackServer = async (log: Log, owner?: string): Promise<LoopbackServer> => {
  const handlers = new Map<string, LoopbackHandler>()

  const answer = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const [, secret = '', path = ''] = /^\/([^/]*)\/?(.*)$/.exec(request.url ?? '') ?? []
    const handler = handlers.get(secret) ?? handlers.get(String(request.headers[SECRET_HEADER]))
    if (!handler) return void response.writeHead(404).end()
    // Otherwise the browser keeps the user's data in its cache on the disk, unencrypted and beyond the sign-out.
    response.setHeader('Cache-Control', 'no-store')
    try {
      await handler(request, response, path)
    } catch (error) {
      if (!response.destroyed) log.warn('[Content] answer failed', error)
      if (response.headersSent) response.destroy()
      else response.writeHead(500).end()
    }
  }

  const server = createServer({ maxHeaderSize: MAX_HEADER_BYTES }, (request, response) => {
    void answer(request, response)
  })
  await listen(server, owner ? usualPortOf(owner) : 0).catch(() => listen(server, 0))
  server.unref()
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  return {
    origin,
    serve(handler) {
      const secret = randomBytes(24).toString('base64url')
      handlers.set(secret, handler)
      return { address: `${origin}/${secret}`, secret, stop: () => handlers.delete(secret) }
    },
    async close() {
      const closed = new Promise(resolve => server.close(resolve))
      server.closeAllConnections()
      await closed
    },
  }
}

const listen = (server: Server, port: number): Promise<void> =>
  new Promise((resolve, reject) => {
    server.once('error', reject).listen(port, '127.0.0.1', resolve)
  })

const usualPortOf = (owner: string): number =>
  FIRST_PORT + (Number.parseInt(hash('sha256', owner).slice(0, 8), 16) % PORT_COUNT)
