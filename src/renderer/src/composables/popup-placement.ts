// Where menus and cards stand that open beside something: as near as they can, and inside the window.

type Position = Readonly<{ x: number; y: number }>

const CONTEXT_MENU_VIEWPORT_PADDING = 8

/** A menu that is larger than the window keeps its start in sight. */
export const clampContextMenuPosition = (
  x: number,
  y: number,
  menuWidth: number,
  menuHeight: number,
  windowWidth: number,
  windowHeight: number,
  padding = CONTEXT_MENU_VIEWPORT_PADDING,
): Position => ({
  x: Math.max(padding, Math.min(x, windowWidth - menuWidth - padding)),
  y: Math.max(padding, Math.min(y, windowHeight - menuHeight - padding)),
})

/**
 * Whether a card opens above its trigger. It takes the other side only when it fits there and not on the preferred one.
 * `height` is what the card needs, with its distance from the trigger and from the edge of the window.
 */
export const opensAbove = (
  trigger: Readonly<{ top: number; bottom: number }>,
  height: number,
  windowHeight: number,
  preferred: 'top' | 'bottom',
): boolean => {
  const fitsBelow = trigger.bottom + height <= windowHeight
  const fitsAbove = trigger.top - height >= 0
  return preferred === 'top' ? fitsAbove || !fitsBelow : fitsAbove && !fitsBelow
}
