import { once } from 'node:events'
import type { ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'

type Bytes = string | Uint8Array

export type Answer = Readonly<{
  status: number
  headers?: Readonly<Record<string, string | string[]>>
  /** A stream goes out piece by piece, no faster than the client reads. */
  body?: Bytes | AsyncIterable<Bytes>
}>

export const json = (value: unknown, status = 200): Answer => ({
  status,
  headers: { 'content-type': 'application/json' },
  body: JSON.stringify(value),
})

/** A success in the backend's envelope. */
export const ok = (fields: object = {}): Answer => json({ status: 0, ...fields })

/** A failure in the backend's envelope. */
export const refusal = (httpStatus: number, error: string, message = error, fields?: object): Answer =>
  json({ status: 1, error, message, ...fields }, httpStatus)

/** Ends a route from wherever it is thrown, with that `refusal` as the answer. */
export class Refusal extends Error {
  readonly answer: Answer

  constructor(httpStatus: number, error: string, message = error, fields?: object) {
    super(message)
    this.answer = refusal(httpStatus, error, message, fields)
  }
}

async function* silentAfter(pieces: AsyncIterable<Bytes>, limit: number, signal: AbortSignal) {
  let left = limit
  for await (const piece of pieces) {
    const bytes = Buffer.from(piece)
    yield bytes.subarray(0, left)
    left -= bytes.length
    if (left <= 0) break
  }
  if (!signal.aborted) await once(signal, 'abort')
}

/** Settles when the answer is out or the client has gone. With `silentAfterBytes` the body stops there for good. */
export const sendAnswer = async (
  response: ServerResponse,
  { status, headers = {}, body = '' }: Answer,
  signal: AbortSignal,
  silentAfterBytes = Number.POSITIVE_INFINITY,
): Promise<void> => {
  const isWhole = typeof body === 'string' || body instanceof Uint8Array
  response.writeHead(status, {
    ...headers,
    ...(isWhole && { 'content-length': Buffer.byteLength(body) }),
  })
  response.flushHeaders()
  const pieces = isWhole ? Readable.from([Buffer.from(body)]) : body
  const limited = silentAfterBytes < Number.POSITIVE_INFINITY
  try {
    await pipeline(limited ? silentAfter(pieces, silentAfterBytes, signal) : pieces, response)
  } catch (error) {
    if (!signal.aborted) throw error
  }
}
