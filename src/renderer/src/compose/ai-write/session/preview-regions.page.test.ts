/*
 * Tests how an answer is fitted into a line of text, which bodies count as equal, and how the
 * nodes of an editor are matched to the segments of a draft. Most cases are table rows of input
 * HTML and expected output, parsed into elements that are not attached to the page. The last table
 * turns each region into one string, so that a single comparison covers its id, node count, HTML
 * and change flag.
 */
import { expect, test } from 'vitest'
import type { AppliedDraft } from '../panel-state.ts'
import { aiWriteBodyTextKey } from './clean-body.ts'
import { flattenBlocksForInline, flattenGeneratedForInlineFlow } from './inline-flow.ts'
import { resolvePreviewRegions } from './preview-regions.ts'

test.for([
  ['<p>a</p><p><br></p><p></p><p>b</p>', 'a<br><br>b'],
  ['<p><br></p> <div>a<br>b</div>\n', 'a<br>b'],
  ['<p>a</p> <p>b</p>', 'a<br> <br>b'],
  ['1 &lt; 2<ul><li>a</li></ul><!-- -->', '1 &lt; 2<br><ul><li>a</li></ul>'],
  ['see <b>it</b> now<p>b</p>', 'see <b>it</b> now<br>b'],
  ['a<br>b', 'a<br>b'],
  ['<p> </p>', ''],
] as const)('paragraphs become lines: %s', ([html, expected]) => {
  expect(flattenBlocksForInline(html)).toBe(expected)
})

const parse = (html: string): HTMLElement => Object.assign(document.createElement('div'), { innerHTML: html })

test.for([
  // The bar stands for the answer, right behind the text that it replaces.
  ['<p>a</p>|<p>b</p>', '<p>x</p><p>y</p>'],
  ['a|<p>b</p>', 'x<br>y'],
  ['<br>|b', 'x<br>y'],
  ['a<u>c<br></u>|b', 'x<br>y<br>'],
  ['a<u><br>c</u>|b', '<br>x<br>y'],
] as const)(
  'an answer in a line keeps it one line, and gives back the breaks that it took: %s',
  ([html, expected]) => {
    const body = parse(html.replace('|', '<div id="new"><p>x</p><p>y</p></div>'))
    const generated = body.querySelector('#new')
    // The `u` plays the part of the replaced text. Rows without one pass null.
    flattenGeneratedForInlineFlow(generated, body.querySelector('u'))
    expect(generated?.innerHTML).toBe(expected)
  },
)

test('two bodies that read the same have one key', () => {
  // The style rules add nothing, the paragraph border and the two spaces each count as one space,
  // and the end of the bold text adds none.
  expect(aiWriteBodyTextKey('<style>p{}</style><p>a</p><p>b  <b>c</b>d</p>')).toBe('a b cd')
  expect(aiWriteBodyTextKey('a<br>b cd')).toBe('a b cd')
})

const HALVES = '<p data-ai-edit-split-before="true">a</p><p data-ai-edit-split-after="true">b</p>'

// A string such as "u:1::true" reads as id, node count, proposed HTML and change flag. A leading
// colon means that the segments did not fit and one region covers the whole body.
test.for([
  ['paragraphs of one segment', '<p>a</p>b', { s: '<p>a</p>b' }, { s: 'c' }, ['s:2:c:true']],
  [
    'a changed, an empty and a removed one',
    '<p>a</p><p>b</p>',
    { s: '<p>a</p>', t: '', u: '<p>b</p>' },
    { s: '<p>c</p>', t: '' },
    ['s:1:<p>c</p>:true', 't:0::false', 'u:1::true'],
  ],
  ['a divided paragraph', HALVES, { s: '<p>ab</p>' }, { s: '<p>ab</p>' }, ['s:2:<p>ab</p>:false']],
  [
    'halves with something between',
    HALVES.replace('</p>', '</p><i></i>'),
    { s: '<p>ab</p>' },
    {},
    [':3:all:true'],
  ],
  ['a text that was edited since', '<p>ab</p>', { s: '<p>a</p>' }, { s: 'c' }, [':1:all:true']],
  ['a border inside a paragraph', '<p>ab</p>', { s: '<p>a', t: 'b</p>' }, {}, [':1:all:true']],
  ['a new segment', '<p>a</p>', { s: '<p>a</p>' }, { s: 'b', t: 'c' }, [':1:all:true']],
] as const)('a proposal finds the nodes that it changes: %s', ([, html, before, after, expected]) => {
  const editor = parse(`<div data-ai-edit-anchor="true"></div>${html}`)
  const toSegments = (segments: object) => Object.entries(segments).map(([id, text]) => ({ id, html: text }))
  const base = {
    ...{ revision: '', selections: {}, anchors: {}, subject: '', to: [], cc: [], bcc: [] },
    bodyHtml: Object.values(before).join(''),
    segments: toSegments(before),
  }
  // The body is a word that no segment holds, so it shows up just when the whole body is the
  // region.
  const applied: AppliedDraft = {
    ...{ subject: '', to: [], cc: [], bcc: [], strippedReEmissionBytes: 0 },
    changed: { body: true, subject: false, recipients: false },
    bodyHtml: 'all',
    segments: toSegments(after),
  }
  const regions = resolvePreviewRegions(editor, base, applied, editor.children[0] as Element)
  expect(
    regions.map(region => [region.segmentId, region.nodes.length, region.html, region.changed].join(':')),
  ).toEqual(expected)
  // Neighbouring regions must meet. Where the second has no nodes, both point to the same node
  // behind them.
  const [first, second] = regions
  if (second) expect(first?.nextSibling).toBe(second.nodes[0] ?? second.nextSibling)
})
