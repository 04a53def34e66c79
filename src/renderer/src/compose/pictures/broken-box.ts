// The box with a file name that the editor shows around a picture that cannot be drawn.

import { BROKEN_BOX_CLASS, BROKEN_LABEL_CLASS } from './image-marks.ts'

export const wrapImgInBrokenBox = (image: HTMLImageElement, filenameHint = ''): void => {
  if (image.parentElement?.classList.contains(BROKEN_BOX_CLASS)) return
  const createSpan = (className: string) =>
    Object.assign(image.ownerDocument.createElement('span'), { className })
  const box = createSpan(BROKEN_BOX_CLASS)
  box.contentEditable = 'false'
  const label = createSpan(BROKEN_LABEL_CLASS)
  label.textContent = image.alt || filenameHint
  image.replaceWith(box)
  box.append(image, label)
}

/** Removes all such boxes and leaves the bare pictures. */
export const removeBrokenBoxes = (root: ParentNode): void => {
  for (const box of root.querySelectorAll(`span.${BROKEN_BOX_CLASS}`)) {
    const image = box.querySelector('img')
    if (image) box.replaceWith(image)
    else box.remove()
  }
  for (const label of root.querySelectorAll(`span.${BROKEN_LABEL_CLASS}`)) label.remove()
}
