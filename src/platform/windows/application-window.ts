import { EventEmitter } from 'node:events'
import type { Protocol } from 'devtools-protocol'
import type { Log } from '#shared/types/log.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import { type EditingServices, openPageEditing } from '../editing/page-editing.ts'
import type { WindowSystem } from '../system/window-system.ts'
import type { PlatformWindow, ThemeSource, WindowEvents, WindowOptions } from '../window-types.ts'
import { capturePage } from './capture-page.ts'
import { holdCloseRequests } from './close-requests.ts'
import { limitFrameDialogs } from './frame-dialogs.ts'
import { guardFrames, type PrepareFrame } from './frame-guard.ts'
import { watchForHangs } from './hang-watch.ts'
import type { NativeWindow, Size } from './native-window.ts'
import type { Page } from './pages.ts'
import { pickFile } from './pick-file.ts'
import { openWindowBounds } from './window-bounds.ts'
import { drawPageIcon } from './window-icon.ts'
import { createWindowVisibility } from './window-visibility.ts'
import { type WindowState, watchWindow } from './window-watch.ts'

/** Connects a window's page to the application: to its files and its calls. */
export type PageConnection = Readonly<{
  /** Starts the first load: the window waits for an address. */
  begin(address: string): void
  /** Called before each load. */
  nextAddress(): string
  push(channel: string, payload: unknown): void
}>

export type WindowParts = Readonly<{
  id: number
  browser: ProtocolSession
  page: Page
  native?: NativeWindow | undefined
  windowSystem: WindowSystem
  allowsDeveloperTools: boolean
  editing: EditingServices
  prepareFrame: PrepareFrame
  log: Log
  connect: (window: PlatformWindow) => Promise<PageConnection>
}>

/** Opens a window. It exists when this resolves; its page begins to load only then, so that listeners miss no event. */
export const openApplicationWindow = async (
  options: WindowOptions,
  parts: WindowParts,
): Promise<PlatformWindow> => {
  const { id, browser, native, allowsDeveloperTools, log, connect } = parts
  const { session: page, targetId } = parts.page
  const isOnWayland = parts.windowSystem === 'wayland'
  const events = new EventEmitter<WindowEvents>()
  let { title } = options
  let isClosed = false
  let isClosing = false
  let hasFocus = false
  let screenSize: string | undefined
  let showsPage = false
  let isReplacingPage = false
  let hadFocusAtCrash = false
  /** Whether the window may still be minimised, although the browser takes it for restored. */
  let isLeftMinimized = false

  /** Runs a command and ignores its failure: a window that closes meanwhile is no error of the caller. */
  const attempt = async (task: Promise<unknown>): Promise<void> => {
    try {
      await task
    } catch (error) {
      log.debug('[Window] not done', { id, reason: error })
    }
  }

  const bounds = await openWindowBounds(browser, targetId, {
    boundsChanged: rectangle => events.emit('boundsChanged', rectangle),
    maximizeChanged: isMaximized => events.emit('maximizeChanged', isMaximized),
    minimizeChanged: isMinimized => {
      // The browser gives the focus back to the window, but not to its page.
      if (!isMinimized) void attempt(focus())
      if (!isLeftMinimized) events.emit('minimizeChanged', isMinimized)
    },
  })
  const closeRequests = holdCloseRequests({ session: page, targetId }, () => events.emit('closeRequested'))
  limitFrameDialogs(parts.page)

  const writeTitle = () =>
    attempt(page.send('Runtime.evaluate', { expression: `document.title = ${JSON.stringify(title)}` }))

  const reload = async (): Promise<void> => {
    isReplacingPage = true
    events.emit('reloading')
    try {
      await hangs.makeWay()
      const url = connection.nextAddress()
      const { errorText } = await closeRequests.letLeave(() => page.send('Page.navigate', { url }))
      if (!errorText) return
      events.emit('loadFailed', errorText)
      void attempt(visibility.showAfterLoad())
    } finally {
      isReplacingPage = false
    }
  }

  const close = async (): Promise<void> => {
    isClosing = true
    await browser.send('Target.closeTarget', { targetId })
    await page.ended
  }

  const focus = () => browser.send('Target.activateTarget', { targetId })
  const maximizesAtFirstShow = options.maximized === true
  const visibility = createWindowVisibility({ page, bounds, native, focus, maximizesAtFirstShow })

  const window: PlatformWindow = {
    id,
    desktopHandle: native?.desktopHandle ?? '',
    isClosed: () => isClosed,
    show() {
      // A Wayland desktop restores no window for a program, and only the focus shows that the user has done it.
      isLeftMinimized ||= isOnWayland && bounds.state() === 'minimized'
      return attempt(visibility.show())
    },
    hide: () => attempt(visibility.hide()),
    focus: () => attempt(focus()),
    minimize: () => attempt(bounds.setState('minimized')),
    maximize: () => attempt(bounds.setState('maximized')),
    restore: () => attempt(bounds.setState('normal')),
    toggleFullScreen: () => attempt(bounds.toggleFullScreen()),
    isMaximized: bounds.isMaximized,
    isMinimized: () => isLeftMinimized || bounds.state() === 'minimized',
    // The page of a minimised window may not have reported yet that it has lost the focus.
    isFocused: () => !isClosed && hasFocus && bounds.state() !== 'minimized',
    getBounds: bounds.current,
    getNormalBounds: bounds.normal,
    setBounds: wanted => attempt(bounds.place(wanted)),
    setMinimumSize: async size => native && attempt(limitSize(browser, native, size)),
    setTitle(text) {
      title = text
      return writeTitle()
    },
    setBackgroundColor(color) {
      native?.setBackgroundColor(color)
      return attempt(paintBackground(page, color))
    },
    setThemeSource: source => attempt(applyThemeSource(page, source)),
    reload: () => attempt(reload()),
    close: () => attempt(closeRequests.letLeave(close)),
    holdClose: closeRequests.hold,
    readCallStack: () => hangs.readCallStack(),
    capturePage: options => capturePage(page, options),
    edit: command => attempt(editing.edit(command)),
    writeClipboard: content => editing.writeClipboard(content),
    pickFile: extensions => pickFile(parts.page, extensions),
    callGlobal: (name, ...args) => editing.callGlobal(name, args),
    push: (channel, payload) => connection.push(channel, payload),
    on(name, listener) {
      events.on(name, listener as never)
      // A window may close before its opener can listen.
      if (name === 'closed' && isClosed) queueMicrotask(listener as () => void)
      return () => void events.off(name, listener as never)
    },
  }

  const stopWatchingCrashes = browser.on('Target.targetCrashed', crash => {
    if (crash.targetId !== targetId) return
    hadFocusAtCrash = hasFocus
    if (!isReplacingPage) events.emit('crashed', crash.status, crash.errorCode)
  })
  void page.ended.then(() => {
    isClosed = true
    stopWatchingCrashes()
    events.emit('closed')
  })
  page.on('Page.windowOpen', ({ url }) => events.emit('windowRequested', url))
  page.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== targetId) return
    const hasShownPage = showsPage
    // This excludes the blank first page and the browser's own error page.
    showsPage = frame.url.startsWith('https:')
    // The browser lets every page go to "about:blank" without asking.
    if (hasShownPage && !showsPage && !isReplacingPage) void attempt(reload())
  })
  const handleLoad = (): void => {
    void writeTitle()
    void attempt(visibility.showAfterLoad())
    // The browser does not give the focus to the page that follows a crashed one.
    if (hadFocusAtCrash) void attempt(page.send('Page.bringToFront'))
    hadFocusAtCrash = false
    if (native) void attempt(sharpenIcon(page, native))
    events.emit('loaded')
  }
  const handleUnreportedPage = async (): Promise<void> => {
    // The answer may come from the next page, which has then reported itself.
    if (!(await hasLoadedPage(page)) || showsPage) return
    showsPage = true
    handleLoad()
  }
  page.on('Page.loadEventFired', () => {
    if (showsPage) handleLoad()
    // Sometimes the browser does not report a navigation that gives the page another process.
    else void attempt(handleUnreportedPage())
  })

  const watch = (now: WindowState): void => {
    const hasOtherScreen = screenSize !== undefined && now.screenSize !== screenSize
    const handleChange = (): void => {
      if (hasOtherScreen) events.emit('screenChanged')
      if (!isLeftMinimized || !now.hasFocus) return
      isLeftMinimized = false
      events.emit('minimizeChanged', false)
    }
    void attempt(bounds.refresh().then(handleChange))
    if (now.hasFocus !== hasFocus) events.emit('focusChanged', now.hasFocus)
    hasFocus = now.hasFocus
    screenSize = now.screenSize
  }
  const applyStartBounds = async (): Promise<void> => {
    await bounds.place({ ...options.size, ...options.place })
    if (options.maximized && !native) await bounds.setState('maximized')
  }
  // A Wayland desktop may still be answering the browser's own first size, and undo ours. If the user has
  // maximised or minimised the window meanwhile, it stays so.
  if (isOnWayland)
    events.once('loaded', () => bounds.state() === 'normal' && void attempt(applyStartBounds()))
  if (options.parent?.desktopHandle) native?.setParent(options.parent.desktopHandle)
  const [connection, editing, hangs] = await Promise.all([
    connect(window),
    openPageEditing(parts.page, parts.editing, request => events.emit('menuRequested', request)),
    watchForHangs(page, {
      unresponsive: () => events.emit('unresponsive'),
      responsive: () => events.emit('responsive'),
      isClosing: () => isClosing,
    }),
    guardFrames(page, { allowsDeveloperTools }, parts.prepareFrame),
    watchWindow(page, watch),
    paintBackground(page, options.backgroundColor),
    applyThemeSource(page, options.themeSource),
    applyStartBounds(),
    native && options.minimumSize && limitSize(browser, native, options.minimumSize),
  ])
  // Not awaited: the answer may come only after the next page has loaded, and that load would be missed.
  void attempt(page.send('Runtime.runIfWaitingForDebugger'))
  // The first formatter for dates or numbers takes a process some 25 ms. Until the page comes, this process is idle.
  void attempt(page.send('Runtime.evaluate', { expression: 'void new Intl.DateTimeFormat()' }))
  connection.begin(connection.nextAddress())
  return window
}

const hasLoadedPage = async (page: ProtocolSession): Promise<boolean> => {
  const expression = `document.readyState === 'complete' && location.protocol === 'https:'`
  return (await page.send('Runtime.evaluate', { expression })).result.value === true
}

/** Sets the colour behind the page, in the form `#rrggbb`. */
const paintBackground = async (page: ProtocolSession, color: string | undefined): Promise<void> => {
  if (!color) return
  const [r = 0, g = 0, b = 0] = Buffer.from(color.slice(1), 'hex')
  const rgb: Protocol.DOM.RGBA = { r, g, b }
  await page.send('Emulation.setDefaultBackgroundColorOverride', { color: rgb })
}

const applyThemeSource = (page: ProtocolSession, source: ThemeSource | undefined): Promise<void> =>
  page.send('Emulation.setEmulatedMedia', {
    features: [{ name: 'prefers-color-scheme', value: source === 'dark' ? 'dark' : '' }],
  })

const sharpenIcon = async (page: ProtocolSession, native: NativeWindow): Promise<void> => {
  const pictures = await drawPageIcon(page)
  if (pictures.length > 0) native.setIcon(pictures)
}

const limitSize = async (browser: ProtocolSession, native: NativeWindow, size: Size): Promise<void> => {
  // On X11 all screens have the same scale.
  const { screenInfos } = await browser.send('Emulation.getScreenInfos')
  const scale = screenInfos[0]?.devicePixelRatio ?? 1
  await native.setMinimumSize({
    width: Math.round(size.width * scale),
    height: Math.round(size.height * scale),
  })
}
