// The attributes and classes by which the composer marks a picture in the body. None of them may be sent.

/** Set during an upload: "pending-" and a client id. */
export const PENDING_ID_ATTRIBUTE = 'data-pending-id'
/** Marks a picture that came with pasted or inserted HTML, so its `src` is no preview of the composer's own. */
export const ADOPTED_ATTRIBUTE = 'data-adopted'
/** Set once a picture is uploaded: its normalised Content-ID, and below it the address where the backend keeps it. */
export const CID_ATTRIBUTE = 'data-cid'
export const FILE_URL_ATTRIBUTE = 'data-fw-url'
/** Replaces a missing `src`. */
export const ORIGINAL_SOURCE_ATTRIBUTE = 'data-orig-src'
/** Finds a picture again when a resized copy replaces it. */
export const SELECTION_STAMP_ATTRIBUTE = 'data-img-sel-stamp'
/** Marks a template's picture, whose bytes are still to be read from the backend. */
export const RELOAD_ATTRIBUTE = 'data-vdv-reload'

export const INLINE_IMAGE_CLASS = 'vdv-inline-image'
export const UPLOADING_CLASS = 'is-uploading'
export const BROKEN_BOX_CLASS = 'vdv-broken-img'
export const BROKEN_LABEL_CLASS = 'vdv-broken-img-label'

export const EDITOR_ONLY_CLASSES: readonly string[] = [INLINE_IMAGE_CLASS, UPLOADING_CLASS, BROKEN_BOX_CLASS]

/** Attributes that mean something only in the editor that set them. */
export const TRANSIENT_ATTRIBUTES: readonly string[] = [
  PENDING_ID_ATTRIBUTE,
  ADOPTED_ATTRIBUTE,
  ORIGINAL_SOURCE_ATTRIBUTE,
  SELECTION_STAMP_ATTRIBUTE,
  RELOAD_ATTRIBUTE,
]

/** Removes marks without leaving an empty `class` attribute behind. */
export const removeMarks = (
  image: Element,
  attributes: readonly string[],
  classes: readonly string[],
): void => {
  for (const name of attributes) image.removeAttribute(name)
  image.classList.remove(...classes)
  if (image.classList.length === 0) image.removeAttribute('class')
}
