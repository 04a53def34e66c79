import type { IncomingMessage, ServerResponse } from 'node:http'
import type { ContentAnswer } from '../window-types.ts'

const CHUNK_BYTES = 256 * 1024

/**
 * Reads headers by their names in lower case. `Headers` would load an HTTP client, for which the first window would
 * wait.
 */
export const readHeaders = (headers: ContentAnswer['headers']): Map<string, string> =>
  new Map(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))

type Part = Readonly<{ start: number; end: number }>

/**
 * Writes an answer as fast as the page reads it. Players request parts of a file: a handler may answer them itself
 * (206); otherwise the part is cut here, if the length of the whole is known.
 */
export const sendAnswer = async (
  answer: ContentAnswer,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> => {
  const headers = readHeaders(answer.headers)
  if (answer.body instanceof Uint8Array) headers.set('content-length', String(answer.body.byteLength))
  const length = Number(headers.get('content-length') ?? Number.NaN)
  const canCut = answer.status === 200 && answer.body !== null && Number.isSafeInteger(length)
  const part = canCut ? parseRange(request.headers.range, length) : undefined

  if (canCut) headers.set('accept-ranges', 'bytes')
  if (part) {
    headers.set('content-range', `bytes ${part.start}-${part.end - 1}/${length}`)
    headers.set('content-length', String(part.end - part.start))
  }
  response.writeHead(part ? 206 : answer.status, Object.fromEntries(headers))

  if (answer.body === null) return void response.end()
  if (answer.body instanceof Uint8Array) {
    return void response.end(part ? answer.body.subarray(part.start, part.end) : answer.body)
  }
  for await (const chunk of cut(readChunks(answer.body), part)) await writeChunk(response, chunk)
  response.end()
}

/** Reads the requested part, `bytes=FROM-` or `bytes=FROM-TO`. For anything else the whole file may be sent, and is. */
const parseRange = (range: string | undefined, length: number): Part | undefined => {
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(range ?? '') ?? []
  if (from === undefined) return undefined
  const start = Number(from)
  const end = to ? Math.min(Number(to) + 1, length) : length
  return start < end ? { start, end } : undefined
}

async function* cut(chunks: AsyncIterable<Uint8Array>, part?: Part): AsyncGenerator<Uint8Array> {
  let position = 0
  for await (const chunk of chunks) {
    if (part) yield chunk.subarray(Math.max(part.start - position, 0), Math.max(part.end - position, 0))
    else yield chunk
    position += chunk.length
    if (part && position >= part.end) return
  }
}

/**
 * Reads the chunks of a stream. Streams of files can be read into our own buffer, which all chunks of such a stream
 * share, so that a long file leaves no garbage behind. Each chunk is valid until the next one is requested.
 */
async function* readChunks(body: ReadableStream<Uint8Array>): AsyncGenerator<Uint8Array> {
  const source = openReader(body)
  let buffer = new ArrayBuffer(source.fills ? CHUNK_BYTES : 0)
  try {
    for (;;) {
      const { value, done } = source.fills
        ? await source.reader.read(new Uint8Array(buffer))
        : await source.reader.read()
      if (done) return
      yield value
      if (source.fills) buffer = value.buffer as ArrayBuffer
    }
  } finally {
    await source.reader.cancel()
  }
}

const openReader = (body: ReadableStream<Uint8Array>) => {
  try {
    return { fills: true, reader: body.getReader({ mode: 'byob' }) } as const
  } catch {
    return { fills: false, reader: body.getReader() } as const
  }
}

/** Writes a chunk. Resolves when it has left the process. */
export const writeChunk = (response: ServerResponse, chunk: Uint8Array): Promise<void> =>
  new Promise((resolve, reject) => {
    // Node never calls back for a write whose connection has just broken.
    const onClose = () => reject(new Error('The page has closed the connection'))
    response.once('close', onClose)
    response.write(chunk, error => {
      response.off('close', onClose)
      if (error) reject(error)
      else resolve()
    })
  })
