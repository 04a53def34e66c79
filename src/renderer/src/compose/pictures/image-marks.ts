// What the composer knows about a picture in the body stands on its `img` element. None of it may be sent.

/** While it uploads: "pending-" and a client id. */
export const PENDING_ID_ATTRIBUTE = 'data-pending-id'
/** It came with pasted or inserted HTML, so its `src` is no preview of the composer's own. */
export const ADOPTED_ATTRIBUTE = 'data-adopted'
/** These two once it is uploaded: its normalised Content-ID, and where the backend keeps it. */
export const CID_ATTRIBUTE = 'data-cid'
export const FILE_URL_ATTRIBUTE = 'data-fw-url'
/** Serves when `src` is missing. */
export const ORIGINAL_SOURCE_ATTRIBUTE = 'data-orig-src'
/** While a resized copy takes its place. */
export const SELECTION_STAMP_ATTRIBUTE = 'data-img-sel-stamp'
/** A template's picture, whose bytes are still to be read from the backend. */
export const RELOAD_ATTRIBUTE = 'data-vdv-reload'

export const INLINE_IMAGE_CLASS = 'vdv-inline-image'
export const UPLOADING_CLASS = 'is-uploading'
export const BROKEN_BOX_CLASS = 'vdv-broken-img'
export const BROKEN_LABEL_CLASS = 'vdv-broken-img-label'

export const EDITOR_ONLY_CLASSES: readonly string[] = [INLINE_IMAGE_CLASS, UPLOADING_CLASS, BROKEN_BOX_CLASS]

/** They mean something only in the editor that set them. */
export const TRANSIENT_ATTRIBUTES: readonly string[] = [
  PENDING_ID_ATTRIBUTE,
  ADOPTED_ATTRIBUTE,
  ORIGINAL_SOURCE_ATTRIBUTE,
  SELECTION_STAMP_ATTRIBUTE,
  RELOAD_ATTRIBUTE,
]

/** Leaves no empty `class` attribute behind. */
export const removeMarks = (
  image: Element,
  attributes: readonly string[],
  classes: readonly string[],
): void => {
  for (const name of attributes) image.removeAttribute(name)
  image.classList.remove(...classes)
  if (image.classList.length === 0) image.removeAttribute('class')
}
