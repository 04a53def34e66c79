// Requests are named like in a list of endpoints: "GET /api/things/{id}". Routes, faults and the request log all
// read the same form. `{...path}` takes the rest of the path with its slashes.

import type { IncomingHttpHeaders } from 'node:http'
import type { Answer } from './answers.ts'
import type { BackendStore } from './store.ts'

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

/** One method and path. GET takes HEAD too. */
export type Endpoint = `${Method} /${string}`

type ParameterOf<Text extends string> = Text extends `...${infer Name}` ? Name : Text
export type ParametersOf<Text extends string> = Text extends `${string}{${infer Name}}${infer Rest}`
  ? ParameterOf<Name> | ParametersOf<Rest>
  : never

export type LoginEndpoint = 'default' | 'enterprise'

export type ReceivedRequest = Readonly<{
  loginEndpoint: LoginEndpoint
  method: string
  path: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
  body: Buffer
  /** The body as JSON; a body that is none throws, which the client sees as 400. */
  json(): unknown
}>

export type RouteRequest<Parameter extends string = string> = ReceivedRequest &
  Readonly<{
    parameters: Readonly<Record<Parameter, string>>
    /** Fires when the client has gone: an answer that waits ends then. */
    signal: AbortSignal
  }>

type Handler<Parameter extends string> = (
  request: RouteRequest<Parameter>,
  store: BackendStore,
) => Answer | Promise<Answer>

export type Route = Readonly<{ endpoint: Endpoint; handle: Handler<string> }>

export const route = <Text extends Endpoint>(endpoint: Text, handle: Handler<ParametersOf<Text>>): Route => ({
  endpoint,
  handle,
})

// Fixed words before parameters, and these before the rest of a path.
const rank = ({ endpoint }: Pick<Route, 'endpoint'>): string => endpoint.replaceAll('{...', '|')

/** For sorting: "/things/new" wins over "/things/{id}". */
export const byPrecision = (one: Pick<Route, 'endpoint'>, other: Pick<Route, 'endpoint'>): number =>
  rank(one) < rank(other) ? -1 : 1

export class UnreadableBody extends Error {}

const pathPattern = (path: string): RegExp => {
  const source = path
    .split(/(\{[^}]+\})/)
    .map(piece => {
      if (!piece.startsWith('{')) return RegExp.escape(piece)
      const name = piece.slice(1, -1)
      return name.startsWith('...') ? `(?<${name.slice(3)}>.*)` : `(?<${name}>[^/]+)`
    })
    .join('')
  return new RegExp(`^${source}$`)
}

type Matcher = (request: Pick<ReceivedRequest, 'method' | 'path'>) => Record<string, string> | undefined

/** Gives the path's parameters, decoded, or nothing when the request is another one. */
export const matcherOf = (endpoint: Endpoint): Matcher => {
  const [method, path = ''] = endpoint.split(' ')
  const pattern = pathPattern(path)
  return request => {
    const asked = request.method === 'HEAD' ? 'GET' : request.method
    const match = asked === method ? pattern.exec(request.path) : null
    if (!match) return undefined
    const entries = Object.entries(match.groups ?? {})
    return Object.fromEntries(entries.map(([name, value]) => [name, decodeURIComponent(value)]))
  }
}
