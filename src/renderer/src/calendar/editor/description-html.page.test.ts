/*
 * Runs small HTML samples through the description editor's copier and through htmlToPlain, and
 * compares the exact strings. The first table has one rule per row, named in the test title; the
 * tests after it cover the plain text fallback and the readable text.
 */
import { expect, test } from 'vitest'
import { htmlToPlain } from '#renderer/core/html/html-to-plain.ts'
import { calendarDescriptionEditorHtml } from './description-html.ts'

/**
 * No row expects the word "plain", so a wrong fallback to the plain description would fail.
 */
const forEditor = (html: string): string => calendarDescriptionEditorHtml('plain', html, 'html')

// The order of styles in an expected string is the order in which the copier sets them, not that
// of the sample: text-decoration comes before font-size.
test.each<[rule: string, html: string, expected: string]>([
  [
    'a web link stays',
    '<a href=" HTTPS://x.example " title="x" onclick="y()">A</a>',
    '<a href="HTTPS://x.example">A</a>',
  ],
  ['a mail link stays', '<a href="mailto:a@x.example">A</a>', '<a href="mailto:a@x.example">A</a>'],
  [
    'any other link goes',
    '<a href="java&#10;script:alert(1)">A</a><a href="data:,x">B</a>',
    '<a>A</a><a>B</a>',
  ],
  [
    'an unknown element is only its text',
    '<p>a<mark-up style="font-weight:bold"><b>b</b></mark-up></p>',
    '<p>a<b>b</b></p>',
  ],
  [
    'what is no text goes with all that it holds',
    'a<script>b</script><style>c</style><iframe src="//x.example">d</iframe><svg><text>e</text></svg><!-- f --><img src="//x.example/g">',
    'a',
  ],
  ['lines that only the text ends stay apart', '<b>a</b>\nb', '<b>a</b><br>b'],
  ['a picture cannot take the place of a function', '<img name="createElement"><b>a</b>', '<b>a</b>'],
  ['a form cannot hide its text', '<form>a<input name="childNodes"><b>b</b></form>', 'a<b>b</b>'],
  [
    'sizes of a font are 1 to 7',
    '<font size="3" color="red">a</font><font size="8">b</font>',
    '<font size="3">a</font><font>b</font>',
  ],
  [
    'plain formatting stays',
    '<span style="font-weight:700;font-style:oblique;color:red;font-size:14px;text-decoration:underline overline">a</span>',
    '<span style="font-weight: bold; font-style: italic; text-decoration: underline; font-size: 14px;">a</span>',
  ],
  [
    'sizes that depend on others go',
    '<span style="font-size:1.5em">a</span><span style="font-size:0px">b</span>',
    '<span>a</span><span>b</span>',
  ],
  [
    'only a paragraph is aligned',
    '<p style="text-align:center;margin:9px">a</p><b style="text-align:center">b</b>',
    '<p style="text-align: center;">a</p><b>b</b>',
  ],
])('in the description of an event %s', (_, html, expected) => {
  expect(forEditor(html)).toBe(expected)
})

test('a description without formatting is shown as plain text', () => {
  // The type "text" wins although HTML is present, so the angle brackets of the description are
  // escaped and shown.
  expect(calendarDescriptionEditorHtml('a <b>\nc', '<b>x</b>', 'text')).toBe('a &lt;b&gt;<br>c')
  // HTML of only white space counts as missing.
  expect(calendarDescriptionEditorHtml('a', ' ')).toBe('a')
})

// Rows cover tags in capitals or with a space before the closing bracket, and empty paragraphs,
// which shrink to one blank line.
test.each([
  ['a<br>b</p>c', 'a\nb\nc'],
  ['<p>a</p><p></p><p></p><p></p><BLOCKQUOTE>b &nbsp;</BLOCKQUOTE >c', 'a\n\nb\nc'],
  ['a<script>b</script><style>c</style> d&amp;e ', 'a d&e'],
  ['<img name=body>a<img name=body>', 'a'],
  ['', ''],
])('the readable text of %j is %j', (html, text) => {
  expect(htmlToPlain(html)).toBe(text)
})
