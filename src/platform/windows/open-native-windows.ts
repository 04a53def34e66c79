import type { Log } from '#shared/types/log.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import { findWindowSystem } from '../system/window-system.ts'
import type { NativeWindows } from './native-window.ts'

const LEFT_TO_THE_BROWSER: NativeWindows = {
  catchWindow: async open => ({ opened: await open() }),
  close: () => undefined,
}

/** Connects to the window system. Never rejects: without its help the windows are as the browser makes them. */
export const openNativeWindows = async (browser: ProtocolSession, log: Log): Promise<NativeWindows> => {
  if ((await findWindowSystem()) !== 'x11') return LEFT_TO_THE_BROWSER
  try {
    // Loaded on demand, so the X11 code is not imported under another window system.
    const [{ openX11Windows }, { processInfo }] = await Promise.all([
      import('../x11/x11-windows.ts'),
      browser.send('SystemInfo.getProcessInfo'),
    ])
    const owner = processInfo.find(({ type }) => type === 'browser')
    return owner ? await openX11Windows(owner.id, log) : LEFT_TO_THE_BROWSER
  } catch (error) {
    log.warn('[X11] No connection, the windows stay as the browser makes them', error)
    return LEFT_TO_THE_BROWSER
  }
}
