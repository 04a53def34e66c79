/*
 * Keeps long messages in two maps, one for each direction, and moves them over HTTP. `store`
 * numbers the bytes for the page, and a GET for that number hands them out once. A POST files the
 * page's bytes under the number it was sent with, and `take` removes them, so `take` must run
 * after that POST has ended.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { setImmediate } from 'node:timers/promises'
import { UI_ORIGIN } from '../content/answer-page-request.ts'
import { writeChunk } from '../content/send-answer.ts'

/** Keeps messages that are too long for the debugging connection, by number, until the other side has fetched them. */
export type LongMessages = Readonly<{
  store(bytes: Uint8Array): number
  take(place: number): Uint8Array
  answer(request: IncomingMessage, response: ServerResponse, place: number): Promise<void>
}>

const CHUNK_BYTES = 256 * 1024

/** Lets everything else run between two chunks: a page reads and writes as fast as the main process. */
const nextTurn = setImmediate

export const createLongMessages = (): LongMessages => {
  const toPage = new Map<number, Uint8Array>()
  const fromPage = new Map<number, Uint8Array>()
  let lastStored = 0

  return {
    store(bytes) {
      toPage.set(++lastStored, bytes)
      return lastStored
    },
    take(place) {
      const bytes = fromPage.get(place)
      fromPage.delete(place)
      if (!bytes) throw new Error('A long message of the page is missing')
      return bytes
    },
    async answer(request, response, place) {
      // Set before the branches, so that the page can also read the status of a 404.
      response.setHeader('Access-Control-Allow-Origin', UI_ORIGIN)
      if (request.method === 'POST') {
        fromPage.set(place, await readBody(request))
        return void response.writeHead(204).end()
      }
      const bytes = toPage.get(place)
      toPage.delete(place)
      if (!bytes) return void response.writeHead(404).end()
      response.writeHead(200, { 'Content-Length': bytes.length })
      // 400,000 bytes go out as 262,144 and then 137,856.
      for (let start = 0; start < bytes.length; start += CHUNK_BYTES) {
        await writeChunk(response, bytes.subarray(start, start + CHUNK_BYTES))
        await nextTurn()
      }
      response.end()
    },
  }
}

const readBody = async (request: IncomingMessage): Promise<Uint8Array> => {
  // Not from Node's shared pool: `unpack` builds arrays on a part's whole buffer.
  const body = Buffer.allocUnsafeSlow(Number(request.headers['content-length']))
  let length = 0
  for await (const chunk of request as AsyncIterable<Uint8Array>) {
    body.set(chunk, length)
    length += chunk.length
    await nextTurn()
  }
  return body
}
