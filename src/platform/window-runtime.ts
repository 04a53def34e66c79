import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { type BrowserLaunch, launchBrowser } from './browser/launch-browser.ts'
import { openWebSession } from './browser/web-session.ts'
import { createContent } from './content/attach-content.ts'
import { openSpelling } from './editing/spelling.ts'
import { attachPageCalls } from './page-calls/attach-page-calls.ts'
import { createPrintDocument } from './printing/print-window.ts'
import { createPrintableLoader } from './printing/printable-document.ts'
import { createPdfRenderer } from './printing/render-pdf.ts'
import type { WindowRuntime, WindowRuntimeOptions } from './runtime-types.ts'
import { findWindowSystem } from './system/window-system.ts'
import type { PlatformWindow } from './window-types.ts'
import { openApplicationWindow } from './windows/application-window.ts'
import { createMessageBox } from './windows/message-box.ts'
import { openNativeWindows } from './windows/open-native-windows.ts'
import { openPages, type Page } from './windows/pages.ts'
import { WindowClosedError } from './windows/window-closed-error.ts'

const CLOSE_LIMIT_MS = 3000

/** Starts the browser that draws the windows, or takes over one that was launched earlier. No window is open yet. */
export const openWindowRuntime = async (
  options: WindowRuntimeOptions,
  launch: BrowserLaunch = launchBrowser(options.userDataFolder, { log: options.log }),
): Promise<WindowRuntime> => {
  const { calls, allowsDeveloperTools = false, log } = options
  // The browser does not report its own suggestions.
  const spelling = launch.checksOnlyEnglish ? openSpelling(log) : undefined
  const events = new EventEmitter<{ lost: [reason: string] }>()
  const windows = new Map<PlatformWindow, Page>()
  let lastId = 0
  let isClosing = false

  const [browser, content] = await Promise.all([launch.browser, createContent(options)])
  // Evaluated at once, before the windows report that they are closed: the application may quit in response.
  const isLost = browser.session.ended.then(() => !isClosing)
  void browser.ended.then(async reason => {
    if (await isLost) events.emit('lost', reason)
  })
  const opening = Promise.all([
    openPages(browser, { allowsDeveloperTools }),
    openNativeWindows(browser.session, log),
    content.start(browser.session),
  ])
  const openEmptyWindow = async () => {
    const [pages, nativeWindows] = await opening
    const beginning = content.expectWindow()
    return { beginning, ...(await nativeWindows.catchWindow(() => pages.open(beginning.address))) }
  }
  // Every application begins with a window, so the browser creates it while the rest gets ready.
  let firstWindow: ReturnType<typeof openEmptyWindow> | undefined = openEmptyWindow()
  // A caller that awaits it later still gets the failure.
  firstWindow.catch(() => undefined)
  const [[pages, nativeWindows]] = await Promise.all([
    opening,
    // Downloads go into the user's folder, and never replace a file there, as "allow" would. Without this setting the
    // browser saves one file for each page, and refuses all others.
    browser.session.send('Browser.setDownloadBehavior', { behavior: 'default' }),
  ])
  const load = createPrintableLoader(Object.keys(options.schemes))
  const pdfRenderer = createPdfRenderer({
    load,
    serve: content.start,
    folder: join(options.userDataFolder, 'printing'),
  })

  return {
    hasSystemFrame: true,
    browserVersion: browser.version,
    webSession: openWebSession(browser.session, content.embeddedPages),
    showMessageBox: createMessageBox(parent => (parent && windows.get(parent)) ?? [...windows.values()][0]),
    renderPdf: pdfRenderer.render,
    print: createPrintDocument({ browser: browser.session, pages, nativeWindows, load }),
    async openWindow(windowOptions) {
      const emptyWindow = firstWindow ?? openEmptyWindow()
      firstWindow = undefined
      const { beginning, opened: page, native } = await emptyWindow
      if (windowOptions.backgroundColor) native?.setBackgroundColor(windowOptions.backgroundColor)
      const window = await openApplicationWindow(windowOptions, {
        id: ++lastId,
        browser: browser.session,
        page,
        native,
        windowSystem: await findWindowSystem(),
        allowsDeveloperTools,
        editing: {
          loopback: content.loopback,
          suggestWords: async word => (await spelling?.suggest(word)) ?? [],
        },
        prepareFrame: content.embeddedPages.attach,
        log,
        async connect(caller) {
          const [documents, pageCalls] = await Promise.all([
            content.attach(page.session, page.targetId),
            attachPageCalls(page.session, {
              pageScript: windowOptions.pageScript,
              startValues: windowOptions.startValues,
              call: (channel, args) => calls.call(caller, channel, args),
              send: (channel, args) => calls.send(caller, channel, args),
              loopback: content.loopback,
              log,
            }),
          ])
          return {
            begin: beginning.leadTo,
            nextAddress: () => documents.admit(windowOptions.page, pageCalls.beginLoad()),
            push: pageCalls.push,
          }
        },
      }).catch(async (error: Error) => {
        throw (await endsWithinLimit(page)) ? new WindowClosedError(error.message) : error
      })
      windows.set(window, page)
      window.on('closed', () => windows.delete(window))
      return window
    },
    windows: () => [...windows.keys()],
    onLost(listener) {
      events.on('lost', listener)
      return () => void events.off('lost', listener)
    },
    onProcessEnded: launch.onProcessEnded,
    async close() {
      isClosing = true
      await Promise.all([browser.close(), pdfRenderer.close()])
      nativeWindows.close()
      await Promise.all([content.close(), spelling?.close()])
    },
  }
}

/** Whether the page ends soon. A command to a window that is closing fails a moment before its end is known. */
const endsWithinLimit = ({ session }: Page): Promise<boolean> =>
  Promise.race([session.ended.then(() => true), delay(CLOSE_LIMIT_MS, false, { ref: false })])
