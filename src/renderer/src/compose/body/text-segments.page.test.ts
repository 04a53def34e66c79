/*
 * Turns message bodies into segments and compares their texts and ids with the lines a reader
 * would see. A table covers blocks, unseen elements and several forms of quotes. A last test
 * covers the numbering, the subject, blank drafts and pictures that must not load.
 */
import { expect, test } from 'vitest'
import { extractComposeTranslateSegments } from './text-segments.ts'

const OWN_QUOTE = '<div id="vedovud-reference-message-container"><p>Asked</p></div>'

// The third entry lists the user's lines, the fourth the quoted ones, none by default. A quote
// inside another is no root of its own, so "2" appears once, after "1". The input named
// "childNodes" hides that property of its form, so the walk must not read it from the element
// directly.
test.for<[name: string, bodyHtml: string, lines: readonly string[], quoted?: readonly string[]]>([
  [
    'blocks and breaks',
    'One <b>and</b><br>two<p>three</p>four<ul><li>five</li></ul>',
    ['One and', 'two', 'three', 'four', 'five'],
  ],
  ['folded and empty lines', '<p> a\n&nbsp; b </p><p>&nbsp;</p><p>\u200b<br></p>', ['a b']],
  ['cells', '<table><tr><td>a</td><td>b</td></tr></table>', ['a', 'b']],
  ['what nobody sees', '<style>p {}</style><script>x()</script><img alt="x" src="x"><p>seen</p>', ['seen']],
  ['a reply', `<p>Yes</p>${OWN_QUOTE}`, ['Yes'], ['Asked']],
  ['only a quote', OWN_QUOTE, [], ['Asked']],
  ['an answer below the quote', `${OWN_QUOTE}<p>Yes</p>`, ['Yes'], ['Asked']],
  [
    'a reply that was begun in a program without an element round its quote',
    '<p>Yes</p><div><div id="appendonsend"></div><hr></div><div id="divRplyFwdMsg">From: Ada</div><p>Asked</p>',
    ['Yes'],
    ['From: Ada', 'Asked'],
  ],
  [
    'a quote below a mere line',
    '<p>Yes</p><hr class="gmail_quote_separator"><p>Asked</p>',
    ['Yes'],
    ['Asked'],
  ],
  [
    'quotes of other programs, with an answer between them',
    'a<blockquote type="cite">1<div class="gmail_quote">2</div></blockquote>b<div class="gmail_quote">3</div>',
    ['a', 'b'],
    ['1', '2', '3'],
  ],
  [
    'fields that hide members of their form',
    '<form><input name="childNodes">a<input name="localName"></form>',
    ['a'],
  ],
])('a message becomes the lines that are seen: %s', ([, bodyHtml, lines, quoted = []]) => {
  // Each body is read both ways, which shows that quoted lines never slip into the user's own.
  const textsOf = (includeQuoted: boolean) =>
    extractComposeTranslateSegments({ bodyHtml, includeQuoted }).map(({ text }) => text)
  expect(textsOf(false)).toEqual(lines)
  // Quoted lines come last even where the answer stands below the quote.
  expect(textsOf(true)).toEqual([...lines, ...quoted])
})

test('each line has its own id, and loads none of its pictures', async () => {
  const draft = {
    subject: ' Re:  Panel ',
    bodyHtml: `<p>a</p><p>a</p><img src="x:" onerror="window.hasRun = true">${OWN_QUOTE}${OWN_QUOTE}`,
    includeQuoted: true,
  }
  // Equal lines stay apart by their index, which starts again at 0 for the quoted kind.
  expect(extractComposeTranslateSegments(draft).map(({ id, text }) => `${id} ${text}`)).toEqual([
    'seg-subject Re: Panel',
    'seg-b0 a',
    'seg-b1 a',
    'seg-q0 Asked',
    'seg-q1 Asked',
  ])
  expect(extractComposeTranslateSegments({ subject: ' ', bodyHtml: ' ' })).toEqual([])
  // A picture reports its error only after parsing, so the check waits for a frame.
  await new Promise(resolve => requestAnimationFrame(resolve))
  expect(Reflect.get(window, 'hasRun')).toBeUndefined()
})
