/*
 * Checks that a body's HTML source is cut around its quote without losing a character. Each row
 * holds the three expected slices, which are joined into one source, split again and compared with
 * the row, along with the kind and marker of the quote.
 */
import { expect, test } from 'vitest'
import { splitQuotedTail } from './quote-split.ts'

/**
 * Only the opening tag, so a row has to close it itself. A quote of this kind runs to the end of
 * the source, even past its closing tag.
 */
const OWN_TOP = '<div id="vedovud-reference-message-container">'

test.for([
  ['nothing quoted', '<p>Hi</p>', '', '', 'none', ''],
  [
    'our own quote goes on to the end',
    '<p>Hi</p>',
    `${OWN_TOP}<p>Old</p></div><p>More</p>`,
    '',
    'own_top',
    'id:vedovud-reference-message-container',
  ],
  [
    'text below a foreign container',
    'Hi <br>',
    '<DIV class="x gmail_quote"><div>Old</div><br></DIV>',
    '<p>Mine</p>',
    'foreign_container',
    'div.x.gmail_quote',
  ],
  [
    'a cited block that is never closed',
    '<p>Hi</p>',
    '<blockquote TYPE=cite>Old<p>Older</p>',
    '',
    'foreign_container',
    'blockquote',
  ],
  [
    'a separator with nothing before it takes its wrappers along',
    'Hi',
    '<div> <span><hr class="a gmail_quote_separator"></span></div>Old',
    '',
    'own_top',
    'hr.a.gmail_quote_separator',
  ],
  [
    'one with a text before it does not count',
    '<div>Hi<hr data-marker="__DIVIDER__"></div>',
    '',
    '',
    'none',
    '',
  ],
  [
    'nor does one behind a comment',
    '<div><!-- > --><hr data-marker="__DIVIDER__"></div>',
    '',
    '',
    'none',
    '',
  ],
  [
    'a closed element is forgotten',
    '<div><b>Hi</b></div>',
    '<div><div id="divRplyFwdMsg">Old</div></div>',
    '',
    'foreign_separator',
    'id:divRplyFwdMsg',
  ],
  [
    'a tag in a value, in a style and in a comment is none',
    `<p title='<hr id="appendonsend">'>1 < 2</p><style>a{}<hr id="appendonsend"></style><!--<hr id="appendonsend">--><p>Hi</p>`,
    '',
    '',
    'none',
    '',
  ],
] as const)('%s', ([, authoredHtml, quotedHtml, trailingHtml, kind, marker]) => {
  const html = authoredHtml + quotedHtml + trailingHtml
  // Without a quote the start is the source's length, which is the authored length too. For 'Hi
  // <br>' before a quote it is 7. A row with only whitespace below its quote would fail here,
  // since the splitter trims that slice before it decides on quoteIsTrailingElement.
  expect(splitQuotedTail(html)).toEqual({
    ...{ authoredHtml, quotedHtml, trailingHtml, kind, marker },
    quoteIsTrailingElement: quotedHtml !== '' && trailingHtml === '',
    quoteStart: authoredHtml.length,
  })
})
