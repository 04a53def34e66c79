/*
 * Runs the colour scrubber on small pieces of HTML and compares the markup that is left and both
 * counts. The first table holds colours that must go, the second holds markup that must come back
 * unchanged with both counts at zero.
 */
import { expect, test } from 'vitest'
import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { sanitizePastedColors } from './color-scrub.ts'

const scrub = (html: string) => {
  const root = parseCanonicalInert(html)
  const { colorsStripped, backgroundsStripped } = sanitizePastedColors(root)
  return [root.innerHTML, colorsStripped, backgroundsStripped]
}

// A row is the input, the markup left, then the text and background counts. The counts are of
// elements: the transparent style and the white `bgcolor` of one paragraph add 1 together. The
// input named "style" hides the `style` property of its form, which must be cleaned all the same.
test.for([
  ['<p style="color:#222;caret-color:black;background:white">a</p>', '<p>a</p>', 1, 1],
  ['<p style="color:windowtext;margin:0">a</p>', '<p style="margin: 0px;">a</p>', 1, 0],
  [
    '<p style="color:red;background-color:transparent" bgcolor="FFFFFF">a</p>',
    '<p style="color: red;">a</p>',
    0,
    1,
  ],
  ['<font color="#000"><b style=" ">a</b></font>', '<font><b>a</b></font>', 1, 0],
  ['<p style="color:rgb(195, 194, 200);background-color:rgb(31, 31, 31)">a</p>', '<p>a</p>', 1, 1],
  ['<form style="color:black"><input name="style"></form>', '<form><input name="style"></form>', 1, 0],
] as const)('default ink and plain paper go: %s', ([html, ...scrubbed]) => {
  expect(scrub(html)).toEqual(scrubbed)
})

// Yellow paint protects the whole subtree, even the white background inside it. The grey `#888`
// stays because its channels are 136, above the limit of 68 (0x44).
test.for([
  '<p style="color:black;background:yellow"><b><i style="color:black;background:white">a</i></b></p>',
  '<p style="color:black;background:white url(a.png)">a</p>',
  '<p style="color:black;background:linear-gradient(red, blue)">a</p>',
  '<p style="color:black" background="a.png">a</p>',
  '<p style="color:black" bgcolor="ffcc00">a</p>',
  '<p style="color:white;background:#1f1f1f">a</p>',
  '<p style="color:navy"><i style="color:#888">a</i><i style="color:transparent">b</i></p>',
  '<font color="rgb(,,)" bgcolor="rgb(,,)">a</font><math><mi>x</mi></math>',
])('chosen colours stay: %s', html => {
  expect(scrub(html)).toEqual([html, 0, 0])
})
