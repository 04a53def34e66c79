import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { fetchRemotePicture } from './remote-pictures.ts'

test('brings pictures and nothing else, without a cookie', async () => {
  const requests: IncomingMessage[] = []
  const server = createServer((request, response) => {
    requests.push(request)
    const type = request.url === '/page' ? 'text/html' : 'Image/PNG'
    response.writeHead(request.url === '/gone' ? 404 : 200, { 'Content-Type': type, 'Set-Cookie': 'seen=1' })
    if (request.url === '/endless') response.write(Buffer.alloc(33 * 1024 * 1024))
    else response.end('bytes')
  }).listen(0, '127.0.0.1')
  afterUse(() => server.closeAllConnections())
  afterUse(() => server.close())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const load = (path: string) => fetchRemotePicture(`http://127.0.0.1:${port}${path}`)

  expect(await load('/picture')).toEqual({ type: 'image/png', bytes: new TextEncoder().encode('bytes') })
  for (const path of ['/page', '/gone', '/endless']) expect(await load(path)).toBeUndefined()
  expect(requests.map(({ headers }) => headers.cookie)).toEqual(Array(4).fill(undefined))
  server.closeAllConnections()
  server.close()
  expect(await load('/picture')).toBeUndefined()
})
