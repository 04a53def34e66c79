import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ContentAnswer } from '../window-types.ts'

type Part = Readonly<{ start: number; end: number }>

/**
 * Writes the answer as fast as the page takes it. Players ask for parts of a file: a handler may answer them itself
 * (206); from a whole answer of known length the part is cut here.
 */
export const sendAnswer = async (
  answer: ContentAnswer,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> => {
  const headers = new Headers(answer.headers)
  if (answer.body instanceof Uint8Array) headers.set('Content-Length', String(answer.body.byteLength))
  const length = Number(headers.get('Content-Length') ?? Number.NaN)
  const canCut = answer.status === 200 && answer.body !== null && Number.isSafeInteger(length)
  const part = canCut ? wantedPart(request.headers.range, length) : undefined

  if (canCut) headers.set('Accept-Ranges', 'bytes')
  if (part) {
    headers.set('Content-Range', `bytes ${part.start}-${part.end - 1}/${length}`)
    headers.set('Content-Length', String(part.end - part.start))
  }
  response.writeHead(part ? 206 : answer.status, Object.fromEntries(headers))

  if (answer.body === null) return void response.end()
  if (answer.body instanceof Uint8Array) {
    return void response.end(part ? answer.body.subarray(part.start, part.end) : answer.body)
  }
  const stream = Readable.fromWeb(answer.body)
  await pipeline(part ? Readable.from(cut(stream, part), { objectMode: false }) : stream, response)
}

/** One part, `bytes=FROM-` or `bytes=FROM-TO`. Anything else may be answered with the whole, and is. */
const wantedPart = (range: string | undefined, length: number): Part | undefined => {
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(range ?? '') ?? []
  if (from === undefined) return undefined
  const start = Number(from)
  const end = to ? Math.min(Number(to) + 1, length) : length
  return start < end ? { start, end } : undefined
}

async function* cut(stream: AsyncIterable<Uint8Array>, part: Part): AsyncGenerator<Uint8Array> {
  let position = 0
  for await (const chunk of stream) {
    const kept = chunk.subarray(Math.max(part.start - position, 0), Math.max(part.end - position, 0))
    if (kept.length > 0) yield kept
    position += chunk.length
    if (position >= part.end) return
  }
}
