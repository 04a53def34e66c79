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

/**
 * The title serves twice: the tests find the preview by it, and the saved file is expected as
 * Invoice.pdf.
 */
const DOCUMENT = { html: '<p>Dear Anna', title: 'Invoice', paper: 'A4' } as const

let screen: TestScreen
let runtime: Awaited<ReturnType<typeof openWindowRuntime>>
let mainWindow: PlatformWindow
const home = temporaryFolder()

/**
 * The title is a pattern: `Mail` matches anywhere in a name, `^Invoice$` only the whole of it. The
 * result is the window's id, which `readIcon` needs.
 */
const findWindow = (title: string) =>
  waitFor(`the window "${title}"`, () => screen.run('xdotool', 'search', '--onlyvisible', '--name', title))

/**
 * The property holds width, height and then the pixels, so three values show the size and the
 * first pixel, such as `=0x20 0x20 0xff123456`.
 */
const readIcon = (id: string) =>
  screen.run('xprop', '-id', id, '-len', '24', '32x', '=$0 $1 $2', '_NET_WM_ICON')

describe.runIf(process.platform === 'linux')('on X11', () => {
  beforeAll(async () => {
    screen = await startScreen()
    vi.stubEnv('DISPLAY', screen.display)
    vi.stubEnv('HOME', home)
    // A leftover Wayland setting could put the windows on another desktop than the one that
    // `xdotool` searches.
    for (const name of ['WAYLAND_DISPLAY', 'XDG_SESSION_TYPE', 'VEDOVUD_HEADLESS'])
      vi.stubEnv(name, undefined)
    afterUse(() => vi.unstubAllEnvs())
    const uiFolder = temporaryFolder()
    writeFileSync(join(uiFolder, 'index.html'), '<link rel="icon" href="/icon.svg">Mail')
    const icon =
      '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1"><path fill="#123456" d="M0 0h1v1H0z"/></svg>'
    writeFileSync(join(uiFolder, 'icon.svg'), icon)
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
    const id = await findWindow('Mail')
    // The browser's own picture of the same icon comes first, in 16 pixels. Further windows take only ours.
    await waitFor('its icon', async () => /=0x(?!10 ).*123456/.test(await readIcon(id)))
    // The new home has no such folder, and the last test looks for its file there.
    mkdirSync(join(home, 'Downloads'))
  })

  const print = async (unwanted = new AbortController().signal) => {
    const shown = Promise.withResolvers<void>()
    const outcome = runtime.print(DOCUMENT, shown.resolve, unwanted)
    await shown.promise
    // The outcome is wrapped in a record: an async function that returned the promise itself would
    // settle only when the print has ended, and no test could press a key before that.
    return { outcome, id: await findWindow('^Invoice$') }
  }
  /** Presses a key until it has an effect: a new window takes no keys at first. */
  const pressUntil = <Result>(key: string, isDone: () => Result) =>
    waitFor(`an answer to ${key}`, async () => {
      // Presses first and checks afterwards, so at least one key is sent even if the goal is
      // already reached.
      await screen.run('xdotool', 'key', key)
      return isDone()
    })

  test('a user who cancels has printed nothing, and the other windows work all the while', async () => {
    const { outcome, id } = await print()
    await expect.poll(() => readIcon(id)).toContain('123456')
    // The new title must appear while the preview is still open, which shows that the preview does
    // not block the main window.
    await mainWindow.setTitle('Still there')
    await findWindow('^Still there$')
    const ended = vi.fn()
    // A promise cannot be asked whether it has settled, so a spy tells `pressUntil` when to stop.
    void outcome.then(ended)
    await pressUntil('Escape', () => ended.mock.calls.length > 0)
    expect(await outcome).toBe('canceled')
  })

  test('a preview closes when the application cancels the print', async () => {
    const unwanted = new AbortController()
    const { outcome } = await print(unwanted.signal)
    unwanted.abort()
    expect(await outcome).toBe('canceled')
    const isShown = () =>
      screen.run('xdotool', 'search', '--onlyvisible', '--name', '^Invoice$').catch(() => '')
    // The search fails when nothing matches, and the empty text that replaces the failure means
    // that the window is gone.
    await expect.poll(isShown).toBe('')
  })

  test('a user who confirms has printed, here into a file', async () => {
    const { outcome } = await print()
    const isSaved = () => existsSync(join(home, 'Downloads/Invoice.pdf'))
    // A key that was pressed once more can also confirm the dialog that the first one has opened.
    await pressUntil('Return', () => isSaved() || screen.run('xdotool', 'search', '--name', '^Save File$'))
    await pressUntil('alt+s', isSaved)
    expect(await outcome).toBe('printed')
  })
})
