/*
 * Drives a mounted inline composer in a real browser page and checks what typing, clicking and
 * pasting leave in its text. The tests begin with `openComposer`, which answers the page bridge
 * with recorded calls, mounts the composer and puts the caret at the end of the body. They then
 * act through the keyboard, the mouse or `pasteAtCaret`, and compare the live editor, the snapshot
 * of the draft or the recorded calls. Several write `innerHTML` straight into the editor, to begin
 * from markup that a user could not type.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowRef } from 'vue'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { speak } from '#tests/support/page/speak.ts'
import InlineComposer from '../inline-composer.vue'

const CONTACTS = [
  { email: 'Mira.Okafor@x.test', displayName: 'Mira <Okafor>', photoUrl: null },
  { email: 'milo@x.test', displayName: 'Milo', photoUrl: null },
]

/**
 * Locators search the page when they are used, not when they are made, so they can stand here
 * before a composer is mounted and serve every test.
 */
const editor = page.getByRole('textbox', { name: 'Message', exact: true })
const suggestion = (name: string) => page.getByRole('option').filter({ hasText: name })
const linkCard = page.getByRole('dialog', { name: 'Edit link' })

/** Opens a composer with the caret at the end of the body. */
const openComposer = async (prefillBody: string, prefillTo: readonly string[] = []) => {
  await page.viewport(700, 700)
  // `answer` is the function handed to the code under test, and `calls` holds the argument list of
  // each call in order.
  const [openedAddresses, composedTo] = [recordCalls<[address: string]>(), recordCalls<[address: string]>()]
  const events = recordCalls<[name: string, properties: Record<string, unknown>]>()
  // Set up before the component is mounted, so the answers are there from its first call on.
  openPageBridge({
    mail: {
      // Lowercases the address but not the prefix, so a test has to type the beginning of a name
      // in small letters to find anyone.
      searchContacts: ({ prefix }) => ({
        success: true,
        data: CONTACTS.filter(({ email }) => email.toLowerCase().startsWith(prefix)),
      }),
    },
    shell: { openExternal: openedAddresses.answer },
    tracking: { event: events.answer },
    userCenter: { getInfo: () => ({ isDogfood: true }) as UserCenterInfo },
  })
  // Empty until the component is mounted, which is why `snapshot` reads it at each call and not
  // once here.
  const composer = shallowRef<InstanceType<typeof InlineComposer> | null>(null)
  showComponent(() =>
    h('div', { style: 'display: flex; height: 600px' }, [
      h(InlineComposer, {
        ref: composer,
        mode: 'new',
        accounts: [exampleAccount('gmail', [])],
        prefillBody,
        prefillTo,
        onComposeTo: composedTo.answer,
      }),
    ]),
  )
  // The editor has to be on the page before its element is taken, since `element()` does not wait.
  await expect.element(editor).toBeVisible()
  const body = editor.element()
  if (!(body instanceof HTMLElement)) throw new Error('The editor is not there')
  body.focus()
  // Selecting everything and collapsing to the end leaves the caret behind the last content,
  // whatever the prefilled markup is. Typing goes on in the last line and its formatting: after
  // `<b>Hi</b>` the new text is bold too.
  getSelection()?.selectAllChildren(body)
  getSelection()?.collapseToEnd()
  // Gives the draft as the composer would hand it over, while `body` is the live element. A change
  // that shows in the editor but never reaches the draft is visible only by comparing the two.
  const snapshot = () => {
    if (!composer.value) throw new Error('The composer is not there')
    return composer.value.snapshot()
  }
  return { body, snapshot, openedAddresses, composedTo, events }
}

test('a person picked after an at sign is linked in the text and becomes a recipient once', async () => {
  // The prefilled recipient is the first contact with other capitals and another name, so picking
  // her must not add her a second time.
  const { snapshot, events } = await openComposer('<div style="font-size: 20px"><b>Hi</b></div>', [
    '"M" <mira.okafor@X.test>',
  ])
  await userEvent.keyboard(' @mi')
  await expect.element(suggestion('Milo')).toBeVisible()
  // The prefix grows from "mi" to "mir", which Milo's address no longer matches. Waiting until he
  // is gone makes sure that the click below meets the narrowed list.
  await userEvent.keyboard('r')
  await expect.element(suggestion('Milo')).not.toBeInTheDocument()
  await suggestion('Mira').click()
  await expect.element(suggestion('Mira')).not.toBeInTheDocument()
  // No blank is typed in front of "and", nor in front of "there" further down. The blanks in the
  // expected text therefore come from the pick itself, which leaves one behind the link.
  await userEvent.keyboard('and @mil')
  await expect.element(suggestion('Milo')).toBeVisible()
  await userEvent.keyboard('{ArrowDown}{Enter}there')

  const { body, to } = snapshot()
  // Browsers write some blanks in editable text as `&nbsp;`; which ones is not the point here, so
  // they are made equal first. The name has to arrive escaped, as `&lt;Okafor&gt;`, or it would be
  // read as a tag.
  expect(body.replaceAll('&nbsp;', ' ')).toContain(
    '<b>Hi <a href="mailto:Mira.Okafor@x.test">@Mira &lt;Okafor&gt;</a> and <a href="mailto:milo@x.test">@Milo</a> there</b>',
  )
  // The first entry keeps the spelling it was given, and Milo alone is new. The events below say
  // the same: `added_recipient` is false for the first pick and true for the second.
  expect(to).toEqual(['"M" <mira.okafor@X.test>', 'Milo <milo@x.test>'])
  const picks = events.calls.filter(([name]) => name === 'compose_body_mention_inserted')
  expect(picks.map(([, properties]) => properties)).toEqual([
    { source: 'local', added_recipient: false },
    { source: 'local', added_recipient: true },
  ])
})

test('a click on a link edits it, and with Ctrl opens web and mail links and no other', async () => {
  // One address for each way through the click handler: a web address with its scheme in capitals,
  // a mail address with an encoded at sign and a second recipient, a mail link without a
  // recipient, and a scheme that is not followed.
  const links = [
    'HTTPS://a.test/?b=1',
    'mailto:ada%40x.test,b@x.test?subject=Hi',
    'mailto:?subject=Hi',
    'ftp://a.test',
  ]
  const { body, openedAddresses, composedTo } = await openComposer('<div>Text</div>')
  body.innerHTML = links.map((href, index) => `<div><a href="${href}">link ${index}</a></div>`).join('')
  for (const index of links.keys())
    await page.getByRole('link', { name: `link ${index}` }).click({ modifiers: ['Control'] })
  expect(openedAddresses.calls).toEqual([[links[0]], [links[2]]])
  expect(composedTo.calls).toMatchObject([['ada@x.test', { accountId: expect.any(String) }]])
  await expect.element(linkCard).not.toBeInTheDocument()

  await page.getByRole('link', { name: 'link 3' }).click()
  await expect.element(linkCard).toBeVisible()
  await userEvent.keyboard('b.test{Enter}')
  await expect.element(linkCard).not.toBeInTheDocument()
  expect(body.querySelectorAll('a')[3]?.outerHTML).toBe('<a href="https://b.test">link 3</a>')
  expect(openedAddresses.calls).toHaveLength(2)
})

test('a part of a link can be selected with the mouse, to replace it', async () => {
  const { body } = await openComposer('<div><a href="https://a.test/plan">the old plan</a></div>')
  const text = body.querySelector('a')?.firstChild as Text
  const word = document.createRange()
  // In "the old plan" the offsets 4 to 7 enclose "old". The pointer is pressed and released one
  // pixel inside the word's edges, so the drag covers these three letters and no neighbour.
  word.setStart(text, 4)
  word.setEnd(text, 7)
  const { left, right, top, height } = word.getBoundingClientRect()
  await mouse('press', left + 1, top + height / 2)
  await mouse('move', right - 1, top + height / 2)
  await mouse('release', right - 1, top + height / 2)
  // Releasing the mouse inside the link also makes a click. The selection now differs from the one
  // before the press, so no card opens, the focus stays in the text and the keys replace "old".
  await userEvent.keyboard('new')
  expect(body.textContent).toBe('the new plan')
})

test('a link that is still selected opens its card again', async () => {
  await openComposer('<div><a href="https://a.test/plan">the plan</a></div>')
  const link = page.getByRole('link', { name: 'the plan' })
  await link.click()
  await expect.element(linkCard).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(linkCard).not.toBeInTheDocument()
  // The link's text is still selected from the first time. The click must not take that for a
  // selection made just now, or the card would stay closed; the handler compares it with the
  // selection at the press and finds the same range.
  await link.click()
  await expect.element(linkCard).toBeVisible()
})

test('a folded quote opens at its header and is saved as it shows', async () => {
  const { body, snapshot } = await openComposer('<div>Text</div>')
  // Starts folded: `display: none` on the content and "..." in the indicator. The click lands on
  // the `<i>` and not on the header itself, so the handler has to find the header from within.
  body.innerHTML =
    '<div class="quoted-content-header"><i>Ada wrote</i> <b class="toggle-indicator">...</b></div>' +
    '<div class="quoted-content" style="display: none">The quote</div>'
  const header = page.getByText('Ada wrote')
  await header.click()
  await expect.element(page.getByText('The quote')).toBeVisible()
  // The fold changes the markup without any typing, so the draft would miss it unless the handler
  // reported it as input.
  expect(snapshot().body).toContain('Hide')
  await header.click()
  await expect.element(page.getByText('The quote')).not.toBeVisible()
  // The indicator is back to "..." and stands before the content in the markup, hence this order
  // in the pattern.
  expect(snapshot().body).toMatch(/\.\.\.<.*display: ?none/)
})

test('a paragraph that begins in a quote of the other direction follows the UI', async () => {
  const { body } = await openComposer('<div>Text</div>')
  body.innerHTML = '<blockquote dir="rtl"><p>שלום</p></blockquote><p>Text</p>'
  // `querySelectorAll` returns a fixed list, so the paragraphs that Enter creates during the loop
  // are not visited themselves.
  for (const paragraph of body.querySelectorAll('p')) {
    getSelection()?.selectAllChildren(paragraph)
    getSelection()?.collapseToEnd()
    await userEvent.keyboard('{Enter}x')
  }
  const styles = [...body.querySelectorAll('p')].map(({ style }) => style.direction)
  // In order: the quote's paragraph, the one begun after it, the outer paragraph, the one begun
  // after that. Only the second needs a direction of its own, as it would otherwise inherit `rtl`
  // from the quote.
  expect(styles).toEqual(['', 'ltr', '', ''])
})

test('a Hebrew text is written from the right also where the UI is not', async () => {
  const { body } = await openComposer('<div><br></div>')
  getSelection()?.collapse(body.firstElementChild, 0)
  // The question mark has no direction of its own, so the second line shows whether a new line
  // keeps that of the Hebrew one before it.
  await userEvent.keyboard('שלום{Enter}?')
  const blocks = [...body.querySelectorAll('div')].slice(0, 2)
  expect(blocks.map(block => getComputedStyle(block).direction)).toEqual(['rtl', 'rtl'])
})

test('where the UI is read from the right, an English text is not, and a Hebrew one that begins with a name is', async () => {
  const { body } = await openComposer('<div><br></div><div id="vedovud-signature">Kind regards, Ada</div>')
  // The language changes while the composer is already open, and the caret is then put into the
  // empty line above the English signature, which must not count as the user's text.
  await speak('he-IL')
  getSelection()?.collapse(body.firstElementChild, 0)
  const directions: string[] = []
  // After "PDF " the body still follows the UI, and the Hebrew word confirms it. Then everything
  // is replaced by an English greeting, which turns the body to `ltr`. The Hebrew panel is
  // inserted at that point, and the last keys show that it does not turn the body back.
  for (const keys of ['PDF ', 'מצורף', '{Control>}a{/Control}{Backspace}Hello,{Enter}see you', ' there']) {
    await userEvent.keyboard(keys)
    directions.push(getComputedStyle(body).direction)
    // The panel of the assistant is not text of the user.
    if (directions.length === 3)
      body.insertAdjacentHTML('afterbegin', '<div data-ai-edit-anchor="true" dir="rtl">כתיבה</div>')
  }
  expect(directions).toEqual(['rtl', 'rtl', 'ltr', 'ltr'])
  // Inserts a long English passage that ends in a Hebrew name in one step, and the full stop then
  // adds a real key press. One Hebrew word at the end must not outweigh the English before it.
  document.execCommand('insertText', false, `, ${'and '.repeat(30)}greet דנה`)
  await userEvent.keyboard('.')
  expect(getComputedStyle(body).direction).toBe('ltr')
})

test('a table from the bar takes Tab, and its links are in the right-click menu', async () => {
  const { body, snapshot } = await openComposer('<div>Text</div>')
  await page.getByRole('button', { name: 'Table', exact: true }).click()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('table')).toBeVisible()
  // The new table has two rows of two cells. The Tab after "d" leaves the last cell and adds a
  // row, which makes six cells with the last one empty. The blank behind the address is what turns
  // it into a link.
  await userEvent.keyboard('a{Tab}b{Tab}c{Tab}d{Tab}www.e.test ')
  expect([...body.querySelectorAll('td, th')].map(({ textContent }) => textContent.trim())).toEqual([
    'a',
    'b',
    'c',
    'd',
    'www.e.test',
    '',
  ])

  const { left, top } = page.getByRole('link', { name: 'www.e.test' }).element().getBoundingClientRect()
  // The menu calls a function on `window` that has no declared type, hence `Reflect.get`. It finds
  // the link by a point on the page, so the test passes one five pixels inside the link's corner.
  const runMenuAction = Reflect.get(window, '__vedovudComposeLinkMenuAction')
  expect(runMenuAction('remove', left + 5, top + 5)).toBe(true)
  expect(snapshot().body).toContain('www.e.test')
  expect(snapshot().body).not.toContain('<a')
})

test('a table from the bar goes where the user has written, also from the subject', async () => {
  const { body } = await openComposer('<div>Text</div>')
  // The click takes the focus and the selection out of the body. The table must still go behind
  // "Text", and the "a" typed after Enter shows that the caret has moved into its first cell.
  await page.getByRole('textbox', { name: 'Subject' }).click()
  await page.getByRole('button', { name: 'Table', exact: true }).click()
  await userEvent.keyboard('{Enter}a')
  expect(body.textContent).toBe('Texta')
})

test('the end of a wide table can be scrolled to', async () => {
  const { body } = await openComposer('<div>Text</div>')
  // At 2000 pixels the table is far wider than the window of 700, and the right-aligned word is
  // out of sight until something scrolls sideways.
  body.innerHTML = '<table width="2000"><tr><td align="right"><i>End</i></td></tr></table>'
  const end = page.getByText('End', { exact: true })
  end.element().scrollIntoView({ inline: 'end' })
  await expect.element(end).toBeInViewport()
})

/**
 * Dispatches a paste event made by script, for which the browser inserts nothing itself; whatever
 * appears comes from the composer's own handler. The text is in the editor when the call returns,
 * so callers can check it without waiting. With no third argument the clipboard has an empty plain
 * text.
 */
const pasteAtCaret = (body: HTMLElement, html: string, text = ''): void => {
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/html', html)
  clipboardData.setData('text/plain', text)
  body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
}

// In the case with merged cells, "a" covers two rows, so "d" is the first cell written in the
// second row but stands in the hidden second column. Dropping b, d and g leaves "acefh". Counting
// cells by their place in the row would remove "e" instead of "d".
test.each<[what: string, html: string, shown: string]>([
  ['a hidden row', '<table><tr><td>a</td></tr><tr style="display:none"><td>b</td></tr></table>', 'a'],
  [
    'a hidden column',
    '<table><col><col style="display:none"><col><tr><td>a<td>b<td>c<tr><td>d<td colspan=2>e</table>',
    'acde',
  ],
  [
    'a hidden column beside merged cells',
    '<table><col><col style="display:none"><col><tr><td rowspan=2>a<td>b<td>c<tr><td>d<td>e<tr><td>f<td>g<td>h</table>',
    'acefh',
  ],
  ['hidden words', '<style>.off{display:none}</style>a<span class=off>b</span>c', 'ac'],
  ['a note for screen readers', '<a href="/">a<i style="position:absolute;width:1px">b</i></a>', 'a'],
])('what was hidden where it was copied is not sent: %s', async (_what, html, shown) => {
  const { body } = await openComposer('<div>Text: </div>')
  pasteAtCaret(body, html)
  expect(body.textContent.replaceAll(/\s/g, '')).toBe(`Text:${shown}`)
})

// "a" covers three rows, one of them hidden, so it must cover two afterwards. In the second case
// it is written in the hidden row itself and has to move down to the row of "1".
test.each([
  ['one of them', '<tr><td rowspan=3>a<td>1<tr style="display:none"><td>2<tr><td>3<tr><td>b<td>4'],
  ['the first', '<tr style="display:none"><td rowspan=3>a<td>2<tr><td>1<tr><td>3<tr><td>b<td>4'],
])('a merged cell of a spreadsheet covers the same rows when %s was hidden', async (_which, rows) => {
  const { body } = await openComposer('<div>Text</div>')
  pasteAtCaret(body, `<table cellspacing=0>${rows}</table>`)
  const cells = [...body.querySelectorAll('td')]
  expect(cells.map(({ textContent }) => textContent.trim())).toEqual(['a', '1', '3', 'b', '4'])
  // The cells are a, 1, 3, b, 4, so the first and the fourth are taken. With a span still at
  // three, "a" would reach into the last row and push "b" to the right. `cellspacing=0` lets the
  // edges meet exactly, so they can be compared for equality.
  const [a, , , b] = cells.map(cell => cell.getBoundingClientRect())
  expect([b?.left, b?.top]).toEqual([a?.left, a?.bottom])
})

test.each([
  ['moved', '<p style="position: fixed; top: 0; z-index: 9">one</p>'],
  ['cut', '<p style="height: 0; overflow: hidden">one</p>'],
  ['faded', '<p style="opacity: 0; transform: translateY(900px)">one</p>'],
  ['locked', '<p contenteditable="false">one</p>'],
  ['white on the dark page', '<p style="color: rgb(230, 237, 243)">one</p>'],
])('text that was %s where it was copied stands in the message as any other', async (_what, html) => {
  const { body } = await openComposer('<div>Text</div>')
  pasteAtCaret(body, html)
  // The paragraph may stay or be dissolved into the line, but the pattern allows no attribute on
  // it, so a style or `contenteditable` that is left over fails the test.
  expect(body.innerHTML).toMatch(/<div>Text(?:<p>)?one(?:<\/p>)?<\/div>/)
})

test('a picture from a received mail does not say in the next one that a press enlarges it', async () => {
  const { body } = await openComposer('<div>Text</div>')
  const source = 'data:image/gif;base64,R0lGODlhAQABAAAAACw='
  pasteAtCaret(body, `<img data-vdv-zoomable="1" style="cursor: zoom-in" src="${source}">`)
  // One word covers both traces, the `data-vdv-zoomable` attribute and the `zoom-in` cursor.
  expect(body.querySelector('img')?.outerHTML).not.toContain('zoom')
})

test('white letters keep the colour that they were copied with', async () => {
  const { body } = await openComposer('<div>Text</div>')
  // Unlike the light text in the cases above, this one brings its dark background along, so its
  // colour has a reason to stay.
  pasteAtCaret(body, '<p style="background: navy"><i style="color: white">one</i></p>')
  expect(body.querySelector('i')?.style.color).toBe('white')
})

test('a word that is copied from a page on Windows is pasted without extra blanks', async () => {
  const { body } = await openComposer('<div>re</div>')
  // The line breaks stand outside the copied fragment. If they became blanks, the word would be
  // torn apart where "re", "writ" and "ten" meet.
  const piece = '<!--StartFragment--><b>writ</b><!--EndFragment-->'
  pasteAtCaret(body, `<html>\r\n<body>\r\n${piece}\r\n</body>\r\n</html>`)
  await userEvent.keyboard('ten')
  expect(body.textContent).toBe('rewritten')
})

// A blank at the edge of a line collapses in HTML, so a plain insertion would lose it. The editor
// may keep it as a no-break space, which is why the result is compared with those turned into
// ordinary blanks.
test.each([
  ['at the end of a line', '<br>', '', 'Dear Ada, ', 'Dear Ada, now'],
  ['when it comes from a page', '<br>', '<i>Dear Ada, </i>', 'Dear Ada, ', 'Dear Ada, now'],
  ['behind a bold word', '<b>Dear</b>', '', ' Ada, ', 'Dear Ada, now'],
  ['around an address', 'See', '', ' https://a.test/ ', 'See https://a.test/ now'],
])('a pasted text keeps its blanks %s', async (_where, line, html, text, shown) => {
  const { body } = await openComposer(`<div>${line}</div>`)
  pasteAtCaret(body, html, text)
  await userEvent.keyboard('now')
  expect(body.textContent.replaceAll('\u00a0', ' ')).toBe(shown)
})

// The opposite risk: here blanks must survive without being turned into no-break spaces, which
// would spoil a number or code that is copied on from the message.
test.each([
  ['a sum from a spreadsheet', '<table><col> <tr><td> 1.00</td></tr></table>', ' 1.00'],
  ['code', '<pre>  go </pre>', '  go '],
])('%s is pasted with no blanks but its own', async (_what, html, text) => {
  const { body } = await openComposer('<div><br></div>')
  pasteAtCaret(body, html, text)
  expect(body.textContent).toContain(text)
  expect(body.textContent).not.toContain('\u00a0')
})

test('an emoji that a chat program draws as a picture arrives as itself', async () => {
  const { snapshot, body } = await openComposer('<div>Text</div>')
  // The `alt` holds two emoji, the first of them joined from several characters. The whole
  // sequence has to come through in place of the picture.
  pasteAtCaret(
    body,
    '<span>Hi <img alt="👩‍💻❤️" src="data:image/gif;base64,R0lGODlhAQABAAAAACw="> there</span>',
  )
  expect(snapshot().body).toContain('Hi 👩‍💻❤️ there')
})

test('a highlight of a page is taken away like any other, and keeps its colour until then', async () => {
  const { body } = await openComposer('<div>Text</div>')
  pasteAtCaret(body, '<p>a <mark>b</mark> <mark style="background-color: rgb(0, 255, 0)">c</mark></p>')
  const paints = () =>
    [...body.querySelectorAll('*')].map(element => getComputedStyle(element).backgroundColor)
  // Yellow is the browser's own colour for `<mark>`, which the first one relies on; the second
  // brings its own green.
  expect(paints()).toEqual(expect.arrayContaining(['rgb(255, 255, 0)', 'rgb(0, 255, 0)']))
  getSelection()?.selectAllChildren(body)
  await page.getByRole('button', { name: 'Clear formatting' }).click()
  // The set shrinks to one value only if no element in the body has a background left, the default
  // one of `<mark>` included.
  expect(new Set(paints())).toEqual(new Set(['rgba(0, 0, 0, 0)']))
})

test.each([
  ['a spreadsheet', '<google-sheets-html-origin><table><tr><td>one</table></google-sheets-html-origin>'],
  ['a dark program', '<div style="color: #ddd; background-color: #1e1e1e"><div>one</div></div>'],
  ['a quote', '<div><blockquote>one</blockquote></div>'],
])('the user continues to type below %s that was pasted', async (_what, html) => {
  const { body } = await openComposer('<div><br></div>')
  pasteAtCaret(body, html)
  await userEvent.keyboard('two')
  // The typed word must get a line of its own outside the pasted block, or it would take on the
  // block's table, colours or quote.
  expect(body.innerHTML).toContain('<div>two</div>')
})

test('a line of a program that is pasted into a sentence stays in it', async () => {
  const { body } = await openComposer('<div>Run:</div>')
  pasteAtCaret(body, '<div style="color: #ddd; background-color: #1e1e1e"><div>npm start</div></div>')
  await userEvent.keyboard(' now')
  expect(body.textContent.replaceAll('\u00a0', ' ')).toBe('Run:npm start now')
  // A single child means that the pasted blocks were dissolved into the line: neither a line
  // before nor one after them was split off.
  expect(body.children).toHaveLength(1)
})

test.each([
  ['an address', 'See (', 'https://a.test/', 'See (https://a.test/'],
  ['text behind a bold word', '<b>See</b>', ': page 2', 'See: page 2'],
])('%s that is pasted into an indented line stays in it', async (_what, line, text, shown) => {
  const { body } = await openComposer(`<div>${line}</div>`)
  // The browser wraps the line in a `<blockquote>`. Its child nodes are read below, and a single
  // one with the full text shows that the paste did not start a new line in it.
  document.execCommand('indent')
  pasteAtCaret(body, '', text)
  const lines = body.querySelector('blockquote')?.childNodes ?? []
  expect(Array.from(lines, ({ textContent }) => textContent)).toEqual([shown])
})

test('line breaks in the HTML source are ignored if the plain text does not have them', async () => {
  const { body } = await openComposer('<div><br></div>')
  // The HTML is the same both times, and the plain text decides. In the first, "one two" is one
  // line, so the break in the source counts as a blank. In the second, "two" begins a line, so the
  // break is kept, along with the indent before it.
  for (const text of ['one two\r\nthree', 'one\r\ntwo three'])
    pasteAtCaret(body, '<p>\n  one\n  two</p><p>three</p>', text)
  expect(body.innerHTML).toContain('<p>one two</p>')
  expect(body.innerHTML).toContain('one</p><p>  two</p>')
  // The word "stop" stands in both paragraphs but ends a line in the first alone, so the `<br>`
  // has to come from there.
  pasteAtCaret(body, '<p>if {\n  stop\n}</p><p>or { stop }</p>', 'if {\n  stop\n}\n\nor { stop }')
  expect(body.innerHTML).toContain('stop<br>')
})

test('each line that was copied from a chat becomes an item of a list', async () => {
  const { body } = await openComposer('<div><br></div>')
  // With `pre-wrap` the line break is shown as one, though there is a single element. It has to
  // become a real division between lines, or the list would have one item.
  pasteAtCaret(body, '<span style="font-family: Arial; white-space: pre-wrap">one\ntwo</span>')
  getSelection()?.selectAllChildren(body)
  await page.getByRole('button', { name: 'Bulleted list' }).click()
  expect([...body.querySelectorAll('li')].map(({ textContent }) => textContent)).toEqual(['one', 'two'])
})

test('a long document is laid out once, not after each of its words', async () => {
  const { body } = await openComposer('<div><br></div>')
  // The callback stays empty because the records are fetched by hand: `takeRecords` runs in the
  // same turn as the paste, before the observer would deliver them.
  const changes = new MutationObserver(() => {})
  changes.observe(body, { childList: true, subtree: true })
  const line =
    '<div style="color: red"><span>a</span> <span style="color: red">b</span> <font color="#000">c</font></div>'
  pasteAtCaret(body, line.repeat(100))
  // The 100 lines hold 300 words in elements of their own, so a single change to the live editor
  // for each word would already exceed the limit.
  expect(changes.takeRecords().length).toBeLessThan(200)
  expect(body.textContent).toBe('a b c'.repeat(100))
})
