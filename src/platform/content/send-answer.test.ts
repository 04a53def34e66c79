/*
 * Runs sendAnswer on a real local connection that breaks while a stream is being sent, and checks
 * that the call rejects and the stream is cancelled.
 */
import { once } from 'node:events'
import { get, type IncomingMessage, type ServerResponse } from 'node:http'
import { expect, test } from 'vitest'
import { startWebServer } from '#tests/support/web-server.ts'
import { sendAnswer } from './send-answer.ts'

test('a stream is cancelled when the connection breaks between two chunks', async () => {
  const { server, origin } = await startWebServer(() => undefined)
  get(origin).on('error', () => undefined)
  const [request, response] = (await once(server, 'request')) as [IncomingMessage, ServerResponse]

  let isCancelled = false
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      request.socket.destroy()
      controller.enqueue(new Uint8Array(1))
    },
    // The stream is never closed, which matters here: cancelling a closed stream would not call
    // this.
    cancel() {
      isCancelled = true
    },
  })
  const answer = { status: 200, headers: { 'Content-Length': '9' }, body }
  await expect(sendAnswer(answer, request, response)).rejects.toThrow()
  expect(isCancelled).toBe(true)
})
