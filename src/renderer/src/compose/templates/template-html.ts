// Converts between the editor's HTML and the body of a saved template, whose pictures lie on the backend.

import { parseCanonicalTemplate } from '#renderer/core/html/canonical-parse.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { isUploadedFileUrl } from '#renderer/core/uploaded-files.ts'
import { ATTACHMENT_SCHEME } from '#shared/bridge/own-schemes.ts'
import { messageOf } from '#shared/outside-values.ts'
import { removeBrokenBoxes } from '../pictures/broken-box.ts'
import { releasePictures } from '../pictures/held-pictures.ts'
import {
  BROKEN_BOX_CLASS,
  CID_ATTRIBUTE,
  FILE_URL_ATTRIBUTE,
  ORIGINAL_SOURCE_ATTRIBUTE,
  PENDING_ID_ATTRIBUTE,
  RELOAD_ATTRIBUTE,
  removeMarks,
  TRANSIENT_ATTRIBUTES,
  UPLOADING_CLASS,
} from '../pictures/image-marks.ts'
import { mimeTypeFromFilename } from '../pictures/inline-images.ts'

/**
 * The body to save. `hasUnsavedImages` is true when a picture exists only on this device or in one message, and would
 * be missing later.
 */
export type TemplateBody = Readonly<{ html: string; hasUnsavedImages: boolean }>

/** The HTML with pictures that a page can show. The caller revokes the `blobUrls`. */
export type HydratedTemplate = Readonly<{ html: string; blobUrls: readonly string[] }>

type ByteLoader = (url: string, filename: string) => Promise<BufferSource | null | undefined>

const LOCAL_SOURCE = new RegExp(String.raw`^\s*(?:blob|data|${ATTACHMENT_SCHEME}|file|cid):`, 'i')

const log = getLogger('Compose')

export const templateBodyFromComposerHtml = (html: string): TemplateBody => {
  const template = parseCanonicalTemplate(releasePictures(html), document)
  removeBrokenBoxes(template.content)
  let hasUnsavedImages = false
  for (const image of template.content.querySelectorAll('img')) {
    const url = getUploadedUrl(image)
    if (url) image.setAttribute('src', url)
    else {
      hasUnsavedImages ||= isLocalImage(image)
      removeMarks(image, [CID_ATTRIBUTE, FILE_URL_ATTRIBUTE], [])
    }
    removeMarks(image, TRANSIENT_ATTRIBUTES, [UPLOADING_CLASS, BROKEN_BOX_CLASS])
  }
  return { html: template.innerHTML, hasUnsavedImages }
}

/** Marks the uploaded pictures, whose bytes the composer then reads. A page cannot load them without the session. */
export const templateBodyForInsert = (html: string): string => {
  const template = parseCanonicalTemplate(html, document)
  for (const image of template.content.querySelectorAll('img')) {
    if (!image.getAttribute(CID_ATTRIBUTE) || !getUploadedUrl(image)) continue
    image.removeAttribute('src')
    image.setAttribute(RELOAD_ATTRIBUTE, '1')
  }
  return template.innerHTML
}

/** Loads the pictures for the template editor. One whose bytes do not come stays as it is. */
export const hydrateTemplateImages = async (
  html: string,
  loadBytes: ByteLoader,
): Promise<HydratedTemplate> => {
  const template = parseCanonicalTemplate(html, document)
  const blobUrls: string[] = []
  for (const image of template.content.querySelectorAll('img')) {
    const url = getUploadedUrl(image)
    if (!url) continue
    const filename = image.alt || 'image'
    try {
      const bytes = await loadBytes(url, filename)
      if (!bytes?.byteLength) continue
      const blobUrl = URL.createObjectURL(new Blob([bytes], { type: mimeTypeFromFilename(filename) }))
      image.setAttribute('src', blobUrl)
      blobUrls.push(blobUrl)
    } catch (error) {
      log.warn(`[Compose] Template picture not loaded reason:${messageOf(error)}`)
    }
  }
  return { html: template.innerHTML, blobUrls }
}

const getUploadedUrl = (image: HTMLImageElement): string | null => {
  const url = image.getAttribute(FILE_URL_ATTRIBUTE)
  return isUploadedFileUrl(url) ? url : null
}

const isLocalImage = (image: HTMLImageElement): boolean =>
  image.hasAttribute(PENDING_ID_ATTRIBUTE) ||
  LOCAL_SOURCE.test(image.getAttribute('src') || image.getAttribute(ORIGINAL_SOURCE_ATTRIBUTE) || '')
