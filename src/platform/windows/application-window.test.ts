/*
 * Drives application windows in a browser that `beforeAll` starts once and that all tests share.
 * `openWindow` gives most tests a fresh page, answers its https requests with `PAGE`, and writes
 * the window's events into a list of strings. The tests then act either through the window's own
 * methods or with protocol commands that take the part of the user or the desktop, and compare the
 * list, the page and the browser afterwards. Where a test needs a browser that behaves
 * differently, it wraps the page's protocol session before the window gets to see it. Waiting for
 * an event consumes the list, so waits must follow the order in which the events arrive.
 */
import sharp from 'sharp'
import { beforeAll, expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import { type Browser, startBrowser } from '../browser/start-browser.ts'
import { type LoopbackServer, startLoopbackServer } from '../content/loopback-server.ts'
import type { WindowSystem } from '../system/window-system.ts'
import type { MenuRequest, WindowEvents } from '../window-types.ts'
import { openApplicationWindow } from './application-window.ts'
import { createMessageBox } from './message-box.ts'
import { openPages, type Page, type Pages } from './pages.ts'
import { openWindowBounds } from './window-bounds.ts'

const ADDRESS = 'https://ui.test/'
/**
 * Another origin than `ADDRESS`, but with the same content: the request pattern below matches
 * both, and both are answered with `PAGE`.
 */
const EMBEDDED = 'https://embedded.test/'

/**
 * The link comes first, so that a click near the top left corner hits it. The key listener notes
 * `defaultPrevented` twice: as the page sees it, and from a timer, when all other listeners have
 * had their turn. "n false true" is thus a key that reached the page untouched and was cancelled
 * after it. `sortMail` logs before it loops, which tells a test that the page hangs from now on.
 */
const PAGE = `<!doctype html><title>Page</title><a href="${ADDRESS}other">link</a>
<div contenteditable>text</div>
<iframe sandbox srcdoc="<p>A message"></iframe>
<script>
  const keys = []
  addEventListener('keydown', event => {
    const { key, defaultPrevented } = event
    setTimeout(() => keys.push([key, defaultPrevented, event.defaultPrevented].join(' ')))
  })
  function sortMail() {
    console.log('begun')
    for (;;);
  }
</script>`

let browser: Browser
let pages: Pages
let loopback: LoopbackServer

// Windows of earlier tests can still be open in this browser, because not every test closes its
// own. A test must therefore not assume that its window is the only one.
beforeAll(async () => {
  process.env.VEDOVUD_HEADLESS = '1'
  browser = await startBrowser(temporaryFolder())
  afterUse(browser.close)
  pages = await openPages(browser)
  loopback = await startLoopbackServer(console)
  afterUse(loopback.close)
})

/**
 * `changePage` runs before anything has used the page, so the window, the `connect` below and the
 * returned helpers all go through the changed session. Without a `windowSystem` the option is
 * undefined.
 */
const openWindow = async (changePage = (page: Page) => page, windowSystem?: WindowSystem) => {
  const page = changePage(await pages.open())
  const window = await openApplicationWindow(
    {
      page: '/',
      title: 'Mail',
      size: { width: 800, height: 600 },
      place: { x: 20, y: 30 },
      pageScript: '',
      startValues: () => ({}),
    },
    {
      id: 1,
      browser: browser.session,
      page,
      windowSystem,
      allowsDeveloperTools: false,
      editing: { loopback, suggestWords: async word => (word === 'txet' ? ['text'] : []) },
      prepareFrame: async () => undefined,
      log: { ...console, debug: () => undefined },
      // Takes the place of the content server. The listener is there before requests are paused,
      // since a paused request that nobody answers would hang the page.
      async connect() {
        page.session.on('Fetch.requestPaused', ({ requestId }) => {
          const body = Buffer.from(PAGE).toString('base64')
          // The page may be gone or have moved on before the answer arrives. That failure is
          // ignored, or it would surface as an unhandled rejection in some unrelated test.
          page.session
            .send('Fetch.fulfillRequest', { requestId, responseCode: 200, body })
            .catch(() => undefined)
        })
        await page.session.send('Fetch.enable', { patterns: [{ urlPattern: 'https://*' }] })
        return {
          // The navigation is not awaited; `openWindow` learns of its end from the "loaded" event.
          begin: url => void page.session.send('Page.navigate', { url }),
          // The same address for each load, which is why tests expect `ADDRESS` again after a
          // reload.
          nextAddress: () => ADDRESS,
          push: () => undefined,
        }
      },
    },
  )
  // Each entry is the name followed by its details, such as "maximizeChanged true". Bounds are an
  // object and become "boundsChanged [object Object]", so their numbers have to be read from the
  // window.
  const events: string[] = []
  const names = [
    ...(['loaded', 'crashed', 'unresponsive', 'responsive', 'closeRequested', 'closed'] as const),
    ...(['maximizeChanged', 'minimizeChanged', 'boundsChanged', 'screenChanged'] as const),
  ]
  // Other events, such as `reloading`, `focusChanged` and `windowRequested`, are not recorded. An
  // empty list says nothing about them.
  for (const name of names) {
    window.on(name, (...details: WindowEvents[typeof name]) =>
      events.push([name, ...details.map(String)].join(' ')),
    )
  }
  // Removes the event together with everything before it. With "boundsChanged …", "maximizeChanged
  // true" and "closed" in the list, a wait for the second leaves only "closed", and a later wait
  // for the first would need a new one. The message shows the list as it was when the wait began.
  const waitForEvent = (event: string) =>
    waitFor(`"${event}" among ${JSON.stringify(events)}`, () => {
      const index = events.indexOf(event)
      if (index === -1) return false
      events.splice(0, index + 1)
      return true
    })
  // Evaluates in the page as if the user had just acted, because browsers let a page object to
  // being left only after the user has used it. Promises are awaited, so an expression that never
  // settles blocks the test.
  const run = async (expression: string): Promise<unknown> =>
    (
      await page.session.send('Runtime.evaluate', {
        expression,
        returnByValue: true,
        awaitPromise: true,
        userGesture: true,
      })
    ).result.value
  /** Adds a frame of another origin, and resolves when it has loaded. */
  const embed = async (style = '') => {
    // The listener comes before the frame is added, as the browser can report the new target
    // before the frame's load event. Targets at "about:" addresses are passed over: `PAGE` has a
    // `srcdoc` frame of its own.
    const attached = Promise.withResolvers<string>()
    page.session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      if (!targetInfo.url.startsWith('about:')) attached.resolve(sessionId)
    })
    // `onload` is the resolver of the promise in the script below, and becomes the frame's load
    // handler by its name. The style is pasted between single quotes and must not contain any.
    const attributes = `{ src: '${EMBEDDED}', style: '${style}', onload }`
    await run(`new Promise(onload =>
      document.body.append(Object.assign(document.createElement('iframe'), ${attributes})))`)
    return page.session.attached(await attached.promise)
  }
  // Uses up the first "loaded". When a test waits for "loaded" again, it means a further load.
  await waitForEvent('loaded')
  return { window, page, events, waitForEvent, run, embed }
}

test('a window reports that the size of its screen has changed', async () => {
  const { page, events, waitForEvent } = await openWindow()
  // Zero leaves a value as it is, so only the size of the screen changes and not that of the page.
  const size = { width: 0, height: 0, deviceScaleFactor: 0, mobile: false }
  const screen = { screenWidth: 1000, screenHeight: 700 }
  expect(events).not.toContain('screenChanged')
  await page.session.send('Emulation.setDeviceMetricsOverride', { ...size, ...screen })
  await waitForEvent('screenChanged')
})

// Both cases disturb only what the window hears from the browser. If it missed its first load,
// `openWindow` would never get past its wait for "loaded".
test.each<[string, (session: ProtocolSession) => Partial<ProtocolSession>]>([
  [
    'is late to say that it runs',
    session => {
      // Resolves with the load event of `ADDRESS`. The inner listener is added only after the
      // navigation there, so the load of the blank page before it does not count.
      const loaded = new Promise<void>(resolve =>
        session.on('Page.frameNavigated', ({ frame }) => {
          if (frame.url === ADDRESS) session.on('Page.loadEventFired', () => resolve())
        }),
      )
      return {
        // Holds back one answer until the page has already loaded. Whoever starts to listen for
        // the load only after this answer comes too late.
        async send(method, ...params) {
          const answer = await session.send(method, ...params)
          if (method === 'Runtime.runIfWaitingForDebugger') await loaded
          return answer
        },
      }
    },
  ],
  [
    'does not tell where it has gone',
    session => ({
      // Accepts the listener but never calls it, and returns a function that has nothing to
      // unsubscribe.
      on: (event, listener) => (event === 'Page.frameNavigated' ? () => {} : session.on(event, listener)),
    }),
  ],
])('the opener of a window is told of its first load, also when the browser %s', async (_, change) => {
  const { run } = await openWindow(({ session, targetId }) => ({
    session: { ...session, ...change(session) },
    targetId,
  }))
  // The document calls itself "Page"; "Mail" is the title from the window's options.
  expect(await run('document.title')).toBe('Mail')
})

test('a window has its size, place and title, and returns to them', async () => {
  const { window, waitForEvent, run } = await openWindow()
  const first = { x: 20, y: 30, width: 800, height: 600 }
  expect([window.getBounds(), await run('document.title')]).toEqual([first, 'Mail'])

  await window.maximize()
  await waitForEvent('maximizeChanged true')
  expect([window.isMaximized(), window.getNormalBounds()]).toEqual([true, first])
  const maximized = window.getBounds()
  // Full screen is a state on top of the maximised one: the window still counts as maximised and
  // keeps its normal bounds, and leaving full screen leads back to the maximised size.
  await window.toggleFullScreen()
  expect([window.isMaximized(), window.getNormalBounds()]).toEqual([true, first])
  await window.toggleFullScreen()
  expect(window.getBounds()).toEqual(maximized)
  await window.restore()
  await waitForEvent('maximizeChanged false')
  expect(window.getBounds()).toEqual(first)
  await window.toggleFullScreen()
  await window.minimize()
  await waitForEvent('minimizeChanged true')
  await window.restore()
  await waitForEvent('minimizeChanged false')
  await window.maximize()
  await waitForEvent('maximizeChanged true')
  // A hidden window is reported as minimised, yet it must remember that it was maximised.
  await window.hide()
  await waitForEvent('minimizeChanged true')
  // The application may quit now, and stores the bounds.
  expect([window.isMaximized(), window.getNormalBounds()]).toEqual([true, first])
  await window.show()
  expect([window.isMinimized(), window.isMaximized()]).toEqual([false, true])
  // A maximised window has no width of its own to change, so this ends the maximised state. The
  // values not given come from the normal bounds: the result is 500 by 600 at 20, 30.
  await window.setBounds({ width: 500 })
  await waitForEvent('maximizeChanged false')
  expect(window.getBounds()).toEqual({ ...first, width: 500 })
  await window.close()
})

// The first case is a change that the window has to undo, the second one that it has to respect.
test.each([
  ['gets its size back if the desktop has changed it', { width: 500 }, { width: 800 }],
  ['stays maximised if its user has done that', { windowState: 'maximized' }, { windowState: 'maximized' }],
] as const)('a window on Wayland %s before the page has loaded', async (_, change, expected) => {
  const { page } = await openWindow(
    ({ session, targetId }) => ({
      session: {
        ...session,
        // The command to navigate marks the last moment before the page loads. The change goes
        // through the browser's session, so the window does not see it as a command of its own.
        async send(method, ...params) {
          if (method === 'Page.navigate') {
            const { windowId } = await browser.session.send('Browser.getWindowForTarget', { targetId })
            await browser.session.send('Browser.setWindowBounds', { windowId, bounds: change })
          }
          return session.send(method, ...params)
        },
      },
      targetId,
    }),
    'wayland',
  )
  // Asks the browser instead of the window, whose own record could differ. Polling is needed
  // because the correction may come after the load.
  const readBounds = async () =>
    (await browser.session.send('Browser.getWindowForTarget', { targetId: page.targetId })).bounds
  await expect.poll(readBounds).toMatchObject(expected)
})

test('a window on Wayland counts as minimised until its user has restored it', async () => {
  let reportsFocus = false
  const { window, events, waitForEvent } = await openWindow(
    ({ session, targetId }) => ({
      session: {
        ...session,
        // The flag is read whenever an event arrives, not when the listener is added. Flipping it
        // later therefore opens the way for listeners that the window added at its start.
        on: (event, listener) =>
          session.on(event, (...details) => {
            if (reportsFocus || event !== 'Runtime.bindingCalled') listener(...details)
          }),
      },
      targetId,
    }),
    'wayland',
  )
  await window.hide()
  await waitForEvent('minimizeChanged true')
  await window.show()
  // `show` has resolved, but no binding call has come through from the page, so the window neither
  // changes its state nor reports anything.
  expect([window.isMinimized(), events]).toEqual([true, []])
  reportsFocus = true
  await window.setBounds({ width: 500 })
  await waitForEvent('minimizeChanged false')
  expect(window.isMinimized()).toBe(false)
})

test('a window can take a picture of its page, unless it is hidden', async () => {
  const { window, run } = await openWindow()
  await run('document.body.style.background = "rgb(1, 120, 3)"')
  // A picture shows what was drawn last. The second frame begins when the first has been drawn.
  await run('new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(() => drawn())))')
  const size = await run('[innerWidth, innerHeight]')
  const capture = async (largestWidth: number) => {
    const picture = await window.capturePage({ largestWidth, quality: 80 })
    const { data, info } = await sharp(picture).raw().toBuffer({ resolveWithObject: true })
    // The last three bytes are the pixel in the bottom right corner, as a JPEG has three channels
    // and no transparency. The colour gives 120 - 1 = 119, which leaves some room for compression,
    // while white gives 0. The defaults make an empty picture fail with -255.
    const [red = 255, green = 0] = data.subarray(-3)
    expect(green - red).toBeGreaterThan(100)
    return [info.width, info.height]
  }
  // On a busy machine a picture from before can come first: of the white page, then of the larger size.
  await expect.poll(() => capture(1280)).toEqual(size)
  // The window is 800 wide, so 1280 left the picture at the page's own size and 400 scales it
  // down. The height follows from the proportions and is left open.
  await expect.poll(() => capture(400)).toEqual([400, expect.any(Number)])
  await window.minimize()
  await expect(window.capturePage({ largestWidth: 400, quality: 80 })).rejects.toThrow('drawn nothing')
  await window.close()
})

test('a window that must not close reports a press of its close button, and no other way of leaving the page', async () => {
  const { window, page, events, waitForEvent, run, embed } = await openWindow()
  // The page's objection, and its answer after a dialog, reach the browser a moment late, and there is no event for it.
  const settle = () => run('new Promise(resolve => setTimeout(resolve, 200))')
  window.holdClose(true)
  await settle()
  // This protocol command asks the page for its objection as the close button does, so it serves
  // as the press throughout the test.
  await page.session.send('Page.close')
  await waitForEvent('closeRequested')

  // The middle button opens a link in a page of its own.
  const press = { x: 15, y: 15, button: 'middle', clickCount: 1 } as const
  await page.session.send('Input.dispatchMouseEvent', { ...press, type: 'mousePressed' })
  await page.session.send('Input.dispatchMouseEvent', { ...press, type: 'mouseReleased' })
  await settle()
  await page.session.send('Page.close')
  await waitForEvent('closeRequested')

  await window.reload()
  await waitForEvent('loaded')
  await settle()
  // The frame is added only now, because the reload above has discarded the page's earlier
  // content.
  const embedded = await embed()
  // Without a user's gesture the browser does not let a frame of another origin navigate the whole
  // window.
  const leaveFromFrame = { expression: `top.location = '${ADDRESS}other'`, userGesture: true }
  const waysOut = {
    link: () => run('document.querySelector("a").click()'),
    reload: () => page.session.send('Page.reload'),
    'frame of another origin': () => embedded.send('Runtime.evaluate', leaveFromFrame),
  }
  for (const [name, leave] of Object.entries(waysOut)) {
    await settle()
    // Starts to listen before the attempt to leave, since the dialog may be closed before `leave`
    // has its answer.
    const refused = new Promise(resolve => page.session.on('Page.javascriptDialogClosed', resolve))
    await Promise.all([leave(), refused])
    // A refused way out leaves the page where it was and must not look like a press of the close
    // button, hence the empty list. The press that follows shows that the objection is still in
    // force.
    expect([await run('location.href'), events], name).toEqual([ADDRESS, []])
    await settle()
    await page.session.send('Page.close')
    await waitForEvent('closeRequested')
  }

  window.holdClose(false)
  // The page now objects by itself. Once `holdClose` is off, that must not keep the window open.
  await run('onbeforeunload = event => event.preventDefault()')
  await settle()
  await page.session.send('Page.close')
  await waitForEvent('closed')
  expect(window.isClosed()).toBe(true)
  // On a closed window these calls have to resolve; a single rejection would fail the test.
  await Promise.all([window.focus(), window.reload(), window.close()])
})

test('whoever listens only when the window has closed is told all the same', async () => {
  const { window } = await openWindow()
  await window.close()
  let isTold = false
  window.on('closed', () => {
    isTold = true
  })
  // The listener may be called after `on` has returned, so the test polls.
  await expect.poll(() => isTold).toBe(true)
})

test('a window that has navigated to a blank page loads its own page again', async () => {
  const { events, waitForEvent, run } = await openWindow()
  await run('void (location.href = "about:blank")')
  await waitForEvent('loaded')
  expect([await run('location.href'), events]).toEqual([ADDRESS, []])
})

test('a page in a frame may open dialogs, but not endlessly', async () => {
  const { page, run, embed } = await openWindow()
  const embedded = await embed()
  const answers: boolean[] = []
  page.session.on('Page.javascriptDialogClosed', ({ result }) => answers.push(result))
  const asked = new Promise(resolve => page.session.on('Page.javascriptDialogOpening', resolve))
  // The timer lets the command return before the loop begins. Run directly, the loop would hold
  // back the command's own answer.
  await embedded.send('Runtime.evaluate', { expression: 'setTimeout(() => { for (;;) confirm("Again?") })' })
  await asked
  await page.session.send('Page.handleJavaScriptDialog', { accept: true })
  // This is answered only when no script runs there any more.
  await embedded.send('Runtime.evaluate', { expression: '0' })
  // The first dialog was accepted by the test, the second was answered with "no" without its help.
  // A refusal alone does not end `for (;;)`, so the frame's script must have been stopped, while
  // the page around it still works.
  expect([answers[0], answers[1], await run('document.title')]).toEqual([true, false, 'Mail'])
})

test('a window closes although its page hangs and objects', async () => {
  const { window, run } = await openWindow()
  await run('onbeforeunload = event => event.preventDefault()')
  // Not awaited, because a loop without end gives no answer. The command fails when the window
  // closes, and that is expected.
  run('for (;;);').catch(() => undefined)
  await window.close()
  expect(window.isClosed()).toBe(true)
})

test('a page that hangs reports its call stack, still lets the close button work, and can be loaded again', async () => {
  const { window, page, events, waitForEvent, run } = await openWindow()
  // A second window, to show at the end that the hanging one has not held it up.
  const other = await openWindow()
  expect(await window.readCallStack()).toBeUndefined()
  window.holdClose(true)
  const begun = new Promise(resolve => page.session.on('Runtime.consoleAPICalled', resolve))
  await run('setTimeout(sortMail)')
  await begun
  // The pattern spans the whole text and fits one line only: a timer called `sortMail`, so no
  // other function stands below it.
  expect(await window.readCallStack()).toMatch(/^ +at sortMail \(https:.*:\d+:\d+\)$/)

  page.session.send('Page.close').catch(() => undefined)
  await waitForEvent('closeRequested')
  await window.reload()
  await waitForEvent('loaded')
  expect([events, await run('document.title'), await other.run('1')]).toEqual([[], 'Mail', 1])
  await Promise.all([window.close(), other.window.close()])
})

test('the normal state between two others is not reported', async () => {
  const { page } = await openWindow()
  const heard: boolean[] = []
  // Opens the bounds directly, without a window's events in between, to hear each report about the
  // maximised state.
  const bounds = await openWindowBounds(browser.session, page.targetId, {
    boundsChanged: () => undefined,
    minimizeChanged: () => undefined,
    maximizeChanged: isMaximized => heard.push(isMaximized),
  })
  await bounds.setState('maximized')
  await bounds.toggleFullScreen()
  // `refresh` runs alongside the change, so it can read the state while the window is on its way
  // from full screen to minimised.
  await Promise.all([bounds.setState('minimized'), bounds.refresh()])
  await Promise.all([bounds.bringBack(), bounds.refresh()])
  // If the state in between were reported, the list would read true, false, true.
  expect([bounds.state(), heard]).toEqual(['maximized', [true]])
})

test('a page whose process has ended can be loaded again in its window', async () => {
  const { window, page, events, waitForEvent, run } = await openWindow()
  page.session.send('Page.crash').catch(() => undefined)
  // The event carries a reason and an exit code that differ between systems, so only its beginning
  // is compared; `waitForEvent` needs the whole text.
  await waitFor('the crash', () => events.some(event => event.startsWith('crashed')))
  await window.reload()
  await waitForEvent('loaded')
  expect(await run('document.title')).toBe('Mail')
  await window.close()
})

test('the page receives every key first, and the browser’s own shortcuts do nothing', async () => {
  const { window, page, run } = await openWindow()
  const press = async (key: string, modifiers: number) => {
    // Letters have the code of their capital, such as 78 for "n". The two named keys would yield
    // the code of their first letter and are looked up instead.
    const windowsVirtualKeyCode = { F5: 116, Delete: 46 }[key] ?? key.toUpperCase().charCodeAt(0)
    await page.session.send('Input.dispatchKeyEvent', {
      type: 'rawKeyDown',
      key,
      modifiers,
      windowsVirtualKeyCode,
    })
  }
  // Modifiers are bits of one number in the protocol, so control with shift is 2 + 8 = 10.
  const control = 2
  const shift = 8
  for (const key of ['n', 'w', 't', 'p', 'u', 'c']) await press(key, control)
  await press('F5', 0)
  await run('document.querySelector("div").focus()')
  await press('u', control)
  await press('Delete', control)
  await press('Delete', control + shift)
  // Gives false until all ten keys are noted, six letters, F5 and three in the text field, because
  // the page writes them down from timers.
  const keys = () => run('keys.length === 10 && keys')
  // The second word is false throughout: no key was cancelled before the page heard it. Control
  // with "u" is cancelled on the page but not in the text field, where it may serve editing, and
  // control with "c" is left alone in both senses.
  expect(await waitFor('the keys', keys)).toEqual([
    ...['n', 'w', 't', 'p', 'u'].map(key => `${key} false true`),
    'c false false',
    'F5 false true',
    'u false false',
    'Delete false false',
    'Delete false true',
  ])
  await window.close()
})

test('a message box over the page gets keys that the page would otherwise use', async () => {
  const { window, page, run } = await openWindow()
  // Capturing on the window object comes before the listeners of elements, so a message box that
  // only listened within itself would find each key already cancelled.
  await run('void addEventListener("keydown", event => event.preventDefault(), { capture: true })')
  const ask = createMessageBox(() => page)
  const answer = ask({ kind: 'question', title: 'Try again?', buttons: ['Yes', 'No'] })
  // The box is the last child of the root element and lives in a shadow root. A key sent before
  // one of its elements has the focus would go to the page.
  await waitFor('the question', () =>
    run('Boolean(document.documentElement.lastElementChild.shadowRoot?.activeElement)'),
  )
  // The text "\r" makes the browser treat the key as typed, which is what presses the focused
  // button, here "Yes" with index 0.
  const enter = { key: 'Enter', text: '\r', windowsVirtualKeyCode: 13 }
  await page.session.send('Input.dispatchKeyEvent', { type: 'keyDown', ...enter })
  expect(await answer).toEqual({ button: 0, checked: false })
  await window.close()
})

test('a text field in a frame of another origin can request its menu too', async () => {
  const { window, page, embed } = await openWindow()
  const requests: MenuRequest[] = []
  window.on('menuRequested', request => requests.push(request))
  const embedded = await embed('position: fixed; left: 100px; top: 50px; border: 0')
  // The embedded page begins with a link, and its text field stands below.
  const place = { x: 110, y: 85 }
  // Until the browser has drawn a new frame, mouse events go to what lies below it.
  await waitFor('the text field to feel the mouse', async () => {
    // The move is repeated with each attempt, since one that was sent too early has gone to the
    // page below and is not delivered again.
    await page.session.send('Input.dispatchMouseEvent', { ...place, type: 'mouseMoved' })
    const expression = 'document.querySelector("div").matches(":hover")'
    return (await embedded.send('Runtime.evaluate', { expression })).result.value
  })
  const press = { ...place, button: 'right', clickCount: 1 } as const
  await page.session.send('Input.dispatchMouseEvent', { ...press, type: 'mousePressed' })
  await page.session.send('Input.dispatchMouseEvent', { ...press, type: 'mouseReleased' })
  const [request] = await waitFor('the request', () => requests.length > 0 && requests)
  // The place is given in the window's page, 110 and 85, and not in the frame, where the same
  // point is 10 and 35.
  expect(request).toMatchObject({ place, isEditable: true })
  // The focus is inside the frame, so the commands have to be accepted there; a rejection fails
  // the test.
  await window.edit('selectAll')
  await window.edit('cut')
  await window.close()
})

test.each([
  [
    'worker',
    `new Promise(resolve => {
      new Worker('data:text/javascript,postMessage("ready")').onmessage = ({ data }) => resolve(data)
    })`,
  ],
  ['sound worklet', `new AudioContext().audioWorklet.addModule('data:text/javascript,').then(() => 'ready')`],
])('a %s of the page runs while no other client is connected', async (_, start) => {
  // A worker or worklet that stayed paused at its start would never answer, and `run` would wait
  // for it without end.
  const { window, run } = await openWindow()
  expect(await run(start)).toBe('ready')
  await window.close()
})

test('a page that the application did not open is closed', async () => {
  // Created by a direct command to the browser and not through `pages.open`, so nobody has asked
  // for this page.
  const { targetId } = await browser.session.send('Target.createTarget', { url: 'about:blank' })
  await waitFor('the page to close', async () => {
    const { targetInfos } = await browser.session.send('Target.getTargets')
    return targetInfos.every(target => target.targetId !== targetId)
  })
})
