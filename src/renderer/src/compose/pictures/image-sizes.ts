// Calculates how wide a picture in the body is drawn, in pixels.

export type ImageSize = Readonly<{ width: number; height: number }>
export type ImageSizePreset = 'small' | 'best-fit' | 'original'

export const INLINE_IMG_SMALL_WIDTH = 240
export const INLINE_IMG_MIN_WIDTH = 40

/** The width of a line of text. Not above 0 while the editor is hidden. */
export const readTextWidth = (editor: HTMLElement): number => {
  const { paddingLeft, paddingRight } = getComputedStyle(editor)
  return editor.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight)
}

/** The width for a preset, never more than that of the picture itself. Null while that is unknown. */
export const presetImageWidth = (
  preset: ImageSizePreset,
  naturalWidth: number,
  editorWidth: number,
): number | null => {
  const natural = toWholeWidth(naturalWidth)
  if (natural === null) return null
  const widths = { small: INLINE_IMG_SMALL_WIDTH, 'best-fit': toWholeWidth(editorWidth), original: natural }
  return Math.min(natural, widths[preset] ?? natural)
}

export const clampImageResizeWidth = (
  requested: number,
  naturalWidth: number,
  editorWidth: number,
): number => {
  const width = toWholeWidth(requested) ?? INLINE_IMG_MIN_WIDTH
  const cap = toWholeWidth(naturalWidth) ?? toWholeWidth(editorWidth) ?? width
  return Math.max(INLINE_IMG_MIN_WIDTH, Math.min(width, cap))
}

/** Null for a file that cannot be decoded. */
export const readImageDimensions = (file: Blob): Promise<ImageSize | null> => {
  const src = URL.createObjectURL(file)
  return new Promise<ImageSize | null>(resolve => {
    const image = new Image()
    image.onload = () => resolve({ width: image.naturalWidth, height: image.naturalHeight })
    image.onerror = () => resolve(null)
    image.src = src
  }).finally(() => URL.revokeObjectURL(src))
}

const toWholeWidth = (width: number): number | null =>
  Number.isFinite(width) && Math.round(width) > 0 ? Math.round(width) : null
