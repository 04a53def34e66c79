/*
 * Presses real keys in a mounted composer and compares the HTML of its body afterwards. Most tests
 * start from HTML in which a bar marks the caret, and each press builds on the result of the one
 * before. The test of the caret's place above the signature mounts no composer: it calls the
 * placement on a bare editable element.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowRef } from 'vue'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import InlineComposer from '../inline-composer.vue'
import { createCaretPlacement } from './caret-placement.ts'

const RULE = '<div style="border-top: 1px solid red"></div>'
const [UNDO, REDO] = ['{Control>}z{/Control}', '{Control>}{Shift>}z{/Shift}{/Control}']

/** Puts the caret in the place of the bar. */
const placeCaret = (body: HTMLElement): void => {
  const texts = document.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    const caret = text.data.indexOf('|')
    // Text without a bar leaves focus and selection alone. In "x.test/ofer|" the caret ends up at
    // offset 11, and the bar is gone before a key is pressed.
    if (caret < 0) continue
    text.deleteData(caret, 1)
    body.focus()
    getSelection()?.collapse(text, caret)
  }
}

const openBody = async (html: string) => {
  openPageBridge({})
  const composer = shallowRef<InstanceType<typeof InlineComposer> | null>(null)
  const accounts = [exampleAccount('gmail', [])]
  showComponent(() => h(InlineComposer, { ref: composer, mode: 'new', accounts }))
  const editor = page.getByRole('textbox', { name: 'Message', exact: true })
  await expect.element(editor).toBeVisible()
  const body = editor.element() as HTMLElement
  // Assigning the HTML fires no input event, so the composer is not told of this body before a key
  // changes it.
  body.innerHTML = html
  placeCaret(body)
  return {
    body,
    async press(keys: string): Promise<string> {
      await userEvent.keyboard(keys)
      return body.innerHTML
    },
    // Reads the composer's own copy, which shows whether a change made by a key handler got
    // further than the page.
    readSaved: () => composer.value?.snapshot().body,
  }
}

test('Backspace removes ruled lines, and the usual keys undo and redo that', async () => {
  const { press, readSaved } = await openBody(`<p>a</p>${RULE}${RULE}<p>|b</p>`)
  // The index is the number of rules deleted so far: bodies[0] has two rules, bodies[2] has none.
  const bodies = [2, 1, 0].map(count => `<p>a</p>${RULE.repeat(count)}<p>b</p>`)
  expect([await press('{Backspace}'), await press('{Backspace}')]).toEqual([bodies[1], bodies[2]])
  expect(readSaved()).toContain(bodies[2])
  expect([await press(UNDO), await press(UNDO)]).toEqual([bodies[1], bodies[0]])
  expect([await press(REDO), await press('{Control>}y{/Control}')]).toEqual([bodies[1], bodies[2]])
  await press(UNDO)
  expect(readSaved()).toContain(bodies[1])

  // The browser undoes what was typed, and nothing is left to redo.
  expect(await press('c')).toBe(`<p>a</p>${RULE}<p>cb</p>`)
  // The undo takes back only the "c", so one rule is still there, and the redo must bring the "c"
  // back instead of deleting that rule.
  expect([await press(UNDO), await press('{Control>}y{/Control}')]).toEqual([
    bodies[1],
    `<p>a</p>${RULE}<p>cb</p>`,
  ])
  // The caret stands behind the "c": the first Backspace erases the letter, the second the rule.
  // With no rule left, the next one joins the paragraphs.
  expect(await press(`{Backspace}{Backspace}`)).toBe(bodies[2])
  expect(await press('{Backspace}')).toBe('<p>ab</p>')
})

const link = (href: string, text = href) => `<a href="${href}" rel="noopener noreferrer">${text}</a>`

// Each row holds the body, the keys and the expected HTML. A closing bracket and full stop stay
// outside the link, "Köln" directly behind a link joins its address while Japanese text does not,
// and text inside an existing link keeps that link's address.
test.for([
  ['see www.x.test|', ' c', `see ${link('https://www.x.test', 'www.x.test')}&nbsp;c`],
  ['<b>(https://x.test/?a=1).|</b>', ' c', `<b>(${link('https://x.test/?a=1')}). c</b>`],
  ['<p>MAILTO:a@x.test|</p>', '{Enter}c', `<p>${link('MAILTO:a@x.test')}</p><p>c</p>`],
  ['https://x.test| b', ' ', `${link('https://x.test')}&nbsp; b`],
  ['https://x.test a|', ' c', 'https://x.test a c'],
  [`${link('https://x.test/')}Köln|`, ' c', `${link('https://x.test/Köln')}&nbsp;c`],
  [`${link('https://x.test')}をご覧|`, ' c', `${link('https://x.test')}をご覧 c`],
  ['www.x|', ' c', 'www.x c'],
  ['<a href="https://y.test">https://x.test| a</a>', 'c', '<a href="https://y.test">https://x.testc a</a>'],
  ['<a href="https://y.test">https://x.test| a</a>', ' c', '<a href="https://y.test">https://x.test c a</a>'],
] as const)('an address becomes a link when the next word begins: %s', async ([html, keys, expected]) => {
  const { press } = await openBody(html)
  expect(await press(keys)).toBe(expected)
})

test('a link that nobody wanted is one step of undo', async () => {
  const { press } = await openBody('<p>www.x.test|</p>')
  expect(await press(' ')).toContain('<a ')
  // The link is made on keydown, before the space is inserted, so this undo takes back the space
  // and the next one the link.
  await press(UNDO)
  expect(await press(UNDO)).toBe('<p>www.x.test</p>')
})

// The number is the index among the body's children where the caret must land. In the first row
// two empty blocks before the signature are skipped, which gives 1; in the third the bare "a"
// stops the walk at 2.
test.for([
  ['<p>a</p><p><br></p><div> </div><div id="vedovud-signature">S</div>', 1],
  ['<p>a</p><div class="email-signature">S</div>', 1],
  ['<p><br></p>a<div id="vedovud-signature">S</div>', 2],
  ['<p>a</p><div><br></div><div data-vdv-sig="1">Sent with Vedovud</div>', 1],
  ['<p>a</p><div><br></div><div id="vedovud-reference-message-container">Q</div>', 1],
  // The signature inside the quote is somebody else's.
  ['<p>a</p><blockquote type="cite"><div id="vedovud-signature">S</div></blockquote>', 2],
  ['<p>a</p>', 1],
] as const)(
  'the user continues to write above the signature and the quoted message: %s',
  ([html, offset]) => {
    const body = document.body.appendChild(document.createElement('div'))
    onTestFinished(() => body.remove())
    body.contentEditable = 'true'
    body.innerHTML = html
    body.focus()
    // The fallback to the end of the body acts only when the body has the focus but no selection,
    // so both are set up here.
    getSelection()?.removeAllRanges()
    createCaretPlacement({ editor: shallowRef(body) }).parkCaretBeforeSignature()
    const { anchorNode, anchorOffset } = getSelection() ?? {}
    expect([anchorNode, anchorOffset]).toEqual([body, offset])
  },
)

test('a link leads where its text says, also after that was corrected, went on or got another address', async () => {
  const { body, press } = await openBody('<div>x.test/ofer|</div>')
  const link = (address: string) => `<a href="${address}" rel="noopener noreferrer">${address}</a>`
  await press('{Home}https://{End} ')
  // Three steps left pass the space, the "r" and the "e", so the "f" turns "ofer" into "offer".
  expect(await press('{ArrowLeft>3/}f')).toContain(link('https://x.test/offer'))
  expect(await press(UNDO)).toContain(link('https://x.test/ofer'))
  expect(await press('{End}{Backspace}s{Enter}')).toContain(link('https://x.test/ofers'))

  await userEvent.click(body.querySelector('a') as Element)
  await page.getByRole('dialog').getByLabelText('Address').fill('https://x.test/prices')
  // A link applied from the dialog carries no rel attribute, unlike one made while typing.
  expect(await press('{Enter}')).toContain('<a href="https://x.test/prices">https://x.test/prices</a>')
})

test('a link that is applied as it was keeps its text', async () => {
  const { body, press } = await openBody('<div><a href="https://www.x.test">www.x.test</a></div>')
  await userEvent.click(body.querySelector('a') as Element)
  // Enter must reach the dialog's field; pressed earlier, it could still go to the body.
  await expect.element(page.getByRole('dialog').getByLabelText('Address')).toHaveFocus()
  expect(await press('{Enter}')).toBe('<div><a href="https://www.x.test">www.x.test</a></div>')
})
