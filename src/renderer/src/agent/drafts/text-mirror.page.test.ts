/*
 * Checks the plain text read from HTML, and that long runs of spaces stay fast.
 */
import { expect, test } from 'vitest'
import { htmlToPlain } from '#renderer/core/html/html-to-plain.ts'
import { htmlToPlainText } from './text-mirror.ts'

// In the form case, the input's name shadows the form's own childNodes property, so reading that
// property directly would miss the text.
test.each([
  ['<p>a</p><p>b</p>', 'a\n\nb'],
  ['<div>x<br>y</div>', 'x\ny'],
  ['<ul><li>a</li><li>b</li></ul>', 'a\n\nb'],
  ['<title>t</title><p>a&nbsp;b&nbsp;<br>c</p><style>p{}</style><script>1</script><!-- d -->', 'a b\nc'],
  ['<form>a<input name="childNodes"><b>b</b></form>', 'ab'],
  ['', ''],
])('%s reads as plain text', (html, text) => {
  expect(htmlToPlainText(html)).toBe(text)
})

test.each([htmlToPlain, htmlToPlainText])(
  'half a million spaces in a row do not freeze the window',
  readText => {
    const blanks = 500_000
    // The spaces all survive, plus a and b: 500,002 characters.
    expect(readText(`a${'&nbsp;'.repeat(blanks)}b`)).toHaveLength(blanks + 2)
  },
)
