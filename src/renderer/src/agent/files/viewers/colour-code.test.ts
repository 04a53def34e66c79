/*
 * Checks that colouring keeps the text of the blocks, and that the file name takes precedence over
 * the text in choosing the language.
 */
import { expect, test } from 'vitest'
import { colourCode } from './colour-code.ts'

const SIGNS: Readonly<Record<string, string>> = {
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&#x27;': "'",
  '&amp;': '&',
}

/**
 * Decodes all entities in one pass, so &amp;amp; becomes &amp; and is not decoded a second time.
 */
const textOf = (markup: string): string =>
  markup.replace(/<[^>]*>/g, '').replace(/&[^;]+;/g, sign => SIGNS[sign] ?? sign)

test('blocks keep their text, and a colour continues from one block to the next', () => {
  const blocks = ['/* <b>&amp; ', "it's", ' */\nconst', ' a = "<i>"']
  const coloured = colourCode(blocks, 'plan.ts')
  expect(coloured.map(textOf)).toEqual(blocks)
  // The comment runs across blocks, so its element is closed at the end of the first and opened
  // again in the second.
  expect(coloured.slice(0, 2)).toEqual([
    '<span class="hljs-comment">/* &lt;b&gt;&amp;amp; </span>',
    '<span class="hljs-comment">it&#x27;s</span>',
  ])
  expect(coloured.join('')).toContain('<span class="hljs-keyword">const</span>')
})

test('the file name determines the language, or else the beginning of the text', () => {
  const query = 'SELECT name FROM guests WHERE id = 1;\n'
  const keyword = '<span class="hljs-keyword">SELECT</span>'
  expect(colourCode([query], 'guests.sql')[0]).toContain(keyword)
  expect(colourCode([query.repeat(3)], 'guests.q')[0]).toContain(keyword)
  expect(colourCode([query], 'guests.json')[0]).not.toContain(keyword)
})
