/*
 * Pins which parts of the markup the two text passes change, and that everything around them stays
 * character for character.
 */
import { expect, test } from 'vitest'
import { rewritePtToPx, scrubHtml } from './scrub-html.ts'

// In the fifth case a space must replace the handler, or "o" and "nclick" would join into
// "onclick". A script that is never closed stays.
test.each([
  ['a<SCRIPTx>b</script >c<iframe src=x>d</iframe>e<script>f', 'ace<script>f'],
  [`<p onclick="a>b" id=x ONLOAD = 'c' onblur=d>`, '<p id=x>'],
  ['<svg/onload=a>', '<svg>'],
  ['<a href="x"onclick="a">', '<a href="x">'],
  ['<a o onx=""nclick=a>', '<a o nclick=a>'],
  ['<img src=x onerror=a ', '<img src=x '],
  ['<a href=" JavaScript:a()">', '<a href="blocked:a()">'],
  [
    `<form action='vbscript:a'><embed src="data:text/html;base64,AA">`,
    `<form action='blocked:a'><embed src="blocked:base64,AA">`,
  ],
])('%s is scrubbed', (html, scrubbed) => expect(scrubHtml(html)).toBe(scrubbed))

// Each start holds a quote, bracket or open element that could hide the tag after it.
test.each([
  `<p title=it's>`,
  '<!-- <a title=" -->',
  '<!--><b title="-->">',
  '<style><a title="</style>',
  '<?x <a title=">',
  `</p a="<b c='">`,
  '<svg><style>',
])('finds an event handler after %s', start => {
  expect(scrubHtml(`${start}<img onerror=a>`)).toBe(`${start}<img>`)
})

test.each([
  '<p>set one = 2 and href="javascript:a"</p>',
  '<a href="https://x.example/online=1" title="x onclick=y">text</a>',
  '<img src="data:image/png;base64,AA">',
])('%s stays', html => expect(scrubHtml(html)).toBe(html))

test('points become pixels in styles only', () => {
  // The class name, the file name, the title and the text also hold points, but must stay. 10pt
  // gives 10 * 4 / 3, rounded to 13.333px.
  const html = (a: string, b: string) =>
    `<style>.a12pt { margin: ${a}; background: url(/9pt.png) }</style><p title="9pt" style='font-size:${b}'>12pt</p>`
  expect(rewritePtToPx(html('-.75pt 12PT', '10pt'))).toBe(html('-1px 16px', '13.333px'))
})
