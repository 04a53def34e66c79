import { expect, test } from 'vitest'
import { startWebServer } from '#tests/support/web-server.ts'
import { fetchImage, parseFetchableImageUrl, readBodyWithCap } from './image-fetch.ts'

test.each([
  'https://ada:secret@viriroro.example/logo.png',
  'https://ada@viriroro.example/logo.png',
  'file:///etc/passwd',
  'data:image/png;base64,AAAA',
  ' \n ',
  '/logo.png',
  null,
])('%j is refused before any request', async address => {
  await expect(fetchImage(address)).rejects.toThrow('invalid or non-http(s) URL')
})

test('spaces around an address do not matter', () => {
  expect(parseFetchableImageUrl(' https://viriroro.example/a b.png\n')?.href).toBe(
    'https://viriroro.example/a%20b.png',
  )
})

test('only a complete picture of a known type and size is returned', async () => {
  let sentBytes = 0
  const { origin } = await startWebServer(({ url }, response) => {
    const type = url === '/text' ? 'text/html' : 'IMAGE/PNG; charset=binary'
    response.writeHead(url === '/missing' ? 404 : 200, { 'content-type': type })
    const send = () => {
      while (response.write(Buffer.alloc(2 ** 16))) sentBytes += 2 ** 16
      response.once('drain', send)
    }
    if (url === '/endless') send()
    else response.end(url === '/empty' ? '' : 'png')
  })
  expect(await fetchImage(`${origin}/logo`)).toEqual({
    bytes: new Uint8Array(Buffer.from('png')),
    mimeType: 'image/png',
  })
  for (const [path, reason] of [
    ['/text', 'response is not an image'],
    ['/missing', 'HTTP 404'],
    ['/empty', 'empty response body'],
    ['/endless', 'image is too large'],
  ] as const)
    await expect(fetchImage(origin + path), path).rejects.toThrow(new RegExp(`${reason}$`))
  expect(sentBytes).toBeLessThan(64 * 2 ** 20)
})

test('a server that stops answering is given up', async () => {
  const { origin } = await startWebServer((_request, response) => {
    response.writeHead(200, { 'content-type': 'image/png' }).write('p')
  })
  await expect(fetchImage(origin, 100)).rejects.toThrow('timeout')
})

test('a body may be exactly as large as the limit', async () => {
  const read = (body: string | null) => readBodyWithCap(new Response(body) as never, 4)
  expect(await read('1234')).toEqual({ ok: true, bytes: new Uint8Array(Buffer.from('1234')) })
  expect(await read('12345')).toEqual({ ok: false, reason: 'too-large' })
  expect(await read('')).toEqual({ ok: false, reason: 'empty' })
  expect(await read(null)).toEqual({ ok: false, reason: 'no-body' })
})
