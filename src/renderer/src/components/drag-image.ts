const POINTER_OFFSET_PX = 12

/** Lets the pointer carry a short text instead of a picture of what is dragged. */
export const setDragImage = (data: DataTransfer | null, label: string): void => {
  if (!data) return
  const image = document.createElement('span')
  image.className = 'drag-image'
  image.textContent = label
  image.dir = 'auto'
  document.body.append(image)
  data.setDragImage(image, POINTER_OFFSET_PX, POINTER_OFFSET_PX)
  // By then the browser has its picture.
  setTimeout(() => image.remove())
}
