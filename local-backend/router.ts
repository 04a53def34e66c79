// The functions and types with which the files in `routes/` define their routes.

import type { ZodType } from 'zod'
import { type Answer, json } from './answers.ts'
import type { Endpoint, ParametersOf } from './http/endpoints.ts'
import type { RequestHead } from './http/request.ts'
import type { UserStore } from './store/user-store.ts'
import type { Caller } from './users.ts'

export type { Endpoint }

export type RouteRequest<Parameter extends string = string> = RequestHead &
  Readonly<{
    parameters: Readonly<Record<Parameter, string>>
    /** The raw body, for what is not JSON. */
    body: Buffer
    /** Parses the JSON body. When it has another shape, the route ends here with a 400. */
    readBody<Value>(shape: ZodType<Value>): Value
    /** Parses the query in the same way. All of its values are strings. */
    readQuery<Value>(shape: ZodType<Value>): Value
    /** Aborts when the client has gone, so that a waiting answer can end. */
    signal: AbortSignal
  }>

export type TrackedEvent = Readonly<{
  product: string
  event_name: string
  event_time: string
  platform: string
  properties: Readonly<Record<string, unknown> & { event_id: string }>
}>

export type RouteContext = Caller &
  Readonly<{
    onTracked(events: readonly TrackedEvent[]): void
    /** The origin of signed file addresses: a server that takes no sessions. */
    fileOrigin: string
  }>

type Handler<Parameter extends string, Given> = (
  request: RouteRequest<Parameter>,
  given: Given,
) => Answer | Promise<Answer>

type RouteOptions = Readonly<{ maxBodyBytes?: number }>

export type Route = RouteOptions & Readonly<{ endpoint: Endpoint; handle: Handler<string, RouteContext> }>

/** Defines a route that needs no session. */
export const route = <Text extends Endpoint>(
  endpoint: Text,
  handle: Handler<ParametersOf<Text>, RouteContext>,
  options?: RouteOptions,
): Route => ({ endpoint, handle, ...options })

/**
 * Defines a route that gets the store of the signed-in user. Anybody else gets the answer by which
 * applications know that they are signed out.
 */
export const userRoute = <Text extends Endpoint>(
  endpoint: Text,
  handle: Handler<ParametersOf<Text>, UserStore>,
  options?: RouteOptions,
): Route =>
  route(
    endpoint,
    (request, { signedIn }) => {
      const store = signedIn()
      if (store) return handle(request, store)
      return json({ status: 1, message: 'not logged in', data: { is_login: false } })
    },
    options,
  )
