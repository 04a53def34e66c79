/*
 * Lets a window control itself: each handler acts on the window it is handed, and `toggleMaximize`
 * checks the current state first.
 */
import { answer } from './envelope.ts'
import type { HandlersOf } from './registrar.ts'

export const windowHandlers = {
  minimize: window => answer(() => window.minimize()),
  toggleMaximize: window => answer(() => (window.isMaximized() ? window.restore() : window.maximize())),
  close: window => answer(() => window.close()),
  isMaximized: window => window.isMaximized(),
} satisfies HandlersOf<'window'>
