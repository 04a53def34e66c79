// Makes the pictures of a mail shrink to the width of the pane or of the paper, and keep their proportions.

import { getChildren, getInlineStyle, matchesSelector, selectAll } from '#renderer/core/html/dom-access.ts'

/** A width in pixels for which any pane has room. */
const NARROW = 300

/**
 * Finds the pictures beside a cell that would take all the room: one with text, or with the whole width. In a row of
 * only pictures all shrink together, and the row fits.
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

/**
 * Changes the styles of the pictures. The document must be in its frame: there the browser knows the sizes that the
 * mail sets, in its attributes or styles.
 */
export const fitPictures = (body: Element): void => {
  // Read all styles before the first change: otherwise the browser would compute them again for each picture.
  const pictures = selectAll(body, 'img').map(picture => {
    const styles = picture.computedStyleMap()
    const read = (name: string): string => String(styles.get(name))
    return { picture, width: read('width'), height: read('height'), maxWidth: read('max-width') }
  })
  const crowded = findCrowdedPictures(body)
  for (const { picture, width, height, maxWidth } of pictures) {
    const style = getInlineStyle(picture)
    // The browser ignores a value that is no ratio, as with "auto" and percentages.
    style.aspectRatio = `calc(${width} / ${height})`
    if (matchesSelector(picture, ':is(td, th):not(:only-child) *')) {
      // Otherwise a long text in the next cell would leave no room for a logo.
      if (maxWidth === '100%' && crowded.has(picture)) style.minWidth ||= `min(${width}, 10vw)`
    } else if (Number.parseFloat(maxWidth) > NARROW) style.maxWidth = `min(100%, ${maxWidth})`
  }
}
