// Handles one request from start to end: checks who asks, reads the body, applies a planned fault, runs the
// route and answers.

import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { setTimeout as pause } from 'node:timers/promises'
import { type Answer, json, Refusal, refusal, sendAnswer } from '../answers.ts'
import type { Route, RouteContext, RouteRequest } from '../router.ts'
import { sessionIdOf } from '../sessions.ts'
import type { Users } from '../users.ts'
import { matcherOf } from './endpoints.ts'
import type { Faults } from './faults.ts'
import {
  type LoginEndpoint,
  type ReceivedRequest,
  type RequestHead,
  readHead,
  readShape,
  receiveBody,
  refuseStrangers,
} from './request.ts'
import { isSameSystemUser } from './socket-owner.ts'

type Served = Readonly<{
  routes: readonly Route[]
  users: Users
  faults: Faults
  onRequest(request: ReceivedRequest): void
  onTracked: RouteContext['onTracked']
  fileOrigin: () => string
}>

const DEFAULT_MAX_BODY_BYTES = 2 ** 20

export const createListener = (
  { routes, users, faults, onRequest, onTracked, fileOrigin }: Served,
  loginEndpoint: LoginEndpoint,
) => {
  const findRoute = createRouteFinder(routes)

  const serve = async (message: IncomingMessage, response: ServerResponse, signal: AbortSignal) => {
    refuseStrangers(message)
    const head = readHead(message, loginEndpoint)
    // The route is found before the body is read because it may set its own size limit. An unknown
    // path gets a handler too, so it still passes through the faults and `onRequest`.
    const { handle, parameters, maxBodyBytes = DEFAULT_MAX_BODY_BYTES } = findRoute(head)
    const request = await receiveBody(message, head, maxBodyBytes)
    // Taken before the request is reported: a fault planned in reaction to that report can only
    // hit a later request.
    const fault = faults.take(request)
    onRequest(request)
    // An abort makes this pause reject, so the route does not run for a client that has left.
    if (fault.delayMs) await pause(fault.delayMs, undefined, { signal })
    // Unlike the pause, `once` resolves on an abort, which is why the next line has to return by
    // itself.
    if (fault.heldUntil) await Promise.race([fault.heldUntil, once(signal, 'abort')])
    if (fault.heldUntil && signal.aborted) return
    if (fault.drop === 'before-effect') return void message.socket.resetAndDestroy()
    // The socket check is handed over as a function, so it runs only if `callerOf` calls it.
    const caller = users.callerOf(sessionIdOf(request), () => isSameSystemUser(message.socket))
    const context = { ...caller, onTracked, fileOrigin: fileOrigin() }
    const answer = fault.answer ?? (await handle(routeRequestOf(request, parameters, signal), context))
    // The route has already changed its state here, while the client sees only a broken
    // connection.
    if (fault.drop === 'after-effect') return void message.socket.resetAndDestroy()
    await sendAnswer(response, answer, signal, fault)
  }

  return (message: IncomingMessage, response: ServerResponse): void => {
    const gone = new AbortController()
    response.once('close', () => gone.abort())
    serve(message, response, gone.signal)
      .catch(async (error: unknown) => {
        if (message.socket.destroyed) return
        const answer = answerToError(error, message)
        // Once the headers are out, the status can no longer change. A reset shows the client that
        // the answer is incomplete.
        if (response.headersSent) message.socket.resetAndDestroy()
        else await sendAnswer(response, answer, gone.signal)
      })
      .catch(() => message.socket.destroy())
  }
}

type FoundRoute = Omit<Route, 'endpoint'> & Pick<RouteRequest, 'parameters'>

/**
 * The first match wins, so the order of `routes` decides between "/things/new" and "/things/{id}".
 * `reported` lives as long as the finder and limits the warning to one for each method and path.
 */
const createRouteFinder = (routes: readonly Route[]) => {
  const candidates = routes.map(route => ({ route, matches: matcherOf(route.endpoint) }))
  const reported = new Set<string>()
  const answerUnknown = ({ method, path }: RequestHead): Answer => {
    const asked = `${method} ${path}`
    if (!reported.has(asked)) console.warn(`[Local backend] No such endpoint yet: ${asked}`)
    reported.add(asked)
    return json({ detail: 'Not Found' }, 404)
  }
  return (head: RequestHead): FoundRoute => {
    for (const { route, matches } of candidates) {
      const parameters = matches(head)
      if (parameters) return { ...route, parameters }
    }
    return { handle: answerUnknown, parameters: {} }
  }
}

const routeRequestOf = (
  request: ReceivedRequest,
  parameters: RouteRequest['parameters'],
  signal: AbortSignal,
): RouteRequest => ({
  ...request,
  parameters,
  signal,
  readBody: shape => readShape(shape, request.json()),
  // A repeated name keeps its last value: "a=1&a=2" becomes { a: '2' }. Values arrive as strings,
  // so a shape that wants numbers must convert them.
  readQuery: shape => readShape(shape, Object.fromEntries(request.query)),
})

const answerToError = (error: unknown, { method, url = '' }: IncomingMessage): Answer => {
  // A `Refusal` is an expected outcome that carries its own answer, so it is not logged.
  if (error instanceof Refusal) return error.answer
  // The query is left out because it can hold a token or a signature.
  console.error(`[Local backend] ${method} ${url.split('?')[0]} failed`, error)
  return refusal(500, 'internal_error', 'The local backend has failed; its output says why')
}
