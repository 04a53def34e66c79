// Calculates where a card stands beside the element that opened it. All values are pixels in the window.

type Edges = Readonly<{ top: number; left: number; right: number; bottom: number }>

type Card = Readonly<{
  trigger: Pick<Edges, 'top' | 'left' | 'right'>
  viewportWidth: number
  viewportHeight: number
  cardHeight: number
  cardWidth: number
  viewportPadding: number
  viewportBottomPadding: number
  triggerOffset: number
  /** The area in which the card should stay. Null for the whole window. */
  bounds: Partial<Edges> | null
}>

export type PopoverGeometry = Readonly<{ left: number; top: number; maxHeight: number }>

const MIN_MAX_HEIGHT = 160

/** Like `clamp`, but where `most` is below `least`, `least` wins. */
const keepBetween = (least: number, value: number, most: number): number =>
  Math.max(least, Math.min(value, most))

/** Places the card to the right of its trigger if there is room, else to the left, with their tops aligned. */
export const computePopoverGeometry = (card: Card): PopoverGeometry => {
  const { trigger, viewportWidth, cardWidth, viewportPadding: margin, triggerOffset } = card
  const bounds = boundsInWindow(card)

  const [leftOfTrigger, rightOfTrigger] = [
    trigger.left - triggerOffset - cardWidth,
    trigger.right + triggerOffset,
  ]
  const fitsRight = rightOfTrigger + cardWidth + margin <= bounds.right
  const fitsLeft = leftOfTrigger - margin >= bounds.left
  const wanted = !fitsRight && fitsLeft ? leftOfTrigger : rightOfTrigger
  const inBounds = keepBetween(bounds.left + margin, wanted, bounds.right - margin - cardWidth)

  const lowest = bounds.bottom - card.viewportBottomPadding
  return {
    left: keepBetween(margin, inBounds, viewportWidth - margin - cardWidth),
    top: keepBetween(bounds.top + margin, trigger.top, lowest - card.cardHeight),
    maxHeight: Math.max(MIN_MAX_HEIGHT, lowest - bounds.top - margin),
  }
}

const boundsInWindow = ({ bounds, viewportWidth, viewportHeight }: Card): Edges => {
  const viewport = { top: 0, left: 0, right: viewportWidth, bottom: viewportHeight }
  const { top = 0, left = 0, right = viewportWidth, bottom = viewportHeight } = bounds ?? {}
  const inWindow = {
    top: keepBetween(0, top, viewportHeight),
    left: keepBetween(0, left, viewportWidth),
    right: Math.min(viewportWidth, right),
    bottom: Math.min(viewportHeight, bottom),
  }
  const isUsable =
    Object.values(inWindow).every(Number.isFinite) &&
    inWindow.right > inWindow.left &&
    inWindow.bottom > inWindow.top
  return isUsable ? inWindow : viewport
}
