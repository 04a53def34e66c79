// Reads and checks incoming requests. Routes only get what has passed these checks.

import type { IncomingHttpHeaders, IncomingMessage } from 'node:http'
import type { ZodType } from 'zod'
import { Refusal } from '../answers.ts'

export type LoginEndpoint = 'default' | 'enterprise'

export type RequestHead = Readonly<{
  loginEndpoint: LoginEndpoint
  method: string
  path: string
  query: URLSearchParams
  headers: IncomingHttpHeaders
}>

export type ReceivedRequest = RequestHead &
  Readonly<{
    body: Buffer
    /** Parses the body without checking its shape, for tests that look at what was sent. */
    json(): unknown
  }>

/**
 * Refuses requests from web pages: a page can point its own host name at 127.0.0.1, or send requests from its
 * origin.
 */
export const refuseStrangers = ({ headers, socket }: IncomingMessage): void => {
  const hosts = [`127.0.0.1:${socket.localPort}`, `localhost:${socket.localPort}`]
  if (!hosts.includes(headers.host ?? ''))
    throw new Refusal(403, 'foreign_host', 'Not a name of this backend')
  if (headers.origin !== undefined && !hosts.some(host => headers.origin === `http://${host}`))
    throw new Refusal(403, 'foreign_origin', 'Pages of other origins may not ask')
}

export const readHead = (message: IncomingMessage, loginEndpoint: LoginEndpoint): RequestHead => {
  const address = message.url?.startsWith('/') && URL.parse(`http://backend${message.url}`)
  if (!address) throw new Refusal(400, 'invalid_path', 'The path cannot be read')
  const { method = '', headers } = message
  return { loginEndpoint, method, path: address.pathname, query: address.searchParams, headers }
}

export const receiveBody = async (
  message: IncomingMessage,
  head: RequestHead,
  maxBodyBytes: number,
): Promise<ReceivedRequest> => {
  const pieces: Buffer[] = []
  let size = 0
  // A body that is too large is read to its end and dropped: a client that is still sending would not see the
  // answer.
  for await (const piece of message) {
    size += piece.length
    if (size <= maxBodyBytes) pieces.push(piece)
  }
  if (size > maxBodyBytes) throw new Refusal(413, 'body_too_large', `The limit is ${maxBodyBytes} bytes`)
  const body = Buffer.concat(pieces)
  return { ...head, body, json: () => parseJson(body.toString()) }
}

export const parseJson = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    // The parser's own message quotes the text, which may hold a password.
    throw new Refusal(400, 'invalid_json', 'This is no JSON')
  }
}

/** Refuses the request when the value has another shape. */
export const readShape = <Value>(shape: ZodType<Value>, value: unknown): Value => {
  const result = shape.safeParse(value)
  if (result.success) return result.data
  const [issue] = result.error.issues
  throw new Refusal(400, 'invalid_request', `${issue?.path.join('.') || 'request'}: ${issue?.message}`)
}
