// Writes on the `img` element of a picture in the body what has become of it.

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

/** In lower case, as Content-IDs are compared. */
export const mintContentId = (): string => `vdv-${crypto.randomUUID()}`

/** For a picture that came with HTML. Until the upload has ended it keeps the source that it came with. */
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

/** Nothing stands behind the picture any more. */
export const neutralizeImgToBroken = (image: HTMLImageElement, filename: string): void => {
  removeMarks(image, [...UPLOAD_ATTRIBUTES, CID_ATTRIBUTE, FILE_URL_ATTRIBUTE], [UPLOADING_CLASS])
  wrapImgInBrokenBox(image, filename)
}

export const unwrapBrokenBox = (image: HTMLImageElement): void => {
  const box = image.parentElement
  if (box?.classList.contains(BROKEN_BOX_CLASS)) box.replaceWith(image)
}
