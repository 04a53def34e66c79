/*
 * Drives a web session in a real headless browser whose single page all tests share. The page's
 * own session answers its https requests with an empty document, so invented origins load without
 * a network, while pictures come from local servers that this pattern does not match. Each test
 * runs expressions inside the page and compares the values they return. The order of the tests
 * matters: replacing forbidden pictures lasts as long as the browser, so the test that expects a
 * refusal first must run before the frame test.
 */
import { beforeAll, expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { startWebServer } from '#tests/support/web-server.ts'
import { UI_ORIGIN } from '../content/answer-page-request.ts'
import { openPages, type Page } from '../windows/pages.ts'
import { startBrowser } from './start-browser.ts'
import { openWebSession, type WebSession } from './web-session.ts'

const BACKEND_ORIGIN = 'https://www.viriroro.example'
const EMPTY_PAGE = Buffer.from('<!doctype html><title>Page</title>').toString('base64')

let page: Page
let webSession: WebSession

beforeAll(async () => {
  process.env.VEDOVUD_HEADLESS = '1'
  const started = await startBrowser(temporaryFolder())
  afterUse(started.close)
  webSession = openWebSession(started.session)
  page = await (await openPages(started)).open()
  const { session } = page
  session.on('Fetch.requestPaused', ({ requestId }) => {
    const headers = [{ name: 'Content-Type', value: 'text/html' }]
    void session.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: 200,
      responseHeaders: headers,
      body: EMPTY_PAGE,
    })
  })
  await session.send('Fetch.enable', { patterns: [{ urlPattern: 'https://*' }] })
  // Without this the session reports no load events, and `visit` would wait forever.
  await session.send('Page.enable')
  // Comes last, so that a page held at its start loads nothing before its requests are
  // intercepted.
  await session.send('Runtime.runIfWaitingForDebugger')
})

const visit = async (url: string): Promise<void> => {
  // Listens before navigating, because an empty page can finish loading before the command
  // returns. Listeners of earlier visits remain, but resolving a settled promise again has no
  // effect.
  const loaded = new Promise<void>(resolve => page.session.on('Page.loadEventFired', () => resolve()))
  await page.session.send('Page.navigate', { url })
  await loaded
}

const run = async (expression: string): Promise<unknown> => {
  const options = { awaitPromise: true, returnByValue: true, userGesture: true }
  const { result } = await page.session.send('Runtime.evaluate', { expression, ...options })
  return result.value
}

test('clears the data of web pages, and keeps that of the UI', async () => {
  const store = `localStorage.kept = 'text'; document.cookie = 'name=value; max-age=3600'
    new Promise(done => { indexedDB.open('database').onsuccess = done }).then(() => caches.open('cache')).then(() => 0)`
  // An absent key is replaced by an empty text, since `undefined` would arrive here as null.
  const read = `Promise.all([indexedDB.databases(), caches.keys()])
    .then(([databases, names]) => [localStorage.kept ?? '', document.cookie, databases.length, names.length])`
  // The UI comes last, so the page still stands there when the data is cleared.
  for (const origin of [BACKEND_ORIGIN, UI_ORIGIN]) {
    await visit(origin)
    await run(store)
    expect(await run(read)).toEqual(['text', 'name=value', 1, 1])
  }
  await webSession.clearData([BACKEND_ORIGIN, UI_ORIGIN])
  // The UI's origin was passed too, but is filtered out, so its storage survives. Its cookie goes
  // nevertheless, because cookies are cleared without regard to origins.
  expect(await run(read)).toEqual(['text', '', 1, 1])
  await visit(BACKEND_ORIGIN)
  expect(await run(read)).toEqual(['', '', 0, 0])
})

test('clearing the data also removes cached pictures', async () => {
  let loaded = 0
  const { origin } = await startWebServer((_, response) => {
    loaded++
    response.writeHead(200, { 'Cache-Control': 'max-age=3600' }).end('picture')
  })
  // Ends in 0, so that no response object has to be carried out of the page.
  const load = () => run(`fetch('${origin}', { mode: 'no-cors', cache: 'force-cache' }).then(() => 0)`)
  await visit(BACKEND_ORIGIN)
  await load()
  await load()
  expect(loaded).toBe(1)
  // No origin is named: the cache is emptied whatever the list contains.
  await webSession.clearData([])
  await load()
  expect(loaded).toBe(2)
})

test('lets pages use the microphone and the clipboard, and refuses everything else without asking', async () => {
  await webSession.setPermissions({
    everyPage: ['microphone', 'clipboardWrite'],
    uiOnly: ['geolocation'],
  })
  const kinds = [
    'microphone',
    'clipboard-write',
    'geolocation',
    'camera',
    'notifications',
    'midi',
    'idle-detection',
  ]
  const read = `Promise.all(${JSON.stringify(kinds)}.map(async name => (await navigator.permissions.query({ name })).state))`
  // Stands for the last four kinds, which neither list grants.
  const refused = Array(4).fill('denied')
  await visit(UI_ORIGIN)
  expect(await run(read)).toEqual(['granted', 'granted', 'granted', ...refused])
  // A failure becomes its text, which the assertion then shows.
  expect(await run(`navigator.clipboard.writeText('text').then(() => 'copied', String)`)).toBe('copied')
  await visit(BACKEND_ORIGIN)
  expect(await run(read)).toEqual(['granted', 'granted', 'denied', ...refused])
})

test('shows a picture although its server forbids other sites', async () => {
  const { origin } = await startWebServer((_, response) => {
    response.setHeader('Cross-Origin-Resource-Policy', 'same-origin')
    response.writeHead(200, { 'Content-Type': 'image/svg+xml' }).end(pictureOfWidth(5))
  })
  // The width tells the outcome: 0 for a refused picture, 5 for the server's own, 9 for the
  // replacement. Each query makes a new address, and its ending selects what `loadPicture`
  // returns.
  const show = (query: string) =>
    run(`new Promise(done => {
      const picture = new Image()
      picture.onload = picture.onerror = () => done(picture.naturalWidth)
      picture.src = '${origin}/picture?${query}'
    })`)
  await visit(BACKEND_ORIGIN)
  expect(await show('before')).toBe(0)
  await webSession.replaceForbiddenPictures(loadPicture)
  await visit(BACKEND_ORIGIN)
  expect(await show('present')).toBe(9)
  expect(await show('missing')).toBe(0)
})

test('a frame shows no drawing from the web whose parts refer to one another, however it is delivered', async () => {
  const { origin } = await startWebServer(({ url = '' }, response) => {
    // Cuts off the six characters of `/moved`, so `/moved/plain` leads to `/plain`.
    if (url.startsWith('/moved')) return response.writeHead(302, { Location: url.slice(6) }).end()
    if (url === '/forbidden') response.setHeader('Cross-Origin-Resource-Policy', 'same-origin')
    response.setHeader('Content-Type', 'IMAGE/svg+xml; charset=utf-8')
    return response.end(url === '/plain' ? pictureOfWidth(5) : repeatingPicture())
  })
  await webSession.replaceForbiddenPictures(loadPicture)
  await visit(BACKEND_ORIGIN)
  // The constructor decides which frame sends the request, and thereby whether the drawing is
  // examined as one of the window or of a frame.
  const widthOf = (path: string, place = 'frames[0]') =>
    run(`new Promise(done => {
      const picture = new ${place}.Image()
      picture.onload = picture.onerror = () => done(picture.naturalWidth)
      picture.src = '${origin}/${path}'
    })`)
  // In the window itself it shows, like a logo of the UI.
  expect(await widthOf('repeating', 'window')).toBe(7)
  await run(`new Promise(onload => {
    document.body.append(Object.assign(document.createElement('iframe'), { srcdoc: 'Mail', onload }))
  }).then(() => 0)`)
  // The question mark gives the drawing an address other than the one already shown in the window.
  // Its refusal is remembered under that address, which the last check relies on.
  const widths = ['plain', 'moved/plain', 'repeating?', 'moved/repeating', 'forbidden'].map(path =>
    widthOf(path),
  )
  expect(await Promise.all(widths)).toEqual([5, 5, 0, 0, 0])
  // A reply to the mail would quote it in the window itself.
  expect(await widthOf('repeating?', 'window')).toBe(0)
})

const pictureOfWidth = (width: number) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="5"/>`

/**
 * Yields a group `a` that uses `b`, and a use of `a`. Nothing has the id `b`, so the drawing still
 * loads at width 7 wherever it is let through.
 */
const repeatingPicture = () =>
  pictureOfWidth(7).replace('/>', '><g id="a"><use href="#b"/></g><use href="#a"/></svg>')

/** Shared by all tests, because it cannot be removed again. */
const loadPicture = async (address: string) => {
  const drawing = address.endsWith('forbidden') ? repeatingPicture() : pictureOfWidth(9)
  return address.endsWith('missing') ? undefined : { type: 'image/svg+xml', bytes: Buffer.from(drawing) }
}
