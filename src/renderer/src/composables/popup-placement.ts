// Where menus and cards stand that open beside something: as near as they can, and inside the window.

import { flip, type Middleware, offset, type Placement, shift, size } from '@floating-ui/vue'

/** `start` and `end` follow the reading direction, here and in the alignment. */
export type PopoverSide = 'top' | 'bottom' | 'start' | 'end'
export type PopoverAlignment = 'start' | 'center' | 'end'

type Position = Readonly<{ x: number; y: number }>

const VIEWPORT_PADDING = 8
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

/** Floating UI mirrors the alignment by itself, but knows only the physical sides. */
export const toPlacement = (
  side: PopoverSide,
  align: PopoverAlignment,
  direction: 'ltr' | 'rtl',
): Placement => {
  const [start, end] = direction === 'rtl' ? (['right', 'left'] as const) : (['left', 'right'] as const)
  const physicalSide = ({ top: 'top', bottom: 'bottom', start, end } as const)[side]
  return align === 'center' ? physicalSide : `${physicalSide}-${align}`
}

/** The steps that place a popover, in their order. */
export const keepBesideAnchor = (side: PopoverSide, gapPx: number): Middleware[] => [
  measureFullSize,
  offset(gapPx),
  flip({
    padding: VIEWPORT_PADDING,
    crossAxis: false,
    flipAlignment: false,
    // Too low a popover scrolls; too narrow a one is of no use, so it goes below or above.
    fallbackAxisSideDirection: side === 'start' || side === 'end' ? 'end' : 'none',
  }),
  shift({ padding: VIEWPORT_PADDING }),
  size({
    padding: VIEWPORT_PADDING,
    apply: ({ elements, availableWidth, availableHeight, middlewareData }) => {
      elements.floating.style.maxWidth = `${Math.max(0, availableWidth)}px`
      elements.floating.style.maxHeight = `${Math.max(0, availableHeight)}px`
      elements.floating.scrollTop = middlewareData.fullSize.scrollTop
    },
  }),
  // For an anchor that has left the window. Under its own name, or `size` would count on covering the anchor.
  { ...shift({ padding: VIEWPORT_PADDING, crossAxis: true }), name: 'stayInWindow' },
]

/**
 * Lifts the limits of the last placing, or a popover that was cut to fit would never look at the other side again.
 * That loses its scroll position, so it is noted for `size` to put back.
 */
const measureFullSize: Middleware = {
  name: 'fullSize',
  fn: ({ elements: { floating }, middlewareData }) => {
    if (middlewareData.fullSize) return {}
    const { scrollTop } = floating
    floating.style.maxWidth = ''
    floating.style.maxHeight = ''
    return { data: { scrollTop }, reset: { rects: true } }
  },
}
