/*
 * Checks the parser with quotation marks, line breaks and unfinished input, and the choice of the
 * delimiter from the first line.
 */
import { expect, test } from 'vitest'
import { findDelimiter, parseCsv } from './parse-csv.ts'

test.each([
  ['a,"b, c",d\n1,2', ['a', 'b, c', 'd'], [['1', '2']]],
  ['"say ""hi""","two\r\nlines"\r\n1\r\n', ['say "hi"', 'two\r\nlines'], [['1']]],
  ['size 3",4",x\n\ny', ['size 3,4', 'x'], [[''], ['y']]],
  ['""""\n,\n"open, \n', ['"'], [['', ''], ['open, \n']]],
  ['only', ['only'], []],
  ['""', [], []],
])('%j', (text, header, rows) => {
  expect(parseCsv(text, ',')).toEqual({ header, rows })
  // Each text runs again with tabs for all its commas, quoted ones included, so commas in the
  // expected cells become tabs too.
  expect(parseCsv(text.replaceAll(',', '\t'), '\t')).toEqual({
    header: header.map(cell => cell.replaceAll(',', '\t')),
    rows: rows.map(row => row.map(cell => cell.replaceAll(',', '\t'))),
  })
})

test.each([
  ['Name;Betrag\r\nMüller;12,50', ';'],
  ['"Name, Ort";Betrag\n', ';'],
  ['Name,"Ort; Land"\n', ','],
  ['Notes; more,Sum\n', ','],
  ['Name', ','],
])('the cells of %j are separated by "%s"', (text, delimiter) => {
  expect(findDelimiter(text)).toBe(delimiter)
})
