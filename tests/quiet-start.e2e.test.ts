// Browsers contact their maker at each start. The one that draws the windows must not.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { afterUse } from './support/after-use.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { startWebServer } from './support/web-server.ts'

/** The host that a browser contacts last, ten seconds after its start. */
const LAST_CALLED = 'optimizationguide-pa.googleapis.com:443'

/** Starts a proxy that records the requested hosts, and lets no request through. */
const startProxy = async () => {
  const called = new Set<string>()
  const { server, origin } = await startWebServer(({ url = '' }, response) => {
    called.add(new URL(url).host)
    response.writeHead(502).end()
  })
  server.on('connect', ({ url = '' }, socket) => {
    called.add(url)
    socket.on('error', () => undefined).end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
  })
  return { called, environment: { http_proxy: origin, https_proxy: origin } }
}

/** Starts a browser as a user would, but without a window. */
const startUsualBrowser = (environment: NodeJS.ProcessEnv): void => {
  const folder = temporaryFolder()
  const browser = spawn(
    findBrowser() ?? '',
    ['--headless=new', '--no-sandbox', `--user-data-dir=${folder}`, 'about:blank'],
    { env: { PATH: process.env.PATH, HOME: folder, ...environment }, stdio: 'ignore' },
  )
  afterUse(async () => {
    browser.kill()
    await once(browser, 'exit')
  })
}

/** A browser also calls its search engine at each start if that is its maker's. Debian's newer ones have another. */
const folderWithMakersSearch = (): string => {
  const folder = temporaryFolder()
  const profile = join(folder, 'browser', 'Default')
  const search = {
    short_name: 'Google',
    keyword: 'google.com',
    url: 'https://www.google.com/search?q={searchTerms}',
  }
  mkdirSync(profile, { recursive: true })
  writeFileSync(
    join(profile, 'Preferences'),
    JSON.stringify({ default_search_provider_data: { template_url_data: search } }),
  )
  return folder
}

test('the application contacts no server on the web by itself', async () => {
  const [application, usual] = [await startProxy(), await startProxy()]
  const environment = { ...application.environment, VEDOVUD_USER_DATA_DIR: folderWithMakersSearch() }
  const { signIn } = await createMailScreen({ messagesPerMailbox: 1 }, environment)
  await signIn()
  startUsualBrowser(usual.environment)
  await expect.poll(() => [...usual.called]).toContain(LAST_CALLED)
  expect([...application.called]).toEqual([])
})
