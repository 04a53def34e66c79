import { setTimeout as delay } from 'node:timers/promises'
import type { ProtocolSession } from '../browser/protocol.ts'
import type { Browser } from '../browser/start-browser.ts'

/** The page of a window. It is paused before its first script until it is told to run. */
export type Page = Readonly<{ session: ProtocolSession; targetId: string }>

export type Pages = Readonly<{
  /** Opens a window with an empty page, or with this address, which no other window has. */
  open(address?: string): Promise<Page>
}>

/**
 * The address of an empty page. The browser remembers a window's place and size by its first address, so all have the
 * same but for its end.
 */
const EMPTY_PAGE = 'data:text/html,<title>Vedovud</title>'

/** How long to wait for a page's first request. A page without an address of its own never makes one. */
const FIRST_REQUEST_MS = 500

/** The address of the preview that lies over a page that is printed. */
export const PRINT_PREVIEW_ADDRESS = 'chrome://print/'

/** Opens windows. A page that was not requested here, such as a browser window that some key has opened, is closed. */
export const openPages = async (browser: Browser, { allowsDeveloperTools = false } = {}): Promise<Pages> => {
  const expected = new Map<string, (page: Page) => void>()
  let lastNumber = 0
  const closePage = (targetId: string) =>
    void browser.session.send('Target.closeTarget', { targetId }).catch(() => undefined)

  /**
   * Lets an unwanted page run until its first request has been refused. Closed earlier, it could still send the request,
   * and a link that works only once would be used up. Closed while paused, it could leave the frame that had opened it
   * paused for ever, as both can share a process.
   */
  const refuse = async (page: ProtocolSession): Promise<void> => {
    const { promise: refused, resolve } = Promise.withResolvers<void>()
    page.on('Fetch.requestPaused', ({ requestId }) => {
      const failed = page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      void failed.catch(() => undefined).then(resolve)
    })
    for (const operation of ['Fetch.enable', 'Runtime.runIfWaitingForDebugger'] as const)
      page.send(operation).catch(() => undefined)
    await Promise.race([refused, delay(FIRST_REQUEST_MS)])
  }

  browser.session.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, type, url } }) => {
    if (type !== 'page' || url === PRINT_PREVIEW_ADDRESS) return
    const take = expected.get(url)
    const page = browser.session.attached(sessionId)
    if (take) take({ session: page, targetId })
    else void refuse(page).then(() => closePage(targetId))
  })
  // Developer tools can be opened from the menu of a text field. They begin as a target of no kind, and get their
  // address later.
  browser.session.on('Target.targetInfoChanged', ({ targetInfo: { targetId, url } }) => {
    if (url.startsWith('devtools:') && !allowsDeveloperTools) closePage(targetId)
  })
  await Promise.all([
    browser.session.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    }),
    // Without this, crashes are not reported.
    browser.session.send('Target.setDiscoverTargets', {
      discover: true,
      filter: [{ type: 'page' }, { type: 'other' }],
    }),
  ])

  return {
    async open(address = `${EMPTY_PAGE}#${++lastNumber}`) {
      const { promise: page, resolve } = Promise.withResolvers<Page>()
      expected.set(address, resolve)
      try {
        const lost = browser.ended.then(reason => {
          throw new Error(`The browser that draws the windows has ended: ${reason}`)
        })
        const [opened] = await Promise.race([Promise.all([page, browser.openWindow(address)]), lost])
        return opened
      } finally {
        expected.delete(address)
      }
    },
  }
}
