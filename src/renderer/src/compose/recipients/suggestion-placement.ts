// Places the suggestions when they float over the page.

type AnchorRectangle = Pick<DOMRectReadOnly, 'top' | 'bottom' | 'left' | 'width'>

/** An element or a place in a text, at which the suggestions stand. */
export type SuggestionAnchor = Readonly<{ getBoundingClientRect(): AnchorRectangle }>

const FLOAT_MAX_HEIGHT = 320
const FLOAT_MIN_HEIGHT = 120
const LEAST_ROOM_TO_FLIP = 160
const WINDOW_MARGIN = 8
const GAP = 4
const TEXT_LIST_WIDTH = 320
const TEXT_LIST_MIN_WIDTH = 220

const toPixels = (length: number): string => `${Math.round(length)}px`

/** Places the list above or below. That depends on the room alone, so the list does not jump as rows come and go. */
export const placeSuggestions = ({ top, bottom, left, width }: AnchorRectangle, windowHeight: number) => {
  const [roomAbove, roomBelow] = [top - WINDOW_MARGIN, windowHeight - bottom - WINDOW_MARGIN]
  const isAbove = roomAbove > roomBelow && roomAbove > LEAST_ROOM_TO_FLIP
  const room = Math.max(isAbove ? roomAbove : roomBelow, FLOAT_MIN_HEIGHT)
  return {
    left: toPixels(left),
    width: toPixels(width),
    top: toPixels(isAbove ? top - GAP : bottom + GAP),
    translate: isAbove ? '0 -100%' : 'none',
    maxHeight: toPixels(Math.min(FLOAT_MAX_HEIGHT, room)),
  }
}

/** Gives an anchor that is no wider than a word the width of a list. */
export const fitSuggestionWidth = (
  { top, bottom, left }: AnchorRectangle,
  windowWidth: number,
): AnchorRectangle => {
  const room = Math.max(TEXT_LIST_MIN_WIDTH, windowWidth - left - WINDOW_MARGIN)
  const width = Math.min(TEXT_LIST_WIDTH, room)
  const farthestLeft = windowWidth - width - WINDOW_MARGIN
  return { top, bottom, left: Math.max(WINDOW_MARGIN, Math.min(left, farthestLeft)), width }
}
