/*
 * Checks that a range stored as plain data covers the same text once the body has been rebuilt
 * from its HTML. Random ranges are stored against one editor and restored in a second with equal
 * content, and the two texts are compared without the assistant's panel. Fixed cases then cover
 * borders between texts, refused ranges and points that no longer fit.
 */
import { expect, onTestFinished, test } from 'vitest'
import { listNodes } from '#renderer/core/html/dom-access.ts'
import { seededRandom } from '#tests/support/seeded-random.ts'
import { deserializeEditorCaret, deserializeEditorRange, serializeEditorRange } from './editor-ranges.ts'
import { elementAt } from './element-at.ts'

const ANCHOR = '<div data-ai-edit-anchor="true" contenteditable="false">Ask <b>for</b> a text</div>'
/**
 * The inputs in the form are named after DOM properties, so `form.children` and
 * `form.parentElement` yield an input there instead of the usual value.
 */
const BODIES = [
  'Plain text',
  '<p>Hello <b>Ada</b>,</p><p><br></p><p>how are <i>you <u>all</u></i>?</p>',
  '<ul><li>One</li><li>Two<ol><li>Three</li></ol></li></ul>tail',
  '<table><tbody><tr><td>a</td><td><img></td><td>b &amp; c</td></tr></tbody></table><!-- note --><hr>',
  '<form><input name="children"><input name="parentElement">In a form <b>too</b></form>',
]

const openEditor = (html: string): HTMLElement => {
  const editor = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => editor.remove())
  editor.innerHTML = html
  return editor
}

/** Reads the user's text in a range, without the panel. */
const readText = (range: Range): string => {
  const copy = range.cloneContents()
  for (const anchor of copy.querySelectorAll('[data-ai-edit-anchor]')) anchor.remove()
  return copy.textContent ?? ''
}

test.for(BODIES.flatMap(body => [body, ANCHOR + body, `<div>${body}${ANCHOR}</div>${body}`]))(
  'any range covers the same text after the body was rebuilt: %#',
  body => {
    const random = seededRandom(41)
    const editor = openEditor(body)
    // Boundaries inside the panel are left out, because `serializeEditorRange` answers them with
    // null and the loop would throw.
    const nodes = [editor, ...listNodes(editor, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT)].filter(
      node => !elementAt(node)?.closest('[data-ai-edit-anchor]'),
    )
    const pickBoundary = () => {
      const node = random.pick(nodes)
      return [node, random.below((node instanceof Text ? node.length : node.childNodes.length) + 1)] as const
    }
    const rebuilt = openEditor(editor.innerHTML)
    let found = 0
    for (let round = 0; round < 300; round++) {
      const range = new Range()
      const [start, end] = [pickBoundary(), pickBoundary()]
      range.setStart(...start)
      // An end before the start pulls the start along and leaves the range empty. Such a range is
      // restored as null, which counts as ''.
      range.setEnd(...end)
      const text = readText(range)
      const stored = serializeEditorRange(range, editor)
      if (!stored) throw new Error(`Not stored: ${text}`)
      const restored = deserializeEditorRange(structuredClone(stored), rebuilt)
      expect(restored ? readText(restored) : '').toBe(text)
      if (text) found++
    }
    // Without this minimum the test could pass on empty ranges alone.
    expect(found).toBeGreaterThan(50)
  },
)

test("a range keeps the end of a bold run, and none reaches into the assistant's panel or beyond the text", () => {
  const editor = openEditor(`<p><b>bold</b>plain</p>${ANCHOR}`)
  const [bold, panel] = [editor.querySelector('b'), editor.querySelector('div > b')]
  const select = (node: Node | null | undefined) => {
    const range = new Range()
    range.selectNodeContents(node ?? document)
    return serializeEditorRange(range, editor)
  }
  const stored = select(bold?.firstChild)
  // The end is stored as path [0, 0] with offset 4, so it returns to the end of "bold" and not to
  // the start of "plain".
  expect(stored && deserializeEditorRange(stored, editor)?.endContainer).toBe(bold?.firstChild)
  expect([select(panel), select(panel?.firstChild), select(document.body)]).toEqual([null, null, null])
  // Offset 4 lies beyond the three characters of "bol".
  expect(stored && deserializeEditorCaret(stored.end, openEditor('<p><b>bol</b></p>'))).toBeNull()
  // Here the second step of the path finds no child element.
  expect(stored && deserializeEditorCaret(stored.end, openEditor('<p>bold</p>'))).toBeNull()
  // An element without text accepts only offset 0, and the caret then stands in the element
  // itself.
  expect(deserializeEditorCaret({ path: [0], offset: 0 }, openEditor('<p><br></p>'))?.startOffset).toBe(0)
})
