// Keeps SVG drawings in foreign HTML from freezing the window. A drawing can show each of its parts any number of
// times. Where such parts show one another, a few lines of a mail keep the browser busy for hours.

import { isPlainDrawing } from '#shared/plain-drawing.ts'
import {
  getAttribute,
  getInlineStyle,
  getLocalName,
  getParentElement,
  isHtmlElement,
  removeAttribute,
  removeElement,
  selectAll,
} from './dom-access.ts'
import { HELD_ADDRESS, replaceAddresses } from './web-addresses.ts'

/** Elements whose content is drawn wherever something refers to them. */
const REPEATED = 'pattern, mask, marker, clipPath'
/** The number of shapes that the browser draws within a second. */
const MOST_SHAPES = 100_000

const allowBlanksBetween = (text: string): string => [...text].join('[\\0- ]*')
/**
 * Finds the start of a `data:` address with a drawing. Browsers ignore blanks before the data, and take
 * "data://image/x/../svg" for one too.
 */
const DRAWING = new RegExp(
  `^[\\0- ]*${allowBlanksBetween('data:')}[\\0- ]*(?:/|${allowBlanksBetween('image/svg')})`,
  'i',
)

/**
 * Removes what would freeze the window from foreign HTML before it is shown. Ordinary logos, icons and charts stay as
 * they are.
 */
export const limitDrawings = (root: Element): void => {
  limitRepeatedParts(root)
  replaceAddresses(
    root,
    plain => DRAWING.test(plain),
    (address, _plain, written) => (holdsPlainDrawing(written) ? address : HELD_ADDRESS),
  )
}

const limitRepeatedParts = (root: Element): void => {
  const shapes = selectAll(root, 'svg *').length * (selectAll(root, 'use').length + 1)
  if (shapes <= MOST_SHAPES) writeOutCopies(root)
  // Without an id around it no copy can be copied.
  for (const copy of selectAll(root, 'use'))
    for (let part: Element | null = copy; part && !isHtmlElement(part); part = getParentElement(part))
      removeAttribute(part, 'id')
  let [largest, patternShapes] = [1, 1]
  for (const repeated of selectAll(root, REPEATED)) {
    const parts = selectAll(repeated, '*')
    // The copied shape could refer to the next of these elements.
    if (parts.some(part => getLocalName(part) === 'use')) removeElement(repeated)
    for (const part of parts)
      for (const name of ['clip-path', 'marker', 'mask'])
        getInlineStyle(part).setProperty(name, 'none', 'important')
    largest = Math.max(largest, parts.length)
    // Each pattern can fill and outline the shapes of the next.
    if (getLocalName(repeated) === 'pattern') patternShapes *= 2 * parts.length || 1
  }
  if (shapes * largest * patternShapes > MOST_SHAPES)
    selectAll(root, `use, ${REPEATED}`).forEach(removeElement)
}

/**
 * Replaces copies in patterns, masks and the like by the shapes that they refer to. Many drawing programs write a shape
 * once, and let it both show and cut out others.
 */
const writeOutCopies = (root: Element): void => {
  // Of several elements with the same id the first counts.
  const shapes = new Map(
    selectAll(root, 'svg [id]:not(:has(use))')
      .reverse()
      .map(shape => [`#${getAttribute(shape, 'id')}`, shape]),
  )
  const copies = selectAll(root, `:is(${REPEATED}) use`).map(copy => {
    const shape = shapes.get(getAttribute(copy, 'href') ?? getAttribute(copy, 'xlink:href') ?? '')
    return { copy, written: shape?.cloneNode(true) as Element | undefined }
  })
  // Replaced only when all shapes are cloned: one of them could have received copies itself.
  for (const { copy, written } of copies) {
    if (!written) continue
    removeAttribute(written, 'id')
    copy.replaceWith(written)
  }
}

const holdsPlainDrawing = (address: string): boolean => {
  const [, type, data] = /^([^,/\\]*\/?[^,/\\]*),([^\\]*)$/.exec(address) ?? []
  if (type === undefined || data === undefined) return false
  const text = data.replace(/%([\da-f]{2})/gi, (_, code: string) =>
    String.fromCharCode(Number.parseInt(code, 16)),
  )
  try {
    return isPlainDrawing(/;\s*base64\s*$/i.test(type) ? atob(text) : text)
  } catch {
    // The browser cannot read it either.
    return false
  }
}
