// The real print preview, used with real keys.

import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, describe, expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { startScreen, type TestScreen } from '#tests/support/desktop/screen.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { openWindowRuntime } from '../window-runtime.ts'
import type { PlatformWindow } from '../window-types.ts'

const DOCUMENT = { html: '<p>Dear Anna', title: 'Invoice', paper: 'A4' } as const

let screen: TestScreen
let runtime: Awaited<ReturnType<typeof openWindowRuntime>>
let mainWindow: PlatformWindow
const home = temporaryFolder()

const findWindow = (title: string) =>
  waitFor(`the window "${title}"`, () => screen.run('xdotool', 'search', '--onlyvisible', '--name', title))

describe.runIf(process.platform === 'linux')('on X11', () => {
  beforeAll(async () => {
    screen = await startScreen()
    vi.stubEnv('DISPLAY', screen.display)
    vi.stubEnv('HOME', home)
    for (const name of ['WAYLAND_DISPLAY', 'XDG_SESSION_TYPE', 'VEDOVUD_HEADLESS'])
      vi.stubEnv(name, undefined)
    afterUse(() => vi.unstubAllEnvs())
    const uiFolder = temporaryFolder()
    writeFileSync(join(uiFolder, 'index.html'), 'Mail')
    runtime = await openWindowRuntime({
      userDataFolder: temporaryFolder(),
      uiFolder,
      contentSecurityPolicy: "default-src 'self'",
      schemes: {},
      calls: { call: () => undefined, send: () => undefined },
      log: console,
    })
    afterUse(runtime.close)
    mainWindow = await runtime.openWindow({
      page: '/index.html',
      title: 'Mail',
      size: { width: 900, height: 700 },
      pageScript: 'host => undefined',
      startValues: () => ({}),
    })
    await findWindow('Mail')
    mkdirSync(join(home, 'Downloads'))
  })

  const print = async () => {
    const shown = Promise.withResolvers<void>()
    const outcome = runtime.print(DOCUMENT, shown.resolve)
    await shown.promise
    await findWindow('^Invoice$')
    return { outcome }
  }
  /** What opens takes no keys at first. */
  const pressUntil = <Result>(key: string, isDone: () => Result) =>
    waitFor(`an answer to ${key}`, async () => {
      await screen.run('xdotool', 'key', key)
      return isDone()
    })

  test('who cancels has printed nothing, and the other windows work all the while', async () => {
    const { outcome } = await print()
    await mainWindow.setTitle('Still there')
    await findWindow('^Still there$')
    const ended = vi.fn()
    void outcome.then(ended)
    await pressUntil('Escape', () => ended.mock.calls.length > 0)
    expect(await outcome).toBe('canceled')
  })

  test('who confirms has printed, here into a file', async () => {
    const { outcome } = await print()
    await pressUntil('Return', () => screen.run('xdotool', 'search', '--name', '^Save File$'))
    await pressUntil('alt+s', () => existsSync(join(home, 'Downloads/Invoice.pdf')))
    expect(await outcome).toBe('printed')
  })
})
