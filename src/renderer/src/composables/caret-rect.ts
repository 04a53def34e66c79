/** The place of a caret, in pixels of the window. */
export type CaretRect = Readonly<{ top: number; bottom: number; left: number }>

/** Converts the place of a caret for a popover that opens beside it. */
export const toDomRect = ({ left, top, bottom }: CaretRect): DOMRect =>
  new DOMRect(left, top, 0, bottom - top)

/** All styles that decide where a line of the field breaks. */
const COPIED_STYLES = [
  'font-family',
  'font-size',
  'font-weight',
  'font-style',
  'letter-spacing',
  'text-transform',
  'word-spacing',
  'line-height',
  'padding-top',
  'padding-right',
  'padding-bottom',
  'padding-left',
  'border-top-width',
  'border-right-width',
  'border-bottom-width',
  'border-left-width',
  'text-indent',
  'direction',
  'unicode-bidi',
  'text-align',
]
const USUAL_LINE_HEIGHT = 16

/**
 * Finds where the caret stands in a text field, for what opens beside it. No field tells this, so its text is laid out
 * once more, unseen. Null for a field that does not show.
 */
export const measureCaretRect = (field: HTMLTextAreaElement, caret: number): CaretRect | null => {
  const { body } = field.ownerDocument
  const box = field.getBoundingClientRect()
  if (!body || (box.width === 0 && box.height === 0)) return null
  const fieldStyle = getComputedStyle(field)

  const mirror = document.createElement('div')
  for (const name of COPIED_STYLES) mirror.style.setProperty(name, fieldStyle.getPropertyValue(name))
  const borders = pixelsOf(fieldStyle.borderLeftWidth) + pixelsOf(fieldStyle.borderRightWidth)
  Object.assign(mirror.style, {
    position: 'absolute',
    top: '0',
    left: '0',
    visibility: 'hidden',
    borderStyle: 'solid',
    boxSizing: 'border-box',
    // A scrollbar of the field takes its part of the line.
    width: `${field.clientWidth + borders}px`,
    height: 'auto',
    whiteSpace: 'pre-wrap',
    overflowWrap: 'break-word',
  })
  const marker = document.createElement('span')
  marker.textContent = '\u200b'
  mirror.append(field.value.slice(0, caret), marker)

  try {
    body.append(mirror)
    const [start, at] = [mirror.getBoundingClientRect(), marker.getBoundingClientRect()]
    const top = box.top + at.top - start.top - field.scrollTop
    const lineHeight = pixelsOf(fieldStyle.lineHeight) || at.height || USUAL_LINE_HEIGHT
    // From right to left, the scrollbar stands before the text.
    const scrollbarWidth = field.clientLeft - pixelsOf(fieldStyle.borderLeftWidth)
    const left = box.left + scrollbarWidth + at.left - start.left - field.scrollLeft
    return { top, bottom: top + lineHeight, left }
  } finally {
    mirror.remove()
  }
}

/** Reads a length in pixels. "normal" counts as 0. */
const pixelsOf = (length: string): number => Number.parseFloat(length) || 0
