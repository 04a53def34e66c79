// The local backend: real sockets, the backend's answers, sample data behind them.

import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import { type Answer, json, sendAnswer } from './answers.ts'
import { Faults } from './faults.ts'
import { loadRoutes } from './load-routes.ts'
import { listenSideBySide, stopListening } from './ports.ts'
import { RequestLog } from './request-log.ts'
import { type LoginEndpoint, matcherOf, type ReceivedRequest, UnreadableBody } from './router.ts'
import { createSampleData, type SampleOptions } from './sample/sample-data.ts'
import { BackendStore } from './store.ts'

// 64 KB of headers, and room for the request line.
const MAX_HEADER_BYTES = 72 * 1024

export type LocalBackend = Readonly<{
  /** That of "default"; "enterprise" has the next one. */
  port: number
  origins: Readonly<Record<LoginEndpoint, string>>
  store: BackendStore
  requests: RequestLog
  faults: Faults
  close(): Promise<void>
}>

const receive = async (message: IncomingMessage, loginEndpoint: LoginEndpoint): Promise<ReceivedRequest> => {
  const { pathname, searchParams } = new URL(`http://backend${message.url}`)
  const body = await buffer(message)
  return {
    loginEndpoint,
    method: message.method ?? '',
    path: pathname,
    query: searchParams,
    headers: message.headers,
    body,
    json: () => {
      try {
        return JSON.parse(body.toString())
      } catch (error) {
        throw new UnreadableBody('The body is no JSON', { cause: error })
      }
    },
  }
}

/** Serves both login endpoints. With port 0 it takes any free pair of ports. */
export const startLocalBackend = async (port: number, sample?: SampleOptions): Promise<LocalBackend> => {
  const routes = (await loadRoutes()).map(route => ({ ...route, matches: matcherOf(route.endpoint) }))
  const store = new BackendStore(createSampleData(sample))
  const requests = new RequestLog()
  const faults = new Faults()
  const unknown = new Set<string>()

  const answerOf = async (request: ReceivedRequest, signal: AbortSignal): Promise<Answer> => {
    for (const { matches, handle } of routes) {
      const parameters = matches(request)
      if (parameters) return handle({ ...request, parameters, signal }, store)
    }
    const asked = `${request.method} ${request.path}`
    if (!unknown.has(asked)) console.warn(`[Local backend] No such endpoint yet: ${asked}`)
    unknown.add(asked)
    return json({ detail: 'Not Found' }, 404)
  }

  const serve = async (message: IncomingMessage, response: ServerResponse, loginEndpoint: LoginEndpoint) => {
    const gone = new AbortController()
    response.once('close', () => gone.abort())
    try {
      const request = await receive(message, loginEndpoint)
      const fault = faults.take(request)
      requests.add(request)
      if (fault.delayMs) await pause(fault.delayMs, undefined, { signal: gone.signal })
      if (fault.drop === 'before-effect') return void message.socket.resetAndDestroy()
      const answer = fault.answer ?? (await answerOf(request, gone.signal))
      if (fault.drop === 'after-effect') return void message.socket.resetAndDestroy()
      await sendAnswer(response, answer, gone.signal, fault.silentAfterBytes)
    } catch (error) {
      if (message.socket.destroyed) return
      const isClientsFault = error instanceof UnreadableBody
      if (!isClientsFault) console.error('[Local backend]', message.url, error)
      if (response.headersSent) return void message.socket.resetAndDestroy()
      await sendAnswer(response, json({ detail: String(error) }, isClientsFault ? 400 : 500), gone.signal)
    }
  }

  const serverOf = (loginEndpoint: LoginEndpoint) =>
    createServer({ maxHeaderSize: MAX_HEADER_BYTES }, (message, response) => {
      void serve(message, response, loginEndpoint)
    })
  const standard = serverOf('default')
  const enterprise = serverOf('enterprise')
  const first = await listenSideBySide(standard, enterprise, port)

  return {
    port: first,
    origins: { default: `http://127.0.0.1:${first}`, enterprise: `http://127.0.0.1:${first + 1}` },
    store,
    requests,
    faults,
    close: async () => {
      await Promise.all([standard, enterprise].map(stopListening))
    },
  }
}
