import { Semaphore } from '#shared/semaphore.ts'

/** The length of the longer edge, in pixels. */
export const IMAGE_MAX_EDGE = 2048
const IMAGE_JPEG_QUALITY = 0.85
/** JPEG has no transparency, and would show black instead. */
const BACKGROUND = '#ffffff'

/** Photos are resized one after the other: several large ones at once would block typing for seconds. */
const turn = new Semaphore(1)

/** Resizes a picture for the agent. Returns the original bytes if the file cannot be decoded or encoded. */
export const resizeImage = async (file: File): Promise<Uint8Array<ArrayBuffer>> => {
  await turn.acquire()
  const shrunk = await drawSmaller(file)
    .catch(() => undefined)
    .finally(() => turn.release())
  return new Uint8Array(await (shrunk ?? file).arrayBuffer())
}

const drawSmaller = async (file: File): Promise<Blob | undefined> => {
  const bitmap = await (file.type === 'image/svg+xml' ? readDrawing(file) : createImageBitmap(file))
  try {
    const { width, height } = fitEdges(bitmap)
    const context = new OffscreenCanvas(width, height).getContext('2d')
    if (!context) return undefined
    const type = imageTypeFor(file)
    if (type === 'image/jpeg') {
      context.fillStyle = BACKGROUND
      context.fillRect(0, 0, width, height)
    }
    context.imageSmoothingQuality = 'high'
    context.drawImage(bitmap, 0, 0, width, height)
    return await context.canvas.convertToBlob({ type, quality: IMAGE_JPEG_QUALITY })
  } finally {
    bitmap.close()
  }
}

/** Only an image element can read SVG, and only from a data URL does the canvas accept the text in many diagrams. */
const readDrawing = async (file: File): Promise<ImageBitmap> => {
  const image = new Image()
  image.src = `data:image/svg+xml,${encodeURIComponent(await file.text())}`
  await image.decode()
  // Draws at the largest size, because the size that the file names can be too small to read.
  const scale = IMAGE_MAX_EDGE / Math.max(image.width, image.height)
  const canvas = new OffscreenCanvas(Math.round(image.width * scale), Math.round(image.height * scale))
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height)
  return canvas.transferToImageBitmap()
}

export const imageTypeFor = ({ type }: File): 'image/png' | 'image/jpeg' =>
  type === 'image/png' ? type : 'image/jpeg'

type Size = Readonly<{ width: number; height: number }>

const fitEdges = ({ width, height }: Size): Size => {
  const longer = Math.max(width, height, IMAGE_MAX_EDGE)
  const shrink = (edge: number): number => Math.round((edge * IMAGE_MAX_EDGE) / longer)
  return { width: shrink(width), height: shrink(height) }
}
