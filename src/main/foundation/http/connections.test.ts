import { expect, test } from 'vitest'
import { startWebServer } from '#tests/support/web-server.ts'
import { setProxyResolver } from './connections.ts'
import { sendRequest } from './transport.ts'

const startServer = async (answer: string) => {
  const asked: (string | undefined)[] = []
  const { server, port } = await startWebServer((request, response) => {
    asked.push(request.url)
    response.end(answer)
  })
  server.on('connect', (request, socket) => {
    asked.push(request.url)
    socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
  })
  return { asked, host: `127.0.0.1:${port}` }
}

test('requests take the way that the system tells, and the direct one when it cannot', async () => {
  const proxy = await startServer('through the proxy')
  const backend = await startServer('directly')
  const ask = async (url: string) => (await sendRequest(url, { headers: {} })).text()

  setProxyResolver(async () => `SOCKS4 127.0.0.1:1; PROXY ${proxy.host}; DIRECT`)
  expect(await ask('http://backend.example/things')).toBe('through the proxy')
  await expect(ask('https://backend.example/things')).rejects.toThrow('fetch failed')
  expect(proxy.asked).toEqual(['http://backend.example/things', 'backend.example:443'])

  for (const resolver of [async () => 'DIRECT', () => Promise.reject(new Error('no answer'))]) {
    setProxyResolver(resolver)
    expect(await ask(`http://${backend.host}/`)).toBe('directly')
  }
})
