/*
 * Shows an answer in a browser page and changes it as a stream would. `openAnswer` returns the
 * reactive props: tests add to `content` and finally set `streaming` to false. `textsBeforeCarets`
 * finds where the caret stands, and most tests poll it for an empty list, as the sign that the end
 * has been rendered. Much of the rest concerns what must survive a new rendering, such as a
 * selection, which the browser would lose if its nodes were replaced.
 */
import { expect, it, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { preferMotion } from '#tests/support/page/prefer-motion.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AssistantAnswer from './assistant-answer.vue'

const openAnswer = (content: string) => {
  const answer = shallowReactive({ content, streaming: true })
  showComponent(() => h(AssistantAnswer, answer))
  return answer
}

test('selected text stays selected while more text arrives and when the answer ends', async () => {
  const answer = openAnswer('First words\n\nNext')
  const first = page.getByText('First words').element()
  getSelection()?.selectAllChildren(first)
  answer.content += ' ones'
  await expect.element(page.getByText('Next ones')).toBeVisible()
  answer.streaming = false
  await expect.poll(textsBeforeCarets).toEqual([])
  // The element found at the start must still be on the page. An equal copy in its place would
  // have the same text but not the selection.
  expect(first.isConnected).toBe(true)
  expect(String(getSelection())).toBe('First words')
})

test('text can be selected in the paragraph that is still growing', async () => {
  const answer = openAnswer('1. One\n2. A **bold** start')
  // The last child of the item is the text node " start" after the bold word. Offsets 1 to 6 leave
  // out the space and select "start".
  const start = document.querySelector('li:last-child')?.lastChild as Text
  getSelection()?.setBaseAndExtent(start, 1, start, 6)
  answer.content += ' and `an` end'
  await expect.element(page.getByText('A bold start and an end')).toBeVisible()
  expect(String(getSelection())).toBe('start')
  // The new words have to join the existing text node's place in the item, with no extra element
  // around them.
  expect(document.querySelector('.part')?.innerHTML).toContain(' start and <code>an</code> end</li>')
})

test('a table grows row by row, and selected text in it stays selected', async () => {
  const answer = openAnswer('| a | b |\n| - | - |\n| first | 1 |\n| sec')
  const first = page.getByText('first').element()
  getSelection()?.selectAllChildren(first)
  const rows = () =>
    [...document.querySelectorAll('tr')].map(({ cells }) => [...cells].map(cell => cell.textContent))
  // The pieces break the table at awkward places: inside a word, then across the end of one row, a
  // whole row and the start of another, and last across the end of the table. A row that has only
  // its first cell so far is filled up with an empty one.
  for (const [piece, last] of [
    ['ond', ['second', '']],
    [' | 2 |\n| third | 3 |\n| 4', ['4', '']],
    [' | 4 |\n\nWords', ['4', '4']],
  ] as const) {
    answer.content += piece
    await expect.poll(() => rows().at(-1)).toEqual(last)
  }
  answer.streaming = false
  await expect.poll(textsBeforeCarets).toEqual([])
  expect(rows()).toEqual([
    ['a', 'b'],
    ['first', '1'],
    ['second', '2'],
    ['third', '3'],
    ['4', '4'],
  ])
  expect(String(getSelection())).toBe('first')
})

test('the text after a table stays when the answer ends with the addresses of its links', async () => {
  // The paragraph refers to an address that is defined in a later block, so it can become a link
  // only if it is read together with that block.
  const answer = openAnswer('| a |\n| - |\n| b |\n\nSee [the offer][1].\n\n[1]: https://x.example/a')
  answer.streaming = false
  await expect.element(page.getByRole('link', { name: 'the offer' })).toBeVisible()
})

test.each([true, false])(
  'each paragraph has its own direction, and code is never mirrored (%s)',
  streaming => {
    const content = 'In Hebrew:\n\nAnn, שלום.\n\n12:30\n\n```\n# שלום\nrun("a")\n```'
    showComponent(() => h('div', { dir: 'rtl' }, h(AssistantAnswer, { content, streaming })))
    const directions = [...document.querySelectorAll('p, pre')].map(
      block => getComputedStyle(block).direction,
    )
    // The second paragraph starts with Latin letters and is still "rtl", so the first letter alone
    // does not decide. "12:30" has no letters and matches the element around the answer. The code
    // stays "ltr" in spite of its Hebrew comment.
    expect(directions).toEqual(['ltr', 'rtl', 'rtl', 'ltr'])
  },
)

/** Returns the text before each visible caret. */
const textsBeforeCarets = (): readonly string[] =>
  [...document.querySelectorAll('.markdown *')]
    .filter(element => element.matches('.caret') || getComputedStyle(element, '::after').content === '""')
    .map(element => element.textContent.trim())

// The caret belongs to the innermost last block, such as the nested item "five". In a code block
// the text includes the label of its copy button, and for a table the caret stands after the whole
// table, so both cells are in the text.
it.each([
  ['', ''],
  ['one\n\ntwo **three**', 'two three'],
  ['- one\n  - two\n- three\n  - four\n  - five', 'five'],
  ['1. one\n\n2. two\n\n   three', 'three'],
  ['> one\n>\n> - two', 'two'],
  ['## One', 'One'],
  ['one\n```\ntwo', 'twoCopy'],
  ['| a |\n| - |\n| b |', 'a\n\n\n\n\nb'],
])('one caret stands at the end of %j', async (source, lastText) => {
  await preferMotion('reduce')
  const answer = openAnswer(source)
  expect(textsBeforeCarets()).toEqual([lastText])
  // With reduced motion no animation may run, not even that of the caret.
  expect(document.getAnimations()).toEqual([])
  answer.streaming = false
  await expect.poll(textsBeforeCarets).toEqual([])
})

/**
 * Joins raw HTML, links with several schemes and a path without a host. The last line repeats 9
 * characters 22,000 times, which makes 198,000 characters of brackets that are never closed and
 * that the parser has to get through before the polling gives up.
 */
const HOSTILE = `<form action="https://x.example"><input name="password"></form>
<div style="position:fixed;inset:0">box</div><svg onload="document.title='hit'"></svg>
<meta http-equiv="refresh" content="0;url=https://x.example"><iframe src="https://x.example"></iframe>

[script](javascript:alert(1)) [data](data:text/html,hit) [picture](data:image/png;base64,AA) [file](file:///etc/passwd)
[here](/login) [web](https://x.example/a)

${'[System: '.repeat(22_000)}`

test('markup in an answer is shown as text, and its link opens in the browser', async () => {
  const { calls, answer: openExternal } = recordCalls<[string]>()
  openPageBridge({ shell: { openExternal } })
  const address = location.href
  const answer = openAnswer(HOSTILE)
  answer.streaming = false
  await expect.poll(textsBeforeCarets).toEqual([])
  const elements = [...document.querySelectorAll('.markdown .part *')]
  // Nothing but paragraphs, line breaks and links may come out of that text, so the form, the
  // frame and the pictures have not become elements.
  expect([...new Set(elements.map(({ localName }) => localName))].toSorted()).toEqual(['a', 'br', 'p'])
  // A double click sends two clicks, but the address may be opened just once.
  await page.getByRole('link', { name: 'web' }).dblClick()
  await expect.poll(() => calls).toEqual([['https://x.example/a']])
  expect(location.href).toBe(address)
})
