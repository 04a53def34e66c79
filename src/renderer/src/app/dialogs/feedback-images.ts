// Turns pictures for a report into small JPEG files: a photo from a phone is a hundred times larger.

/** The longer side, in pixels. */
const MAX_IMAGE_SIZE = 1600
const JPEG_QUALITY = 0.8
/** The colour of transparent parts. JPEG has no transparency, and would show them black. */
const BACKGROUND = '#ffffff'

/** Reads a picture. Null for a file that the browser cannot show as one. */
export const decodeImage = async (file: File): Promise<HTMLImageElement | null> => {
  const address = URL.createObjectURL(file)
  const image = Object.assign(new Image(), { src: address })
  try {
    await image.decode()
    return image
  } catch {
    return null
  } finally {
    URL.revokeObjectURL(address)
  }
}

/** Returns the picture as a data URL. An animated one gives its first frame. */
export const encodeAsJpeg = (image: HTMLImageElement): string => {
  const { width, height } = fitImage(image.naturalWidth, image.naturalHeight)
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')
  if (!context) throw new Error('There is no canvas')
  context.imageSmoothingQuality = 'high'
  context.fillStyle = BACKGROUND
  context.fillRect(0, 0, width, height)
  context.drawImage(image, 0, 0, width, height)
  return canvas.toDataURL('image/jpeg', JPEG_QUALITY)
}

const fitImage = (width: number, height: number) => {
  const scale = Math.min(1, MAX_IMAGE_SIZE / Math.max(width, height))
  return { width: toPixels(width * scale), height: toPixels(height * scale) }
}

/** Rounds a side to at least one pixel, for pictures that are hardly more than a line. */
const toPixels = (length: number): number => Math.max(1, Math.round(length))
