import { refusal } from '../answers.ts'
import { route } from '../router.ts'

const LARGEST_UPLOAD_BYTES = 26 * 2 ** 20
const JPEG_QUALITY = 0.85

/** Converts HEIC pictures for the composer, on machines that cannot read them. */
export default [
  route(
    'POST /convert-heic',
    async ({ headers, body }) => {
      const form = new Response(new Uint8Array(body), {
        headers: { 'content-type': headers['content-type'] ?? '' },
      })
      try {
        const file = (await form.formData()).get('file')
        if (!(file instanceof File)) return refusal(400, 'missing_file')
        const buffer = new Uint8Array(await file.arrayBuffer())
        // Loaded only here, because the decoder is large and seldom needed.
        const { default: convertHeic } = await import('heic-convert')
        const jpeg = await convertHeic({ buffer, format: 'JPEG', quality: JPEG_QUALITY })
        return { status: 200, headers: { 'content-type': 'image/jpeg' }, body: new Uint8Array(jpeg) }
      } catch (error) {
        return refusal(422, 'not_convertible', String(error))
      }
    },
    { maxBodyBytes: LARGEST_UPLOAD_BYTES },
  ),
]
