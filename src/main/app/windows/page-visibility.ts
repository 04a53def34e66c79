import { resolvePageVisible } from '#main/diagnostics/hangs/hang-judges.ts'
import type { VisibilitySnapshot } from '#main/diagnostics/hangs/page-hang-evidence.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { PlatformWindow } from '#platform/window-types.ts'

type PageReport = Readonly<{ isVisible: boolean; atMs: number }>

const reports = new WeakMap<PlatformWindow, PageReport>()
const shownAtMs = new WeakMap<PlatformWindow, number>()

export const notePageVisibility = (window: PlatformWindow, isVisible: boolean): void => {
  if (reports.get(window)?.isVisible !== isVisible)
    getLogger('main').info('[PageVisibility] renderer_page_visibility', { wc: window.id, visible: isVisible })
  reports.set(window, { isVisible, atMs: Date.now() })
}

/** Notes when a window is shown again, because a page that hangs cannot report that itself. */
export const followVisibility = (window: PlatformWindow): void => {
  window.on('minimizeChanged', isMinimized => {
    if (!isMinimized) shownAtMs.set(window, Date.now())
  })
}

/** Returns what the page has last reported. False for a minimised window, and before the first page. */
export const isPageVisible = (window: PlatformWindow): boolean =>
  !window.isClosed() && reports.get(window)?.isVisible === true

export const isWindowShown = (window: PlatformWindow): boolean => !window.isClosed() && !window.isMinimized()

/** Returns how much of the window the user sees. A page that has reported nothing counts as visible. */
export const readVisibility = (window: PlatformWindow, screenLocked: boolean): VisibilitySnapshot => {
  const report = reports.get(window)
  return {
    screenLocked,
    winShown: isWindowShown(window),
    pageVisible: resolvePageVisible({
      reported: report?.isVisible,
      reportedAtMs: report?.atMs ?? 0,
      shownAtMs: shownAtMs.get(window) ?? 0,
    }),
    winFocused: window.isFocused(),
  }
}
