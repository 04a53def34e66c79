// Lets the pictures of a mail shrink with the pane, and on paper with the sheet, and keep their proportions.

import { getChildren, getInlineStyle, matchesSelector, selectAll } from '#renderer/core/html/dom-access.ts'

/** In pixels. Any pane has room for it. */
const NARROW = 300

/**
 * Those beside a cell that takes the room: one with text, or of the whole width. In a row of nothing but pictures all shrink
 * together, and the row fits.
 */
const findCrowdedPictures = (body: Element): ReadonlySet<Element> => {
  const crowded = selectAll(body, 'tr:has(img)').flatMap(row => {
    const cells = getChildren(row)
    const greedy = cells.filter(
      cell => /\S/.test(cell.textContent) || matchesSelector(cell, '[width="100%"]'),
    )
    return cells.filter(cell => greedy.some(other => other !== cell)).flatMap(cell => selectAll(cell, 'img'))
  })
  return new Set(crowded)
}

/** For a document in its frame: there the browser knows the sizes, wherever the mail gives them. */
export const fitPictures = (body: Element): void => {
  // All are read before the first changes: otherwise the browser would work out the styles anew for each.
  const pictures = selectAll(body, 'img').map(picture => {
    const styles = picture.computedStyleMap()
    const read = (name: string): string => String(styles.get(name))
    return { picture, width: read('width'), height: read('height'), maxWidth: read('max-width') }
  })
  const crowded = findCrowdedPictures(body)
  for (const { picture, width, height, maxWidth } of pictures) {
    const style = getInlineStyle(picture)
    // The browser leaves out what is no ratio: "auto" and percentages.
    style.aspectRatio = `calc(${width} / ${height})`
    if (matchesSelector(picture, ':is(td, th):not(:only-child) *')) {
      // A long text in the next cell would leave nothing of a logo.
      if (maxWidth === '100%' && crowded.has(picture)) style.minWidth ||= `min(${width}, 10vw)`
    } else if (Number.parseFloat(maxWidth) > NARROW) style.maxWidth = `min(100%, ${maxWidth})`
  }
}
