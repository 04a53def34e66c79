/*
 * Runs the whole renderer in a browser page, because the sanitizer needs a window and the copy
 * buttons need a document. Each row of the table pins one rule by a fragment of the HTML, so
 * whatever surrounds the fragment may change. The later tests compare whole results, and call the
 * steps from dead-links.ts directly where `renderMarkdown` would not pass them such input.
 */
import { expect, it, onTestFinished, test, vi } from 'vitest'
import { stripRemoteImages, unwrapDeadAnchors } from './dead-links.ts'
import { renderMarkdown } from './render-markdown.ts'

/**
 * The picture lies in its own address and asks no server, so blocking has to leave it in place.
 */
const PIXEL = 'data:image/png;base64,iVBORw0KGgo='

it.each([
  ['[a](https://x.example/)', '<a href="https://x.example/" target="_blank" rel="noopener noreferrer">a</a>'],
  ['[*a* b](mailto:a@x.example) [c](#d) [e](f.html)', '<em>a</em> b c e'],
  ['[a](www.x.example/b)', '<a href="https://www.x.example/b"'],
  ['Read README.md on https://x.example', 'Read README.md on <a href="https://x.example"'],
  ['[a](javascript:alert(1))', '[a](javascript:alert(1))'],
  ['one\ntwo "quoted"', 'one<br>\ntwo "quoted"'],
  ['<form action="https://x.example"><input></form>', '&lt;form action='],
  ['<b style="position:fixed">x</b>', '&lt;b style='],
  ['次は**重要な点。**です', '次は<strong>重要な点。</strong>です'],
  [
    '**납기일(12월 3일)**은 *내일* ~~“아마”~~요',
    '<strong>납기일(12월 3일)</strong>은 <em>내일</em> <s>“아마”</s>요',
  ],
  ['**ราคา (บาท)**คือ 2 * 3 * 4', '<strong>ราคา (บาท)</strong>คือ 2 * 3 * 4'],
  ['| a |\n| - |\n| 1<br>2 |', '<td>1<br>\n2</td>'],
])('%s', (source, html) => {
  expect(renderMarkdown(source)).toContain(html)
})

test('text without a link to the web stays as it is, byte for byte', () => {
  // The title without quotes would gain them if the HTML were parsed and written again.
  const html = '<p title=a><a class="x" href="HTTPS://x.example">a</a> <abbr>b</abbr></p>'
  expect(unwrapDeadAnchors(html)).toBe(html)
  expect([renderMarkdown(''), renderMarkdown(undefined)]).toEqual(['', ''])
})

test('text from outside loads no picture, and text inside a control contains nothing to click', () => {
  const source = `![Plan](https://x.example/p.png)![](https://x.example/q.png)![Dot](${PIXEL})`
  const html = renderMarkdown(source, { blockRemoteImages: true })
  // A blocked picture leaves its description in brackets; the second has none and leaves nothing.
  expect(html).toBe(`<p>[Plan]<img src="${PIXEL}" alt="Dot"></p>\n`)
  // One web address in `srcset` is enough to block the picture, though its `src` is harmless by
  // itself.
  expect(stripRemoteImages(`<img src="${PIXEL}" srcset="https://x.example/p.png 2x" alt="a">`)).toBe('[a]')

  const still = renderMarkdown('[a](https://x.example)\n```js\nlet b\n```', { stripInteractive: true })
  expect(still).toContain('let')
  expect(still).not.toMatch(/<a|<button/)
})

test('a code block has colours and is copied as it was written', async () => {
  const copied: string[] = []
  const write = vi
    .spyOn(navigator.clipboard, 'writeText')
    .mockImplementation(async text => void copied.push(text))
  // The rendered buttons carry no handler of their own, so the box must be in the document for a
  // click to bubble up to one.
  const place = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => {
    write.mockRestore()
    place.remove()
  })
  place.innerHTML = renderMarkdown('```python\nif a < b:\n    return "<b>"\n```\n```\nplain\n```')
  expect(place.querySelector('.hljs-keyword')?.textContent).toBe('if')
  const buttons = place.querySelectorAll('button')
  for (const button of buttons) button.click()
  // The label changes some time after the click, hence the poll on the button that was clicked
  // last.
  await expect.poll(() => buttons[1]?.textContent).toBe('Copied')
  expect(copied).toEqual(['if a < b:\n    return "<b>"\n', 'plain\n'])
})
