// Positions the list of a picker: as wide as its button, and on the side with more room.

const MENU_GAP = 4
const VIEWPORT_MARGIN = 8

export type MenuPlace = Readonly<{
  opensUpwards: boolean
  style: Readonly<{ left: string; top: string; width: string; maxHeight: string }>
}>

type Anchor = Pick<DOMRectReadOnly, 'left' | 'top' | 'bottom' | 'width'>

/** `naturalHeight` is the height of the whole list, `viewportHeight` that of the window. */
export const placeMenuAt = (anchor: Anchor, naturalHeight: number, viewportHeight: number): MenuPlace => {
  const below = viewportHeight - anchor.bottom - MENU_GAP - VIEWPORT_MARGIN
  const above = anchor.top - MENU_GAP - VIEWPORT_MARGIN
  const opensUpwards = naturalHeight > below && (naturalHeight <= above || above > below)
  const room = Math.max(0, opensUpwards ? above : below)
  const top = opensUpwards ? anchor.top - MENU_GAP - Math.min(naturalHeight, room) : anchor.bottom + MENU_GAP
  return {
    opensUpwards,
    style: {
      left: `${anchor.left}px`,
      top: `${top}px`,
      width: `${anchor.width}px`,
      maxHeight: `${room}px`,
    },
  }
}
