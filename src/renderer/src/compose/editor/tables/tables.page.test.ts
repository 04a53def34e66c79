/*
 * Checks that Tab and the table actions leave tables of an unsuitable shape alone, that the limits
 * on rows and columns hold, and that the feature follows the session of the user. The edit helper
 * builds an editable element from HTML and puts the caret into its marked cell. The tests then
 * call the functions directly and compare their return values and the resulting markup. The
 * document has one selection, so the latest edit call decides where the caret stands, and a key
 * press that moves it affects the steps after it.
 */
import { expect, onTestFinished, test } from 'vitest'
import { shallowRef } from 'vue'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useComposeTablesFeature } from './body-tables.ts'
import { createComposeTable, TABLE_MAX_COLUMNS, TABLE_MAX_ROWS } from './table-changes.ts'
import { applyComposeTableAction, navigateComposeTable } from './tables.ts'

/** The caret stands in the cell marked `id="at"`. */
const edit = (html: string) => {
  const editor = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => editor.remove())
  editor.contentEditable = 'true'
  editor.innerHTML = html
  const cell = editor.querySelector<HTMLTableCellElement>('#at')
  if (!cell) throw new Error('No cell has the caret')
  getSelection()?.collapse(cell, 0)
  const press = (init: KeyboardEventInit = {}) => {
    // Never dispatched, only handed to the function. It has to be cancelable, because otherwise
    // preventDefault would leave defaultPrevented false even for a handled key.
    const event = new KeyboardEvent('keydown', { key: 'Tab', cancelable: true, ...init })
    return [navigateComposeTable(editor, event), event.defaultPrevented]
  }
  return { editor, cell, press }
}

const CARET = '<td id="at">a</td>'
const rows = (count: number, cells: string) => `<tr>${cells}</tr>`.repeat(count)

// The last cells of the two oversized tables come on top of the marked one, so each is exactly one
// over its limit. A rowspan of 0 reaches to the end of the section, and is refused even here,
// where there is just one row.
test.for([
  ['a merged cell', `<table><tr>${CARET}<td>b</td></tr><tr><td colspan="2">c</td></tr></table>`],
  ['a cell over two rows', `<table><tr>${CARET}<td rowspan="2">b</td></tr><tr><td>c</td></tr></table>`],
  ['a cell over all other rows', `<table><tr>${CARET}<td rowspan="0">b</td></tr></table>`],
  ['rows of different length', `<table><tr>${CARET}<td>b</td></tr><tr><td>c</td></tr></table>`],
  ['a table inside', `<table><tr>${CARET}<td><table><tr><td>b</td></tr></table></td></tr></table>`],
  ['a table around it', `<table><tr><td><table><tr>${CARET}<td>b</td></tr></table></td></tr></table>`],
  ['a footer', `<table><tr>${CARET}<td>b</td></tr><tfoot><tr><td>c</td><td>d</td></tr></tfoot></table>`],
  ['two bodies', `<table><tbody><tr>${CARET}</tr></tbody><tbody><tr><td>b</td></tr></tbody></table>`],
  ['too many rows', `<table><tr>${CARET}</tr>${rows(TABLE_MAX_ROWS, '<td></td>')}</table>`],
  ['too many columns', `<table><tr>${CARET}${'<td></td>'.repeat(TABLE_MAX_COLUMNS)}</tr></table>`],
  ['a part that cannot be edited', `<table contenteditable="false"><tr>${CARET}<td>b</td></tr></table>`],
] as const)('Tab and the actions leave a table with %s alone', ([name, html]) => {
  const { editor, cell, press } = edit(html)
  expect(press()).toEqual([false, false])
  // Tab finds its cell through cellAtRange, which turns down a part that cannot be edited. An
  // action is handed its cell and skips that check, so it is left out here.
  if (name !== 'a part that cannot be edited')
    expect(applyComposeTableAction(editor, cell, 'deleteTable')).toBe(false)
})

test('the key keeps its effect where no cell follows, and with other modifiers', () => {
  // The table has one column and TABLE_MAX_ROWS rows, with the caret in the last. Tab would have
  // to add a row, which the limit forbids, while Shift+Tab still finds the cell above.
  const { editor, cell, press } = edit(
    `<table>${rows(TABLE_MAX_ROWS - 1, '<td></td>')}<tr>${CARET}</tr></table>`,
  )
  expect([press(), press({ ctrlKey: true })]).toEqual([
    [false, false],
    [false, false],
  ])
  expect(applyComposeTableAction(editor, cell, 'rowAbove')).toBe(false)
  expect(press({ shiftKey: true })).toEqual([true, true])
  // In the first cell Shift+Tab looks for index 0 - 1 = -1, finds no cell and leaves the key to
  // the browser.
  expect(edit(`<table><tr>${CARET}<td>b</td></tr></table>`).press({ shiftKey: true })).toEqual([false, false])
})

test.for([
  ['rowAbove', '<thead><tr><th>_</th></tr><tr><th>a</th></tr></thead><tbody><tr><td>b</td></tr></tbody>'],
  ['rowBelow', '<thead><tr><th>a</th></tr></thead><tbody><tr><td>_</td></tr><tr><td>b</td></tr></tbody>'],
] as const)('%s of a header section', ([action, expected]) => {
  const { editor, cell } = edit(
    '<table><thead><tr><th id="at">a</th></tr></thead><tbody><tr><td>b</td></tr></tbody></table>',
  )
  // Without this the id would show up in the markup compared below.
  cell.removeAttribute('id')
  expect(applyComposeTableAction(editor, cell, action)).toBe(true)
  // Looked up again, because the action puts a new table in the place of the old one. An
  // underscore stands for the line break in an empty cell.
  const html = editor.querySelector('table')?.innerHTML.replaceAll('<br>', '_')
  expect(html?.replace(/ (?:style|scope)="[^"]*"/g, '')).toBe(expected)
})

test.for([
  [0, 1],
  [TABLE_MAX_ROWS + 1, 1],
  [1, TABLE_MAX_COLUMNS + 1],
  [1, 1.5],
] as const)('no table has %s rows and %s columns', ([rowCount, columnCount]) => {
  expect(() => createComposeTable(document, rowCount, columnCount, true)).toThrow(
    new RangeError('Invalid email table dimensions'),
  )
})

test('internal users get tables, also when the backend tells late who they are, until they sign out', async () => {
  let info: UserCenterInfo | null = null
  const { push } = openPageBridge({ userCenter: { getInfo: () => info } })
  // Shallow, because a deep ref would unwrap the computed inside, and enabled.value would then
  // read a property of a boolean.
  const feature = shallowRef<ReturnType<typeof useComposeTablesFeature>>()
  showComponent({
    setup() {
      feature.value = useComposeTablesFeature()
      return () => null
    },
  })
  const isEnabled = () => feature.value?.enabled.value
  expect(isEnabled()).toBe(false)
  info = { isDogfood: true } as UserCenterInfo
  push('userCenter', 'onInfoArrived', undefined)
  // Polled, as the new answer of getInfo may come later than the push. The sign-out below is
  // checked without waiting, so it has to take effect at once.
  await expect.poll(isEnabled).toBe(true)
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  expect(isEnabled()).toBe(false)
})
