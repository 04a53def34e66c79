/*
 * Checks how descriptions become plain lines, and when the formatted version is worth keeping. The
 * table pairs a source with its expected text, including angle brackets that are no tags and must
 * survive.
 */
import { expect, test } from 'vitest'
import { parseDescriptionHtml, stripHtmlDescription } from './description-text.ts'

test.each([
  ['one<br>two<BR/>three', 'one\ntwo\nthree'],
  ['one<br><br class="x"><br />two', 'one\n\ntwo'],
  ['<p>one</p><p>two</p>', 'one\ntwo'],
  ['<p>one</p><br><p>two</p>', 'one\n\ntwo'],
  ['<ul>\n  <li>one</li>\n  <li>two</li>\n</ul>', 'one\ntwo'],
  ['one\r\n\r\n\r\ntwo\rthree', 'one\n\ntwo\nthree'],
  ['<div>one</div><div>&nbsp;</div><div>two</div>', 'one\n\ntwo'],
  ['  <b>one</b>  <brand>two</brand> \t three ', 'one two three'],
  ['if a <> b, c < d', 'if a <> b, c < d'],
  ['a < 5, b > 2, <anna@nordkai.example>', 'a < 5, b > 2, <anna@nordkai.example>'],
  ['Join now<https://teams.example/l/1>', 'Join now<https://teams.example/l/1>'],
  ['<o:p>one</o:p><!-- x --> two<?xml x?>', 'one two'],
  [
    '<html><head><STYLE type="text/css"><!-- P {margin:0} --></STYLE><title>Invitation</title></head><p>one</p><style>two',
    'one\ntwo',
  ],
  [
    '&#65;&amp;&lt;b&gt; it&#x27;s &AMP;lt; &unknown; &constructor;',
    "A&<b> it's &lt; &unknown; &constructor;",
  ],
  ['&#99999999;', '&#99999999;'],
  ['<p> </p><br>&nbsp;', undefined],
  ['', undefined],
  [undefined, undefined],
])('the description %j shows as %j', (source, text) => {
  expect(stripHtmlDescription(source)).toBe(text)
})

test('a long description with many unclosed tags is read quickly', () => {
  // No tag is ever closed here, so everything counts as text and only the blank at the end goes.
  const hostile = '<br <p '.repeat(100_000)
  expect(stripHtmlDescription(hostile)).toBe(hostile.trim())
  // These tags are closed but their elements are not, so just the tags vanish and nothing is left.
  expect(stripHtmlDescription('<style>'.repeat(100_000))).toBeUndefined()
})

test('a formatted description is used only if it shows more than the tags of the plain one', () => {
  const html = '<p>Bring <b>boots</b></p>'
  // Decoded, this shows the very tags of the Outlook text, "<div>Bring <b>boots</b></div>", as
  // readable characters.
  const escaped = '<html><body>&lt;div&gt;Bring &lt;b&gt;boots&lt;/b&gt;&lt;/div&gt;</body></html>'
  const outlookText = ' <div>Bring <b>boots</b></div> '
  expect(parseDescriptionHtml({ html, contentType: 'html', outlookText })).toBe(html)
  expect(parseDescriptionHtml({ html, contentType: 'text' })).toBeUndefined()
  expect(parseDescriptionHtml({ html: escaped, contentType: 'html', outlookText })).toBeUndefined()
  expect(parseDescriptionHtml({ html: escaped, contentType: 'html' })).toBe(escaped)
  // The same pair is kept when the content type is unknown, because the two texts are compared
  // only for "html".
  expect(parseDescriptionHtml({ html: escaped, contentType: undefined, outlookText })).toBe(escaped)
})
