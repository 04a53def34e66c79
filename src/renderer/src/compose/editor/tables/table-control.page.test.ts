/*
 * Shows the table control above an editable element and checks the tables that its buttons and the
 * keyboard produce. `write` sets the HTML and puts the caret at a marked place, the test works the
 * panel, and `readGrid` turns the result into the short notation that `toHtml` reads. So a case
 * can state a table with its caret before and after. `write` has to come before any use of the
 * panel, and it also resets `changeCount`.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowRef } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import TableControl from './table-control.vue'
import { navigateComposeTable } from './tables.ts'

/**
 * Locators search anew at each use, so they can be made before anything is shown. Without `exact`
 * the name would also match "Delete table".
 */
const trigger = page.getByRole('button', { name: 'Table', exact: true })
const panel = page.getByRole('dialog', { name: 'Table' })

/** The signature begins with an empty line, into which the browser would put a changed table. */
const SIGNATURE = '<div id="vedovud-signature"><br>Ada</div>'

const openedAddresses = recordCalls<[address: string]>()
let changeCount: number

/** An editor below the control, connected as in the composer. The caret stands in the element marked `id="at"`. */
const write = (html: string, dir = 'ltr'): HTMLElement => {
  changeCount = 0
  // Null until the `div` is mounted. Setting it then renders the control again, now with the
  // element.
  const editor = shallowRef<HTMLElement | null>(null)
  showComponent(() => [
    h(TableControl, { editor: editor.value, onChange: () => changeCount++ }),
    h('div', {
      ref: element => {
        editor.value = element as HTMLElement | null
      },
      contenteditable: true,
      dir,
      onKeydown: (event: KeyboardEvent) => editor.value && navigateComposeTable(editor.value, event),
    }),
  ])
  const body = page.elementLocator(document.body).element().querySelector<HTMLElement>('[contenteditable]')
  if (!body) throw new Error('There is no editor')
  body.innerHTML = html
  body.focus()
  const start = body.querySelector('#at')
  // The mark must be gone before a test reads the HTML to compare. The caret goes to the end of
  // the content, which is offset 0 in an empty cell.
  start?.removeAttribute('id')
  getSelection()?.collapse(start, start?.childNodes.length)
  return body
}

/** Builds a table from a text: "#a #b / c |" is a header row above a row whose empty second cell has the caret. */
const toHtml = (grid: string): string => {
  const rows = grid.split(' / ').map(row => {
    const cells = row.split(' ').map(cell => {
      const name = cell.startsWith('#') ? 'th scope="col"' : 'td'
      // The first two letters of `name` give the closing tag, without the `scope` attribute.
      return `<${name}${cell.endsWith('|') ? ' id="at"' : ''}>${cell.replace(/[#|]/g, '')}</${name.slice(0, 2)}>`
    })
    return `<tr>${cells.join('')}</tr>`
  })
  return `<table><tbody>${rows.join('')}</tbody></table>`
}

const readGrid = (body: HTMLElement): string => {
  const caret = getSelection()?.anchorNode ?? null
  // A cell without text reads as `_`, also when it holds a `br`. The `#` stands for the scope, not
  // for the tag name.
  const readCell = (cell: HTMLTableCellElement) =>
    `${cell.scope === 'col' ? '#' : ''}${cell.textContent || '_'}${cell.contains(caret) ? '|' : ''}`
  return [...(body.querySelector('table')?.rows ?? [])]
    .map(row => [...row.cells].map(readCell).join(' '))
    .join(' / ')
}

beforeEach(() => {
  openedAddresses.calls.length = 0
  openPageBridge({ shell: { openExternal: openedAddresses.answer } })
})

// From right to left, the cell on the left comes later in the document, so `a b| c` becomes `a b
// _| c`. Deleting the last row moves the caret up into the row that remains. Deleting the only row
// or column takes the table with it, which reads as an empty text.
test.for([
  ['Insert row above', '#a #b / c d|', '#a #b / _ _| / c d'],
  ['Insert row below', '#a #b / c d|', '#a #b / c d / _ _|'],
  ['Insert column left', '#a #b / c d|', '#a #_ #b / c _| d'],
  ['Insert column right', '#a #b / c d|', '#a #b #_ / c d _|'],
  ['Header row', '#a #b / c d|', 'a b / c d|'],
  ['Header row', '#a b| / c d', '#a #b| / c d'],
  ['Delete row', '#a #b / c d|', '#a #b|'],
  ['Delete column', '#a #b / c d|', '#a / c|'],
  ['Delete table', '#a #b / c d|', ''],
  ['Delete row', 'a b|', ''],
  ['Delete column', 'a| / b', ''],
  ['Insert column left', 'a b| c', 'a b _| c', 'rtl'],
  ['Insert column right', 'a b| c', 'a _| b c', 'rtl'],
] as const)('%s: %s becomes %s %s, and one undo takes it back', async ([action, before, after, dir]) => {
  const body = write(`<div>Hi</div>${toHtml(before)}${SIGNATURE}`, dir)
  const html = body.innerHTML
  await trigger.click()
  await panel.getByRole('button', { name: action, exact: true }).click()
  await expect.element(panel).not.toBeInTheDocument()
  expect(readGrid(body)).toBe(after)
  // Cuts out the table, or the empty line in place of a deleted one. What is left shows that the
  // text above and the signature have not changed.
  expect(body.innerHTML.split(/<table.*<\/table>|<div><br><\/div>/)).toEqual(['<div>Hi</div>', SIGNATURE])
  expect(changeCount).toBe(1)
  await userEvent.keyboard('{Control>}z{/Control}')
  // `before` includes the caret mark, so undo must bring the caret back as well.
  expect([body.innerHTML, readGrid(body)]).toEqual([html, before])
})

test('in a table from a spreadsheet new cells look like the others, and each column keeps its width', async () => {
  // The second `col` stands for two columns, so the widths are 60, 150 and 150.
  const columns = '<colgroup><col width="60"><col width="150" span="2"></colgroup>'
  const sheet = toHtml('a b c|')
    .replace('<tbody>', `${columns}$&`)
    .replaceAll('<td', '$& style="padding: 0; background: navy"')
  // With no padding, no spacing and a width of 0, the cells measure just what the `col` elements
  // say.
  const body = write(sheet.replace('<table', '$& style="table-layout: fixed; width: 0" cellspacing="0"'))
  const measure = () => [...body.querySelectorAll('td')].map(cell => cell.offsetWidth)
  const run = async (action: string) => {
    await trigger.click()
    await panel.getByRole('button', { name: action, exact: true }).click()
    return measure()
  }
  // The caret is in c, and the new column takes over its width of 150. Deleting the first column
  // then removes the 60 and leaves three times 150, which is 450.
  expect(await run('Insert column right')).toEqual([60, 150, 150, 150])
  getSelection()?.collapse(body.querySelector('td'), 0)
  expect(await run('Delete column')).toEqual([150, 150, 150])
  expect(body.querySelector('table')?.offsetWidth).toBe(450)
  await run('Insert row below')
  const colours = [...body.querySelectorAll('td')].map(cell => getComputedStyle(cell).backgroundColor)
  expect(colours).toEqual(Array.from({ length: 6 }, () => 'rgb(0, 0, 128)'))
})

test('a new row below a coloured header looks like the rows that follow', async () => {
  const body = write(toHtml('#a| / b').replace('<th', '$& style="background: navy"'))
  await trigger.click()
  await panel.getByRole('button', { name: 'Insert row below', exact: true }).click()
  const colours = [...body.querySelectorAll('th, td')].map(cell => getComputedStyle(cell).backgroundColor)
  // The new row takes its style from the row of b and not from the header beside it, so it has no
  // background.
  expect(colours).toEqual(['rgb(0, 0, 128)', 'rgba(0, 0, 0, 0)', 'rgba(0, 0, 0, 0)'])
})

test('with the keyboard alone: choose a size, insert, write, and go on with Tab into a new row', async () => {
  const body = write('<div id="at">Hi</div>')
  ;(trigger.element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(panel.getByRole('button', { name: 'Insert a 2 × 2 table' })).toHaveFocus()
  // The names give columns before rows. From 2 × 2, right leads to 3 × 2 and up to 3 × 1, where
  // the second up changes nothing.
  await userEvent.keyboard('{ArrowRight}{ArrowUp}{ArrowUp}')
  await expect.element(panel.getByRole('button', { name: 'Insert a 3 × 1 table' })).toHaveFocus()
  // Tab after c adds a row, and Tab after d goes to its second cell. Two steps back with Shift
  // then lead over d to c.
  await userEvent.keyboard('{Enter}a{Tab}b{Tab}c{Tab}d{Tab}{Shift>}{Tab}{Tab}{/Shift}')
  expect(readGrid(body)).toBe('#a #b #c| / d _ _')
  expect(body.innerHTML).toMatch(/^<div>Hi<\/div><table .*<\/table><div><br><\/div>$/)
})

test('the size under the pointer is the one that a click inserts, without a header row if so wished', async () => {
  const body = write('<div id="at"><br></div>')
  await trigger.click()
  await panel.getByRole('checkbox', { name: 'Header row' }).click()
  await panel.getByRole('button', { name: 'Insert a 2 × 3 table' }).hover()
  await expect.element(panel.getByText('2 × 3')).toBeVisible()
  await panel.getByRole('button', { name: 'Insert a 2 × 3 table' }).click()
  expect(readGrid(body)).toBe('_| _ / _ _ / _ _')

  // An empty frame has none of the page's style sheets, so the borders found there come from the
  // cells' own style attributes.
  const frame = document.body.appendChild(document.createElement('iframe'))
  const received = frame.contentDocument?.body ?? document.body
  received.innerHTML = body.innerHTML
  const borders = [...received.querySelectorAll('td')].map(cell => getComputedStyle(cell).borderBlock)
  // The borders are read before this, since elements of a removed frame have no computed style to
  // give.
  frame.remove()
  expect(new Set(borders)).toEqual(new Set(['1px solid rgb(153, 153, 153)']))
})

test('several cells, or a table that is not simple, are only explained; Escape gives the caret back', async () => {
  const body = write(toHtml('a| b'))
  const [first, second] = body.querySelectorAll('td')
  getSelection()?.setBaseAndExtent(first as Node, 0, second as Node, 1)
  await trigger.click()
  await expect.element(panel.getByText(/^Only one cell/)).toBeVisible()
  // The locator must match a single element, so this also shows that the panel has one button here
  // and no table actions.
  await expect.element(panel.getByRole('button')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(panel).not.toBeInTheDocument()
  // The focus and the selection across both cells come back. In its text a tab stands between the
  // cells.
  expect([document.activeElement, getSelection()?.toString()]).toEqual([body, 'a\tb'])

  await trigger.click()
  await panel.getByRole('button', { name: 'Viriroro Office ↗' }).click()
  await expect.element(panel).not.toBeInTheDocument()
  expect(openedAddresses.calls).toEqual([['https://www.viriroro.example/office']])
})

test('at the lower end of the window the panel leaves its button free, so a double click changes nothing', async () => {
  const body = write(toHtml('a| b'))
  const html = body.innerHTML
  trigger.element().parentElement?.setAttribute('style', 'position: fixed; inset-block-end: 0')
  // The second click must hit the same button to close the panel. A panel lying over the button
  // would take that click and could change the table.
  await trigger.dblClick()
  await expect.element(panel).not.toBeInTheDocument()
  expect([body.innerHTML, changeCount]).toEqual([html, 0])
})
