// Where the suggestions stand when they float over the page.

type AnchorRectangle = Pick<DOMRectReadOnly, 'top' | 'bottom' | 'left' | 'width'>

const FLOAT_MAX_HEIGHT = 320
const FLOAT_MIN_HEIGHT = 120
const LEAST_ROOM_TO_FLIP = 160
const WINDOW_MARGIN = 8
const GAP = 4

const toPixels = (length: number): string => `${Math.round(length)}px`

/** The side follows from the room alone, so the list does not jump as rows come and go. */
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
