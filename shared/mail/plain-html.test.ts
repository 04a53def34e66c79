/*
 * Checks exact results of escaping, adding line breaks and telling plain text from markup.
 */
import { expect, test } from 'vitest'
import { addLineBreaks, isPlainTextContent, plainToHtml } from './plain-html.ts'

test('HTML shows a plain text as it was written', () => {
  expect(plainToHtml('1 < 2 & "3"\r\nnext')).toBe('1 &lt; 2 &amp; &quot;3&quot;<br>next')
})

// CRLF counts as one break, and a newline inside a tag stays. A paragraph or html tag leaves the
// whole text unchanged.
test.each([
  ['<b>One</b>\r\n\ntwo <a\nhref="x">three</a>', '<b>One</b><br><br>two <a\nhref="x">three</a>'],
  ['<p>One\ntwo</p>\n', '<p>One\ntwo</p>\n'],
  ['<html><head>\n</head><body>One</body></html>', '<html><head>\n</head><body>One</body></html>'],
])('keeps the lines of %j', (html, shown) => expect(addLineBreaks(html)).toBe(shown))

// '@' after the letters keeps an address from counting as a tag.
test.each([
  ['3 < 4 and 5 > 4', true],
  ['Ada <ada@x.example>', true],
  ['Ada <ada>', false],
  ['<!DOCTYPE x', false],
  ['', false],
])('tells whether %j is plain text: %s', (content, isPlain) =>
  expect(isPlainTextContent(content)).toBe(isPlain),
)
