// Reads from a workbook what a grid of text needs: its sheets, the text of their cells and which of them are merged.

import { unzipSync } from 'fflate'
import { colIndexFromRef, rowIndexFromRef } from './cell-references.ts'
import { formatSerialDate, isDateFormat } from './serial-dates.ts'

export type XlsxLimits = Readonly<{ maxRows: number; maxCols: number }>

/** A merged range, by its first and its last cell. */
export type XlsxMerge = Readonly<{ r0: number; c0: number; r1: number; c1: number }>

export type XlsxSheet = Readonly<{
  name: string
  hidden: boolean
  /** `rowCount` rows of `colCount` cells each. */
  rows: readonly (readonly string[])[]
  rowCount: number
  colCount: number
  merges: readonly XlsxMerge[]
  /** The sheet goes on beyond the limits. */
  truncatedRows: boolean
  truncatedCols: boolean
}>

export type XlsxWorkbook = Readonly<{ sheets: readonly XlsxSheet[] }>

type SheetContext = XlsxLimits &
  Readonly<{
    name: string
    hidden: boolean
    sharedStrings: readonly string[]
    /** The formats of cells that show dates, by their place in the workbook's list. */
    dateStyles: ReadonlySet<number>
    is1904: boolean
  }>

export const DEFAULT_XLSX_LIMITS: XlsxLimits = { maxRows: 1000, maxCols: 100 }

/** The limit for one part of the archive. A small archive can hold a part that fills the memory. */
const MAX_PART_BYTES = 256 * 1024 * 1024
/** The length in characters from which a part counts as long. */
const LONG_PART = 1_000_000

export const parseXlsx = async (
  file: Blob | Uint8Array,
  limits: XlsxLimits = DEFAULT_XLSX_LIMITS,
): Promise<XlsxWorkbook> => {
  const readPart = openPackage(file instanceof Blob ? await file.bytes() : file)
  const workbook = readPart('xl/workbook.xml')
  if (!workbook) throw new Error('not an OOXML workbook: xl/workbook.xml missing')

  const targets = parseRelationships(readPart('xl/_rels/workbook.xml.rels'))
  const shared = {
    ...limits,
    sharedStrings: parseSharedStrings(readPart('xl/sharedStrings.xml')),
    dateStyles: parseDateStyles(readPart('xl/styles.xml')),
    is1904: /^(?:1|true)$/.test(findFirst(workbook, 'workbookPr')?.getAttribute('date1904') ?? ''),
  }
  const sheets = findAll(workbook, 'sheet').flatMap((sheet, index) => {
    const target = targets.get(relationshipIdOf(sheet)) || `worksheets/sheet${index + 1}.xml`
    const part = readPart(resolveWorkbookPath(target), limits.maxRows)
    if (!part) return []
    const name = sheet.getAttribute('name') ?? `Sheet${index + 1}`
    const hidden = /^(?:hidden|veryHidden)$/.test(sheet.getAttribute('state') ?? '')
    return [parseSheet(part, { ...shared, name, hidden })]
  })
  if (sheets.length === 0) throw new Error('workbook has no readable sheets')
  const visible = sheets.filter(({ hidden }) => !hidden)
  return { sheets: visible.length > 0 ? visible : sheets }
}

/**
 * Opens the archive. The returned function reads a part, or null if it is missing or no XML. With `maxRows` a long
 * sheet ends soon after that many rows.
 */
const openPackage = (bytes: Uint8Array) => {
  // Throws if this is no archive.
  unzipSync(bytes, { filter: () => false })
  return (path: string, maxRows = Number.POSITIVE_INFINITY): Document | null => {
    const name = path.replace(/^\//, '')
    const { [name]: content } = unzipSync(bytes, {
      filter: entry => entry.name === name && entry.originalSize <= MAX_PART_BYTES,
    })
    if (!content) return null
    const text = cutRows(new TextDecoder().decode(content), maxRows)
    const parsed = new DOMParser().parseFromString(text, 'application/xml')
    return findFirst(parsed, 'parsererror') ? null : parsed
  }
}

/**
 * Cuts the rows that are not shown out of a long sheet, whose parsing would freeze the window for half a minute. One
 * row more stays, to tell that there are more.
 */
const cutRows = (xml: string, maxRows: number): string => {
  // In comments and in CDATA, what looks like a row may mean something else.
  if (xml.length < LONG_PART || !Number.isFinite(maxRows) || /<!/.test(xml)) return xml
  const rowStarts = xml.matchAll(/<(?:[\w.-]+:)?row[\s/>]/g).drop(maxRows + 1)
  const cutFrom = rowStarts.next().value?.index
  const cutTo = /<\/(?:[\w.-]+:)?sheetData\s*>/.exec(xml)?.index
  return cutFrom !== undefined && cutTo !== undefined && cutFrom < cutTo
    ? xml.slice(0, cutFrom) + xml.slice(cutTo)
    : xml
}

// Files bind the namespaces to whatever prefixes they like.
const findAll = (parent: Document | Element, name: string): Element[] => [
  ...parent.getElementsByTagNameNS('*', name),
]
const findFirst = (parent: Document | Element, name: string): Element | undefined =>
  parent.getElementsByTagNameNS('*', name)[0]
const childrenNamed = (parent: Element | undefined, name: string): Element[] =>
  [...(parent?.children ?? [])].filter(({ localName }) => localName === name)

const relationshipIdOf = (sheet: Element): string => {
  const name = sheet.getAttributeNames().find(attribute => attribute.endsWith(':id'))
  return sheet.getAttribute('r:id') ?? (name && sheet.getAttribute(name)) ?? ''
}

const parseRelationships = (part: Document | null): ReadonlyMap<string, string> =>
  new Map(
    (part ? findAll(part, 'Relationship') : []).map(relationship => [
      relationship.getAttribute('Id') ?? '',
      relationship.getAttribute('Target') ?? '',
    ]),
  )

/** Resolves the path of a part, which is relative to the folder "xl" unless it starts with a slash. */
const resolveWorkbookPath = (target: string): string => {
  if (target.startsWith('/')) return target.slice(1)
  const path = ['xl']
  for (const segment of target.split('/')) {
    if (segment === '..') path.pop()
    else if (segment !== '.' && segment !== '') path.push(segment)
  }
  return path.join('/')
}

const parseSharedStrings = (part: Document | null): readonly string[] =>
  part ? findAll(part, 'si').map(collectText) : []

/** Joins plain text and the runs of formatted text, without the reading aids of East Asian names. */
const collectText = (item: Element): string =>
  [...item.children]
    .flatMap(child => (child.localName === 'r' ? childrenNamed(child, 't') : child))
    .filter(({ localName }) => localName === 't')
    .map(({ textContent }) => decodeCharacters(textContent))
    .join('')

/**
 * Decodes characters that XML cannot hold and spreadsheets write by their code, such as the "_x000D_" before a line
 * break from Windows.
 */
const decodeCharacters = (text: string): string =>
  text.replace(/_x([\dA-Fa-f]{4})_/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))

const parseDateStyles = (part: Document | null): ReadonlySet<number> => {
  if (!part) return new Set()
  const codes = new Map(
    findAll(part, 'numFmt').flatMap(format => {
      const code = format.getAttribute('formatCode')
      return code === null ? [] : [[Number(format.getAttribute('numFmtId') ?? Number.NaN), code] as const]
    }),
  )
  const isDateStyle = (style: Element): boolean => {
    const formatId = Number(style.getAttribute('numFmtId') ?? 0)
    return isDateFormat(formatId, codes.get(formatId))
  }
  const styles = childrenNamed(findFirst(part, 'cellXfs'), 'xf')
  return new Set(styles.flatMap((style, index) => (isDateStyle(style) ? index : [])))
}

const parseSheet = (part: Document, context: SheetContext): XlsxSheet => {
  const { name, hidden, maxRows, maxCols } = context
  const cellsByRow = new Map<number, ReadonlyMap<number, string>>()
  let nextRow = 0
  let colCount = 0
  let truncatedRows = false
  let truncatedCols = false

  for (const row of childrenNamed(findFirst(part, 'sheetData'), 'row')) {
    const stated = Number(row.getAttribute('r') ?? Number.NaN)
    const rowIndex = Number.isInteger(stated) && stated >= 1 ? stated - 1 : nextRow
    nextRow = rowIndex + 1
    if (rowIndex >= maxRows) {
      truncatedRows = true
      break
    }
    const cells = new Map<number, string>()
    let nextColumn = 0
    for (const cell of childrenNamed(row, 'c')) {
      const referred = colIndexFromRef(cell.getAttribute('r') ?? '')
      const column = referred >= 0 ? referred : nextColumn
      nextColumn = column + 1
      if (column >= maxCols) {
        truncatedCols = true
        continue
      }
      const text = cellText(cell, context)
      if (text === '') continue
      cells.set(column, text)
      colCount = Math.max(colCount, column + 1)
    }
    if (cells.size > 0) cellsByRow.set(rowIndex, cells)
  }

  const rowCount = Math.max(-1, ...cellsByRow.keys()) + 1
  const rows = Array.from({ length: rowCount }, (_, row) =>
    Array.from({ length: colCount }, (__, column) => cellsByRow.get(row)?.get(column) ?? ''),
  )
  const merges = parseMerges(part, rowCount, colCount)
  return { name, hidden, rows, rowCount, colCount, merges, truncatedRows, truncatedCols }
}

const cellText = (cell: Element, { sharedStrings, dateStyles, is1904 }: SheetContext): string => {
  const type = cell.getAttribute('t') ?? 'n'
  if (type === 'inlineStr') return childrenNamed(cell, 'is').slice(0, 1).map(collectText).join('')
  const value = childrenNamed(cell, 'v')[0]?.textContent ?? ''
  if (value === '') return ''
  switch (type) {
    case 's':
      return sharedStrings[Number(value)] ?? ''
    case 'b':
      return value === '1' ? 'TRUE' : 'FALSE'
    case 'str':
      return decodeCharacters(value)
    case 'e':
    case 'd':
      return value
    default: {
      const style = cell.getAttribute('s')
      return formatNumber(value, style !== null && dateStyles.has(Number(style)), is1904)
    }
  }
}

/** Writes a number or a date. Sums are stored with the errors of binary fractions; spreadsheets show 15 digits. */
const formatNumber = (value: string, isDate: boolean, is1904: boolean): string => {
  const number = value.trim() === '' ? Number.NaN : Number(value)
  if (!Number.isFinite(number)) return value
  return isDate ? formatSerialDate(number, is1904) : String(Number(number.toPrecision(15)))
}

const parseMerges = (part: Document, rowCount: number, colCount: number): readonly XlsxMerge[] => {
  // Merged ranges never overlap. Thousands that do, as a crafted file has them, would hold up the window for hours.
  let freeCells = rowCount * colCount
  return findAll(part, 'mergeCell').flatMap(merge => {
    const [start, end] = (merge.getAttribute('ref') ?? '').split(':')
    if (!start || !end) return []
    const [r0, c0] = [rowIndexFromRef(start), colIndexFromRef(start)]
    const r1 = Math.max(r0, Math.min(rowIndexFromRef(end), rowCount - 1))
    const c1 = Math.max(c0, Math.min(colIndexFromRef(end), colCount - 1))
    const cells = (r1 - r0 + 1) * (c1 - c0 + 1)
    const isInGrid = r0 >= 0 && c0 >= 0 && r0 < rowCount && c0 < colCount
    if (!isInGrid || !(cells > 1 && cells <= freeCells)) return []
    freeCells -= cells
    return [{ r0, c0, r1, c1 }]
  })
}
