// Tells a drag from a click, and moving an event from resizing it.

import type { DragMode } from './drag-times.ts'

const CLICK_MOVE_PX = 4
const RESIZE_EDGE_PX = 6
/** Height of the shortest chip, as in the styles of the grid. */
const SHORTEST_CHIP_PX = 18

export type PointerPlace = Readonly<Pick<MouseEvent, 'clientX' | 'clientY'>>

export const isDragGesture = (press: PointerPlace, { clientX, clientY }: PointerPlace): boolean =>
  Math.hypot(clientX - press.clientX, clientY - press.clientY) >= CLICK_MOVE_PX

/** Depends on where the event is pressed. A short event can only be moved: it has no room for edges. */
export const dragModeAt = (offsetY: number, height: number): DragMode => {
  if (height <= SHORTEST_CHIP_PX) return 'move'
  if (offsetY <= RESIZE_EDGE_PX) return 'resize-start'
  return offsetY >= height - RESIZE_EDGE_PX ? 'resize-end' : 'move'
}
