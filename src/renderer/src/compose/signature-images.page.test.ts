/*
 * Checks how pictures in a signature become addresses of uploaded files, and which pictures are
 * refused on the way. The tests drive the real conversion against a fake page bridge that records
 * what is uploaded and answers with an address chosen by the test. Mail attachments come from a
 * map, so a picture copied from a mail can be present or gone. Each test opens its own bridge
 * before it converts anything, because the upload goes through it.
 */
import { expect, test } from 'vitest'
import { buildInlineAttachmentUrl } from '#shared/mail/attachment-url.ts'
import type { FileUpload } from '#shared/types/compose.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { InvalidSignatureImageError, toStoredHtml, uploadSignatureImages } from './signature-images.ts'
import { SIGNATURE_IMAGE_MAX_BYTES } from './signatures/picture-budget.ts'

const LOCAL_BACKEND = 'http://127.0.0.1:4123'
const STORED = 'https://www.viriroro.example/api/files/s/logo'

/**
 * The bytes are all zero and form no real PNG. That is enough here, because a data URL is uploaded
 * after checks of its header, characters and size, without being drawn.
 */
const pictureOf = (bytes: number) => `data:image/png;base64,${new Uint8Array(bytes).toBase64()}`

/** `parts` are the files of a mail. */
const openUploads = (fileWrapperUrl = STORED, parts: ReadonlyMap<string, Uint8Array> = new Map()) => {
  // Filled before the answer is given, so an empty list proves that a picture was refused before
  // any upload.
  const uploads: FileUpload[] = []
  openPageBridge({
    app: { getLocalFileOrigins: () => [LOCAL_BACKEND] },
    mail: {
      uploadInlineImage: file => {
        uploads.push(file)
        return { success: true, data: { fileWrapperUrl } }
      },
      // An id that the map lacks fails like an attachment that no longer exists.
      fetchAttachmentBytes({ attachmentId }) {
        const bytes = parts.get(attachmentId)
        return bytes ? { success: true, data: { bytes } } : { success: false, error: { message: 'gone' } }
      },
    },
  })
  return uploads
}

test('equal pictures are uploaded once, and each gets a Content-ID of its own', async () => {
  const uploads = openUploads()
  // The mixed case and the space are deliberate: the header is matched in any case, and Base64
  // decoding skips white space. AQID stands for the bytes 1, 2, 3.
  const data = 'DATA:image/JPEG;base64,AQ ID'
  const html = await uploadSignatureImages(
    `<style>b{}</style><img src="${data}"><img src="${data}" class="is-uploading"><img src="https://x.test/a">`,
  )
  expect(uploads).toEqual([
    { filename: 'signature-logo.jpeg', mimeType: 'image/jpeg', fileBytes: new Uint8Array([1, 2, 3]) },
  ])
  // The ids are new on each run, so they are read from the result and put back into the expected
  // HTML.
  const ids = [...html.matchAll(/data-cid="([^"]+)"/g)].map(([, id]) => id)
  expect(new Set(ids).size).toBe(2)
  expect(html).toBe(
    `<style>b{}</style>${ids.map(id => `<img src="${STORED}" data-fw-url="${STORED}" data-cid="${id}">`).join('')}<img src="https://x.test/a">`,
  )
})

test('HTML without pictures to upload comes back character for character', async () => {
  openUploads()
  // Parsing and writing this out again would change the tag's case, the slash and the quotes, so
  // equality shows that the input string itself is returned.
  const html = "<P>a<br/>&nbsp;<img src='https://x.test/a'>"
  expect(await uploadSignatureImages(html)).toBe(html)
})

test('a picture may have 8 MiB and not a byte more', async () => {
  const uploads = openUploads()
  await uploadSignatureImages(`<img src="${pictureOf(SIGNATURE_IMAGE_MAX_BYTES)}">`)
  expect(uploads.map(({ fileBytes }) => fileBytes.byteLength)).toEqual([8_388_608])
  // One byte more still gives 11,184,812 Base64 characters, as 8,388,608 and 8,388,609 bytes both
  // fill 2,796,203 groups of four. The check of the text length lets it pass, and only the count
  // of decoded bytes stops it.
  const larger = uploadSignatureImages(`<img src="${pictureOf(SIGNATURE_IMAGE_MAX_BYTES + 1)}">`)
  await expect(larger).rejects.toThrow(InvalidSignatureImageError)
  expect(uploads).toHaveLength(1)
})

// The cases fail at different steps: the first two at the header, the third at the URL-safe
// characters, "A===" in the decoder, and the empty one at the size. The cid address is not
// uploaded at all and is refused only after the upload step.
test.for([
  'data:image/svg+xml;base64,AQID',
  'data:image/png,AQID',
  'data:image/png;base64,A-_D',
  'data:image/png;base64,A===',
  'data:image/png;base64,',
  // A picture of a mail that was deleted.
  buildInlineAttachmentUrl('gmail-a', 'm1', '2'),
  'cid:logo',
])('a picture that nobody else could see is refused: %s', async source => {
  const uploads = openUploads()
  await expect(toStoredHtml(`Mara<img src="${source}">`)).rejects.toThrow(InvalidSignatureImageError)
  expect(uploads).toEqual([])
})

// Plain http is accepted for the local backend only, and the path must go on with s or v1 after
// /api/files/. The last case is no absolute URL, so it cannot be parsed.
test.for([
  [`${LOCAL_BACKEND}/api/files/s/logo`, true],
  ['https://www.viriroro.example/api/files/v1/logo', true],
  ['http://www.viriroro.example/api/files/s/logo', false],
  ['https://www.viriroro.example/api/files/logo', false],
  ['https://x.test/api/files/s/logo', false],
  ['logo', false],
] as const)('an address where the picture is said to lie is checked: %s', async ([address, isAccepted]) => {
  openUploads(address)
  const html = uploadSignatureImages(`<img src="${pictureOf(3)}">`)
  if (isAccepted) expect(await html).toContain(`src="${address}"`)
  else await expect(html).rejects.toThrow('Invalid signature image upload URL')
})

test('a signature that was copied from a sent mail keeps its pictures', async () => {
  const canvas = new OffscreenCanvas(20, 10)
  canvas.getContext('2d')?.fillRect(0, 0, 20, 10)
  // Nine zero bytes match no known beginning of a picture, so decoding them as an image fails.
  const parts = new Map([['document', new Uint8Array(9)]])
  const types = ['image/png', 'image/jpeg', 'image/webp']
  for (const type of types)
    parts.set(type, new Uint8Array(await (await canvas.convertToBlob({ type })).arrayBuffer()))
  const uploads = openUploads(STORED, parts)
  const copied = (part: string) => `<img alt="Logo" src="${buildInlineAttachmentUrl('gmail-a', 'm1', part)}">`

  const html = await toStoredHtml(types.map(copied).join(''))
  expect(html.match(/ src="[^"]*"/g)).toEqual(types.map(() => ` src="${STORED}"`))
  // The type is found from the bytes, not from the address. Pictures this small are within the
  // budget, so they arrive unchanged instead of being encoded again.
  expect(uploads.map(({ mimeType, fileBytes }) => [mimeType, fileBytes])).toEqual(
    types.map(type => [type, parts.get(type)]),
  )
  await expect(toStoredHtml(copied('document'))).rejects.toThrow(InvalidSignatureImageError)
})

test('a picture that an editor shows from memory is saved with its address', async () => {
  openUploads()
  // A blob address means nothing outside the page that made it, so the stored address has to come
  // from data-fw-url.
  const marks = `data-cid="c" data-fw-url="${STORED}"`
  expect(await toStoredHtml(`<img src="blob:a" ${marks}>`)).toBe(`<img src="${STORED}" ${marks}>`)
})
