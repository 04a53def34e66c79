// What the files in `routes/` are written with.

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
    /** For bodies that are no JSON. */
    body: Buffer
    /** The JSON body. When it has another shape the route ends here, with a 400. */
    readBody<Value>(shape: ZodType<Value>): Value
    /** The same for the query, whose values are all texts. */
    readQuery<Value>(shape: ZodType<Value>): Value
    /** Fires when the client has gone: an answer that waits ends then. */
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
    /** Where signed addresses of files lead: a server that knows no sessions. */
    fileOrigin: string
  }>

type Handler<Parameter extends string, Given> = (
  request: RouteRequest<Parameter>,
  given: Given,
) => Answer | Promise<Answer>

type RouteOptions = Readonly<{ maxBodyBytes?: number }>

export type Route = RouteOptions & Readonly<{ endpoint: Endpoint; handle: Handler<string, RouteContext> }>

/** A route for anybody. */
export const route = <Text extends Endpoint>(
  endpoint: Text,
  handle: Handler<ParametersOf<Text>, RouteContext>,
  options?: RouteOptions,
): Route => ({ endpoint, handle, ...options })

/** Gets the store of the user who asks. Anybody else gets the answer by which applications know that they are signed out. */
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
