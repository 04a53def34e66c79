/*
 * Moves a window along with the pointer. The start of a drag stores the pointer and the bounds,
 * each move computes a position from these, and the end forgets them; a move outside a drag does
 * nothing.
 */
import type { PlatformWindow, Rectangle } from '#platform/window-types.ts'
import type { PointerPosition } from '#shared/bridge/window.ts'

type Drag = Readonly<{ pointer: PointerPosition; bounds: Rectangle }>

const drags = new WeakMap<PlatformWindow, Drag>()

export const startDrag = (window: PlatformWindow, pointer: PointerPosition): void =>
  void drags.set(window, { pointer, bounds: window.getBounds() })

/** The window goes as far as the pointer has gone since the start. */
export const moveDrag = async (window: PlatformWindow, pointer: PointerPosition): Promise<void> => {
  const start = drags.get(window)
  if (!start) return
  // Counted from the start and not from the last move, so rounding errors don't add up: 100 + 80.4
  // - 50 gives 130.
  const x = Math.round(start.bounds.x + pointer.x - start.pointer.x)
  const y = Math.round(start.bounds.y + pointer.y - start.pointer.y)
  await window.setBounds({ x, y })
}

export const endDrag = (window: PlatformWindow): void => void drags.delete(window)
