import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { chromium, type Frame } from 'playwright'
import { expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { freePort } from '#tests/support/free-port.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { openWindowRuntime } from '../window-runtime.ts'
import type { EmbeddedPage } from './embedded-page.ts'

/** The browser gives each of the two names a process of its own. */
const startSites = async () => {
  const cookies = new Map<string, string | undefined>()
  const server = createServer((request, response) => {
    cookies.set(`${request.headers.host?.split(':')[0]}${request.url}`, request.headers.cookie)
    const headers = {
      'Content-Type': 'text/html',
      ...(request.url === '/agent' && { 'X-Frame-Options': 'DENY' }),
    }
    response.writeHead(200, headers).end('<!doctype html><title>Page</title>')
  }).listen(0, '127.0.0.1')
  afterUse(() => server.close().closeAllConnections())
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  return { cookies, one: `http://127.0.0.1:${port}`, other: `http://localhost:${port}` }
}

test('an embedded page keeps its guard and its bridge on another site, and a frame inside it has neither session nor bridge', async () => {
  const { cookies, one, other } = await startSites()
  const origins = [one, other]
  const page: EmbeddedPage = {
    allowsNavigation: address => origins.includes(new URL(address).origin),
    allowsRequest: () => true,
    requestHeaders: () => ({ Cookie: 'session=1' }),
    navigated: () => undefined,
    windowRequested: () => undefined,
    mayCall: address => new URL(address).pathname === '/agent',
  }
  const [uiFolder, port] = [temporaryFolder(), await freePort()]
  writeFileSync(
    join(uiFolder, 'index.html'),
    `<iframe src="${one}/agent"></iframe><iframe src="${one}/other"></iframe>`,
  )
  vi.stubEnv('VEDOVUD_HEADLESS', '1')
  vi.stubEnv('VEDOVUD_DEBUG_PORT', String(port))
  const runtime = await openWindowRuntime({
    userDataFolder: temporaryFolder(),
    uiFolder,
    contentSecurityPolicy: `default-src 'self'; frame-src ${origins.join(' ')}`,
    schemes: {
      'vedovud-attachment': async () => ({ status: 200, headers: {}, body: Buffer.from('secret') }),
    },
    calls: { call: () => undefined, send: () => undefined },
    embeddedPages: {
      origins,
      open: address => (address === `${one}/agent` ? page : undefined),
      bridge: {
        readScript: async () => 'host => { globalThis.host = host }',
        isOfferedTo: path => path === '/agent',
        call: async (channel, argument) => [channel, argument],
      },
    },
    log: { ...console, warn: () => undefined, debug: () => undefined },
  })
  afterUse(runtime.close)
  const options = { page: '/index.html', title: 'Mail', size: { width: 900, height: 700 } }
  await runtime.openWindow({ ...options, pageScript: '() => {}', startValues: () => ({}) })
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const frameAt = (address: string): Promise<Frame> =>
    waitFor(address, () =>
      browser
        .contexts()
        .flatMap(context => context.pages())
        .flatMap(shown => shown.frames())
        .find(frame => frame.url() === address),
    )
  const reach =
    "fetch('https://a.vedovud-attachment.localhost/a', { mode: 'no-cors' }).then(() => true, () => false)"
  const call = "host.call('read', { id: 1 }).catch(error => error.message)"

  const frame = await frameAt(`${one}/agent`)
  for (const site of origins) {
    await frame.evaluate(`void (location.href === '${site}/agent' || location.assign('${site}/agent'))`)
    await frame.waitForURL(`${site}/agent`)
    expect(await frame.evaluate(call)).toEqual(['read', { id: 1 }])
    expect(await frame.evaluate(reach)).toBe(false)
    for (const inner of origins) {
      await frame.evaluate(
        `void document.body.appendChild(document.createElement('iframe')).setAttribute('src', '${inner}/agent?inner')`,
      )
      const innerFrame = await frameAt(`${inner}/agent?inner`)
      expect(await innerFrame.evaluate(`(async () => [typeof host, await ${reach}])()`)).toEqual([
        'undefined',
        false,
      ])
      await frame.evaluate("document.querySelector('iframe').remove()")
    }
  }
  await frame.evaluate("history.pushState(null, '', '/elsewhere')")
  expect(await frame.evaluate(call)).toBe('This page has no access')
  expect(Object.fromEntries(cookies)).toEqual({
    '127.0.0.1/agent': 'session=1',
    'localhost/agent': 'session=1',
    '127.0.0.1/agent?inner': undefined,
    'localhost/agent?inner': undefined,
  })
}, 60_000)
