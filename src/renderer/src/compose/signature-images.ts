// Uploads the pictures that a signature or template still holds as data URLs, before it is saved.

import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { parseCanonicalTemplate } from '#renderer/core/html/canonical-parse.ts'
import { isSecureFileUrl } from '#renderer/core/uploaded-files.ts'
import type { FileUpload } from '#shared/types/compose.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { mintContentId, stampImgUploaded } from './pictures/inline-image-marks.ts'
import { filenameFromDescription } from './pictures/inline-images.ts'
import { isMessagePicture, readMessagePicture } from './pictures/message-picture.ts'
import {
  prepareSignatureImage,
  SIGNATURE_IMAGE_MAX_BYTES,
  STORABLE_PICTURE,
} from './signatures/picture-budget.ts'
import { templateBodyFromComposerHtml } from './templates/template-html.ts'

type Upload = (file: FileUpload) => Promise<IpcResult<Readonly<{ fileWrapperUrl: string }>>>

/** The picture itself is at fault, so a further try is of no use. */
export class InvalidSignatureImageError extends Error {
  override readonly name = 'InvalidSignatureImageError'
}

const STORED_PATH = /^\/api\/files\/(?:s|v1)\//
/** The types of pictures, by the beginning of such a file in Base64. */
const PICTURE_TYPES = [
  ['iVBORw', 'png'],
  ['/9j/', 'jpeg'],
  ['R0lGOD', 'gif'],
  ['UklGR', 'webp'],
] as const
/** Base64 writes three bytes as four characters. */
const MAX_BASE64_CHARS = 4 * Math.ceil(SIGNATURE_IMAGE_MAX_BYTES / 3)

const uploadInlineImage: Upload = file => callMain(main => main.mail?.uploadInlineImage(file))

/**
 * Replaces data URLs by addresses of uploaded files. Rejects at the first picture that fails. HTML without such
 * pictures comes back as it is.
 */
export const uploadSignatureImages = async (html: string, upload = uploadInlineImage): Promise<string> => {
  const template = parseCanonicalTemplate(html, document)
  const addresses = new Map<string, string>()
  for (const image of template.content.querySelectorAll('img')) {
    const source = image.getAttribute('src') ?? ''
    const isCopied = isMessagePicture(source)
    if (!isCopied && !/^data:/i.test(source)) continue
    const address =
      addresses.get(source) ??
      (await uploadPicture(isCopied ? await readCopied(source, image.alt) : source, upload))
    addresses.set(source, address)
    image.setAttribute('src', address)
    // Each picture gets its own id, also when two show the same file.
    stampImgUploaded(image, address, mintContentId())
  }
  return addresses.size > 0 ? template.innerHTML : html
}

/**
 * The HTML of an editor in the form that the backend keeps. Rejects when a picture exists only on this device. It also
 * rejects when the user has signed out before the last upload has ended: the next user would get the text.
 */
export const toStoredHtml = async (editorHtml: string): Promise<string> => {
  let isSignedOut = false
  const stopListening = listenToMain(main =>
    main.auth?.onLoggedOut(() => {
      isSignedOut = true
    }),
  )
  const upload: Upload = async file => {
    const answer = await uploadInlineImage(file)
    if (isSignedOut) throw new Error('The user has signed out')
    return answer
  }
  try {
    const storedHtml = await uploadSignatureImages(editorHtml, upload)
    const { html, hasUnsavedImages } = templateBodyFromComposerHtml(storedHtml)
    if (hasUnsavedImages) throw new InvalidSignatureImageError('A picture exists only on this device')
    return html
  } finally {
    stopListening()
  }
}

/** Reads a picture that was copied from a mail, as many a signature is. */
const readCopied = async (source: string, description: string): Promise<string> => {
  try {
    const base64 = (await readMessagePicture(source, filenameFromDescription(description))).toBase64()
    const type = PICTURE_TYPES.find(([start]) => base64.startsWith(start))?.[1] ?? 'unknown'
    return await prepareSignatureImage(`data:image/${type};base64,${base64}`)
  } catch (error) {
    throw new InvalidSignatureImageError('No picture could be read from the mail', { cause: error })
  }
}

const uploadPicture = async (source: string, upload: Upload): Promise<string> => {
  const answer = await upload(readPicture(source))
  if (!answer.success || !answer.data) throw new Error('Signature image upload failed')
  const url = URL.parse(answer.data.fileWrapperUrl)
  if (!url || !isSecureFileUrl(url) || !STORED_PATH.test(url.pathname))
    throw new Error('Invalid signature image upload URL')
  return url.href
}

const readPicture = (source: string): FileUpload => {
  const [header, mimeType, type] = STORABLE_PICTURE.exec(source) ?? []
  const base64 = source.slice(header?.length)
  if (!mimeType || !type || base64.length > MAX_BASE64_CHARS || /[^a-z\d+/=\s]/i.test(base64))
    throw new InvalidSignatureImageError('Invalid signature image')
  const fileBytes = decode(base64)
  if (fileBytes.length === 0 || fileBytes.length > SIGNATURE_IMAGE_MAX_BYTES)
    throw new InvalidSignatureImageError('Invalid signature image size')
  return { filename: `signature-logo.${type.toLowerCase()}`, mimeType: mimeType.toLowerCase(), fileBytes }
}

const decode = (base64: string): Uint8Array => {
  try {
    return Uint8Array.fromBase64(base64)
  } catch {
    throw new InvalidSignatureImageError('Invalid signature image encoding')
  }
}
