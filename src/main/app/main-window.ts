/*
 * Opens the main window and connects its events. The page script is read first, so a file that
 * cannot be read rejects the call before a window exists. Afterwards a change of the maximized
 * state is passed on to the page, a failed load is logged, and a crashed page is logged and loaded
 * again.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { PlatformWindow, WindowRuntime } from '#platform/window-types.ts'
import type { StartValues } from '#shared/bridge/vedovud-bridge.ts'
import type { Log } from '#shared/types/log.ts'
import { pushEvent } from './bridge/push-event.ts'
import { buildFolder } from './build-folder.ts'

export const openMainWindow = async (runtime: WindowRuntime, log: Log): Promise<PlatformWindow> => {
  const window = await runtime.openWindow({
    page: '/index.html',
    title: 'Vedovud',
    size: { width: 1280, height: 800 },
    pageScript: await readFile(join(buildFolder, 'bridge/window-bridge.js'), 'utf8'),
    startValues: (): StartValues => ({
      platform: process.platform,
      hasSystemFrame: runtime.hasSystemFrame,
      attachmentPreviewInit: null,
      emailDetailInit: null,
    }),
  })
  window.on('maximizeChanged', maximized => {
    // Sent to this window alone, because the state belongs to it.
    pushEvent([window], 'window', 'onMaximizeChanged', maximized)
  })
  window.on('loadFailed', reason => log.error(`[MainWindow] The interface did not load reason:${reason}`))
  window.on('crashed', reason => {
    log.error(`[MainWindow] The page has crashed and loads again reason:${reason}`)
    void window.reload()
  })
  return window
}
