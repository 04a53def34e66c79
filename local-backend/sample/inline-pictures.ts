// Draws the small PNG files that some sample messages show inside their text.

import { type Color, drawPng, type Painter } from './draw-png.ts'
import type { SampleAttachment } from './records.ts'

const WIDTH = 360
const HEIGHT = 200
const COLUMN_WIDTH = 60
const PAPER: Color = [250, 249, 246]
const BAR_HEIGHTS = [62, 95, 81, 128, 117, 166]
const PAINTS: readonly Color[] = [
  [53, 80, 107],
  [109, 146, 143],
  [203, 213, 192],
  [233, 196, 140],
  [204, 124, 94],
  [122, 74, 78],
]

const paintOf = (x: number): Color => PAINTS[Math.floor(x / COLUMN_WIDTH)] ?? PAPER
const isBetweenColumns = (x: number): boolean => (x + 8) % COLUMN_WIDTH < 16

const paintChart: Painter = (x, y) => {
  const above = HEIGHT - 16 - y
  if (above === 0) return [140, 140, 140]
  const isInBar = above > 0 && above <= (BAR_HEIGHTS[Math.floor(x / COLUMN_WIDTH)] ?? 0)
  return isInBar && !isBetweenColumns(x) ? paintOf(0) : PAPER
}

const paintSwatches: Painter = (x, y) =>
  isBetweenColumns(x) || y < 16 || y >= HEIGHT - 16 ? PAPER : paintOf(x)

const drawn = new Map<string, Buffer>()

/** Draws the picture with this name: "swatches.png", or the chart for any other name. */
export const pngNamed = (filename: string): Buffer =>
  drawn.getOrInsertComputed(filename, () =>
    drawPng(WIDTH, HEIGHT, filename === 'swatches.png' ? paintSwatches : paintChart),
  )

/** Creates an inline picture. `id` must be unique within the message. */
export const inlinePicture = (id: string, filename: 'chart.png' | 'swatches.png'): SampleAttachment => ({
  id,
  filename,
  mimeType: 'image/png',
  size: pngNamed(filename).length,
  contentId: `${id}@sample.example`,
  isInline: true,
})
