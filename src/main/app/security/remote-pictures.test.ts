/*
 * Requests several paths of a test web server, which answers each in its own way, and checks which
 * answers become a picture.
 */
import type { IncomingMessage } from 'node:http'
import { expect, test } from 'vitest'
import { startWebServer } from '#tests/support/web-server.ts'
import { fetchRemotePicture } from './remote-pictures.ts'

test('loads only pictures, without a cookie', async () => {
  const requests: IncomingMessage[] = []
  const { server, origin } = await startWebServer((request, response) => {
    requests.push(request)
    // The capitals show that the type is returned in lower case.
    const type = request.url === '/page' ? 'text/html' : 'Image/PNG'
    response.writeHead(request.url === '/gone' ? 404 : 200, { 'Content-Type': type, 'Set-Cookie': 'seen=1' })
    // One MiB more than the limit, in a response that never ends.
    if (request.url === '/endless') response.write(Buffer.alloc(33 * 1024 * 1024))
    else response.end('bytes')
  })
  const load = (path: string) => fetchRemotePicture(origin + path)

  expect(await load('/picture')).toEqual({ type: 'image/png', bytes: new TextEncoder().encode('bytes') })
  for (const path of ['/page', '/gone', '/endless']) expect(await load(path)).toBeUndefined()
  // Every answer sets a cookie, so a client that kept cookies would send one from the second
  // request on.
  expect(requests.map(({ headers }) => headers.cookie)).toEqual(Array(4).fill(undefined))
  server.close().closeAllConnections()
  expect(await load('/picture')).toBeUndefined()
})
