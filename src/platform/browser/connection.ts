// The debugging protocol over a pair of streams: messages are JSON texts, each ended by a NUL byte, and carry the
// id of the conversation that they belong to.

import type { Readable, Writable } from 'node:stream'
import { ProtocolError, type ProtocolSession } from './protocol.ts'

type Message = Readonly<{
  id?: number
  sessionId?: string
  method?: string
  params?: { sessionId?: string }
  result?: unknown
  error?: { message: string }
}>

type Call = Readonly<{
  method: string
  resolve: (result: unknown) => void
  reject: (error: ProtocolError) => void
}>

type Listener = (params: unknown) => void

type Conversation = Readonly<{
  session: ProtocolSession
  receive(message: Message): void
  end(): void
}>

/** Opens the conversation with the browser itself. It ends when the streams end. */
export const connectProtocol = (toBrowser: Writable, fromBrowser: Readable): ProtocolSession => {
  const conversations = new Map<string | undefined, Conversation>()
  let lastId = 0

  const openConversation = (sessionId?: string): Conversation => {
    const calls = new Map<number, Call>()
    const listeners = new Map<string, Set<Listener>>()
    const children = new Set<string>()
    const ended = Promise.withResolvers<void>()

    const send = (method: string, params: unknown): Promise<unknown> => {
      if (conversations.get(sessionId) !== conversation) return Promise.reject(goneError(method))
      const id = ++lastId
      const answer = new Promise<unknown>((resolve, reject) => calls.set(id, { method, resolve, reject }))
      toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
      return answer
    }

    const on = (event: string, listener: Listener): (() => void) => {
      const present = listeners.get(event) ?? new Set()
      listeners.set(event, present.add(listener))
      return () => present.delete(listener)
    }

    const answer = (id: number, { result, error }: Message): void => {
      const call = calls.get(id)
      calls.delete(id)
      if (error) call?.reject(new ProtocolError('refused', `${call.method}: ${error.message}`))
      else call?.resolve(result)
    }

    const conversation: Conversation = {
      session: {
        send,
        on,
        attached: id => {
          const child = conversations.get(id)
          if (!child) throw goneError('Attaching')
          return child.session
        },
        ended: ended.promise,
      } as ProtocolSession,

      receive(message) {
        if (message.id !== undefined) return answer(message.id, message)
        const { method = '', params } = message
        const target = params?.sessionId
        if (method === 'Target.attachedToTarget' && target) {
          children.add(target)
          openConversation(target)
        }
        for (const listener of [...(listeners.get(method) ?? [])]) callSafely(listener, params)
        if (method === 'Target.detachedFromTarget' && target) {
          children.delete(target)
          conversations.get(target)?.end()
        }
      },

      end() {
        conversations.delete(sessionId)
        // Resolved before the pages end, so that their listeners can tell that the browser itself is gone.
        ended.resolve()
        for (const child of children) conversations.get(child)?.end()
        for (const { method, reject } of calls.values()) reject(goneError(method))
        calls.clear()
      },
    }
    conversations.set(sessionId, conversation)
    return conversation
  }

  const browser = openConversation()
  fromBrowser.on(
    'data',
    createMessageSplitter(text => {
      const message = JSON.parse(text) as Message
      conversations.get(message.sessionId)?.receive(message)
    }),
  )
  // A browser that dies closes both streams, so a failed write needs no handling of its own.
  toBrowser.on('error', browser.end)
  fromBrowser.on('error', browser.end)
  fromBrowser.on('close', browser.end)
  return browser.session
}

const goneError = (method: string): ProtocolError =>
  new ProtocolError('gone', `${method}: the page or the browser is gone`)

/** Calls a listener whose error must not keep messages from the others. The error is still thrown in the process. */
const callSafely = (listener: Listener, params: unknown): void => {
  try {
    listener(params)
  } catch (error) {
    queueMicrotask(() => {
      throw error
    })
  }
}

/**
 * Splits the stream into messages. The pieces of a message are joined only once, when it is complete, so the cost stays
 * in proportion to its length.
 */
const createMessageSplitter = (receive: (text: string) => void) => {
  let pieces: Buffer[] = []
  return (chunk: Buffer): void => {
    let start = 0
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...pieces, chunk.subarray(start, end)]).toString()
      pieces = []
      start = end + 1
      receive(text)
    }
    if (start < chunk.length) pieces.push(chunk.subarray(start))
  }
}
