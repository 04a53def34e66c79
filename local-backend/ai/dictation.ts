// The socket of dictation. It understands no speech: while audio arrives, it sends the words of a fixed text.

import type { WebSocket } from 'ws'
import { z } from 'zod'
import type { SocketRoute } from '../http/sockets.ts'
import type { UserStore } from '../store/user-store.ts'
import { refuseOwnMail } from './assistant-route.ts'
import { scriptedText } from './scripted-text.ts'

const ClientMessage = z.discriminatedUnion('type', [
  z.object({ type: z.literal('start'), context: z.object({ sessionId: z.string().min(1) }) }),
  z.object({ type: z.literal('audio'), audio: z.base64().min(1) }),
  z.object({ type: z.literal('ping'), data: z.object({ timestamp: z.number() }) }),
  z.object({ type: z.literal('commit') }),
  z.object({ type: z.literal('stop') }),
])
export type DictationMessage = z.infer<typeof ClientMessage>

type Say = (type: string, data?: object) => void
/** Runs anew for each socket. Returns the function that handles the client's messages. */
type DictationScript = (say: Say) => (message: DictationMessage) => void

const WORDS = 'Thank them and say yes'.split(' ')
/** How many pieces of audio arrive for each word, a little less than half a second. */
const CHUNKS_PER_WORD = 5

const dictateFixedPrompt: DictationScript = say => {
  let chunks = 0
  const heard = () => WORDS.slice(0, Math.ceil(chunks / CHUNKS_PER_WORD)).join(' ')
  return ({ type }) => {
    if (type === 'start') say('session_started')
    if (type === 'ping') say('pong')
    if (type === 'audio') {
      chunks += 1
      if (chunks % CHUNKS_PER_WORD === 1) say('transcription_delta', { text: scriptedText(heard()) })
    }
    if (type === 'commit') {
      if (chunks > 0) say('transcription_complete', { text: scriptedText(WORDS.join(' ')) })
      say('finish')
    }
  }
}

/** The script that answers the user's dictation. Tests replace it: `store.of(dictation).script = …`. */
export const dictation = () => ({ script: dictateFixedPrompt })

const serve = (socket: WebSocket, store: UserStore): void => {
  const say: Say = (type, data = {}) => socket.send(JSON.stringify({ type, data }))
  const receive = store.of(dictation).script(say)
  socket.on('error', () => socket.terminate())
  socket.on('message', data => {
    try {
      receive(ClientMessage.parse(JSON.parse(String(data))))
    } catch (error) {
      const message = error instanceof z.ZodError ? z.prettifyError(error) : 'This is no JSON'
      say('error', { message })
    }
  })
}

export const dictationSocket: SocketRoute = { path: '/api/voice-realtime/ws', refuse: refuseOwnMail, serve }
