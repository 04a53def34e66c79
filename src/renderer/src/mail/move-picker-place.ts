// On which side of its control the move picker opens, and how tall it may grow there.

export const MOVE_PICKER_WIDTH = 280
export const MOVE_PICKER_PREFERRED_HEIGHT = 360
export const MOVE_PICKER_MIN_USABLE_HEIGHT = 160
export const MOVE_PICKER_BLOCK_PADDING = 8
export const MOVE_PICKER_TRIGGER_OFFSET = 4

export type MovePickerGeometry = Readonly<{
  /** "overlap" starts at the top of the window and covers the control. */
  placement: 'below' | 'above' | 'overlap'
  maxHeight: number
}>

export const computeMovePickerGeometry = (
  anchor: Readonly<{ top: number; bottom: number }>,
  viewportHeight: number,
): MovePickerGeometry => {
  const top = Math.min(Math.max(anchor.top, 0), viewportHeight)
  const bottom = Math.min(Math.max(anchor.bottom, top), viewportHeight)
  const margin = MOVE_PICKER_TRIGGER_OFFSET + MOVE_PICKER_BLOCK_PADDING
  const [below, above] = [viewportHeight - bottom - margin, top - margin]

  if (Math.max(below, above) < MOVE_PICKER_MIN_USABLE_HEIGHT) {
    return { placement: 'overlap', maxHeight: capHeight(viewportHeight - 2 * MOVE_PICKER_BLOCK_PADDING) }
  }
  return below >= Math.min(above, MOVE_PICKER_PREFERRED_HEIGHT)
    ? { placement: 'below', maxHeight: capHeight(below) }
    : { placement: 'above', maxHeight: capHeight(above) }
}

const capHeight = (space: number): number =>
  Math.round(Math.max(0, Math.min(space, MOVE_PICKER_PREFERRED_HEIGHT)))
