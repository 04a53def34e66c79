/*
 * Drives the whole composer in a real browser page, since the formatting rests on the browser's
 * editing commands and its undo history. `openComposer` shows a composer and hands back `select`,
 * which replaces the body and selects what stands between two brackets. The tests then click
 * buttons or press keys and compare the HTML of the body, often once more after undo and redo. The
 * strings they compare are therefore the HTML as the browser writes it. Key bindings are shared by
 * the module, so a test that overrides them must restore them.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowRef } from 'vue'
import { setDefaultBindings, setUserOverrides } from '#renderer/core/keymap/bindings.ts'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { listCommandSections } from '#renderer/core/keymap/command-sections.ts'
import { DEFAULT_BINDINGS } from '#renderer/core/keymap/default-bindings.ts'
import { installShortcutDispatcher } from '#renderer/core/keymap/dispatcher.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import InlineComposer from '../inline-composer.vue'

/**
 * A locator searches anew at each use, so it can be made before a composer is shown.
 */
const editor = page.getByRole('textbox', { name: 'Message', exact: true })
/**
 * Without `exact`, a name would also match as a part of a longer one.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * One press must take back a whole change. Where the browser needs two steps, the listener in
 * `createFormatCommands` adds the second.
 */
const undo = () => userEvent.keyboard('{Control>}z{/Control}')
const redo = () => userEvent.keyboard('{Control>}{Shift>}z{/Shift}{/Control}')

/** The brackets mark the selection. */
const openComposer = async (html: string, width = 1000) => {
  // At 1000 pixels every formatting button has room. The test of the overflow menu passes 400
  // instead.
  await page.viewport(width, 600)
  openPageBridge({})
  const composer = shallowRef<InstanceType<typeof InlineComposer> | null>(null)
  showComponent(() =>
    h('div', { style: 'display: flex; height: 600px' }, [
      h(InlineComposer, { ref: composer, mode: 'new', accounts: [exampleAccount('gmail', [])] }),
      h('button', 'Templates'),
    ]),
  )
  await expect.element(editor).toBeVisible()
  const body = editor.element() as HTMLElement
  // Writing `innerHTML` is no editing command, so it adds no step that undo could take back. A
  // test can therefore start over with new content in the same composer.
  const select = (marked: string) => {
    body.innerHTML = marked
    // The focus comes before the range, because focusing the body can place a caret of its own.
    body.focus()
    // A new range lies at the start of the document and stays there when the HTML has no brackets.
    // A test that formats must therefore have them, or call `select` again.
    const range = new Range()
    // The two brackets may lie in different text nodes, as in `<p>[a</p><p>b]</p>`, so all of them
    // are visited.
    const texts = document.createTreeWalker(body, NodeFilter.SHOW_TEXT)
    while (texts.nextNode()) {
      const text = texts.currentNode as Text
      for (const [mark, place] of [
        ['[', 'setStart'],
        [']', 'setEnd'],
      ] as const) {
        // The opening bracket is deleted before the closing one is looked for, so both offsets
        // count the cleaned text. In `a [b] c` the first is at 2, the second then at 3, and the
        // range 2 to 3 holds `b`. For `[]` both are equal, which gives a caret.
        const at = text.data.indexOf(mark)
        if (at < 0) continue
        text.deleteData(at, 1)
        // `setStart` must run first: it pulls the end along when the end lies before it, and
        // `setEnd` then sets the real one.
        range[place](text, at)
      }
    }
    // `addRange` does nothing while the selection still has a range.
    getSelection()?.removeAllRanges()
    getSelection()?.addRange(range)
  }
  select(html)
  const openAssistant = () => composer.value?.openAiWrite('shortcut')
  return { body, select, openAssistant, snapshot: () => composer.value?.snapshot().body ?? '' }
}

/**
 * Compared as text, so the style needs the browser's spelling: a space after the colon and a
 * semicolon at the end.
 */
const formatted = (style: string) => `<div>a <span style="${style}">b</span> c</div>`

test('lists and headings look as the reader will see them', async () => {
  const { body } = await openComposer('<ol><li>a</li></ol><h1>b</h1>')
  const [list, heading] = [...body.children].map(element => getComputedStyle(element))
  expect([list?.listStyleType, list?.paddingInlineStart, heading?.fontSize]).toEqual([
    'decimal',
    '40px',
    '28px',
  ])
})

test('each button is one step of undo', async () => {
  const { body, select } = await openComposer('')
  // `toMatch` looks for a string anywhere in the body, while the pattern for the indent is
  // anchored at both ends and leaves the style of the `blockquote` open.
  const changes = {
    Bold: formatted('font-weight: bold;'),
    Strikethrough: formatted('text-decoration-line: line-through;'),
    'Numbered list': '<ol><li>a b c</li></ol>',
    'Increase indent': /^<blockquote.*<div>a b c<\/div><\/blockquote>$/,
    'Align right': '<div style="text-align: right;">a b c</div>',
  }
  for (const [name, expected] of Object.entries(changes)) {
    select('<div>a [b] c</div>')
    await button(name).click()
    expect(body.innerHTML).toMatch(expected)
    await undo()
    expect(body.innerHTML).toBe('<div>a b c</div>')
  }
})

// The paragraphs take the path with two undo steps, through `replaceParagraphByDiv`. The cell
// takes the one that inserts a ready `blockquote`.
test('a list of a paragraph and an indent in an empty cell are the same when the message is read again', async () => {
  const { body, select } = await openComposer('')
  const cell = '<table><tbody><tr><td>[]<br></td></tr></tbody></table>'
  for (const [name, html] of [
    ['Bulleted list', '<p style="color: red;">[a</p><p style="color: red;">b]</p>'],
    ['Increase indent', cell],
  ] as const) {
    select(html)
    const before = body.innerHTML
    await button(name).click()
    // The parser closes a `p` when a list begins. A list left inside a paragraph would therefore
    // come back with other HTML than it had.
    expect(new DOMParser().parseFromString(body.innerHTML, 'text/html').body.innerHTML).toBe(body.innerHTML)
    const after = body.innerHTML
    await undo()
    expect(body.innerHTML).toBe(before)
    // Redo has to join the two steps as well, from the other end.
    await redo()
    expect(body.innerHTML).toBe(after)
  }
})

// Ending a list can leave the same HTML that lay between the two steps of making it, so the undo
// of `c` may arrive at a recorded `between`. The body before that undo still had the `c` and is
// not the recorded `after`, so no second step follows.
test('undo of a letter leaves the list that was ended before it', async () => {
  const { body } = await openComposer('<div><p>a</p><p>b[]</p></div>')
  for (const _ of ['on', 'off']) await button('Bulleted list').click()
  await userEvent.keyboard('c')
  await undo()
  expect(body.innerHTML).toBe('<p>a</p><div>b</div>')
})

test('a size and a color picked from a menu reach the text that was selected', async () => {
  const { body } = await openComposer('<div>a [b] c</div>')
  // Takes the focus out of the body first, so the size must reach the remembered selection.
  await page.getByRole('textbox', { name: 'Subject' }).click()
  await button('Text size: Normal').click()
  await page.getByRole('option', { name: 'Large' }).click()
  await button('Text color').click()
  await button('Red').click()
  // Large is step 5 of the command, which is `x-large` in CSS, and `#bf2233` is 191, 34, 51.
  expect(body.innerHTML).toBe(formatted('font-size: x-large; color: rgb(191, 34, 51);'))
  await expect.element(button('Text size: Large')).toBeVisible()
  await expect.element(editor).toHaveFocus()
  await undo()
  expect(body.innerHTML).toBe(formatted('font-size: x-large;'))
})

// Each row has a title, the marked body and the body after clearing. Links and character styles
// go, but just from the selected part; alignment, lists and pictures stay.
test.for([
  [
    'links and characters',
    '<div>a [<i>b</i> <a href="https://x.test">l<b>in</b>k</a>] c</div>',
    '<div>a b link c</div>',
  ],
  [
    'a part of a link',
    '<div><a href="https://x.test">a[b]</a></div>',
    '<div><a href="https://x.test">a</a>b</div>',
  ],
  [
    'centered paragraphs with a picture',
    '<p style="text-align: center; color: red;">[a</p><p style="text-align: center;"><img src="data:,"><b>b]</b></p>',
    '<p style="text-align: center;">a</p><p style="text-align: center;"><img src="data:,">b</p>',
  ],
  ['a list', '<ul><li><font size="5">[a</font></li><li><s>b]</s></li></ul>', '<ul><li>a</li><li>b</li></ul>'],
  [
    'a word in the font of the whole text',
    '<div style="font-family: Arial;"><div><u>a [b]</u></div></div>',
    '<div><div><u style="font-family: Arial;">a </u>b</div></div>',
  ],
  ['words that were pasted into an empty message', '<span style="font-family: Georgia;">[a b]</span>', 'a b'],
] as const)('clearing %s is one step of undo', async ([, marked, cleared]) => {
  const { body } = await openComposer(marked)
  // An emptied `style` attribute draws nothing, so it does not count as a difference.
  const withoutEmptyStyles = (html: string) => html.replaceAll(' style=""', '')
  const before = body.innerHTML
  await button('Clear formatting').click()
  expect(withoutEmptyStyles(body.innerHTML)).toBe(cleared)
  await undo()
  // Leaves red and centering out of the comparison after undo, on both sides. `text-align: center;
  // color: red;` becomes an empty style, which is then dropped too.
  const plain = (html: string) =>
    withoutEmptyStyles(html.replaceAll(/(?:color: red|text-align: center);? ?/g, ''))
  expect(plain(body.innerHTML)).toBe(plain(before))
  await redo()
  expect(withoutEmptyStyles(body.innerHTML)).toBe(cleared)
})

test('taking back a cleared link leaves what was typed before it', async () => {
  const { body } = await openComposer(
    '<div style="text-align:center">a[] <a href="https://x.test">link</a></div>',
  )
  // Puts a step of typing into the history before the clearing, which undo must not reach.
  await userEvent.keyboard('b')
  getSelection()?.selectAllChildren(body)
  await button('Clear formatting').click()
  expect(body.querySelector('a')).toBeNull()
  await undo()
  expect(body.querySelector('a')).not.toBeNull()
  expect(body.textContent).toContain('ab')
})

test('what is typed after clearing at the caret is plain, and ending a highlight keeps the rest', async () => {
  const style = 'font-size: x-large; background-color: yellow; text-decoration-line: underline line-through'
  const { body, select, snapshot } = await openComposer(
    `<div style="font-family: Georgia"><span style="${style}">a[]b</span></div>`,
  )
  await button('Clear formatting').click()
  await userEvent.keyboard('xy')
  expect(body.textContent.replace('\uFEFF', '')).toBe('axyb')
  // The typed text stands between two halves of the split span, so it inherits none of the span's
  // size, background or lines.
  expect(snapshot()).toContain('</span>xy<span')

  // Here the caret is collapsed and the color is `transparent`, so `setColor` calls
  // `endHighlightAtCaret` and not the browser's command. The typed text loses the yellow but stays
  // bold.
  select('<div><b style="background-color: yellow;">a[]</b></div>')
  await button('Highlight').click()
  await button('No color').click()
  await userEvent.keyboard('xy')
  expect(snapshot()).toContain('</b><span style="font-weight: bold;">xy</span>')
})

test('behind cleared formatting each Backspace erases a letter', async () => {
  const { body } = await openComposer('<div><b>ab[]</b></div>')
  await button('Clear formatting').click()
  // The keys erase `x` and `b`. If one of them were spent on an invisible character, `ab` would
  // remain.
  await userEvent.keyboard('x{Backspace}{Backspace}')
  expect(body.textContent).toBe('a')
  // One undo brings back what both keys erased.
  await undo()
  expect(body.textContent.replace('\uFEFF', '')).toBe('abx')
})

test('behind cleared formatting each Backspace erases a letter also while the assistant is open', async () => {
  const { body, openAssistant } = await openComposer('<div>Hello[]</div><div><b>ab</b></div>')
  openAssistant()
  await expect
    .element(page.getByRole('textbox', { name: 'What should it say?' }), { timeout: 3000 })
    .toHaveFocus()
  // The assistant's field has the focus at this point, so the body must get it back before the
  // caret is placed.
  const clearAtEndOf = async (line: Element | null) => {
    body.focus()
    getSelection()?.selectAllChildren(line ?? body)
    getSelection()?.collapseToEnd()
    await button('Clear formatting').click()
  }
  await clearAtEndOf(body.querySelector('b'))
  await userEvent.keyboard('x{Backspace}{Backspace}')
  expect(body.lastElementChild?.textContent).toBe('a')
  // An empty line stays: the browser would join it with the panel.
  await userEvent.keyboard('{Backspace}')
  // The last line is empty by now, and clearing at its caret must not make it removable.
  await clearAtEndOf(body.lastElementChild)
  const lines = body.childElementCount
  await userEvent.keyboard('{Backspace}')
  expect(body.childElementCount).toBe(lines)
})

// Bold is registered from `FORMAT_ITEMS` and the link by an entry of its own, so both ways are
// covered. No composer is shown here.
test('the keys that format can be changed also while no message is being written', () => {
  const commands = listCommandSections().flatMap(section => section.commands.map(({ id }) => id))
  expect(commands).toEqual(expect.arrayContaining([CommandId.ComposeFormatBold, CommandId.ComposeInsertLink]))
})

test("the user's own keys format the text while the composer has the focus", async () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  setUserOverrides([{ commandId: CommandId.ComposeFormatBold, combo: 'mod+shift+g' }])
  // Installing returns the function that uninstalls, which runs when the test ends.
  onTestFinished(installShortcutDispatcher())
  onTestFinished(() => setUserOverrides([]))
  const { body, select } = await openComposer('<div>a [b] c</div>')
  await userEvent.keyboard('{Control>}{Shift>}g{/Shift}{/Control}')
  expect(body.innerHTML).toBe(formatted('font-weight: bold;'))
  await expect.element(button('Bold')).toHaveAttribute('aria-pressed', 'true')
  await userEvent.keyboard('{Control>}\\{/Control}')
  expect(body.innerHTML).toBe('<div>a b c</div>')
  await userEvent.keyboard('{Control>}k{/Control}')
  await expect.element(page.getByRole('dialog', { name: 'Insert link' })).toBeVisible()
  await userEvent.keyboard('{Escape}')

  select('<div>a [b] c</div>')
  const pressItalicElsewhere = async () => {
    await userEvent.keyboard('{Control>}i{/Control}')
    expect(body.innerHTML).toBe('<div>a b c</div>')
  }
  // Without the focus in the composer `focusedTarget` finds nothing, so the key must leave the
  // text as it is. The subject field counts as elsewhere too.
  body.blur()
  await pressItalicElsewhere()
  await page.getByRole('textbox', { name: 'Subject' }).click()
  await pressItalicElsewhere()

  // From the button beside the composer, however, the key still formats the text that was
  // selected.
  select('<div>a [b] c</div>')
  ;(button('Templates').element() as HTMLElement).focus()
  await userEvent.keyboard('{Control>}i{/Control}')
  expect(body.innerHTML).toBe(formatted('font-style: italic;'))

  select('<div>a [b] c</div>')
  // Tab enters the bar, three arrows reach Italic and Enter presses it. Another control before
  // Italic would change that count.
  await userEvent.keyboard('{Tab}{ArrowRight>3/}{Enter}')
  expect(body.innerHTML).toBe(formatted('font-style: italic;'))
  await expect.element(editor).toHaveFocus()
})

test('buttons without room are in a menu, with their keys and whether they are on', async () => {
  setDefaultBindings(DEFAULT_BINDINGS)
  const { body } = await openComposer('<div>a [b] c</div>', 400)
  // Matches the beginning, since the row's name may go on with its keys.
  const row = page.getByRole('menuitemcheckbox', { name: /^Strikethrough/ })
  await expect.element(button('Align right')).not.toBeInTheDocument()
  await button('More formatting').click()
  await row.click()
  expect(body.innerHTML).toBe(formatted('text-decoration-line: line-through;'))
  // Choosing a row closes the menu, so it is opened again to read the state.
  await button('More formatting').click()
  await expect.element(row).toHaveAttribute('aria-checked', 'true')
  await expect.element(row).toHaveTextContent('Strikethrough Ctrl ⇧ X')
  await userEvent.keyboard('{Escape}')
  // With room again, the buttons return by the widths that were measured earlier.
  await page.viewport(1000, 600)
  await expect.element(button('More formatting')).not.toBeInTheDocument()
  await expect.element(button('Align right')).toBeVisible()
})
