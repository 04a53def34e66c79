import { expect, test } from 'vitest'
import { isPlainTextContent, plainToHtml } from './plain-html.ts'

test('a plain text shows in HTML as it was written', () => {
  expect(plainToHtml('1 < 2 & "3"\r\nnext')).toBe('1 &lt; 2 &amp; &quot;3&quot;<br>next')
})

test.each([
  ['3 < 4 and 5 > 4', true],
  ['Ada <ada@x.example>', true],
  ['Ada <ada>', false],
  ['<!DOCTYPE x', false],
  ['', false],
])('%j is plain text: %s', (content, isPlain) => expect(isPlainTextContent(content)).toBe(isPlain))
