import { once } from 'node:events'
import { createServer, get, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { sendAnswer } from './send-answer.ts'

test('a stream is given up when the connection breaks between two of its chunks', async () => {
  const server = createServer().listen(0, '127.0.0.1')
  afterUse(() => server.close())
  await once(server, 'listening')
  get({ host: '127.0.0.1', port: (server.address() as AddressInfo).port }).on('error', () => undefined)
  const [request, response] = (await once(server, 'request')) as [IncomingMessage, ServerResponse]

  let isCancelled = false
  const body = new ReadableStream<Uint8Array>({
    pull(controller) {
      request.socket.destroy()
      controller.enqueue(new Uint8Array(1))
    },
    cancel() {
      isCancelled = true
    },
  })
  const answer = { status: 200, headers: { 'Content-Length': '9' }, body }
  await expect(sendAnswer(answer, request, response)).rejects.toThrow()
  expect(isCancelled).toBe(true)
})
