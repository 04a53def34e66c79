// Places menus and cards that open beside something: as near as they can, and inside the window.

import {
  autoUpdate,
  flip,
  type Middleware,
  offset,
  type Placement,
  type ReferenceElement,
  shift,
  size,
  useFloating,
} from '@floating-ui/vue'
import type { Ref } from 'vue'
import { isRTL } from '#renderer/core/i18n/i18n.ts'

/** `start` and `end` follow the reading direction, here and in the alignment. */
export type PopoverSide = 'top' | 'bottom' | 'start' | 'end'
export type PopoverAlignment = 'start' | 'center' | 'end'

/**
 * The limits of a list whose length changes. It opens above or below, where there is more room, whatever its length; so
 * it never changes sides while the user narrows it down.
 */
export type ListHeight = Readonly<{ leastPx: number; mostPx: number }>

type Place = Readonly<{
  side: PopoverSide
  align: PopoverAlignment
  gapPx: number
  listHeight?: ListHeight | undefined
}>

type Position = Readonly<{ x: number; y: number }>

const VIEWPORT_PADDING = 8
const CONTEXT_MENU_VIEWPORT_PADDING = 8

/** Moves a menu into the window. One that is larger than the window keeps its start in sight. */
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

/** Places a popover beside its anchor and follows it. The popover's `--anchor-width` is the width of the anchor. */
export const usePopupPlacement = (
  anchor: Readonly<Ref<ReferenceElement>>,
  popup: Readonly<Ref<HTMLElement | null>>,
  place: () => Place,
) =>
  useFloating(anchor, popup, {
    strategy: 'fixed',
    // A transform would make the popover the frame of everything fixed inside it.
    transform: false,
    placement: () => toPlacement(place().side, place().align, isRTL() ? 'rtl' : 'ltr'),
    middleware: () => keepBesideAnchor(place()),
    whileElementsMounted: (target, popover, update) => {
      update()
      // Placing may resize the popover, which inside a resize observer's call is reported as a loop.
      return autoUpdate(target, popover, () => requestAnimationFrame(update))
    },
  })

/** Floating UI mirrors the alignment by itself, but knows only the physical sides. */
const toPlacement = (side: PopoverSide, align: PopoverAlignment, direction: 'ltr' | 'rtl'): Placement => {
  const [start, end] = direction === 'rtl' ? (['right', 'left'] as const) : (['left', 'right'] as const)
  const physicalSide = ({ top: 'top', bottom: 'bottom', start, end } as const)[side]
  return align === 'center' ? physicalSide : `${physicalSide}-${align}`
}

/** The steps that place a popover, in their order. */
const keepBesideAnchor = ({ side, gapPx, listHeight }: Place): Middleware[] => [
  measureFullSize,
  offset(gapPx),
  listHeight
    ? takeLargerSide
    : flip({
        padding: VIEWPORT_PADDING,
        crossAxis: false,
        flipAlignment: false,
        // Too low a popover scrolls; too narrow a one is of no use, so it goes below or above.
        fallbackAxisSideDirection: side === 'start' || side === 'end' ? 'end' : 'none',
      }),
  shift({ padding: VIEWPORT_PADDING }),
  size({
    padding: VIEWPORT_PADDING,
    apply: ({ elements, rects, availableWidth, availableHeight, middlewareData }) => {
      const { leastPx, mostPx } = listHeight ?? { leastPx: 0, mostPx: Number.POSITIVE_INFINITY }
      const maxHeight = Math.min(Math.max(leastPx, availableHeight), mostPx)
      elements.floating.style.setProperty('--anchor-width', `${rects.reference.width}px`)
      elements.floating.style.maxWidth = `${Math.max(0, availableWidth)}px`
      elements.floating.style.maxHeight = `${maxHeight}px`
      elements.floating.scrollTop = middlewareData.fullSize.scrollTop
    },
  }),
  // Keeps the popover in the window when its anchor has left it. It needs a name of its own, or `size` would count on
  // covering the anchor.
  { ...shift({ padding: VIEWPORT_PADDING, crossAxis: true }), name: 'stayInWindow' },
]

const takeLargerSide: Middleware = {
  name: 'largerSide',
  fn: ({ elements, placement, middlewareData }) => {
    const { top, bottom } = elements.reference.getBoundingClientRect()
    const more = top - (innerHeight - bottom)
    if (more === 0 || middlewareData.largerSide) return {}
    const larger = placement.replace(/^\w+/, more > 0 ? 'top' : 'bottom') as Placement
    return { data: { isTaken: true }, reset: { placement: larger } }
  },
}

/**
 * Removes the size limits of the last placing, or a popover that was cut to fit would never look at the other side
 * again. That loses its scroll position, which is noted for `size` to put back.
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
