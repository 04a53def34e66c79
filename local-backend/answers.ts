import { once } from 'node:events'
import type { ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setTimeout as pause } from 'node:timers/promises'

type Bytes = string | Uint8Array

export type Answer = Readonly<{
  status: number
  headers?: Readonly<Record<string, string | string[]>>
  /** The body. A stream is sent piece by piece, no faster than the client reads. */
  body?: Bytes | AsyncIterable<Bytes>
}>

export const json = (value: unknown, status = 200): Answer => ({
  status,
  headers: { 'content-type': 'application/json' },
  body: JSON.stringify(value),
})

/** Answers with a success, in the form that most routes of the backend use. */
export const ok = (fields: object = {}): Answer => json({ status: 0, ...fields })

/** Answers with a failure, in the form that most routes of the backend use. */
export const refusal = (httpStatus: number, error: string, message = error, fields?: object): Answer =>
  json({ status: 1, error, message, ...fields }, httpStatus)

/** Throw this anywhere in a route to end it with a `refusal` as the answer. */
export class Refusal extends Error {
  readonly code: string
  readonly answer: Answer

  constructor(httpStatus: number, error: string, message = error, fields?: object) {
    super(message)
    this.code = error
    this.answer = refusal(httpStatus, error, message, fields)
  }
}

/** Faults in the body of an answer, which tests can plan. */
export type BodyFault = Readonly<{
  /** The body goes out in pieces of this size, which end inside characters and line breaks. */
  pieceBytes?: number
  pieceDelayMs?: number
  /** The body stops after this many bytes, and the connection stays open without another one. */
  silentAfterBytes?: number
  /** The connection is cut after this many bytes. */
  cutAfterBytes?: number
}>

async function* applyFault(pieces: AsyncIterable<Bytes>, fault: BodyFault, signal: AbortSignal) {
  const { silentAfterBytes = Number.POSITIVE_INFINITY, cutAfterBytes = Number.POSITIVE_INFINITY } = fault
  let left = Math.min(silentAfterBytes, cutAfterBytes)
  for await (const piece of pieces) {
    const whole = Buffer.from(piece)
    const size = fault.pieceBytes ?? whole.length
    for (let start = 0; start < whole.length && left > 0; start += size) {
      const bytes = whole.subarray(start, start + Math.min(size, left))
      left -= bytes.length
      yield bytes
      if (fault.pieceDelayMs) await pause(fault.pieceDelayMs, undefined, { signal })
    }
    if (left <= 0) break
  }
  if (cutAfterBytes < silentAfterBytes) throw new Error('Cut by a test')
  if (silentAfterBytes < Number.POSITIVE_INFINITY && !signal.aborted) await once(signal, 'abort')
}

/** Sends an answer. Settles when all of it is sent or the client has gone. */
export const sendAnswer = async (
  response: ServerResponse,
  { status, headers = {}, body = '' }: Answer,
  signal: AbortSignal,
  fault: BodyFault = {},
): Promise<void> => {
  const isWhole = typeof body === 'string' || body instanceof Uint8Array
  response.writeHead(status, {
    ...headers,
    ...(isWhole && { 'content-length': Buffer.byteLength(body) }),
  })
  response.flushHeaders()
  const { pieceBytes, pieceDelayMs, silentAfterBytes, cutAfterBytes } = fault
  const isDisturbed = (pieceBytes ?? pieceDelayMs ?? silentAfterBytes ?? cutAfterBytes) !== undefined
  const pieces = isWhole ? Readable.from([Buffer.from(body)]) : body
  try {
    await pipeline(isDisturbed ? applyFault(pieces, fault, signal) : pieces, response)
  } catch (error) {
    if (!signal.aborted) throw error
  }
}
