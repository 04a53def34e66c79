// Size and position of the card that shows the time in every pinned zone. It stands beside its day column. Lengths are
// in pixels from the left and the top of the grid.

export const CARD_WIDTH = 208
export const RANGE_CARD_WIDTH = 288
export const CARD_ROW_H = 24
const CARD_CHROME_H = 14
const CARD_MARGIN = 8
const CARD_GAP = 8
/** Raises the card, so that with a few zones the row of the reference zone is about level with the pointer. */
const CARD_LIFT = 30

export const lensCardHeight = (zones: number): number => zones * CARD_ROW_H + CARD_CHROME_H

type CardGeometry = Readonly<{
  gridWidth: number
  gridHeight: number
  colLeft: number
  colRight: number
  lineTop: number
  cardWidth: number
  cardHeight: number
}>

/** `right` is the distance from the right edge of the grid. Either `left` or `right` is null. */
export type CardPosition = Readonly<{ left: number | null; right: number | null; top: number }>

export const lensCardPosition = ({
  gridWidth,
  gridHeight,
  colLeft,
  colRight,
  lineTop,
  cardWidth,
  cardHeight,
}: CardGeometry): CardPosition => {
  const lowest = gridHeight - cardHeight - CARD_MARGIN
  const top = Math.max(CARD_MARGIN, Math.min(lineTop - CARD_LIFT, lowest))
  const left = Math.max(CARD_MARGIN, colRight + CARD_GAP)
  if (left + cardWidth <= gridWidth - CARD_MARGIN) return { left, right: null, top }
  const isRoomBefore = colLeft - CARD_GAP - cardWidth >= 0
  // A single day fills the grid and leaves no room beside it, so the card lies over it.
  const right = isRoomBefore ? gridWidth - (colLeft - CARD_GAP) : gridWidth - colRight + CARD_MARGIN
  return { left: null, right, top }
}
