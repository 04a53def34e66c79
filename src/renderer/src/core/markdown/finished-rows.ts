// The finished rows of a table that is still being written. They are rendered once; otherwise each word after thousands
// of rows would render all of them again.

import { renderAnswer } from './render-answer.ts'

export type FinishedRows = Readonly<{
  /** The first two lines of the table, with the empty ones before them: without these no line is a row. */
  head: string
  /** The HTML of the rows. */
  html: string
  emptyCellCount: number
}>

const HEAD = /^(?:[^\S\n]*\n)*[^\n]+\n[^\n]+\n/
const BODY_START = '<tbody>\n'
const BODY_END = '</tbody>\n'
/** Short rows are filled up with empty cells. The renderer ends a table that has more of them. */
const MAX_EMPTY_CELLS = 65_536

/** Renders the rows of a block that consists of whole lines. Returns null when it is no table, or has ended. */
export const renderRows = (block: string, earlier: FinishedRows | null): FinishedRows | null => {
  const head = HEAD.exec(block)?.[0] ?? ''
  const rows = block.slice(head.length)
  if (!rows || /^\s*$/m.test(rows.slice(0, -1))) return null
  const table = renderAnswer(block)
  const start = table.indexOf(BODY_START)
  if (!table.startsWith('<table>') || start < 0) return null
  const html = table.slice(start + BODY_START.length, table.lastIndexOf(BODY_END))
  const emptyCellCount = (earlier?.emptyCellCount ?? 0) + html.split('></td>').length - 1
  if (emptyCellCount > MAX_EMPTY_CELLS) return null
  return { head, html: (earlier?.html ?? '') + html, emptyCellCount }
}

/** Inserts the rows before those in the table of `html`. */
export const insertRows = (html: string, rows: FinishedRows): string => {
  const [before, after] = cutBehind(html, BODY_START)
  if (after) return before + rows.html + after
  const [head, end] = cutBehind(html, '</thead>\n')
  return head + BODY_START + rows.html + BODY_END + end
}

const cutBehind = (text: string, mark: string): readonly [string, string] => {
  const index = text.indexOf(mark)
  const end = index < 0 ? text.length : index + mark.length
  return [text.slice(0, end), text.slice(end)]
}
