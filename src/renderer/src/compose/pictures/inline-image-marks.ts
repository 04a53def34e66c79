// Marks the `img` element of a picture in the body during and after its upload.

import { wrapImgInBrokenBox } from './broken-box.ts'
import {
  ADOPTED_ATTRIBUTE,
  BROKEN_BOX_CLASS,
  CID_ATTRIBUTE,
  FILE_URL_ATTRIBUTE,
  INLINE_IMAGE_CLASS,
  PENDING_ID_ATTRIBUTE,
  removeMarks,
  UPLOADING_CLASS,
} from './image-marks.ts'

const UPLOAD_ATTRIBUTES = [PENDING_ID_ATTRIBUTE, ADOPTED_ATTRIBUTE]

/** A new Content-ID. It is in lower case, as Content-IDs are compared. */
export const mintContentId = (): string => `vdv-${crypto.randomUUID()}`

/** Marks a picture that came with HTML. It keeps its source until the upload has ended. */
export const stampImgUploading = (image: HTMLImageElement, pendingId: string): void => {
  image.setAttribute(PENDING_ID_ATTRIBUTE, pendingId)
  image.setAttribute(ADOPTED_ATTRIBUTE, '1')
  image.classList.add(INLINE_IMAGE_CLASS, UPLOADING_CLASS)
}

export const stampImgUploaded = (image: HTMLImageElement, fileUrl: string, contentId: string): void => {
  image.setAttribute(FILE_URL_ATTRIBUTE, fileUrl)
  image.setAttribute(CID_ATTRIBUTE, contentId)
  clearUploadMarks(image)
}

export const clearUploadMarks = (image: HTMLImageElement): void =>
  removeMarks(image, UPLOAD_ATTRIBUTES, [UPLOADING_CLASS])

/** Shows a picture as broken, and removes all marks of an attachment from it. */
export const neutralizeImgToBroken = (image: HTMLImageElement, filename: string): void => {
  removeMarks(image, [...UPLOAD_ATTRIBUTES, CID_ATTRIBUTE, FILE_URL_ATTRIBUTE], [UPLOADING_CLASS])
  wrapImgInBrokenBox(image, filename)
}

export const unwrapBrokenBox = (image: HTMLImageElement): void => {
  const box = image.parentElement
  if (box?.classList.contains(BROKEN_BOX_CLASS)) box.replaceWith(image)
}
