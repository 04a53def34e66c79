// Calculates the frame around a selected picture, and how wide it may make the picture.

import { IMAGE_MAX_W } from './picture-budget.ts'

export type PictureFrame = Readonly<{
  /** The place in pixels from the corner of the editor. */
  left: number
  top: number
  width: number
  height: number
  /** True when the bar with the sizes lies over the picture, because there is no room above it. */
  isBarInside: boolean
}>

type Box = Readonly<{ left: number; top: number; width: number; height: number }>

/** The offered sizes, in percent of the picture's own width. */
export const PICTURE_SIZE_PERCENTS = [25, 50, 75, 100]

const IMAGE_MIN_W = 24
const BAR_HEIGHT_PX = 30

/** Null for a picture that is not drawn. */
export const framePicture = (picture: Box, editor: Box): PictureFrame | null => {
  const { width, height } = picture
  if (width < 1 || height < 1) return null
  const top = picture.top - editor.top
  return { left: picture.left - editor.left, top, width, height, isBarInside: top < BAR_HEIGHT_PX }
}

export const clampPictureWidth = (width: number): number =>
  Math.round(Math.max(IMAGE_MIN_W, Math.min(width, IMAGE_MAX_W)))
