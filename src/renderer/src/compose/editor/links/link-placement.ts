// Finds the place of the cards for links and tables, and the rectangles that mark the selected text while a card has
// the focus.

export type WindowPosition = Readonly<{ left: number; top: number }>
export type Size = Readonly<{ width: number; height: number }>
export type GhostRect = WindowPosition & Size

const RANGE_GAP_PX = 4
const GUTTER_PX = 8
/** Enough rectangles for the lines that a window shows. */
const GHOST_RECT_CAP = 100

/** Places a card below a rectangle, or above it where the window ends too soon. */
export const anchorForRect = (
  rect: Readonly<{ left: number; top: number; bottom: number }>,
  popover: Size,
  viewport: Size,
): WindowPosition => {
  const below = rect.bottom + RANGE_GAP_PX
  const above = rect.top - popover.height - RANGE_GAP_PX
  const lowestTop = viewport.height - GUTTER_PX - popover.height
  const top = Math.max(GUTTER_PX, Math.min(below > lowestTop ? above : below, lowestTop))
  const left = Math.max(GUTTER_PX, Math.min(rect.left, viewport.width - GUTTER_PX - popover.width))
  return { left: Math.round(left), top: Math.round(top) }
}

/** Places a card at a range. Null for a range without a size, such as a caret in an empty line. */
export const popoverAnchorForRange = (range: Range | null, popover: Size): WindowPosition | null => {
  const rect = range?.getBoundingClientRect()
  if (!rect || [rect.width, rect.height, rect.left, rect.top].every(length => length === 0)) return null
  return anchorForRect(rect, popover, { width: innerWidth, height: innerHeight })
}

export const selectionGhostRects = (range: Range | null): GhostRect[] => {
  if (!range || range.collapsed) return []
  return [...range.getClientRects()]
    .filter(({ width, height }) => width >= 1 && height >= 1)
    .slice(0, GHOST_RECT_CAP)
    .map(({ left, top, width, height }) => ({ left, top, width, height }))
}

/** The caret that a click at this point would set. */
export const rangeAtPoint = (x: number, y: number): Range | null => {
  const position = document.caretPositionFromPoint(x, y)
  if (!position) return null
  const range = document.createRange()
  range.setStart(position.offsetNode, position.offset)
  return range
}
