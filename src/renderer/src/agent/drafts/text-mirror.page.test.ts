import { expect, test } from 'vitest'
import { htmlToPlainText } from './text-mirror.ts'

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
