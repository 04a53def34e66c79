// Reports when a window moves, changes its size or loses the focus, or when its screen has another size. The browser
// has no events for this, so the page checks it.

import type { ProtocolSession } from '../browser/protocol.ts'
import { PLATFORM_WORLD } from './frame-guard.ts'

type WatchedPage = EventTarget &
  Readonly<{
    top: unknown
    document: EventTarget & Readonly<{ visibilityState: string; hasFocus(): boolean }>
    screen: Readonly<{ availWidth: number; availHeight: number }>
    screenX: number
    screenY: number
    outerWidth: number
    outerHeight: number
    reportWindow(state: string): void
  }>

export type WindowState = Readonly<{ hasFocus: boolean; screenSize: string }>

// Runs in the page. It is sent there as source text, so it uses nothing from outside but its arguments.
const watch = () => {
  const page = globalThis as unknown as WatchedPage
  if (page.top !== page) return
  let last = ''
  const look = () => {
    const { document, screen, screenX, screenY, outerWidth, outerHeight } = page
    const screenSize = `${screen.availWidth}x${screen.availHeight}`
    const state = JSON.stringify({ hasFocus: document.hasFocus(), screenSize })
    const now = [state, document.visibilityState, screenX, screenY, outerWidth, outerHeight].join()
    if (now !== last) page.reportWindow(state)
    last = now
  }
  // There is no event for a move, nor for a focus that leaves the window from one of its frames.
  setInterval(look, 500)
  // While the focus moves from the page to a frame, neither has it; a dialog that is answered at once takes it too.
  for (const event of ['resize', 'focus', 'blur']) page.addEventListener(event, () => setTimeout(look, 100))
  page.document.addEventListener('visibilitychange', look)
  look()
}

/** Starts the watch. `changed` is also called with the first state of each page that the window loads. */
export const watchWindow = async (
  page: ProtocolSession,
  changed: (state: WindowState) => void,
): Promise<void> => {
  page.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name === 'reportWindow') changed(JSON.parse(payload))
  })
  await Promise.all([
    page.send('Page.enable'),
    page.send('Runtime.enable'),
    page.send('Runtime.addBinding', { name: 'reportWindow', executionContextName: PLATFORM_WORLD }),
    page.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${watch})()`,
      worldName: PLATFORM_WORLD,
      runImmediately: true,
    }),
  ])
}
