import type { PlatformWindow } from '#platform/window-types.ts'

const visiblePages = new WeakSet<PlatformWindow>()

export const notePageVisibility = (window: PlatformWindow, isVisible: boolean): void => {
  if (isVisible) visiblePages.add(window)
  else visiblePages.delete(window)
}

/** As the window's page last said; false when it is minimised, and before its first page. */
export const isPageVisible = (window: PlatformWindow): boolean =>
  !window.isClosed() && visiblePages.has(window)
