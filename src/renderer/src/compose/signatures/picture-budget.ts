// Shrinks large pictures of a signature, because they travel inside its HTML with every mail.

export const SIGNATURE_IMAGE_MAX_BYTES = 8 * 1024 * 1024
/** The beginning of a picture that the backend keeps and every mail program shows. */
export const STORABLE_PICTURE = /^data:(image\/(png|jpeg|gif|webp));base64,/i
/** The largest size in pixels. */
export const IMAGE_MAX_W = 600
const IMAGE_MAX_H = 200

const SIGNATURE_IMAGE_BUDGET_BYTES = 300 * 1024
/** Base64 writes three bytes as four characters. */
const IMAGE_BUDGET_CHARS = Math.ceil(SIGNATURE_IMAGE_BUDGET_BYTES / 3) * 4
const IMAGE_SHRINK_STEPS = [1, 0.8, 0.6, 0.45, 0.3]
const IMAGE_JPEG_QUALITY_STEPS = [0.92, 0.85, 0.75, 0.6]

/**
 * Makes a picture small enough. One that is already small and can be saved stays as it is. Rejects what the browser
 * cannot show as a picture.
 */
export const prepareSignatureImage = async (dataUrl: string): Promise<string> => {
  const picture = Object.assign(new Image(), { src: dataUrl })
  await picture.decode()
  const { naturalWidth: width, naturalHeight: height } = picture
  const isReady = isInBudget(dataUrl) && STORABLE_PICTURE.test(dataUrl)
  if (isReady || width === 0 || height === 0) return dataUrl

  const baseScale = Math.min(IMAGE_MAX_W / width, IMAGE_MAX_H / height, 1)
  let smallest = dataUrl
  for (const step of IMAGE_SHRINK_STEPS) {
    const scale = baseScale * step
    const encoded = drawAndEncode(picture, toPixels(width * scale), toPixels(height * scale))
    if (!encoded) return smallest
    smallest = encoded
    if (isInBudget(encoded)) return encoded
  }
  return smallest
}

const drawAndEncode = (picture: HTMLImageElement, width: number, height: number): string | null => {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')
  if (!context) return null
  context.imageSmoothingQuality = 'high'
  context.drawImage(picture, 0, 0, width, height)
  if (hasTransparency(context.getImageData(0, 0, width, height))) return canvas.toDataURL('image/png')

  let encoded: string | null = null
  for (const quality of IMAGE_JPEG_QUALITY_STEPS) {
    encoded = canvas.toDataURL('image/jpeg', quality)
    if (isInBudget(encoded)) break
  }
  return encoded
}

const hasTransparency = ({ data }: ImageData): boolean => {
  for (let alpha = 3; alpha < data.length; alpha += 4) if (data[alpha] !== 255) return true
  return false
}

const isInBudget = (dataUrl: string): boolean => dataUrl.length <= IMAGE_BUDGET_CHARS

const toPixels = (length: number): number => Math.max(1, Math.round(length))
