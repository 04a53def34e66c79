// Converts pictures to JPEG, before they enter the body, if many mail programs cannot show their format.

import { getLogger } from '#renderer/core/logger.ts'
import { messageOf } from '#shared/outside-values.ts'

export type JpegConverter = (file: File) => Promise<Uint8Array<ArrayBuffer> | null | undefined>
export type JpegConverters = Readonly<{ native: JpegConverter; canvas: JpegConverter }>

/**
 * How to convert a format. With `canvas` the browser can decode it too, so that is tried when the native converter
 * fails.
 */
export type JpegConversion = Readonly<{ canvas: boolean }>

/**
 * Formats as the subtype of a MIME type or as an extension. TIFF stays a file: a scan in it can have many pages, of
 * which JPEG would keep the first.
 */
const NATIVE_ONLY_FORMATS = /^hei[cf](?:-sequence)?$/
const CANVAS_FORMATS = /^(?:(?:x-(?:ms-)?)?bmp|avif|webp)$/

const EXTENSION = /\.([a-z\d]+)$/i
const JPEG_TYPE = 'image/jpeg'
const JPEG_QUALITY = 0.9
/** JPEG has no transparency, and would show black there. */
const BACKGROUND = '#ffffff'

const log = getLogger('Compose')

/** Converts the files in their order. Never fails: a file that cannot be converted comes back as it is. */
export const convertImagesForInline = (files: readonly File[], converters: JpegConverters): Promise<File[]> =>
  Promise.all(files.map(file => convertImage(file, converters)))

/** Decides by the type, or by the name where the system does not know that the file is a picture. */
export const jpegConversionFor = ({ name, type }: Pick<File, 'name' | 'type'>): JpegConversion | null => {
  const format = (/^image\/(.+)/i.exec(type) ?? EXTENSION.exec(name))?.[1]?.toLowerCase() ?? ''
  if (NATIVE_ONLY_FORMATS.test(format)) return { canvas: false }
  return CANVAS_FORMATS.test(format) ? { canvas: true } : null
}

export const jpegFilename = (name: string): string => `${name.replace(EXTENSION, '') || 'image'}.jpg`

/** Rejects for a file that the browser cannot decode. */
export const canvasReencodeToJpeg: JpegConverter = async file => {
  const bitmap = await createImageBitmap(file)
  try {
    const { width, height } = bitmap
    const canvas = Object.assign(document.createElement('canvas'), { width, height })
    const context = canvas.getContext('2d')
    if (!context || width === 0 || height === 0) return null
    context.fillStyle = BACKGROUND
    context.fillRect(0, 0, width, height)
    context.drawImage(bitmap, 0, 0)
    const jpeg = await new Promise<Blob | null>(resolve => canvas.toBlob(resolve, JPEG_TYPE, JPEG_QUALITY))
    return jpeg && new Uint8Array(await jpeg.arrayBuffer())
  } finally {
    bitmap.close()
  }
}

const convertImage = async (file: File, { native, canvas }: JpegConverters): Promise<File> => {
  const conversion = jpegConversionFor(file)
  if (!conversion) return file
  for (const convert of conversion.canvas ? [native, canvas] : [native]) {
    try {
      const bytes = await convert(file)
      if (!bytes?.byteLength) continue
      const lastModified = file.lastModified || Date.now()
      return new File([bytes], jpegFilename(file.name), { type: JPEG_TYPE, lastModified })
    } catch (error) {
      log.warn(`[Compose] JPEG conversion failed type:${file.type} reason:${messageOf(error)}`)
    }
  }
  return file
}
