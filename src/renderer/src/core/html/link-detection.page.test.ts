/*
 * Checks link detection at three levels: the matches found in plain text, the handling of pasted
 * text, and the anchors put into a parsed tree. The tree tests run the strict and the reader
 * variant on real nodes, because the result depends on which elements surround a text. The last
 * test replaces a getter on the shared `Node.prototype`, so it must restore it when it ends.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { parseInertBody } from './dom-access.ts'
import {
  findReaderLinks,
  linkifyContainer,
  linkifyForPaste,
  linkifyReaderContainer,
  singlePasteUrl,
} from './link-detection.ts'

it.each([
  ['see (http://a.example/x_(y)), or www.b.example.', ['http://a.example/x_(y)', 'https://www.b.example']],
  ['见https://a.example/x。和**https://b.example**', ['https://a.example/x', 'https://b.example']],
  ['example.org, then https://example.com/a.net', ['https://example.org', 'https://example.com/a.net']],
  [
    'a.example.app example.to/x example.com:8080',
    ['https://a.example.app', 'https://example.to/x', 'https://example.com:8080'],
  ],
  ['done.it a.b.is Notes.app example.COM ann@example.com wei.li@example.com file.txt 10.0.0.1', []],
  [
    'Logo [https://a.example/x.png], https://a.example/?x[1]',
    ['https://a.example/x.png', 'https://a.example/?x[1]'],
  ],
  ['https://... mailto:?! www....', []],
])('finds the links of a reader in %j', (text, hrefs) => {
  const links = findReaderLinks(text)
  expect(links.map(link => link.href)).toEqual(hrefs)
  // The reader searches a copy in which some punctuation is blanked out, so the offsets must still
  // fit the original text.
  for (const link of links) expect(text.slice(link.index, link.index + link.length)).toBe(link.text)
})

it.each([
  [' www.a.example/x. ', 'https://www.a.example/x'],
  ['https://a.example/x_(y)).', 'https://a.example/x_(y)'],
  ['https://a.example https://b.example', null],
  ['(https://a.example', null],
  ['example.com', null],
  ['', null],
])('takes the paste %j as the address %j', (pasted, href) => {
  expect(singlePasteUrl(pasted)).toBe(href)
})

it('keeps the markup of a paste as text', () => {
  // The closing bracket has no partner in the address, so it stays outside the link together with
  // the full stop.
  expect(linkifyForPaste(`<b>it's\r\nhttps://a.example/?a&b).`)).toBe(
    `&lt;b&gt;it's<br><a href="https://a.example/?a&amp;b" rel="noopener noreferrer">https://a.example/?a&amp;b</a>).`,
  )
  expect(linkifyForPaste('example.com')).toBeNull()
})

it('adds no links inside links, code or drawings, and inside preformatted text only on request', () => {
  // The input named `parentElement` shadows that property of its form, so a plain read there would
  // return the input.
  const root =
    parseInertBody(`<a>www.a.example</a><code>www.b.example</code><svg><text>www.c.example</text></svg>
    <pre>www.d.example</pre><form><input name=parentElement>www.e.example and example.com</form>`)
  const listLinks = () => [...root.querySelectorAll('a[href]')].map(link => link.textContent)
  const text = root.textContent

  // The second run finds nothing new, because the text now lies inside an anchor.
  expect([linkifyContainer(root), linkifyContainer(root)]).toEqual([true, false])
  expect(listLinks()).toEqual(['www.e.example'])
  linkifyReaderContainer(root, { skipPre: false })
  expect(listLinks()).toEqual(['www.d.example', 'www.e.example', 'example.com'])
  expect(root.textContent).toBe(text)
})

it('visits each element once, however deeply they are nested', () => {
  const root = parseInertBody('<div>'.repeat(100) + '<p>example.com</p>'.repeat(100))
  const readParent = vi.spyOn(Node.prototype, 'parentElement', 'get')
  onTestFinished(() => readParent.mockRestore())
  linkifyReaderContainer(root)
  expect(root.querySelectorAll('a')).toHaveLength(100)
  // There are 200 elements, so the limit is 600 reads. If each of the 100 texts climbed its 101
  // ancestors anew, there would be over 10,000.
  expect(readParent.mock.calls.length).toBeLessThan(3 * 200)
})
