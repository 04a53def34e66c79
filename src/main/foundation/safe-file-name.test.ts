/*
 * Checks which names are stored for names from outside, and which extension is read from them.
 */
import { expect, test } from 'vitest'
import { fileExtension, safeFileName } from './safe-file-name.ts'

test.each([
  ['Report 2026.pdf', 'Report 2026.pdf'],
  ['Übersicht 报告.docx', 'Übersicht 报告.docx'],
  ['../../x', 'x'],
  ['..\\..\\x.txt', 'x.txt'],
  ['/etc/passwd', 'passwd'],
  ['..', ''],
  ['folder/', ''],
  ['a\r\nb\0c.txt', 'a__b_c.txt'],
  ['invoice\u202efdp.exe', 'invoice_fdp.exe'],
  ['<a>:"b"|?*.txt', '_a___b____.txt'],
  ['a.exe. . ', 'a.exe'],
  ['CON.txt', '_CON.txt'],
  ['lpt1', '_lpt1'],
  ['console.txt', 'console.txt'],
  ['\ud800.txt', '\ufffd.txt'],
])('%j is stored as %j', (name, stored) => {
  expect(safeFileName(name)).toBe(stored)
})

test('a long name keeps its extension and whole characters', () => {
  expect(safeFileName(`${'x'.repeat(300)}.pdf`)).toBe(`${'x'.repeat(196)}.pdf`)
  // Each of these characters takes 3 bytes: 65 of them and the extension make 199 of the 200 bytes
  // allowed, and one more would not fit.
  expect(safeFileName(`${'报'.repeat(100)}.pdf`)).toBe(`${'报'.repeat(65)}.pdf`)
  // An ending of 301 bytes is over the limit for an extension, so the whole name is simply cut to
  // 200 bytes.
  expect(safeFileName(`a.${'x'.repeat(300)}`)).toBe(`a.${'x'.repeat(198)}`)
})

test.each([
  ['a.pdf.EXE', 'exe'],
  ['C:\\folder.d\\run', ''],
  ['a.exe. ', 'exe'],
  ['.profile', ''],
  ['', ''],
])('the extension of %j is %j', (name, extension) => {
  expect(fileExtension(name)).toBe(extension)
})

test('a name with a million dots is read quickly', () => {
  // If the search for trailing dots could start at every dot, its time would grow with the square
  // of their number.
  const name = `${'.'.repeat(1_000_000)}a.pdf`
  expect([fileExtension(name), safeFileName(name).slice(-4)]).toEqual(['pdf', '.pdf'])
})
