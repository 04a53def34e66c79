/*
 * Builds small Office files in memory as zipped XML and checks what the readers and views make of
 * them. Workbooks go either straight into `parseXlsx`, which returns plain data to compare, or as
 * a blob into the mounted view, where the table on the page is inspected. The tests of documents
 * mount a view or call `confineStyles` on elements of their own, then ask the browser for computed
 * styles, clicked links and loaded resources. Elements that a test appends to the body itself are
 * removed again when it ends.
 */
import { strToU8, zipSync } from 'fflate'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { columnLabel } from './cell-references.ts'
import { confineStyles } from './document-styles.ts'
import DocxView from './docx-view.vue'
import PlainText from './plain-text.vue'
import { parseXlsx } from './read-workbook.ts'
import XlsxView from './xlsx-view.vue'

const OFFICE = 'http://schemas.openxmlformats.org'
const RELATIONSHIPS = `${OFFICE}/officeDocument/2006/relationships`

/**
 * Zips texts by their path in the archive. The outer copy gives the bytes a plain `ArrayBuffer`,
 * which the type of a `Blob` part asks for.
 */
const pack = (parts: Readonly<Record<string, string>>): Uint8Array<ArrayBuffer> =>
  new Uint8Array(
    zipSync(Object.fromEntries(Object.entries(parts).map(([path, text]) => [path, strToU8(text)]))),
  )

/**
 * Puts the rows under a namespace prefix, so `<row>` becomes `<x:row>` and `</row>` becomes
 * `</x:row>`, while `more` stays without one. The parser has to find both by their local names. A
 * bare `<` in the text of a cell would be rewritten as well.
 */
const sheetOf = (rows: string, more = ''): string =>
  `<x:worksheet xmlns:x="m"><x:sheetData>${rows.replace(/<(\/?)/g, '<$1x:')}</x:sheetData>${more}</x:worksheet>`

const workbookOf = (sheets: string, parts: Readonly<Record<string, string>>) =>
  pack({ 'xl/workbook.xml': `<workbook xmlns:r="r">${sheets}</workbook>`, ...parts })

/**
 * These sheets have no relationship id, so the parser falls back to their position: the first is
 * read from `xl/worksheets/sheet1.xml`.
 */
const named = (...names: readonly string[]): string => names.map(name => `<sheet name="${name}"/>`).join('')

test('each cell has the text that a spreadsheet program would show there', async () => {
  // Cells and rows without a reference follow the one before: after B2 come columns 2 and 3, and
  // the row after row 2 has index 2. Row 9 has index 8, beyond the limit of 5, so reading stops
  // before its cell AZ9 and only `truncatedRows` is set.
  const rows = `
    <row r="2"><c r="B2" t="s"><v>1</v></c><c><v>0.30000000000000004</v></c><c t="b"><v>1</v></c></row>
    <row><c s="1"><v>45292.75</v></c><c t="inlineStr"><is><t>in</t></is></c><c t="e"><v>#N/A</v></c></row>
    <row r="9"><c r="AZ9"/></row>`
  // The first range is cut from row index 8 to 2, the last row with text. The second covers a
  // single cell and the third starts in column 16 of a grid of 4, so both are dropped.
  const merges =
    '<mergeCells><mergeCell ref="B2:B9"/><mergeCell ref="C3:C3"/><mergeCell ref="Q1:R2"/></mergeCells>'
  // "One" is found by its relationship, whose target starts with a slash and is therefore taken
  // literally, dots included. "Gone" is second and has no `sheet2.xml`, so it is skipped. "Two" is
  // read from `sheet3.xml` but left out, as a visible sheet exists.
  const { sheets } = await parseXlsx(
    workbookOf(
      `<workbookPr date1904="0"/><sheet r:id="a" name="One"/>${named('Gone')}<sheet name="Two" state="hidden"/>`,
      {
        'xl/_rels/workbook.xml.rels': '<a><Relationship Id="a" Target="/xl/deep/../one.xml"/></a>',
        'xl/deep/../one.xml': sheetOf(rows, merges),
        'xl/worksheets/sheet3.xml': sheetOf(''),
        'xl/sharedStrings.xml':
          '<sst><si><t>no</t></si><si><r><t>ri</t></r><rPh><t>aid</t></rPh><r><t>ch</t></r></si></sst>',
        'xl/styles.xml': '<s><cellXfs><xf/><xf numFmtId="22"/></cellXfs></s>',
      },
    ),
    { maxRows: 5, maxCols: 10 },
  )
  expect(sheets).toEqual([
    {
      name: 'One',
      hidden: false,
      rows: [
        ['', '', '', ''],
        ['', 'rich', '0.3', 'TRUE'],
        ['2024-01-01 18:00', 'in', '#N/A', ''],
      ],
      rowCount: 3,
      colCount: 4,
      merges: [{ r0: 1, c0: 1, r1: 2, c1: 1 }],
      truncatedRows: true,
      truncatedCols: false,
    },
  ])
  // The places where a label grows longer: 701 is 25 after 26 full rounds, hence "ZZ", and 702
  // begins the next round with "AAA".
  expect([0, 25, 26, 701, 702].map(columnLabel)).toEqual(['A', 'Z', 'AA', 'ZZ', 'AAA'])
})

test('escaped line breaks from Windows are decoded, and text that only looks like one stays', async () => {
  // `_x005F_` stands for an underscore. Decoding makes one pass, so the `_x000D_` that results
  // from it is not decoded again.
  const text = 'Pier 4_x000D_&#10;Berth _x005F_x000D_'
  // The two types of cell take different paths through the parser, and both have to decode.
  const cells = `<c t="str"><v>${text}</v></c><c t="inlineStr"><is><t>${text}</t></is></c>`
  const part = sheetOf(`<row>${cells}</row>`)
  const { sheets } = await parseXlsx(workbookOf(named('One'), { 'xl/worksheets/sheet1.xml': part }))
  const shown = 'Pier 4\r\nBerth _x000D_'
  expect(sheets[0]?.rows).toEqual([[shown, shown]])
})

test('reads the first thousand rows of a huge sheet, and also the parts after its rows', async () => {
  // The padding brings the part to over 1.5 million characters, past the length from which rows
  // are cut before parsing. Shorter parts would not reach that code.
  const rows = Array.from(
    { length: 1500 },
    (_, row) => `<row><c t="str"><v>${row}${' '.repeat(999)}</v></c></row>`,
  )
  const part = sheetOf(rows.join(''), '<mergeCells><mergeCell ref="A1:A2"/></mergeCells>')
  const { sheets } = await parseXlsx(workbookOf(named('Log'), { 'xl/worksheets/sheet1.xml': part }))
  // The cut leaves 1001 rows, and the extra one sets `truncatedRows`. It ends at the closing tag
  // of the rows, so the merged range behind them is still read.
  expect(sheets).toMatchObject([{ rowCount: 1000, truncatedRows: true, merges: [{ r1: 1 }] }])
  expect(sheets[0]?.rows.at(-1)?.[0]?.trim()).toBe('999')
})

test('overlapping merged ranges do not block the window', async () => {
  // CV is column index 99, so the two corners span 1000 by 100 cells. The first range uses up all
  // 100,000 free cells, and the other 19,999 are rejected.
  const corners = '<row r="1"><c r="A1"><v>7</v></c></row><row r="1000"><c r="CV1000"><v>8</v></c></row>'
  const part = sheetOf(corners, '<mergeCell ref="A1:CV1000"/>'.repeat(20_000))
  const blob = new Blob([workbookOf(named('One'), { 'xl/worksheets/sheet1.xml': part })])
  showComponent(() => h(XlsxView, { blob }))
  await expect.element(page.getByRole('cell', { name: '7' })).toHaveAttribute('colspan', '100')
})

test('a file that is no workbook fails with a reason', async () => {
  await expect(parseXlsx(strToU8('text'))).rejects.toThrow('zip')
  await expect(parseXlsx(pack({ 'a.txt': '' }))).rejects.toThrow(
    'not an OOXML workbook: xl/workbook.xml missing',
  )
  // The unclosed tags make the XML unreadable. Its part then counts as missing, which leaves the
  // workbook without sheets.
  const broken = { 'xl/worksheets/sheet1.xml': '<worksheet><sheetData><row>' }
  await expect(parseXlsx(workbookOf(named('One'), broken))).rejects.toThrow('workbook has no readable sheets')
})

test('tabs switch between sheets, and a newer file replaces the older one', async () => {
  const onError = vi.fn()
  const fileWith = (...texts: readonly string[]) => {
    const parts = texts.map((text, index) => [
      `xl/worksheets/sheet${index + 1}.xml`,
      sheetOf(`<row><c t="str"><v>${text}</v></c><c><v>7</v></c></row>`, '<mergeCell ref="A1:B1"/>'),
    ])
    return new Blob([workbookOf(named(...texts), Object.fromEntries(parts))])
  }
  const props = shallowReactive({ blob: fileWith('old'), onError })
  showComponent(() => h(XlsxView, props))
  // Replaces the file in the same tick, while the first blob, which is read asynchronously, cannot
  // have been shown yet.
  props.blob = fileWith('first', 'second')
  await page.getByRole('tab', { name: 'second' }).click()
  await expect.element(page.getByRole('cell', { name: 'second' })).toHaveAttribute('colspan', '2')
  // The range A1:B1 covers the cell with 7, so one cell is left, and none of the other sheet.
  expect(document.querySelectorAll('td')).toHaveLength(1)

  props.blob = new Blob(['text'])
  await expect.poll(() => onError.mock.calls.length).toBe(1)
})

/**
 * The HTML page and the theme are always in the archive, but belong to the document only if
 * `links` refers to them. Copied into a style sheet as it is, the typeface would end the rule
 * around it and add rules for `.beside` and `section`, the latter with an escaped `url(`.
 */
const documentOf = (body: string, links = '') =>
  new Blob([
    pack({
      '[Content_Types].xml': `<Types xmlns="${OFFICE}/package/2006/content-types"/>`,
      '_rels/.rels': `<Relationships xmlns="${OFFICE}/package/2006/relationships"><Relationship Id="r1" Type="${RELATIONSHIPS}/officeDocument" Target="word/document.xml"/></Relationships>`,
      'word/_rels/document.xml.rels': `<Relationships xmlns="${OFFICE}/package/2006/relationships">${links}</Relationships>`,
      'word/document.xml': `<w:document xmlns:w="${OFFICE}/wordprocessingml/2006/main" xmlns:r="${RELATIONSHIPS}"><w:body>${body}</w:body></w:document>`,
      'word/page.html': '<script>parent.hacked = true</script>',
      'word/theme.xml': `<a:theme xmlns:a="a"><a:themeElements><a:fontScheme name="x"><a:majorFont><a:latin typeface="x; } .beside { display: none } section { background: u\\72l(https://tracker.invalid/) } a { x: y"/></a:majorFont></a:fontScheme></a:themeElements></a:theme>`,
    }),
  ])

test('a stranger’s document runs nothing, loads nothing and restyles only itself', async () => {
  const opened: string[] = []
  // Records addresses instead of opening them. `push` returns the new length, at least 1, so the
  // answer is always true.
  openPageBridge({
    log: { forward: () => ({ success: true, data: true }) },
    shell: { openExternal: address => ({ success: true, data: Boolean(opened.push(address)) as true }) },
  })
  const link = (id: string, text: string) =>
    `<w:hyperlink r:id="${id}"><w:r><w:t>${text}</w:t></w:r></w:hyperlink>`
  const relation = (id: string, kind: string, target: string, mode = '') =>
    `<Relationship Id="${id}" Type="${RELATIONSHIPS}/${kind}" Target="${target}" ${mode}/>`
  const blob = documentOf(
    `<w:p>${link('r2', 'script')}${link('r3', 'web')}</w:p><w:altChunk r:id="r4"/>`,
    relation('r2', 'hyperlink', 'javascript:parent.hacked=true', 'TargetMode="External"') +
      relation('r3', 'hyperlink', 'https://x.example/', 'TargetMode="External"') +
      relation('r4', 'aFChunk', 'page.html') +
      relation('r5', 'theme', 'theme.xml'),
  )
  const address = location.href
  const beside = document.body.appendChild(document.createElement('p'))
  beside.className = 'beside'
  onTestFinished(() => beside.remove())
  showComponent(DocxView, { blob })
  for (const name of ['script', 'web']) await page.getByText(name, { exact: true }).click()
  await nextTick()
  // Both addresses are handed to the bridge as they are written; the page itself follows neither.
  expect(opened).toEqual(['javascript:parent.hacked=true', 'https://x.example/'])
  expect([location.href, 'hacked' in window, document.querySelector('.docx-body iframe')]).toEqual([
    address,
    false,
    null,
  ])
  expect(getComputedStyle(beside).display).toBe('block')
  // Shows that the theme did reach the styles. Otherwise the checks of `beside` and of the loaded
  // resources would pass without testing anything.
  expect(document.querySelector('.docx-body')?.innerHTML).toContain('majorHAnsi')
  expect(performance.getEntriesByType('resource').filter(({ name }) => name.includes('tracker'))).toEqual([])
})

test('a document shows its embedded pictures, and loads none from elsewhere, however they are written', () => {
  const own = 'url("data:image/gif;base64,AA==")'
  const address = 'https://tracker.invalid/'
  // In the first, `\5c` is an escaped backslash and has to stay: written out, it would leave
  // `\75rl(`, which means `url(`. In the second, the whole Windows line break ends the escape. In
  // the third, the code ends after six digits, although the "a" behind it could be another.
  const foreign = [
    `\\5c 75rl(${address})`,
    `u\\72\r\nl(${address})`,
    `i\\00006dage-set("${address}" 1x)`,
    `image\\2dset("${address}" 1x)`,
  ]
  const part = document.createElement('div')
  // The rules are confined to this class, so without it even the embedded picture would not show.
  part.className = 'docx-body'
  // The browser keeps the value of a custom property as it is written.
  part.append(
    ...[own, ...foreign].map((image, index) => {
      const place = document.createElement('p')
      const style = document.createElement('style')
      place.className = `picture-${index}`
      const value = image === own ? own : `var(--picture); --picture: ${image}`
      style.textContent = `.picture-${index} { background-image: ${value} }`
      place.append(style)
      return place
    }),
  )
  confineStyles(part)
  document.body.append(part)
  onTestFinished(() => part.remove())
  const shown = [...part.querySelectorAll('p')].map(place => getComputedStyle(place).backgroundImage)
  // An address may survive as the content of an empty data URL, after `data:,`. Only one directly
  // behind a quote or a bracket would be loaded.
  expect(shown).toEqual([own, ...foreign.map(() => expect.not.stringMatching(/["(]https:/))])
})

test('text is aligned to the side where its own language begins', async () => {
  showComponent(PlainText, { text: 'مرحبا' })
  // With the direction from right to left, `start` means the right side.
  const { direction, textAlign } = getComputedStyle(page.getByText('مرحبا').element())
  expect([direction, textAlign]).toEqual(['rtl', 'start'])
})
