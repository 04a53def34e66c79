import { callMain, readFromMain } from '#renderer/core/bridge.ts'
import type { PointerPosition } from '#shared/bridge/window.ts'

const DRAG_THRESHOLD_PX = 4

/**
 * Returns a listener for pointer presses on a title bar. macOS moves a window only by its top strip, so below that the
 * window has to be told to follow the pointer. Other systems move the window themselves.
 */
export const useTitlebarWindowDrag =
  (excluded: string) =>
  (press: PointerEvent): void => {
    const platform = readFromMain(main => main.platform)
    const titleBar = press.currentTarget
    if (platform !== 'darwin' || press.button !== 0 || !(titleBar instanceof HTMLElement)) return
    if (press.target instanceof Element && press.target.closest(excluded)) return

    const start = positionOf(press)
    const ended = new AbortController()
    let isDragging = false

    const follow = (event: PointerEvent) => {
      const pointer = positionOf(event)
      const distance = Math.max(Math.abs(pointer.x - start.x), Math.abs(pointer.y - start.y))
      if (!isDragging && distance < DRAG_THRESHOLD_PX) return
      if (!isDragging) void callMain(main => main.window?.titlebarDragStart(start))
      isDragging = true
      void callMain(main => main.window?.titlebarDragMove(pointer))
    }
    const end = () => {
      ended.abort()
      if (titleBar.hasPointerCapture(press.pointerId)) titleBar.releasePointerCapture(press.pointerId)
      if (isDragging) void callMain(main => main.window?.titlebarDragEnd())
    }
    const { signal } = ended
    titleBar.setPointerCapture(press.pointerId)
    titleBar.addEventListener('pointermove', follow, { signal })
    for (const name of ['pointerup', 'pointercancel', 'lostpointercapture'] as const)
      titleBar.addEventListener(name, end, { signal })
  }

const positionOf = ({ screenX, screenY }: PointerEvent): PointerPosition => ({ x: screenX, y: screenY })
