/*
 * Runs the attachment code in a real browser, with a simulated bridge that records what would be
 * uploaded. Pictures are drawn on a canvas, passed through `createAttachment` and
 * `uploadAttachment`, and decoded again, so the tests can compare size, format and pixels. The
 * last step, `toAskAttachments`, shows what a prompt would contain.
 */
import { expect, onTestFinished, test } from 'vitest'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { createAttachment, toAskAttachments, uploadAttachment } from './attachments.ts'
import { IMAGE_MAX_EDGE } from './shrink-image.ts'

type Upload = Readonly<{ filename: string; mimeType: string; fileBytes: ArrayBuffer | Uint8Array }>

const ADDRESS = 'https://files.example/api/files/s/1'

/** A backend that answers each upload with `fileWrapperUrl`. `jpeg` is its conversion of a phone's photo. */
const openUploads = (fileWrapperUrl = ADDRESS, jpeg?: File) => {
  // Filled by later uploads: the caller receives this same array before anything has been sent,
  // and reads it afterwards.
  const uploads: [operation: string, Upload][] = []
  const keep = (operation: string) => (upload: Upload) => {
    uploads.push([operation, upload])
    return { success: true, data: { fileWrapperUrl } } as const
  }
  const convertImageToJpeg = async () =>
    ({ success: true, data: { jpegBytes: (await jpeg?.bytes()) ?? null } }) as const
  openPageBridge({
    mail: { uploadInlineImage: keep('picture'), uploadAgentFile: keep('file'), convertImageToJpeg },
  })
  return uploads
}

const attach = async (file: File) => {
  // Merges the result into the chip, which gives the chip's state after the upload.
  const chip = createAttachment(file)
  onTestFinished(() => URL.revokeObjectURL(chip.previewUrl))
  return { ...chip, ...(await uploadAttachment(file, chip)) }
}

/** Draws a transparent picture with a black bar along its left edge. */
const drawPicture = async (type: string, width: number, height: number): Promise<File> => {
  const canvas = new OffscreenCanvas(width, height)
  // The bar is a quarter of the width and as high as the picture, so it still covers the leftmost
  // pixel after scaling.
  canvas.getContext('2d')?.fillRect(0, 0, width / 4, height)
  return new File([await canvas.convertToBlob({ type })], `Plan.${type.slice(6)}`, { type })
}

const readPicture = async ({ fileBytes, mimeType }: Upload) => {
  const bitmap = await createImageBitmap(new Blob([new Uint8Array(fileBytes)], { type: mimeType }))
  const { width, height } = bitmap
  const context = new OffscreenCanvas(width, height).getContext('2d')
  context?.drawImage(bitmap, 0, 0)
  // Takes one pixel at half the height as red, green, blue and alpha, each from 0 to 255.
  const pixel = (x: number) => [...(context?.getImageData(x, height / 2, 1, 1).data ?? [])]
  return { size: [width, height], left: pixel(0), right: pixel(width - 1) }
}

const BLACK = [0, 0, 0, 255]
const WHITE = [255, 255, 255, 255]
const CLEAR = [0, 0, 0, 0]

// Each row holds the source type and size, then the expected type, size and rightmost pixel.
// Scaling keeps the proportions: twice the maximum width by 100 becomes the maximum by 50, and 100
// by four times the maximum height becomes 25 by the maximum. The WebP picture is within the
// limit, so it keeps its size, but its transparent part turns white in the JPEG.
test.for([
  ['image/png', [IMAGE_MAX_EDGE * 2, 100], 'image/png', [IMAGE_MAX_EDGE, 50], CLEAR],
  ['image/webp', [300, 200], 'image/jpeg', [300, 200], WHITE],
  ['image/jpeg', [100, IMAGE_MAX_EDGE * 4], 'image/jpeg', [25, IMAGE_MAX_EDGE], BLACK],
] as const)(
  'the agent gets a picture in a format that it can read: %s',
  async ([type, [width, height], sentAs, size, right]) => {
    const uploads = openUploads()
    const file = await drawPicture(type, width, height)
    const chip = await attach(file)
    expect(uploads).toMatchObject([['picture', { filename: file.name, mimeType: sentAs }]])
    const [[, upload]] = uploads as [[string, Upload]]
    // Checks the signature at the start of the data, since the declared type alone would not show
    // that the bytes were really encoded that way.
    expect(new Uint8Array(upload.fileBytes).subarray(0, 2)).toEqual(
      new Uint8Array(sentAs === 'image/png' ? [0x89, 0x50] : [0xff, 0xd8]),
    )
    // JPEG has no transparency, so the source was already black there.
    expect(await readPicture(upload)).toEqual({ size, left: BLACK, right })
    expect(toAskAttachments([chip])).toEqual({ images: [ADDRESS], files: [] })
  },
)

test("a photo in a phone's format is converted for the agent", async () => {
  // The simulated conversion returns a picture of twice the maximum width, so the halved size
  // below proves that the converted photo is scaled as well.
  const uploads = openUploads(ADDRESS, await drawPicture('image/jpeg', IMAGE_MAX_EDGE * 2, 100))
  await attach(new File(['ftypheic'], 'IMG_1.HEIC', { type: 'image/heic' }))
  const [[, upload]] = uploads as [[string, Upload]]
  expect(upload).toMatchObject({ filename: 'IMG_1.HEIC', mimeType: 'image/jpeg' })
  expect((await readPicture(upload)).size).toEqual([IMAGE_MAX_EDGE, 50])
})

test('a drawing is converted with its texts, even if it names no size', async () => {
  const uploads = openUploads()
  // The rectangle covers 10 of the 40 units in width and the full height, hence black on the left
  // and white on the right. Without a width and height, the proportions come from the view box: 40
  // to 20 gives the maximum edge by half of it.
  const content = '<rect width="10" height="20"/><foreignObject width="1" height="1"/>'
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 20">${content}</svg>`
  await attach(new File([svg], 'Plan.svg', { type: 'image/svg+xml' }))
  const [[, upload]] = uploads as [[string, Upload]]
  expect(upload.mimeType).toBe('image/jpeg')
  const size = [IMAGE_MAX_EDGE, IMAGE_MAX_EDGE / 2]
  expect(await readPicture(upload)).toEqual({ size, left: BLACK, right: WHITE })
})

test('any other file is sent unchanged, even if it only claims to be a picture', async () => {
  const uploads = openUploads()
  const bytes = new TextEncoder().encode('No picture')
  await attach(new File([bytes], 'Notes.png', { type: 'image/png' }))
  // Has no type, so the general binary type is expected below, and the extension is expected in
  // lower case and from the last dot only.
  const chip = await attach(new File([bytes], 'Tender.v2.PDF'))
  expect(uploads).toEqual([
    ['picture', { filename: 'Notes.png', mimeType: 'image/png', fileBytes: bytes }],
    ['file', { filename: 'Tender.v2.PDF', mimeType: 'application/octet-stream', fileBytes: bytes }],
  ])
  expect(toAskAttachments([chip])).toEqual({
    images: [],
    files: [{ privateStorageUrl: ADDRESS, name: 'Tender.v2.PDF', ext: 'pdf', size: bytes.length }],
  })
})

// Covers three ways to fail: an answer with an empty address, a bridge without the upload method,
// and a file that cannot be read.
test('failed and unfinished uploads are left out', async () => {
  const file = new File(['a'], 'a.txt')
  openUploads('')
  const withoutAddress = await attach(file)
  openPageBridge({})
  const refused = await attach(file)
  const unreadable = Object.assign(new File(['a'], 'a.txt'), {
    arrayBuffer: () => Promise.reject(new DOMException('The file has been moved', 'NotFoundError')),
  })
  const chips = [withoutAddress, refused, await attach(unreadable)]
  expect(chips).toMatchObject(Array(3).fill({ uploading: false, failed: true }))
  // The added chip is fresh from `createAttachment`, so it has not failed but is still uploading.
  expect(toAskAttachments([...chips, createAttachment(file)])).toEqual({ images: [], files: [] })
})
