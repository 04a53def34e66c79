// Removes the layout of pages and spreadsheets, which hides, moves and cuts text. In a message the text has to stand
// where the user finds it, and what they never saw must not be sent: hidden rows and columns, the hidden words of a
// document, notes for screen readers.

import {
  getChildNodes,
  getInlineStyle,
  getParentElement,
  listElements,
  listTextNodes,
  matchesSelector,
  removeAttribute,
  removeElement,
  selectAll,
} from '#renderer/core/html/dom-access.ts'
import { BROKEN_BOX_CLASS } from '../../pictures/image-marks.ts'

const OUT_OF_THE_TEXT = ['absolute', 'fixed', 'sticky']
const PLACE = ['position', 'inset', 'top', 'right', 'bottom', 'left', 'z-index']
const HEIGHT = ['height', 'max-height', '-webkit-line-clamp']

/** Call it after the style sheets have been written into the elements. */
export const removePageLayout = (content: HTMLElement): void => {
  unwrapParagraphs(content)
  unwrapListItems(content)
  for (const element of listElements(content)) {
    if (element instanceof HTMLTableElement) {
      removeHiddenColumns(element)
      shortenMergedCells(element)
    }
    if (isHidden(element)) {
      removeElement(element)
      continue
    }
    if (!matchesSelector(element, `.${BROKEN_BOX_CLASS}`)) removeAttribute(element, 'contenteditable')
    if (isMoved(element)) removeStyles(element, PLACE)
    // Pictures in received mail grow at a press, but a copy of them does not.
    removeAttribute(element, 'data-vdv-zoomable')
    removeStyles(element, ['cursor'])
    if (readStyle(element, 'overflow') && hasText(element)) removeStyles(element, HEIGHT)
    // A page fades such an element in when it is scrolled there.
    if (readStyle(element, 'opacity') === '0') removeStyles(element, ['opacity', 'transform', 'translate'])
  }
}

/**
 * Removes the inline element that Google puts around paragraphs and tables. The browser would leave the caret in front
 * of them, and without its style all text in it is bold.
 */
const unwrapParagraphs = (content: HTMLElement): void => {
  for (const wrapper of selectAll(content, 'b[id^="docs-internal-guid"], google-sheets-html-origin'))
    wrapper.replaceWith(...wrapper.childNodes)
}

/**
 * Removes the paragraph that documents and chat programs put into each list item. The browser would indent it inside
 * its item, instead of making a list in the list.
 */
const unwrapListItems = (content: HTMLElement): void => {
  for (const paragraph of selectAll(content, 'li > p:first-child:not(:has(~ :not(ul, ol)))')) {
    const item = getParentElement(paragraph) as Element
    // Without its paragraph, such a line would run into the text beside it.
    if (getChildNodes(item).some(node => node instanceof Text && node.data.trim() !== '')) continue
    const style = getInlineStyle(paragraph)
    for (const property of style) getInlineStyle(item).setProperty(property, style.getPropertyValue(property))
    paragraph.replaceWith(...paragraph.childNodes)
  }
}

const isHidden = (element: Element): boolean =>
  readStyle(element, 'display') === 'none' || (isMoved(element) && readStyle(element, 'width') === '1px')

const isMoved = (element: Element): boolean => OUT_OF_THE_TEXT.includes(readStyle(element, 'position'))

/** Whether the height of an element comes from text. Otherwise it is that of a line or a picture. */
const hasText = (element: Element): boolean => listTextNodes(element).some(({ data }) => data.trim() !== '')

/** Removes the cells of hidden columns, which browsers show. */
const removeHiddenColumns = (table: HTMLTableElement): void => {
  const columns = table.querySelectorAll<HTMLTableColElement>(':scope > col, :scope > colgroup > col')
  const hidden = [...columns].flatMap(column => Array.from({ length: column.span }, () => isHidden(column)))
  if (!hidden.includes(true)) return
  for (const [cell, column] of findColumns(table)) {
    const hiddenCount = hidden.slice(column, column + cell.colSpan).filter(Boolean).length
    if (hiddenCount === cell.colSpan) cell.remove()
    else if (hiddenCount > 0) cell.colSpan -= hiddenCount
  }
}

/** Maps each cell to its first column. */
const findColumns = (table: HTMLTableElement): ReadonlyMap<HTMLTableCellElement, number> => {
  const columns = new Map<HTMLTableCellElement, number>()
  /** For each column, the first row that no merged cell from above reaches into. */
  const freeFrom: number[] = []
  for (const [index, row] of [...table.rows].entries()) {
    let column = 0
    for (const cell of row.cells) {
      while ((freeFrom[column] ?? 0) > index) column++
      columns.set(cell, column)
      const end = column + cell.colSpan
      for (; column < end; column++) freeFrom[column] = index + cell.rowSpan
    }
  }
  return columns
}

/**
 * Shortens merged cells by the hidden rows that they cover. Without those rows they would reach further down and push
 * others aside. A cell that begins in a hidden row moves to the next one.
 */
const shortenMergedCells = (table: HTMLTableElement): void => {
  const rows = [...table.rows]
  if (!rows.some(isHidden)) return
  const columns = findColumns(table)
  for (const [index, row] of rows.entries())
    for (const cell of [...row.cells]) {
      const next = rows[index + 1]
      if (cell.rowSpan > 1 && next && isHidden(row)) {
        const column = columns.get(cell) ?? 0
        cell.rowSpan--
        next.insertBefore(cell, [...next.cells].find(other => (columns.get(other) ?? 0) > column) ?? null)
        continue
      }
      const hiddenCount = rows.slice(index + 1, index + cell.rowSpan).filter(isHidden).length
      if (hiddenCount > 0) cell.rowSpan -= hiddenCount
    }
}

const readStyle = (element: Element, property: string): string =>
  getInlineStyle(element).getPropertyValue(property)

const removeStyles = (element: Element, properties: readonly string[]): void => {
  for (const property of properties) getInlineStyle(element).removeProperty(property)
}
