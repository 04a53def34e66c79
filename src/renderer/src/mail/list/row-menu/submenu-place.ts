// Computes the place of a submenu: beside its item, a little over the edge of the menu, and inside the window.

export type SubmenuPlacement = Readonly<{
  left: number
  top: number
  side: 'trailing' | 'leading'
  maxHeight: number
}>

type Size = Readonly<{ width: number; height: number }>

type SubmenuInput = Readonly<{
  menu: Readonly<{ left: number; right: number }>
  /** The top of the item that opens it. */
  rowTop: number
  /** The preferred size of the submenu. */
  submenu: Size
  viewport: Size
  isRightToLeft: boolean
  margin?: number
}>

const ROW_MENU_MARGIN = 8
const SUBMENU_OVERLAP = 4

export const resolveSubmenuPlacement = ({
  menu,
  rowTop,
  submenu,
  viewport,
  isRightToLeft,
  margin = ROW_MENU_MARGIN,
}: SubmenuInput): SubmenuPlacement => {
  const rightOfMenu = menu.right - SUBMENU_OVERLAP
  const leftOfMenu = menu.left - submenu.width + SUBMENU_OVERLAP
  const [trailing, leading] = isRightToLeft ? [leftOfMenu, rightOfMenu] : [rightOfMenu, leftOfMenu]
  const fits = (left: number) => left >= margin && left + submenu.width <= viewport.width - margin
  const side = !fits(trailing) && fits(leading) ? 'leading' : 'trailing'

  const maxHeight = Math.max(0, Math.min(submenu.height, viewport.height - 2 * margin))
  return {
    left: clamp(side === 'leading' ? leading : trailing, margin, viewport.width - submenu.width - margin),
    top: clamp(rowTop, margin, viewport.height - maxHeight - margin),
    side,
    maxHeight,
  }
}

/** Limits a value. The lower limit wins, so that a window that is too small shows the start. */
const clamp = (value: number, lowest: number, highest: number): number =>
  Math.max(lowest, Math.min(value, highest))
