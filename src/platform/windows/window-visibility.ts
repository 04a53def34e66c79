// Decides when a window is on the screen. If the window system helps, it appears only when its page is drawn.

import { setTimeout as delay } from 'node:timers/promises'
import type { ProtocolSession } from '../browser/protocol.ts'
import type { NativeWindow } from './native-window.ts'
import type { WindowBounds } from './window-bounds.ts'

export type WindowVisibility = Readonly<{
  show(): Promise<void>
  hide(): Promise<void>
  /** Called after each load. Only the first load shows the window, unless it was hidden before. */
  showAfterLoad(): Promise<void>
}>

type VisibilityParts = Readonly<{
  page: ProtocolSession
  bounds: WindowBounds
  native: NativeWindow | undefined
  focus: () => Promise<void>
  /** Maximises the window when it first appears, because a window manager maximises only what is on the screen. */
  maximizesAtFirstShow: boolean
}>

/** How long to wait for the page, which may hang and draw nothing. */
const DRAWING_LIMIT_MS = 500

const TWO_FRAMES = 'new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn)))'

export const createWindowVisibility = (parts: VisibilityParts): WindowVisibility => {
  const { page, bounds, native, focus } = parts
  let firstShow: Promise<void> | undefined
  let isHidden = false

  const showFirst = async (): Promise<void> => {
    if (!native) return
    const drawn = page.send('Runtime.evaluate', { expression: TWO_FRAMES, awaitPromise: true })
    await Promise.race([Promise.allSettled([drawn]), delay(DRAWING_LIMIT_MS, undefined, { ref: false })])
    await native.show()
    if (parts.maximizesAtFirstShow) await bounds.setState('maximized')
  }

  return {
    async show() {
      isHidden = false
      firstShow ??= showFirst()
      await firstShow
      // The window manager brings a minimised window back as it was, also maximised.
      if (native) await native.show()
      else if (bounds.state() === 'minimized') await bounds.bringBack()
      await focus()
    },
    async hide() {
      isHidden = true
      if (native && !firstShow) return
      await firstShow
      // Minimised, not unmapped, because only then does the page notice that it is hidden, and stop drawing.
      await bounds.setState('minimized')
      native?.leaveTaskBar()
    },
    async showAfterLoad() {
      if (!isHidden) firstShow ??= showFirst()
      await firstShow
    },
  }
}
