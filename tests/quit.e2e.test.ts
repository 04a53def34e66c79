import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { pageReceivers } from '#main/app/bridge/page-receivers.ts'
import { answerPageCalls } from '#main/app/bridge/registrar.ts'
import { flushDraftsForQuit } from '#main/app/lifecycle/quit.ts'
import { contentSecurityPolicy } from '#main/app/security/content-policy.ts'
import { buildFolder } from '#main/app/windows/build-folder.ts'
import { openWindowRuntime } from '#platform/window-runtime.ts'
import { afterUse } from './support/after-use.ts'
import { temporaryFolder } from './support/temporary-folder.ts'

/** The drafts get three seconds. To wait for the page that hangs would take for ever. */
const QUIT_LIMIT_MS = 20_000

const bridgeScript = readFileSync(join(buildFolder, 'bridge/window-bridge.js'), 'utf8')

/** Windows whose pages do something of their own, and a way to hear of them. */
const openWindows = async (userDataFolder: string) => {
  const heard = Promise.withResolvers<unknown>()
  const log = { ...console, debug: () => undefined }
  const { call, send } = answerPageCalls({}, pageReceivers, log)
  const runtime = await openWindowRuntime({
    userDataFolder,
    contentSecurityPolicy,
    log,
    schemes: {},
    uiFolder: join(buildFolder, 'ui'),
    calls: {
      call,
      send: (window, channel, args) =>
        channel === 'tell' ? heard.resolve(args[0]) : send(window, channel, args),
    },
  })
  afterUse(runtime.close)
  return {
    runtime,
    heard: heard.promise,
    open: (script: string) =>
      runtime.openWindow({
        page: '/index.html',
        title: 'Vedovud',
        size: { width: 800, height: 600 },
        pageScript: `host => { (${bridgeScript})(host); ${script} }`,
        startValues: () => ({}),
      }),
  }
}

test('a quit stores what was typed in one window although another one hangs', async () => {
  process.env.VEDOVUD_HEADLESS = '1'
  const folder = temporaryFolder()
  const first = await openWindows(folder)
  const windows = await Promise.all([
    first.open('vedovudBridge.app.registerQuitDraftFlush(() => { for (;;); })'),
    first.open(
      `vedovudBridge.app.registerQuitDraftFlush(() => localStorage.setItem('draft', 'typed just now'))`,
    ),
  ])
  await Promise.all(windows.map(window => new Promise<void>(resolve => window.on('loaded', resolve))))

  const start = performance.now()
  const drainMain = async () => ({ pending: 0, timedOut: false })
  const result = await flushDraftsForQuit(first.runtime.windows, drainMain, 'test')
  expect(result).toMatchObject({ windows: 2, acked: 1, rendererTimedOut: true })
  for (const window of first.runtime.windows()) void window.close()
  await first.runtime.close()
  expect(performance.now() - start).toBeLessThan(QUIT_LIMIT_MS)

  const second = await openWindows(folder)
  await second.open(`host.send('tell', [localStorage.getItem('draft')])`)
  expect(await second.heard).toBe('typed just now')
})
