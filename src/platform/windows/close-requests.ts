// Lets the application decide whether a window closes. The browser asks only the page, so the page objects for the
// application; the browser then asks the user in a dialog, which the application answers at once.

import type { Protocol } from 'devtools-protocol'
import { PLATFORM_WORLD } from './frame-guard.ts'
import type { Page } from './pages.ts'

type Objecting = EventTarget & { top: unknown; objectToClose?: (event: Event) => void }

// These run in the page. They are sent there as source text, so they use nothing from outside but their arguments.
const startObjecting = () => {
  const page = globalThis as unknown as Objecting
  if (page.top !== page) return
  page.objectToClose ??= event => event.preventDefault()
  page.addEventListener('beforeunload', page.objectToClose)
}
const stopObjecting = () => {
  const page = globalThis as unknown as Objecting
  if (page.objectToClose) page.removeEventListener('beforeunload', page.objectToClose)
}

export type CloseRequests = Readonly<{
  hold(hold: boolean): void
  /** Replaces the page without an objection. */
  letLeave<Result>(leave: () => Promise<Result>): Promise<Result>
}>

export const holdCloseRequests = (
  { session: page, targetId }: Page,
  requested: () => void,
): CloseRequests => {
  let script: Promise<Protocol.Page.AddScriptToEvaluateOnNewDocumentResponse> | undefined
  let isHolding = false
  let mayLeave = false
  let wantsToNavigate = false
  let isNavigating = false

  /** Starts or stops the objection, in this page and all that follow. */
  const updatePage = async (): Promise<void> => {
    const earlier = script
    script = page.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${isHolding ? startObjecting : stopObjecting})()`,
      worldName: PLATFORM_WORLD,
      runImmediately: true,
    })
    await Promise.all([script, markPageAsUsed()])
    if (earlier) await page.send('Page.removeScriptToEvaluateOnNewDocument', await earlier)
  }
  /** Marks the page as used: the browser respects the objection only of a page that the user has touched. */
  const markPageAsUsed = () => page.send('Runtime.evaluate', { expression: '0', userGesture: true })

  page.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== targetId) return
    isNavigating = false
    if (isHolding) markPageAsUsed().catch(ignoreClosed)
  })
  // Every way out of the page but the close button is announced before the dialog opens. The page's own links and
  // scripts ask for a navigation; a reload, a step back and a frame of another origin have already started theirs.
  page.on('Page.frameRequestedNavigation', ({ frameId, disposition }) => {
    // Any other request opens a new page, or saves a file.
    if (frameId === targetId && disposition === 'currentTab') wantsToNavigate = true
  })
  page.on('Page.frameStartedNavigating', ({ frameId }) => {
    if (frameId !== targetId) return
    wantsToNavigate = false
    isNavigating = true
  })
  page.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId === targetId) isNavigating = false
  })
  page.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') return
    const isClosePress = !mayLeave && !wantsToNavigate && !isNavigating
    wantsToNavigate = false
    isNavigating = false
    // An objection of the page's own keeps no window open.
    const accept = mayLeave || (isClosePress && !isHolding)
    // While the dialog is open, the browser ignores all other commands for the page.
    const answered = page.send('Page.handleJavaScriptDialog', { accept })
    void answered.then(() => isClosePress && !accept && requested(), ignoreClosed)
  })

  return {
    hold(hold) {
      isHolding = hold
      updatePage().catch(ignoreClosed)
    },
    async letLeave(leave) {
      mayLeave = true
      try {
        return await leave()
      } finally {
        mayLeave = false
      }
    },
  }
}

const ignoreClosed = (): void => undefined
