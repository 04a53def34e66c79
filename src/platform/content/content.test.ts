/*
 * Loads a small UI in a real browser and checks from inside the page what it can load, run and
 * navigate to. Most tests share the one page that `beforeAll` opens, so what a test leaves in it
 * is there for the next; the last test starts browsers of its own. Functions given to `page.run`
 * execute in the page and see none of this module's variables, so values must be passed as
 * arguments. The handler for attachments runs on this side and records in `endless` how its stream
 * is read. Refusals are observed through the warnings that the content logs.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import { type ServedPage, startServedPages } from '#tests/support/app/served-pages.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import type { ContentHandler } from '../window-types.ts'

// What the page's own functions see.
declare const window: Record<string, unknown>
/**
 * Only types, which exist at no time in this process. A call such as `click?.()` does nothing if
 * the element lacks that method, so a misspelt name would pass unnoticed.
 */
declare const document: {
  querySelector(selector: string): Record<string, () => void>
  createElement(name: string): Record<string, unknown>
  body: { append(element: unknown): void }
}
declare const location: { href: string; assign(address: string): void; reload(): void }
declare const history: { back(): void }

/**
 * The link and the form serve the navigation test. Of the three scripts, the policy lets only the
 * last one run: the others are inline or from another origin.
 */
const PAGE = `<!doctype html><title>Page</title>
<a href="/other.html">link</a> <form action="https://elsewhere.example/" method="post"></form>
<script>window.inline = true</script>
<script src="https://elsewhere.example/script.js"></script>
<script type="module" crossorigin src="/assets/own.js"></script>`

/**
 * Leaves either `evaluated` or `refused` behind, depending on whether the policy stops `eval`.
 */
const OWN_SCRIPT = `window.own = true
try { window.evaluated = eval('true') } catch (error) { window.refused = error.name }`

/**
 * Must match the address that `load` admits. The fragment stays in `location.href`, although
 * admission compares addresses without it.
 */
const ADDRESS = 'https://interface.vedovud.localhost/index.html?window=main#/start'

/** Ten minutes of silence: 8,000 samples a second of one byte each. */
const SOUND_BYTES = 600 * 8000
/**
 * The text has 16 bytes and repeats until all 44 are filled. The following lines overwrite
 * everything from byte 16 on.
 */
const soundHeader = Buffer.alloc(44, 'RIFF\0\0\0\0WAVEfmt ')
// Five numbers of 4 bytes fill bytes 16 to 35, right up to `data`. Two of them pack a pair of
// 16-bit fields: 0x10001 holds 1 and 1, 0x80001 holds 1 and 8. This takes the byte order of the
// machine, which has to be little-endian.
soundHeader.set(new Uint8Array(new Uint32Array([16, 0x10001, 8000, 8000, 0x80001]).buffer), 16)
soundHeader.write('data', 36)
soundHeader.writeUInt32LE(SOUND_BYTES, 40)

/**
 * Looked up by path alone, so `inline` and `preview` addresses reach the same files.
 */
const FILES: Record<string, { type: string; text: string | Uint8Array }> = {
  '/frame.html': { type: 'text/html', text: '<script src="frame.js"></script>' },
  '/frame.js': { type: 'text/javascript', text: 'parent.postMessage("script of the frame", "*")' },
  '/sound.wav': { type: 'audio/wav', text: Buffer.concat([soundHeader, Buffer.alloc(SOUND_BYTES, 128)]) },
  '/digits': { type: 'text/plain', text: '0123456789' },
  '/picture.svg': {
    type: 'image/svg+xml',
    text: '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5"/>',
  },
}

const endless = { chunks: 0, isCancelled: false, isAborted: false }

const serveAttachment: ContentHandler = async ({ url, signal }) => {
  // A path that is not listed leaves both undefined and gets the endless stream below.
  const { type, text } = FILES[new URL(url).pathname] ?? {}
  if (type && text) {
    // 'self' is replaced by the origin of the requested address on the way to the browser; the
    // frame can run its script only because of that.
    const headers = { 'Content-Type': type, 'Content-Security-Policy': "default-src 'self'" }
    return { status: 200, headers, body: Buffer.from(text) }
  }
  signal.addEventListener('abort', () => {
    endless.isAborted = true
  })
  const body = new ReadableStream<Uint8Array>({
    // Called only while the stream's queue has room, so the count stands still once nobody reads
    // on.
    pull(stream) {
      endless.chunks++
      stream.enqueue(new Uint8Array(1024 * 1024))
    },
    cancel() {
      endless.isCancelled = true
    },
  })
  return { status: 200, headers: {}, body }
}

let page: ServedPage
let pagesOpen: () => Promise<number>
const warnings: string[] = []

const createUiFolder = () => {
  // A subfolder, so that a file can be placed beside the UI's folder and still be temporary.
  const uiFolder = join(temporaryFolder(), 'ui')
  mkdirSync(join(uiFolder, 'assets'), { recursive: true })
  writeFileSync(join(uiFolder, 'index.html'), PAGE)
  writeFileSync(join(uiFolder, 'assets/own.js'), OWN_SCRIPT)
  return uiFolder
}

const startPages = (uiFolder: string, userDataFolder?: string) => {
  const ignore = () => undefined
  return startServedPages({
    uiFolder,
    ...(userDataFolder && { userDataFolder }),
    contentSecurityPolicy: "default-src 'self' vedovud-attachment:; script-src 'self'",
    schemes: { 'vedovud-attachment': serveAttachment },
    log: {
      debug: ignore,
      info: ignore,
      // One entry for each warning, so the length of the list counts refusals.
      warn: (...words) => warnings.push(toLogLine(...words)),
      error: ignore,
    },
  })
}

const load = async ({ session, content }: ServedPage) => {
  const loaded = new Promise(resolve => session.on('Page.loadEventFired', resolve))
  // Admits the address anew for each call, because an admission is used up by the first load.
  await session.send('Page.navigate', { url: content.admit('/index.html?window=main#/start', {}) })
  await loaded
}

beforeAll(async () => {
  const uiFolder = createUiFolder()
  writeFileSync(join(uiFolder, '../secret.txt'), 'secret')
  const { browser, open } = await startPages(uiFolder)
  page = await open()
  pagesOpen = async () => {
    const { targetInfos } = await browser.send('Target.getTargets')
    return targetInfos.filter(({ type }) => type === 'page').length
  }
  await load(page)
})

test('only the UI’s own scripts run, and no text is evaluated as a script', async () => {
  // Values that were never set arrive as null, which here means that the script did not run.
  expect(
    await page.run(() => [
      window.own,
      window.refused,
      window.inline,
      window.evaluated,
      window.isSecureContext,
    ]),
  ).toEqual([true, 'EvalError', null, null, true])
})

test('nothing outside the folder of the UI is served', async () => {
  const ask = (path: string) => page.run(async path => (await fetch(path)).status, path)
  expect(await ask('/assets/own.js')).toBe(200)
  // Encoded slashes survive the parsing of the address and reach the server, whereas `%2e%2e` is
  // resolved by the browser, which then asks for `/secret.txt`. The last two are a folder and a
  // byte that is not valid UTF-8.
  for (const path of [
    '/..%2fsecret.txt',
    '/assets/..%2f..%2fsecret.txt',
    '/%2e%2e/secret.txt',
    '/assets',
    '/%ff',
  ]) {
    expect(await ask(path), path).toBeGreaterThanOrEqual(400)
  }
})

test('nothing in a page navigates its window', async () => {
  const dropFile = async () => {
    const data = { items: [], files: [import.meta.filename], dragOperationsMask: 1 }
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await page.session.send('Input.dispatchDragEvent', { type, x: 9, y: 9, data })
    }
  }
  // The mark would vanish with its document, so finding it at the end proves that the page was
  // never replaced, not even by a copy of itself.
  await page.run(() => {
    window.isSamePage = true
  })
  const attempts: [string, () => Promise<unknown>][] = [
    ['link', () => page.run(() => document.querySelector('a').click?.())],
    ['form', () => page.run(() => document.querySelector('form').submit?.())],
    ['reload', () => page.run(() => location.reload())],
    [
      'script',
      () => page.run(() => location.assign('https://preview.vedovud-attachment.localhost/frame.html')),
    ],
    ['address of a new window', () => page.run(() => location.assign('/begin'))],
  ]
  // The refusal is logged some time after the attempt, so each one is awaited before the next
  // clears the list.
  for (const [name, attempt] of attempts) {
    warnings.length = 0
    await attempt()
    await waitFor(`the ${name} to be refused`, () => warnings.length === 1)
  }
  // Logs nothing to wait for: the history was reset when the page loaded, so there is no earlier
  // entry.
  await page.run(() => history.back())
  await dropFile()
  expect(await page.run(() => [location.href, window.isSamePage])).toEqual([ADDRESS, true])
  expect(await pagesOpen()).toBe(1)
})

test('a picture can be dragged within a text, although the browser treats it as a file', async () => {
  await page.run(() => {
    const text = document.createElement('div')
    const picture = '<img src="vedovud-attachment://inline/picture.svg" width="60" height="40">'
    const style = 'position: fixed; inset: 0; background: white; font: 20px/40px serif'
    Object.assign(text, { id: 'text', contentEditable: 'true', style })
    text.innerHTML = `<p>Above</p><div>${picture}</div>`
    document.body.append(text)
    // Returning the promise makes `run` wait until the picture is decoded and has its place.
    return document.querySelector('#text img').decode?.()
  })
  const placeOf = (selector: string) =>
    page.run(selector => {
      // Offsets count from the fixed element that fills the window, so they are also mouse
      // coordinates. Adding 20 hits the middle of a line or picture 40 pixels high.
      const { offsetLeft, offsetTop } = document.querySelector(selector) as Record<string, unknown>
      return { x: Number(offsetLeft), y: Number(offsetTop) + 20 }
    }, selector)
  const mouse = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', x: number, y: number) =>
    page.session.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', buttons: 1, clickCount: 1 })
  const [picture, above] = [await placeOf('#text img'), await placeOf('#text p')]
  await mouse('mousePressed', picture.x + 30, picture.y)
  await mouse('mouseMoved', picture.x + 50, picture.y)
  await mouse('mouseMoved', above.x + 1, above.y)
  await mouse('mouseMoved', above.x + 2, above.y)
  await mouse('mouseReleased', above.x + 2, above.y)
  // The picture began in the `div`, so this selector matches only after the drop has moved it.
  await waitFor('the picture above', () => page.run(() => Boolean(document.querySelector('#text p img'))))
  // The text covers the whole window, which the following tests still use.
  await page.run(() => document.querySelector('#text').remove?.())
})

test('own addresses serve pictures, frames with their files, and parts', async () => {
  const width = await page.run(() => {
    const picture = document.createElement('img')
    picture.src = 'vedovud-attachment://inline/picture.svg'
    return (picture as unknown as { decode(): Promise<void> }).decode().then(() => picture.naturalWidth)
  })
  expect(width).toBe(7)
  const heard = await page.run(() => {
    const frame = document.createElement('iframe')
    frame.src = 'https://preview.vedovud-attachment.localhost/frame.html'
    document.body.append(frame)
    // The listener is set in the same task that appends the frame, so the message cannot arrive
    // too early.
    return new Promise(resolve => {
      window.onmessage = (message: { data: string }) => resolve(message.data)
    })
  })
  expect(heard).toBe('script of the frame')
  const part = await page.run(async () => {
    const address = 'https://preview.vedovud-attachment.localhost/digits'
    // Both ends are included: bytes 3 to 5 of the ten digits are `345`. The handler ignores the
    // range and returns the whole file; the part is cut out afterwards.
    const response = await fetch(address, { headers: { Range: 'bytes=3-5' } })
    return [response.status, response.headers.get('Content-Range'), await response.text()]
  })
  expect(part).toEqual([206, 'bytes 3-5/10', '345'])
})

test('a player can jump within a long file', async () => {
  const position = await page.run(async () => {
    const player = document.createElement('audio') as unknown as EventTarget & Record<string, unknown>
    const happened = (name: string) =>
      new Promise((resolve, reject) => {
        player.addEventListener(name, resolve, { once: true })
        player.addEventListener('error', () => reject((player.error as Error).message), { once: true })
      })
    player.src = 'vedovud-attachment://inline/sound.wav'
    await happened('loadedmetadata')
    // At 8,000 bytes a second this lies 4,400,000 bytes into the sound, so the player has to
    // request a later part.
    player.currentTime = 550
    await happened('seeked')
    return [player.duration, player.currentTime]
  })
  expect(position).toEqual([600, 550])
})

test('a stream is read only as fast as its reader needs it, and ends with the reader', async () => {
  await page.run(async () => {
    const abort = new AbortController()
    // The controller itself serves as the options, since `fetch` reads only its `signal`.
    const { body } = await fetch('https://preview.vedovud-attachment.localhost/endless', abort)
    await body?.getReader().read()
    // Kept on the window, because the later call of `run` shares no variables with this one.
    window.leave = () => abort.abort()
  })
  // Still means that no chunk was produced for 200 milliseconds, although the request is open.
  await waitFor('the stream to stand still', async () => {
    const before = endless.chunks
    await page.run(() => new Promise(resolve => setTimeout(resolve, 200)))
    return endless.chunks === before
  })
  await page.run(() => (window.leave as () => void)())
  // Two separate signs: the body is cancelled, and the handler's signal reports that the response
  // closed unfinished.
  await waitFor('the end of the stream', () => endless.isCancelled && endless.isAborted)
})

test('the browser keeps the scripts of the UI for the next start, and only the UI gets them', async () => {
  const startTwice = async () => {
    const [uiFolder, userDataFolder] = [createUiFolder(), temporaryFolder()]
    const isScriptThere = async () => {
      const { open, close } = await startPages(uiFolder, userDataFolder)
      const opened = await open()
      await load(opened)
      const isThere = await opened.run(() => window.own)
      const { origin } = opened.loopback
      // Names a valid address but lacks the secret header, as any other program on the machine
      // would.
      const stranger = await fetch(`${origin}/ui/`, { headers: { 'x-page-address': ADDRESS } })
      expect(stranger.status).toBe(404)
      await close()
      return { isThere, origin }
    }
    const first = await isScriptThere()
    // From here on the script exists only in the browser's cache, so the second start can run it
    // only from there.
    rmSync(join(uiFolder, 'assets/own.js'))
    return [first, await isScriptThere()] as const
  }
  // The cache is bound to the origin, port included. If the port changed, the attempt says nothing
  // about the cache and is repeated with new folders, up to five times.
  let [first, second] = await startTwice()
  // Another program can take the port at any time.
  for (let retry = 0; retry < 5 && first.origin !== second.origin; retry++)
    [first, second] = await startTwice()
  expect(second.origin).toBe(first.origin)
  expect([first.isThere, second.isThere]).toEqual([true, true])
})
