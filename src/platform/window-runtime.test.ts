// Tests real windows on a screen with a window manager, with real keys and buttons.

import { once } from 'node:events'
import { globSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright'
import { beforeAll, describe, expect, test, vi } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { startScreen, type TestScreen } from '#tests/support/desktop/screen.ts'
import { freePort } from '#tests/support/free-port.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import type { WindowRuntimeOptions } from './runtime-types.ts'
import { openWindowRuntime } from './window-runtime.ts'
import type { WindowOptions } from './window-types.ts'

/**
 * The picture delays the load event until its scheme answers. The frame and the field have fixed
 * places, which the right clicks below rely on, and the sandbox allows the same origin so that the
 * script can listen inside the frame. Events are kept as objects, so that defaultPrevented can be
 * read after all listeners have run.
 */
const PAGE = `<!doctype html><link rel="icon" href="/icon.svg"><img src="vedovud-attachment://inline/picture">
<iframe sandbox="allow-same-origin" srcdoc="A message" style="position: fixed; left: 0; top: 200px"></iframe>
<input style="position: fixed; left: 0; top: 400px; height: 100px">
<script>
  const [keys, menus] = [[], []]
  addEventListener('keydown', event => /Control|Shift/.test(event.key) || keys.push(event))
  onload = () => [window, frames[0]].map(frame => frame.addEventListener('contextmenu', event => menus.push(event)))
</script>`
/**
 * One flat colour, so that whichever pixel of the drawn icon is read has the same known value.
 */
const ICON =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1"><rect width="1" height="1" fill="#123456"/></svg>'
const SECRET = 'Dear Anna, the code is 4711. '
/**
 * 29 characters repeated 7000 times make 203,000. Any piece of at least 57 characters contains the
 * whole sentence, so a search for SECRET finds fragments of this text too.
 */
const LONG_SECRET = SECRET.repeat(7000)

/** The codes of keys by their place, whatever the layout types there. */
const KEY = { c: 54, i: 31, n: 57, p: 33, r: 27, w: 25 }

/**
 * Set before the tests on X11 run; the helpers below that use it work only there.
 */
let screen: TestScreen

/**
 * Each runtime gets its own folders and port, so that no profile or debugging connection is shared
 * between tests. Given options replace the defaults as a whole: passing "schemes" removes the
 * default scheme handler.
 */
const startRuntime = async (options: Partial<WindowRuntimeOptions> = {}) => {
  const [userDataFolder, uiFolder, port] = [temporaryFolder(), temporaryFolder(), await freePort()]
  writeFileSync(join(uiFolder, 'index.html'), PAGE)
  writeFileSync(join(uiFolder, 'icon.svg'), ICON)
  // Set before the runtime opens, because connect and crash reach the browser through this port.
  vi.stubEnv('VEDOVUD_DEBUG_PORT', String(port))
  const runtime = await openWindowRuntime({
    userDataFolder,
    uiFolder,
    contentSecurityPolicy: "default-src 'self' 'unsafe-inline' vedovud-attachment:",
    schemes: {
      'vedovud-attachment': async () => ({
        status: 200,
        headers: { 'Cache-Control': 'max-age=3600' },
        body: Buffer.from(SECRET),
      }),
    },
    calls: { call: () => LONG_SECRET, send: () => undefined },
    log: console,
    ...options,
  })
  // The last test closes the runtime itself as well, so close has to bear a second call.
  afterUse(runtime.close)
  // The default place is also the origin that click adds to its coordinates. A test that moves the
  // window cannot use click unchanged.
  const open = (wanted: Partial<WindowOptions> = {}) =>
    runtime.openWindow({
      page: '/index.html',
      title: 'Mail',
      size: { width: 900, height: 700 },
      place: { x: 100, y: 60 },
      pageScript: 'host => { globalThis.host = host }',
      startValues: () => ({}),
      ...wanted,
    })
  const connect = async () => {
    // Attaches to the browser that already runs. Without noDefaults Playwright would apply
    // settings of its own, and the tests would not see just what the runtime has set.
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { noDefaults: true })
    // The page may not exist yet right after the window was asked for. The first one is taken, so
    // this suits tests with a single window.
    const page = await waitFor('the page', () => browser.contexts()[0]?.pages()[0])
    // Otherwise Playwright answers in the user's place that the page may close.
    page.on('dialog', () => undefined)
    return page
  }
  /** Crashes the page without Playwright, with which every page would have the focus. */
  const crash = async () => {
    const answer = await fetch(`http://127.0.0.1:${port}/json/list`)
    // Takes the first target in the list, which is clear as long as one window is open.
    const [target] = (await answer.json()) as { webSocketDebuggerUrl: string }[]
    const socket = new WebSocket(target?.webSocketDebuggerUrl ?? '')
    afterUse(() => socket.close())
    await once(socket, 'open')
    // No answer is awaited, since the page that would give it is gone. The test waits for the
    // event of the window instead.
    socket.send(JSON.stringify({ id: 1, method: 'Page.crash' }))
  }
  return { runtime, userDataFolder, open, connect, crash }
}

/**
 * Finds windows that are mapped and whose title begins with the given text. The id comes back as a
 * decimal number, unlike the hexadecimal ones of xprop.
 */
const findWindow = (title = 'Mail') =>
  waitFor(`the window "${title}"`, () =>
    screen.run('xdotool', 'search', '--onlyvisible', '--name', `^${title}`),
  )

/**
 * Asks the window manager for the windows it manages. Without any, match gives null, which becomes
 * an empty list.
 */
const listWindows = async () => (await screen.run('xprop', '-root', '_NET_CLIENT_LIST')).match(/0x\w+/g) ?? []

/**
 * Gives x, y, width and height, in the order in which xwininfo prints them. The lines with
 * relative positions do not match, and neither would a negative position.
 */
const readPlace = async (id: string) =>
  [...(await screen.run('xwininfo', '-id', id)).matchAll(/(?:Absolute.*|Width|Height): +(\d+)/g)].map(found =>
    Number(found[1]),
  )

const hasFocus = async (id: string) => (await screen.run('xdotool', 'getactivewindow')) === id

/**
 * Takes coordinates within a window at the default place: 50 and 250 become 150 and 310 on the
 * screen.
 */
const click = (button: number, x: number, y: number) =>
  screen.run('xdotool', 'mousemove', String(100 + x), String(60 + y), 'click', String(button))

describe.runIf(process.platform === 'linux')('on X11', () => {
  beforeAll(async () => {
    screen = await startScreen()
    vi.stubEnv('DISPLAY', screen.display)
    // Undefined removes a variable. Values inherited from the desktop of the developer could
    // otherwise lead the browser away from the X11 screen.
    for (const name of ['WAYLAND_DISPLAY', 'XDG_SESSION_TYPE', 'VEDOVUD_HEADLESS'])
      vi.stubEnv(name, undefined)
    afterUse(() => vi.unstubAllEnvs())
  })

  test('a window appears once its page has loaded, with the right place, minimum size, icon and colours', async () => {
    const picture = Promise.withResolvers<void>()
    const isAsked = Promise.withResolvers<void>()
    // Holds back the picture and with it the load event. A 404 is enough to end the wait, because
    // a failed picture does not prevent that event.
    const holdLoad = async () => {
      isAsked.resolve()
      await picture.promise
      return { status: 404, headers: {}, body: null }
    }
    const { open, connect } = await startRuntime({ schemes: { 'vedovud-attachment': holdLoad } })
    const window = await open({ minimumSize: { width: 800, height: 600 }, themeSource: 'dark' })
    // Without this wait the empty list could merely mean that the page had not begun to load.
    await isAsked.promise
    await expect.poll(listWindows).toEqual([])

    picture.resolve()
    const id = await findWindow()
    expect(await readPlace(id)).toEqual([100, 60, 900, 700])
    // Both sides are below the minimum of 800 by 600, so the window has to stop there and keep its
    // place.
    await screen.run('xdotool', 'windowsize', id, '300', '300')
    await expect.poll(() => readPlace(id)).toEqual([100, 60, 800, 600])
    // The property holds width, height and then the pixels. 0x80 is 128, and the first pixel is
    // the colour of ICON behind a full alpha byte, 0xff.
    const readIcon = () => screen.run('xprop', '-id', id, '-len', '24', '32x', '=$0 $1 $2', '_NET_WM_ICON')
    await expect.poll(readIcon).toContain('0x80 0x80 0xff123456')

    const page = await connect()
    const isDark = () => page.evaluate('matchMedia("(prefers-color-scheme: dark)").matches')
    expect(await isDark()).toBe(true)
    await window.setThemeSource('system')
    expect(await isDark()).toBe(false)
  })

  test('a hidden window leaves the task bar, and returns to the front unchanged', async () => {
    const { open } = await startRuntime()
    // Opened at the same time, to show that maximising one window leaves the bounds of the other
    // as they were wanted.
    const [window] = await Promise.all([open({ maximized: true }), open({ title: 'Other' })])
    const [id, other] = await Promise.all([findWindow(), findWindow('Other')])
    const readState = () => screen.run('xprop', '-id', id, '_NET_WM_STATE')
    await expect.poll(readState).toContain('MAXIMIZED')
    expect(await readPlace(other)).toEqual([100, 60, 900, 700])

    await window.hide()
    await expect.poll(readState).toMatch(/HIDDEN.*SKIP_TASKBAR/)
    await window.show()
    await expect.poll(() => hasFocus(id)).toBe(true)
    // Anchored at both ends: exactly the two maximised states may remain, so a leftover HIDDEN or
    // SKIP_TASKBAR fails the test.
    expect(await readState()).toMatch(/= _NET_WM_STATE_MAXIMIZED_\w+, _NET_WM_STATE_MAXIMIZED_\w+$/)
    await expect.poll(window.isMaximized).toBe(true)
    expect(window.getNormalBounds()).toEqual({ x: 100, y: 60, width: 900, height: 700 })
  })

  test('a window that was minimised and restored by the task bar has the keyboard again', async () => {
    const { open, connect } = await startRuntime()
    const window = await open()
    const id = await findWindow()
    // The window manager and the runtime learn of the focus separately, so both are awaited before
    // the window is minimised.
    await waitFor('the focus', () => hasFocus(id))
    await expect.poll(window.isFocused).toBe(true)
    await screen.run('xdotool', 'windowminimize', id)
    await expect.poll(window.isMinimized).toBe(true)
    expect(window.isFocused()).toBe(false)
    await screen.run('xdotool', 'windowactivate', id)
    await expect.poll(window.isMinimized).toBe(false)
    // A page with a second debugging client counts as visible, and would not notice that it was minimised.
    const page = await connect()
    // The key comes from the X server and reaches the page only if the window really has the
    // keyboard. It is pressed again at each poll, so the page may count more than one.
    const press = async () => {
      await screen.run('xdotool', 'key', 'F5')
      return page.evaluate('keys.length > 0')
    }
    await expect.poll(press).toBe(true)
  })

  test('the page that replaces a crashed one has the keyboard again', async () => {
    const { open, crash } = await startRuntime()
    const window = await open()
    await findWindow()
    await expect.poll(window.isFocused).toBe(true)
    // Listens before the crash is caused, as the event could otherwise pass unnoticed. The same
    // holds for 'loaded' and the reload below.
    const crashed = new Promise(resolve => window.on('crashed', resolve))
    await crash()
    await crashed
    const loaded = new Promise<void>(resolve => window.on('loaded', resolve))
    await window.reload()
    await loaded
    await expect.poll(window.isFocused).toBe(true)
  })

  test('a window stays above its parent window', async () => {
    const { open } = await startRuntime()
    // The inner open is awaited first, so the parent exists before its child is created.
    await open({ title: 'Preview', parent: await open() })
    const [id, preview] = await Promise.all([findWindow(), findWindow('Preview')])
    const parent = await screen.run('xprop', '-id', preview, 'WM_TRANSIENT_FOR')
    // The id is decimal here and hexadecimal in xprop: 4194307 becomes 0x400003.
    expect(parent).toContain(`0x${Number(id).toString(16)}`)
  })

  // The second value lists what the page receives for the nine key presses, in their order. The
  // letters differ by layout, while the places of the keys are the same.
  test.each([
    ['us', 'r p w n I Escape F5 F12 c'],
    ['ru', 'к з ц т Ш Escape F5 F12 с'],
  ])(
    'with the layout %s the browser’s own shortcuts do nothing, and it shows no menu',
    async (layout, typed) => {
      await screen.run('setxkbmap', layout)
      const { open, connect } = await startRuntime()
      await open()
      const id = await findWindow()
      await waitFor('the focus', () => hasFocus(id))
      const page = await connect()
      const refused = [...[KEY.r, KEY.p, KEY.w, KEY.n].map(key => `ctrl+${key}`), `ctrl+shift+${KEY.i}`]
      await screen.run('xdotool', 'key', ...refused, 'shift+Escape', 'F5', 'F12', `ctrl+${KEY.c}`)
      // Also shows that nothing was reloaded or closed on the way, since a new page would start
      // with an empty list.
      await expect.poll(() => page.evaluate('keys.map(event => event.key).join(" ")')).toBe(typed)
      // Copying is the one shortcut here that must keep its effect. The code names the place of
      // the key, so it is KeyC in both layouts.
      expect(
        await page.evaluate('keys.filter(event => !event.defaultPrevented).map(event => event.code)'),
      ).toEqual(['KeyC'])

      // On the page, in a message, and in a text field.
      for (const [index, y] of [100, 250, 450].entries()) {
        // Button 3 is the right one. The heights fall above the frame that starts at 200, inside
        // it, and inside the field from 400 to 500.
        await click(3, 50, y)
        await expect.poll(() => page.evaluate('menus.length')).toBe(index + 1)
      }
      expect(await page.evaluate('menus.map(event => event.defaultPrevented)')).toEqual([true, true, true])
    },
  )

  test('the developer tools open where they are allowed', async () => {
    const { open } = await startRuntime({ allowsDeveloperTools: true })
    await open()
    const id = await findWindow()
    await waitFor('the focus', () => hasFocus(id))
    await screen.run('xdotool', 'key', 'F12')
    await findWindow('DevTools')
  })

  test('where they are not allowed they close again, however they were opened', async () => {
    const { open, connect } = await startRuntime()
    await open()
    await findWindow()
    const page = await connect()
    const session = await page.context().newCDPSession(page)
    const { targetInfo } = await session.send('Target.getTargetInfo')
    const browser = await page.context().browser()?.newBrowserCDPSession()
    // Opens the tools through the debugging protocol, without any key, so refusing the shortcuts
    // alone would not pass this test.
    await browser?.send('Target.openDevTools', { targetId: targetInfo.targetId })
    const listAddresses = async () =>
      (await session.send('Target.getTargets')).targetInfos.map(({ url }) => url)
    // The page of the application has an https address; the tools have another scheme and must
    // disappear from the targets.
    await expect
      .poll(async () => (await listAddresses()).filter(url => !url.startsWith('https:')))
      .toEqual([])
    await expect.poll(listWindows).toHaveLength(1)
  })

  test('no file contains the served content after the end', async () => {
    const { runtime, userDataFolder, open, connect } = await startRuntime()
    await open()
    await findWindow()
    const page = await connect()
    expect(await page.evaluate('host.call("read", [])')).toBe(LONG_SECRET)
    const attachment =
      'fetch("https://preview.vedovud-attachment.localhost/letter").then(answer => answer.text())'
    // The handler allows this answer to be cached for an hour, so the browser would have a reason
    // to write it to the disk.
    expect(await page.evaluate(attachment)).toBe(SECRET)
    // Files are examined after the end, because the browser can still write while it closes.
    await runtime.close()

    // The pattern also yields folders, and an entry may vanish before it is examined; both are
    // left out.
    const files = globSync(join(userDataFolder, '**/*')).filter(path =>
      statSync(path, { throwIfNoEntry: false })?.isFile(),
    )
    // Shows that the browser did use this folder. Otherwise the search below would also succeed on
    // an empty one.
    expect(files).toContainEqual(expect.stringContaining('Cache'))
    expect(files.filter(file => readFileSync(file).includes(SECRET))).toEqual([])
  })
})
