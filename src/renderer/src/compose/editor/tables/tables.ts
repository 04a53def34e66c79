// Inserts and changes tables in the composer's body. Each change is one editing command, and so one step of undo.

import { elementAt } from '../element-at.ts'
import { captureRangeIn, restoreSelection } from '../links/links.ts'
import {
  changeComposeTable,
  isSimpleComposeTable,
  TABLE_MAX_ROWS,
  type TableAction,
} from './table-changes.ts'

const MARKER = 'data-compose-table-edit'
/** Stands below a new table, and in the place of a deleted one. */
const EMPTY_LINE = '<div><br></div>'

/** The cell that holds the whole range, if there is one. */
export const cellAtRange = (editor: HTMLElement, range: Range | null): HTMLTableCellElement | null => {
  if (!range || !editor.contains(range.commonAncestorContainer)) return null
  const start = elementAt(range.startContainer)
  if (!start || start.closest('[contenteditable="false"]')) return null
  const cell = start.closest<HTMLTableCellElement>('td, th')
  return cell?.contains(range.endContainer) && editor.contains(cell) ? cell : null
}

type Insertion = Readonly<{
  /** The table that is replaced. It lies in the range. */
  replaced?: HTMLTableElement
  /** The place of the cell that gets the caret. */
  row?: number
  column?: number
}>

/** Inserts a table over the range. Returns whether it is in the body. */
export const insertComposeTable = (
  editor: HTMLElement,
  range: Range,
  table: HTMLTableElement,
  { replaced, row = 0, column = 0 }: Insertion = {},
): boolean => {
  if (!editor.contains(range.commonAncestorContainer)) return false
  if (replaced && !editor.contains(replaced)) return false
  const marker = `table-${crypto.randomUUID()}`
  table.setAttribute(MARKER, marker)
  if (!replaceRange(editor, range, table.outerHTML + (replaced ? '' : EMPTY_LINE))) return false
  const inserted = editor.querySelector<HTMLTableElement>(`table[${MARKER}="${marker}"]`)
  if (!inserted) return false
  inserted.removeAttribute(MARKER)
  focusTableCell(editor, inserted.rows[row]?.cells[column])
  return true
}

/** Runs an action on the table of this cell. Returns whether the body has changed. */
export const applyComposeTableAction = (
  editor: HTMLElement,
  cell: HTMLTableCellElement,
  action: TableAction,
): boolean => {
  const table = cell.closest('table')
  const change = table && editor.contains(table) ? changeComposeTable(table, cell, action) : null
  if (!table || !change) return false
  const range = table.ownerDocument.createRange()
  // The range lies inside the table. With one around it, the browser would also remove an empty line or a ruled line
  // below, and put the new table into a signature that begins with an empty line.
  range.selectNodeContents(table)
  editedCells.set(table, cell)
  // A second call adds nothing. The listener ends with the editor.
  editor.addEventListener('input', restoreCaretAfterUndo)
  return change.table
    ? insertComposeTable(editor, range, change.table, { ...change, replaced: table })
    : replaceRange(editor, range, EMPTY_LINE)
}

/** The edited cells, by the tables that a change has replaced. An undo brings back the same elements. */
const editedCells = new WeakMap<Node, HTMLTableCellElement>()

/**
 * Puts the caret back into its cell. The browser selects the whole table that an undo restores, and the next letter
 * would replace it.
 */
const restoreCaretAfterUndo = (event: Event): void => {
  const editor = event.currentTarget
  if (!(event instanceof InputEvent && event.inputType === 'historyUndo' && editor instanceof HTMLElement))
    return
  const range = captureRangeIn(editor)
  if (!range) return
  const { startContainer, startOffset, endContainer, endOffset } = range
  if (startContainer !== endContainer || endOffset !== startOffset + 1) return
  const selected = startContainer.childNodes[startOffset]
  if (selected) focusTableCell(editor, editedCells.get(selected))
}

/**
 * Handles Tab, which moves from cell to cell, and from the last one into a new row. Returns whether the key did any of
 * this.
 */
export const navigateComposeTable = (editor: HTMLElement, event: KeyboardEvent): boolean => {
  if (event.key !== 'Tab' || event.altKey || event.ctrlKey || event.metaKey) return false
  const cell = cellAtRange(editor, captureRangeIn(editor))
  const table = cell?.closest('table')
  if (!cell || !table || !isSimpleComposeTable(table)) return false
  const cells = [...table.rows].flatMap(row => [...row.cells])
  const next = cells[cells.indexOf(cell) + (event.shiftKey ? -1 : 1)]
  if (next) focusTableCell(editor, next)
  else if (event.shiftKey || table.rows.length >= TABLE_MAX_ROWS || !addLastRow(editor, cell)) return false
  event.preventDefault()
  return true
}

const addLastRow = (editor: HTMLElement, lastCell: HTMLTableCellElement): boolean => {
  if (!applyComposeTableAction(editor, lastCell, 'rowBelow')) return false
  const added = cellAtRange(editor, captureRangeIn(editor))?.closest('tr')
  focusTableCell(editor, added?.cells[0])
  return true
}

const replaceRange = (editor: HTMLElement, range: Range, html: string): boolean => {
  restoreSelection(editor, range)
  return editor.ownerDocument.execCommand('insertHTML', false, html)
}

/** Puts the caret behind what the cell holds already. */
const focusTableCell = (editor: HTMLElement, cell: HTMLTableCellElement | undefined): void => {
  if (!cell) return
  const range = cell.ownerDocument.createRange()
  range.selectNodeContents(cell)
  if (cell.lastChild instanceof HTMLBRElement) range.setEndBefore(cell.lastChild)
  range.collapse(false)
  restoreSelection(editor, range)
  cell.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}
