// When a window is on the screen. Where the window system helps, it first appears with its page drawn.

import { setTimeout as delay } from 'node:timers/promises'
import type { ProtocolSession } from '../browser/protocol.ts'
import type { NativeWindow } from './native-window.ts'
import type { WindowBounds } from './window-bounds.ts'

export type WindowVisibility = Readonly<{
  show(): Promise<void>
  hide(): Promise<void>
  /** After each load. Only the first shows the window, and not one that was hidden before. */
  showAfterLoad(): Promise<void>
}>

type VisibilityParts = Readonly<{
  page: ProtocolSession
  bounds: WindowBounds
  native: NativeWindow | undefined
  focus: () => Promise<void>
  /** A window manager maximises only what is on the screen. */
  maximizesAtFirstShow: boolean
}>

/** A page that hangs draws nothing. */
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
      // Minimised, not unmapped: only so does the page learn that it is hidden, and stop drawing.
      await bounds.setState('minimized')
      native?.leaveTaskBar()
    },
    async showAfterLoad() {
      if (!isHidden) firstShow ??= showFirst()
      await firstShow
    },
  }
}
