/*
 * Runs embedded pages in a real browser: a local web server supplies the sites, the window runtime
 * shows them in frames, and Playwright connects to the runtime's debug port to act inside them.
 * Each test calls `embedPage` for a window and server of its own. What got through is judged from
 * three sides: what scripts in the frames can reach, which cookies the server received, and which
 * windows the page was reported to want.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Frame } from 'playwright'
import { expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { freePort } from '#tests/support/free-port.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { startWebServer } from '#tests/support/web-server.ts'
import { openWindowRuntime } from '../window-runtime.ts'
import type { EmbeddedPage } from './embedded-page.ts'

/** Starts a server under two names. The browser gives each name a process of its own. */
const startSites = async () => {
  const cookies = new Map<string, string | undefined>()
  const { port, origin } = await startWebServer((request, response) => {
    cookies.set(`${request.headers.host?.split(':')[0]}${request.url}`, request.headers.cookie)
    // `X-Frame-Options` would normally keep `/agent` out of a frame, so the tests also depend on
    // the embedded page being shown despite it. The comparison includes the query, so
    // `/agent?inner` is sent without the header.
    const headers = {
      'Content-Type': request.url === '/worker.js' ? 'text/javascript' : 'text/html',
      ...(request.url === '/agent' && { 'X-Frame-Options': 'DENY' }),
    }
    response
      .writeHead(200, headers)
      .end(request.url === '/worker.js' ? '' : '<!doctype html><title>Page</title>')
  })
  return { cookies, one: origin, other: `http://localhost:${port}` }
}

/**
 * Tells whether a script can reach the application's own scheme. With `no-cors` a missing CORS
 * header does not make the request fail, so false means that the request itself was refused.
 */
const REACH =
  "fetch('https://a.vedovud-attachment.localhost/a', { mode: 'no-cors' }).then(() => true, () => false)"

/** Opens a window with two frames, of which the first becomes an embedded page. */
const embedPage = async () => {
  const { cookies, one, other } = await startSites()
  const origins = [one, other]
  const windowRequested = vi.fn<EmbeddedPage['windowRequested']>()
  // The rules are lax on purpose where a test expects a refusal: `allowsRequest` permits
  // everything, so a failed `REACH` cannot be due to it.
  const page: EmbeddedPage = {
    allowsNavigation: address => origins.includes(new URL(address).origin),
    allowsRequest: () => true,
    requestHeaders: () => ({ Cookie: 'session=1' }),
    navigated: () => undefined,
    windowRequested,
    // Looks at the path alone, so `/agent?inner` would pass here and in `isOfferedTo`. A frame
    // inside the page must therefore lack the bridge for another reason: its position.
    mayCall: address => new URL(address).pathname === '/agent',
  }
  const [uiFolder, port] = [temporaryFolder(), await freePort()]
  writeFileSync(
    join(uiFolder, 'index.html'),
    `<iframe src="${one}/agent"></iframe><iframe src="${one}/other"></iframe>`,
  )
  // Both variables have to be set before the runtime opens. The port is the one to which
  // Playwright connects below.
  vi.stubEnv('VEDOVUD_HEADLESS', '1')
  vi.stubEnv('VEDOVUD_DEBUG_PORT', String(port))
  const runtime = await openWindowRuntime({
    userDataFolder: temporaryFolder(),
    uiFolder,
    contentSecurityPolicy: `default-src 'self'; frame-src vedovud-attachment: ${origins.join(' ')}`,
    schemes: {
      'vedovud-attachment': async () => ({ status: 200, headers: {}, body: Buffer.from('secret') }),
    },
    calls: { call: () => undefined, send: () => undefined },
    embeddedPages: {
      origins,
      // Only the first frame's address is accepted, so the second stays without an embedded page.
      open: address => (address === `${one}/agent` ? page : undefined),
      bridge: {
        // Leaves the caller in a global variable, where code evaluated in the frame can use it.
        // `call` below echoes channel and argument, which shows that both survive the way there
        // and back.
        readScript: async () => 'host => { globalThis.host = host }',
        isOfferedTo: path => path === '/agent',
        call: async (channel, argument) => [channel, argument],
      },
    },
    log: { ...console, warn: () => undefined, debug: () => undefined },
  })
  afterUse(runtime.close)
  const options = { page: '/index.html', title: 'Mail', size: { width: 900, height: 700 } }
  const window = await runtime.openWindow({ ...options, pageScript: '() => {}', startValues: () => ({}) })
  // Playwright can take a frame that is loading when it connects for one that loads for ever.
  await new Promise<void>(resolve => void window.on('loaded', resolve))
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  // A busy machine needs longer.
  for (const context of browser.contexts()) context.setDefaultTimeout(60_000)
  // Compares the whole address, query included, and waits until such a frame exists.
  const frameAt = (address: string): Promise<Frame> =>
    waitFor(address, () =>
      browser
        .contexts()
        .flatMap(context => context.pages())
        .flatMap(shown => shown.frames())
        .find(frame => frame.url() === address),
    )
  return { cookies, one, origins, windowRequested, frameAt, frame: await frameAt(`${one}/agent`) }
}

test('an embedded page keeps its restrictions and its bridge on another site, and a frame inside it has neither session nor bridge', async () => {
  const { cookies, origins, frameAt, frame } = await embedPage()
  const call = "host.call('read', { id: 1 }).catch(error => error.message)"
  for (const site of origins) {
    // The first round finds the page already at its address. The second moves it to the other host
    // name, and so to another process, where session and bridge have to work again.
    await frame.evaluate(`void (location.href === '${site}/agent' || location.assign('${site}/agent'))`)
    await frame.waitForURL(`${site}/agent`)
    expect(await frame.evaluate(call)).toEqual(['read', { id: 1 }])
    expect(await frame.evaluate(REACH)).toBe(false)
    // With two outer and two inner sites this covers four pairs, so the inner frame is once on the
    // same site and once on another in each round.
    for (const inner of origins) {
      await frame.evaluate(
        `void document.body.appendChild(document.createElement('iframe')).setAttribute('src', '${inner}/agent?inner')`,
      )
      const innerFrame = await frameAt(`${inner}/agent?inner`)
      expect(await innerFrame.evaluate(`(async () => [typeof host, await ${REACH}])()`)).toEqual([
        'undefined',
        false,
      ])
      await frame.evaluate("document.querySelector('iframe').remove()")
    }
  }
  // Changes the address without a new document. The `host` object is still there, but the path is
  // now `/elsewhere`, so `mayCall` refuses the call.
  await frame.evaluate("history.pushState(null, '', '/elsewhere')")
  expect(await frame.evaluate(call)).toBe('This page has no access')
  // The session cookie goes with the page's own requests on both sites, and not with those of the
  // frames inside it.
  expect(Object.fromEntries(cookies)).toEqual({
    '127.0.0.1/agent': 'session=1',
    'localhost/agent': 'session=1',
    '127.0.0.1/agent?inner': undefined,
    'localhost/agent?inner': undefined,
  })
})

test('a worker that outlives an embedded page and a window that the page opens get no access', async () => {
  const { cookies, one, windowRequested, frame } = await embedPage()
  // The worker tries the same request as the frames and reports the result to whoever connects. A
  // shared worker does not belong to a single document, so it needs a check of its own.
  const worker = `onconnect = ({ ports: [port] }) => ${REACH}.then(answer => port.postMessage(answer))`
  const askWorker = `new Promise(answer => {
    const { port } = new SharedWorker(URL.createObjectURL(new Blob([${JSON.stringify(worker)}])))
    port.onmessage = ({ data }) => answer(data)
  })`
  expect(await frame.evaluate(askWorker)).toBe(false)
  const register = "navigator.serviceWorker.register('/worker.js').then(() => true, () => false)"
  // Registration has to fail before the script is even fetched, hence the look at the server's
  // record.
  expect([await frame.evaluate(register), cookies.has('127.0.0.1/worker.js')]).toEqual([false, false])

  // From here on, each entry would be a request caused by one of the clicks.
  cookies.clear()
  await frame.evaluate(
    `void (document.body.innerHTML = '<a href="${one}/agent">Agent</a> <a href="${one}/menu">Menu</a>')`,
  )
  // Ctrl with the right button is meant for a menu. If it counted as a wish for a window, the
  // `/menu` address would appear in the list below.
  await frame.getByText('Menu').click({ button: 'right', modifiers: ['Control'] })
  // Ctrl with the left button arrives as `click`, the middle button as `auxclick`. Each must be
  // reported once, without a request to the server.
  await frame.getByText('Agent').click({ modifiers: ['Control'] })
  await frame.getByText('Agent').click({ button: 'middle' })
  await waitFor('both windows to be asked for', () => windowRequested.mock.calls.length === 2)
  expect([windowRequested.mock.calls, cookies.size]).toEqual([[[`${one}/agent`], [`${one}/agent`]], 0])
})

test('an embedded page that hangs does not block other frames', async () => {
  const { frame } = await embedPage()
  const window = frame.page()
  // Once a message arrives, the window adds another frame, and the promise resolves when that has
  // loaded. It is set up before the page hangs, so the message cannot be missed.
  const isLoaded = `new Promise(done => {
    const show = () => {
      const other = document.body.appendChild(document.createElement('iframe'))
      Object.assign(other, { src: 'https://a.vedovud-attachment.localhost/a', onload: () => done(true) })
    }
    addEventListener('message', show, { once: true })
  })`
  await window.evaluate(`void (globalThis.isLoaded = ${isLoaded})`)
  // The message is posted first and the endless loop starts in a later task. The timer around both
  // lets `evaluate` return before the frame stops responding.
  const hang = "parent.postMessage('hangs', '*'); setTimeout(() => { for (;;); })"
  await frame.evaluate(`void setTimeout(() => { ${hang} })`)
  expect(await window.evaluate('isLoaded')).toBe(true)
})
