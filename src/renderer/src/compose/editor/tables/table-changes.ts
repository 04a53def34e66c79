// Creates and changes tables of the composer. Each change is made on a copy.

export const TABLE_MAX_ROWS = 50
export const TABLE_MAX_COLUMNS = 12

export const TABLE_ACTIONS = [
  'rowAbove',
  'rowBelow',
  'columnBefore',
  'columnAfter',
  'headerRow',
  'deleteRow',
  'deleteColumn',
  'deleteTable',
] as const
export type TableAction = (typeof TABLE_ACTIONS)[number]

export type TableChange = Readonly<{
  /** The changed copy, or null when the whole table is deleted. */
  table: HTMLTableElement | null
  /** The place of the cell that gets the caret. */
  row: number
  column: number
}>

const TABLE_STYLE = 'border-collapse:collapse;width:100%;table-layout:fixed;'
/**
 * Written into each cell, because the recipient has no style sheet of ours. The grey shows on white and on dark paper.
 */
const CELL_STYLE = 'border:1px solid #999999;padding:6px 8px;vertical-align:top;'

export const createComposeTable = (
  page: Document,
  rowCount: number,
  columnCount: number,
  hasHeaderRow: boolean,
): HTMLTableElement => {
  if (!isCountWithin(rowCount, TABLE_MAX_ROWS) || !isCountWithin(columnCount, TABLE_MAX_COLUMNS))
    throw new RangeError('Invalid email table dimensions')
  const table = page.createElement('table')
  table.setAttribute('style', TABLE_STYLE)
  table.setAttribute('cellpadding', '0')
  table.setAttribute('cellspacing', '0')
  const styles = Array.from({ length: columnCount }, () => CELL_STYLE)
  const rows = Array.from({ length: rowCount }, (_, index) =>
    createRow(page, styles, hasHeaderRow && index === 0),
  )
  table.createTBody().append(...rows)
  return table
}

/**
 * Whether the composer can edit this table: every row must have the same cells, and no other table may be in it or
 * around it.
 */
export const isSimpleComposeTable = (table: HTMLTableElement): boolean => {
  const columnCount = table.rows[0]?.cells.length ?? 0
  return (
    isCountWithin(table.rows.length, TABLE_MAX_ROWS) &&
    isCountWithin(columnCount, TABLE_MAX_COLUMNS) &&
    [...table.rows].every(
      ({ cells }) =>
        cells.length === columnCount && [...cells].every(cell => cell.colSpan === 1 && cell.rowSpan === 1),
    ) &&
    table.tBodies.length <= 1 &&
    !table.querySelector('table, tfoot') &&
    !table.parentElement?.closest('table')
  )
}

export const hasHeaderRow = ({ rows }: HTMLTableElement): boolean =>
  rows[0] !== undefined && isHeaderRow(rows[0])

/** Changes a copy of the table. Null when the action cannot be done. */
export const changeComposeTable = (
  table: HTMLTableElement,
  cell: HTMLTableCellElement,
  action: TableAction,
): TableChange | null => {
  const row = cell.closest('tr')
  if (!row || cell.closest('table') !== table || !isSimpleComposeTable(table)) return null
  const copy = table.cloneNode(true) as HTMLTableElement
  const place = { row: row.rowIndex, column: cell.cellIndex }
  // The actions name the sides as they are on the screen.
  const isRightToLeft = getComputedStyle(table).direction === 'rtl'
  switch (action) {
    case 'rowAbove':
      return addRow(copy, place, 'before')
    case 'rowBelow':
      return addRow(copy, place, 'after')
    case 'columnBefore':
      return addColumn(copy, place, isRightToLeft ? 'after' : 'before')
    case 'columnAfter':
      return addColumn(copy, place, isRightToLeft ? 'before' : 'after')
    case 'headerRow':
      switchHeaderRow(copy)
      return { table: copy, ...place }
    case 'deleteRow':
      copy.deleteRow(place.row)
      return keepUnlessEmpty(copy, place)
    case 'deleteColumn':
      for (const { cells } of copy.rows) cells[place.column]?.remove()
      listColumns(copy)[place.column]?.remove()
      return keepUnlessEmpty(copy, place)
    case 'deleteTable':
      return NO_TABLE
  }
}

type Place = Readonly<{ row: number; column: number }>

const NO_TABLE: TableChange = { table: null, row: 0, column: 0 }

const isCountWithin = (count: number, most: number): boolean =>
  Number.isInteger(count) && count >= 1 && count <= most

const isHeaderRow = ({ cells }: HTMLTableRowElement): boolean =>
  [...cells].every(cell => cell.localName === 'th')

const createRow = (
  page: Document,
  styles: readonly (string | null)[],
  isHeader: boolean,
): HTMLTableRowElement => {
  const row = page.createElement('tr')
  row.append(...styles.map(style => emptyCell(page, style, isHeader)))
  return row
}

const emptyCell = (page: Document, style: string | null, isHeader: boolean): HTMLTableCellElement => {
  const cell = page.createElement(isHeader ? 'th' : 'td')
  if (isHeader) cell.scope = 'col'
  if (style) cell.setAttribute('style', style)
  // Without a `br` the caret has no line to stand in.
  cell.append(page.createElement('br'))
  return cell
}

/** The style for a new cell, which looks like the one beside it, also in a pasted table. */
const readStyle = (cell: HTMLTableCellElement): string | null => cell.getAttribute('style')

const addRow = (table: HTMLTableElement, place: Place, side: 'before' | 'after'): TableChange | null => {
  const beside = table.rows[place.row]
  if (!beside || table.rows.length >= TABLE_MAX_ROWS) return null
  const isInHead = beside.parentElement?.localName === 'thead'
  const isBelowHead = isInHead && side === 'after' && !beside.nextElementSibling
  const isHeader = isInHead && !isBelowHead
  // A row below a header row, which often has a colour of its own, looks like the rows that follow.
  const model = isHeaderRow(beside) && !isHeader ? (table.rows[place.row + 1] ?? beside) : beside
  const added = createRow(table.ownerDocument, [...model.cells].map(readStyle), isHeader)
  if (isBelowHead) (table.tBodies[0] ?? table.createTBody()).prepend(added)
  else beside[side](added)
  return { table, row: added.rowIndex, column: place.column }
}

const addColumn = (table: HTMLTableElement, place: Place, side: 'before' | 'after'): TableChange | null => {
  if ((table.rows[0]?.cells.length ?? 0) >= TABLE_MAX_COLUMNS) return null
  for (const row of table.rows) {
    const cell = row.cells[place.column]
    cell?.[side](emptyCell(table.ownerDocument, readStyle(cell), isHeaderRow(row)))
  }
  const beside = listColumns(table)[place.column]
  beside?.[side](beside.cloneNode())
  return { table, row: place.row, column: side === 'after' ? place.column + 1 : place.column }
}

/**
 * The `col` elements, one for each column. Only tables from elsewhere have them, such as those of spreadsheets. They
 * set the widths, often one for several columns.
 */
const listColumns = (table: HTMLTableElement): readonly HTMLTableColElement[] =>
  [...table.querySelectorAll('col')].flatMap(column => {
    const columns = Array.from({ length: column.span }, () => column.cloneNode() as HTMLTableColElement)
    for (const one of columns) one.removeAttribute('span')
    column.replaceWith(...columns)
    return columns
  })

const switchHeaderRow = (table: HTMLTableElement): void => {
  const becomesHeader = !hasHeaderRow(table)
  for (const cell of [...(table.rows[0]?.cells ?? [])]) {
    const switched = table.ownerDocument.createElement(becomesHeader ? 'th' : 'td')
    // Copied as nodes, because a parsed name may be one that `setAttribute` refuses.
    for (const attribute of cell.attributes) switched.setAttributeNode(attribute.cloneNode() as Attr)
    if (becomesHeader) switched.scope = 'col'
    else switched.removeAttribute('scope')
    switched.append(...cell.childNodes)
    cell.replaceWith(switched)
  }
}

const keepUnlessEmpty = (table: HTMLTableElement, { row, column }: Place): TableChange => {
  const lastColumn = (table.rows[0]?.cells.length ?? 0) - 1
  return lastColumn < 0
    ? NO_TABLE
    : { table, row: Math.min(row, table.rows.length - 1), column: Math.min(column, lastColumn) }
}
