import { expect, test } from 'vitest'
import { createProxyResolver } from '#platform/network/proxy.ts'
import type { MessageBus } from '#platform/system/message-bus.ts'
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

test("requests use the system's proxy, or a direct connection if that is unknown", async () => {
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

test('a proxy that requires a password gets the one from the settings', async () => {
  const { port } = await startWebServer((request, response) =>
    response.end(request.headers['proxy-authorization']),
  )
  const variables = { http_proxy: `http://anna:s%40cret@127.0.0.1:${port}` }
  const resolve = createProxyResolver({ variables, sessionBus: {} as MessageBus })
  setProxyResolver(resolve)
  const answer = await sendRequest('http://backend.example/', { headers: {} })
  expect(await answer.text()).toBe(`Basic ${btoa('anna:s@cret')}`)
  expect(await resolve('http://backend.example/')).not.toContain('anna')
})
