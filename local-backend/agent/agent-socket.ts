// The socket over which applications speak with the agent: who may open one, and what arrives on it.

import { type IncomingMessage, type Server, STATUS_CODES } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { z } from 'zod'
import { type Answer, Refusal, refusal } from '../answers.ts'
import { type LoginEndpoint, type ReceivedRequest, readHead, refuseStrangers } from '../http/request.ts'
import { isSameSystemUser } from '../http/socket-owner.ts'
import { sessionIdOf } from '../sessions.ts'
import { UserStore } from '../store/user-store.ts'
import type { Users } from '../users.ts'
import { ClientFrame } from './client-frames.ts'
import { AgentConnection } from './connection.ts'
import type { Conversation } from './conversation.ts'
import { scriptedAgent } from './scripted-agent.ts'

const PATH = '/ws/strovane_sandbox/v1'
const MAX_FRAME_BYTES = 32 * 2 ** 20

type Served = Readonly<{
  users: Users
  onRequest(request: ReceivedRequest): void
}>

/** Takes the upgrades of the backend's servers. The function that it answers ends every open socket. */
export const serveAgentSockets = (
  servers: Readonly<Record<LoginEndpoint, Server>>,
  { users, onRequest }: Served,
): (() => void) => {
  const sockets = new WebSocketServer({ noServer: true, autoPong: false, maxPayload: MAX_FRAME_BYTES })

  /** The user's store, or why there is no socket. */
  const admit = (message: IncomingMessage, loginEndpoint: LoginEndpoint): UserStore | Answer => {
    refuseStrangers(message)
    const request = { ...readHead(message, loginEndpoint), body: Buffer.alloc(0), json: () => undefined }
    onRequest(request)
    if (request.path !== PATH) return refusal(404, 'not_found')
    const caller = users.callerOf(sessionIdOf(request), () => isSameSystemUser(message.socket))
    return caller.signedIn() ?? refusal(401, 'not_logged_in')
  }

  const upgrade = (message: IncomingMessage, stream: Duplex, head: Buffer, loginEndpoint: LoginEndpoint) => {
    stream.on('error', () => stream.destroy())
    try {
      const admitted = admit(message, loginEndpoint)
      if (admitted instanceof UserStore)
        sockets.handleUpgrade(message, stream, head, socket => serveSocket(socket, admitted))
      else refuseUpgrade(stream, admitted)
    } catch (error) {
      if (!(error instanceof Refusal)) console.error('[Local backend] An upgrade has failed', error)
      refuseUpgrade(stream, error instanceof Refusal ? error.answer : refusal(500, 'internal_error'))
    }
  }

  servers.default.on('upgrade', (...given) => upgrade(...given, 'default'))
  servers.enterprise.on('upgrade', (...given) => upgrade(...given, 'enterprise'))

  return () => {
    for (const socket of sockets.clients) socket.terminate()
  }
}

const refuseUpgrade = (stream: Duplex, { status }: Answer): void =>
  void stream.end(
    `HTTP/1.1 ${status} ${STATUS_CODES[status]}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`,
  )

const serveSocket = (socket: WebSocket, store: UserStore): void => {
  const agent = store.of(scriptedAgent)
  const connection = new AgentConnection(socket, () => agent.conduct.isSilent)
  let conversation: Conversation | undefined
  const receive = async (text: string) => {
    const frame = readFrame(text, connection)
    if (!frame) return
    agent.conduct.onFrame?.(frame)
    if (frame.type === 'sys.attach') conversation = await agent.attach(connection, frame.payload)
    else if (conversation) conversation.receive(frame, connection)
    else if (frame.type !== 'sys.pong')
      connection.send('sys.error', { code: 'not_attached', message: 'Attach first', fatal: true })
  }

  socket.on('error', () => socket.terminate())
  socket.on('close', () => conversation?.detach(connection))
  socket.on('message', data => {
    receive(String(data)).catch((error: unknown) => {
      console.error('[Local backend] The agent has failed', error)
      connection.cut()
    })
  })
}

/** A frame that cannot be read is a fault of the application, which hears what is wrong with it. */
const readFrame = (text: string, connection: AgentConnection): ClientFrame | undefined => {
  try {
    return ClientFrame.parse(JSON.parse(text))
  } catch (error) {
    const message = error instanceof z.ZodError ? z.prettifyError(error) : 'This is no JSON'
    connection.send('sys.error', { code: 'invalid_frame', message, fatal: true })
    return undefined
  }
}
