// Accepts WebSockets, with the same checks as for the requests of routes.

import { type IncomingMessage, type Server, STATUS_CODES } from 'node:http'
import type { Duplex } from 'node:stream'
import { type ServerOptions, type WebSocket, WebSocketServer } from 'ws'
import { type Answer, Refusal, refusal } from '../answers.ts'
import { sessionIdOf } from '../sessions.ts'
import type { UserStore } from '../store/user-store.ts'
import type { Users } from '../users.ts'
import { type LoginEndpoint, type ReceivedRequest, readHead, refuseStrangers } from './request.ts'
import { isSameSystemUser } from './socket-owner.ts'

export type SocketRoute = Readonly<{
  path: string
  options?: Pick<ServerOptions, 'autoPong' | 'maxPayload'>
  /** Returns the answer with which a signed-in user is refused, or undefined when the user may connect. */
  refuse?: (store: UserStore) => Answer | undefined
  /** Handles an open socket. `origin` is the address at which the client has reached the backend. */
  serve(socket: WebSocket, store: UserStore, origin: string): void
}>

type Served = Readonly<{
  users: Users
  onRequest(request: ReceivedRequest): void
}>

/** Accepts WebSockets on the backend's servers. Returns a function that closes every open one. */
export const serveSockets = (
  servers: Readonly<Record<LoginEndpoint, Server>>,
  routes: readonly SocketRoute[],
  { users, onRequest }: Served,
): (() => void) => {
  const served = routes.map(route => ({
    route,
    sockets: new WebSocketServer({ ...route.options, noServer: true }),
  }))

  /** Finds the route and the user, or throws a `Refusal`. */
  const admit = (message: IncomingMessage, loginEndpoint: LoginEndpoint) => {
    refuseStrangers(message)
    const request = { ...readHead(message, loginEndpoint), body: Buffer.alloc(0), json: () => undefined }
    onRequest(request)
    const found = served.find(({ route }) => route.path === request.path)
    if (!found) throw new Refusal(404, 'not_found')
    const caller = users.callerOf(sessionIdOf(request), () => isSameSystemUser(message.socket))
    const store = caller.signedIn()
    if (!store) throw new Refusal(401, 'not_logged_in')
    return { ...found, store }
  }

  const upgrade = (message: IncomingMessage, stream: Duplex, head: Buffer, loginEndpoint: LoginEndpoint) => {
    stream.on('error', () => stream.destroy())
    try {
      const { route, sockets, store } = admit(message, loginEndpoint)
      const answer = route.refuse?.(store)
      if (answer) refuseUpgrade(stream, answer)
      else
        sockets.handleUpgrade(message, stream, head, socket =>
          route.serve(socket, store, `http://${message.headers.host}`),
        )
    } catch (error) {
      if (!(error instanceof Refusal)) console.error('[Local backend] An upgrade has failed', error)
      refuseUpgrade(stream, error instanceof Refusal ? error.answer : refusal(500, 'internal_error'))
    }
  }

  servers.default.on('upgrade', (...given) => upgrade(...given, 'default'))
  servers.enterprise.on('upgrade', (...given) => upgrade(...given, 'enterprise'))

  return () => {
    for (const socket of served.flatMap(({ sockets }) => [...sockets.clients])) socket.terminate()
  }
}

const refuseUpgrade = (stream: Duplex, { status }: Answer): void =>
  void stream.end(
    `HTTP/1.1 ${status} ${STATUS_CODES[status]}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`,
  )
