// Parses endpoints, which routes, faults and the request log write as "GET /api/things/{id}". `{...path}`
// matches the rest of a path, including slashes.

import { Refusal } from '../answers.ts'
import type { RequestHead } from './request.ts'

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

/** A method and a path. GET also matches HEAD requests. */
export type Endpoint = `${Method} /${string}`

type ParameterOf<Text extends string> = Text extends `...${infer Name}` ? Name : Text
export type ParametersOf<Text extends string> = Text extends `${string}{${infer Name}}${infer Rest}`
  ? ParameterOf<Name> | ParametersOf<Rest>
  : never

type Named = Readonly<{ endpoint: Endpoint }>

// Fixed words sort before parameters, and parameters before the rest of a path.
const rank = ({ endpoint }: Named): string => endpoint.replaceAll('{...', '|')

/** Sorts endpoints so that "/things/new" is tried before "/things/{id}". */
export const byPrecision = (one: Named, other: Named): number => (rank(one) < rank(other) ? -1 : 1)

const decodeParameter = (text: string): string => {
  try {
    return decodeURIComponent(text)
  } catch {
    throw new Refusal(400, 'invalid_path', 'The path cannot be read')
  }
}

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

type Matcher = (request: Pick<RequestHead, 'method' | 'path'>) => Record<string, string> | undefined

/**
 * Returns a function that gives the decoded parameters of the path, or undefined when a request is for
 * another endpoint.
 */
export const matcherOf = (endpoint: Endpoint): Matcher => {
  const [method, path = ''] = endpoint.split(' ')
  const pattern = pathPattern(path)
  return request => {
    const asked = request.method === 'HEAD' ? 'GET' : request.method
    const match = asked === method ? pattern.exec(request.path) : null
    if (!match) return undefined
    const entries = Object.entries(match.groups ?? {})
    return Object.fromEntries(entries.map(([name, value]) => [name, decodeParameter(value)]))
  }
}
