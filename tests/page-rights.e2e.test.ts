/*
 * Checks from inside the page what the window grants and what it blocks. One application serves
 * both tests, and each runs its probes in the page and returns plain values to compare. Pictures
 * come from a separate web server in the first test and from the local backend in the second. Both
 * use the same small SVG, whose width tells a loaded picture from a failed one.
 */
import { beforeAll, expect, test } from 'vitest'
import { startApp, type TestApp } from './support/app/start-app.ts'
import { startWebServer } from './support/web-server.ts'

// Declares what the functions that run in the page can use.
declare const navigator: {
  clipboard: { writeText(text: string): Promise<void> }
  permissions: { query(permission: { name: string }): Promise<{ state: string }> }
}
declare const Image: new () => { src: string; naturalWidth: number; onload: () => void; onerror: () => void }

let app: TestApp
beforeAll(async () => {
  app = await startApp()
  await app.page().getByRole('heading').waitFor()
})

/**
 * The odd width of 7 is what both tests look for. A picture that failed would report 0.
 */
const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"/>'

test('a page may copy, use the microphone and show pictures of other servers without a question, but never use the camera', async () => {
  const cookies: (string | undefined)[] = []
  const { origin } = await startWebServer((request, response) => {
    cookies.push(request.headers.cookie)
    // This header tells browsers not to show the picture on pages of another origin. The test
    // expects it to show in the window all the same.
    const headers = { 'Content-Type': 'image/svg+xml', 'Cross-Origin-Resource-Policy': 'same-origin' }
    response.writeHead(200, { ...headers, 'Set-Cookie': 'seen=1' }).end(PICTURE)
  })

  const page = app.page()
  const permissions = await page.evaluate(async () => {
    const names = ['microphone', 'clipboard-write', 'geolocation', 'camera', 'notifications']
    return Promise.all(names.map(async name => (await navigator.permissions.query({ name })).state))
  })
  // The states follow the order of the names above, so geolocation is granted as well, and
  // notifications are denied like the camera.
  expect(permissions).toEqual(['granted', 'granted', 'granted', 'denied', 'denied'])
  await page.evaluate(() => navigator.clipboard.writeText('text'))

  const address = `${origin}/picture`
  const width = await page.evaluate(
    src =>
      new Promise(resolve => {
        const picture = new Image()
        picture.onload = () => resolve(picture.naturalWidth)
        // Resolves with 0 instead of rejecting, so a failure still reaches the comparison together
        // with the recorded cookies.
        picture.onerror = () => resolve(0)
        picture.src = src
      }),
    address,
  )
  // One picture leads to two requests at the server. Neither carries a cookie, although every
  // answer tries to set one.
  expect([width, cookies]).toEqual([7, [undefined, undefined]])
})

test('a page runs no script from elsewhere, and shows pictures from anywhere', async () => {
  const { default: picture } = app.backend.origins
  app.backend.faults.plan('GET /picture', {
    answer: { status: 200, headers: { 'content-type': 'image/svg+xml' }, body: PICTURE },
  })
  // The probes run in a fixed order, which decides the order of the refusals: inline script,
  // script from elsewhere, then fetch. The push returns the new length, so the promise resolves at
  // the third refusal. If fewer things were refused, it would never resolve and the test would
  // time out. The picture is decoded in parallel, and decode rejects if it cannot be loaded.
  const seen = await app.page().evaluate(`(async () => {
    const refused = []
    const allRefused = new Promise(resolve => {
      addEventListener('securitypolicyviolation', ({ blockedURI }) => refused.push(blockedURI) === 3 && resolve())
    })
    const add = (name, values) => document.body.appendChild(Object.assign(document.createElement(name), values))
    add('script', { text: 'window.hasRun = true' })
    add('script', { src: 'https://elsewhere.example/script.js' })
    const sent = await fetch('https://elsewhere.example/data').then(() => true, () => false)
    const picture = add('img', { src: '${picture}/picture' })
    await Promise.all([picture.decode(), allRefused])
    return { refused, sent, hasRun: 'hasRun' in window, width: picture.naturalWidth }
  })()`)
  expect(seen).toEqual({
    refused: ['inline', 'https://elsewhere.example/script.js', 'https://elsewhere.example/data'],
    sent: false,
    hasRun: false,
    width: 7,
  })
})
