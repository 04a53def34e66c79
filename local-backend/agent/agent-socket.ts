// The WebSocket between applications and the agent.

import type { WebSocket } from 'ws'
import { z } from 'zod'
import type { SocketRoute } from '../http/sockets.ts'
import type { UserStore } from '../store/user-store.ts'
import { ClientFrame } from './client-frames.ts'
import { AgentConnection } from './connection.ts'
import type { Conversation } from './conversation.ts'
import { scriptedAgent } from './scripted-agent.ts'

const MAX_FRAME_BYTES = 32 * 2 ** 20

/**
 * Serves one socket. Each frame is parsed, shown to the `onFrame` hook if there is one, and then
 * either attaches the socket or goes to the attached conversation.
 */
const serve = (socket: WebSocket, store: UserStore, origin: string): void => {
  const agent = store.of(scriptedAgent)
  // Passed as a function, so that a change of `isSilent` also affects connections that are already
  // open.
  const connection = new AgentConnection(socket, origin, () => agent.conduct.isSilent)
  let conversation: Conversation | undefined
  const receive = async (text: string) => {
    const frame = readFrame(text, connection)
    if (!frame) return
    agent.conduct.onFrame?.(frame)
    // `conversation` is set only when `attach` has resolved. Until then, frames other than
    // `sys.attach` and `sys.pong` are answered with `not_attached`.
    if (frame.type === 'sys.attach') conversation = await agent.attach(connection, frame.payload)
    else if (conversation) conversation.receive(frame, connection)
    else if (frame.type !== 'sys.pong')
      connection.send('sys.error', { code: 'not_attached', message: 'Attach first', fatal: true })
  }

  // Without a listener, an `error` event would be thrown and could end the whole backend.
  socket.on('error', () => socket.terminate())
  socket.on('close', () => conversation?.detach(connection))
  socket.on('message', data => {
    // `receive` is not awaited, so its failures must be caught here. They cost this client its
    // connection, while the others go on.
    receive(String(data)).catch((error: unknown) => {
      console.error('[Local backend] The agent has failed', error)
      connection.cut()
    })
  })
}

/** Parses a frame of the application. When it cannot be read, the application is told why. */
const readFrame = (text: string, connection: AgentConnection): ClientFrame | undefined => {
  try {
    return ClientFrame.parse(JSON.parse(text))
  } catch (error) {
    // Text that does not parse throws a `SyntaxError`, while valid JSON of the wrong shape throws
    // a `ZodError` that names the wrong fields.
    const message = error instanceof z.ZodError ? z.prettifyError(error) : 'This is no JSON'
    connection.send('sys.error', { code: 'invalid_frame', message, fatal: true })
    return undefined
  }
}

export const agentSocket: SocketRoute = {
  path: '/ws/strovane_sandbox/v1',
  // Tests let the agent fall silent, and then it must not answer pings either.
  options: { autoPong: false, maxPayload: MAX_FRAME_BYTES },
  serve,
}
