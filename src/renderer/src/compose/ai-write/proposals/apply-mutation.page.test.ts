/*
 * Runs applyMutation on drafts given as HTML strings and checks the new body, the flags for what
 * changed and the refusals. Each case goes through apply, which takes a snapshot of the draft,
 * builds a proposal on that snapshot's revision and passes the global document along for
 * selections. Bodies are compared as exact strings, so source that a browser would write otherwise
 * has to come back untouched around the change.
 */
import { expect, test } from 'vitest'
import type { DraftOperation } from '#shared/types/ai-write.ts'
import { applyMutation } from './apply-mutation.ts'
import { CONTRACT_VERSION } from './contract.ts'
import { buildEditorSnapshot, type SnapshotInput } from './editor-snapshot.ts'

const SIGNATURE = '<div id="vedovud-signature"><b>Ada</b></div>'
/**
 * The id matters: a quote repeated in a new text is cut out only when its marker is an id, not
 * when it is a class.
 */
const QUOTE =
  '<div id="vedovud-reference-message-container">On Monday Ben wrote:<blockquote>Old</blockquote></div>'
const DRAFT = `<p>Hi 👋 Ben</p>${SIGNATURE}${QUOTE}`

/**
 * Gives the new state, or the array of rejections, so a test can tell them apart by Array.isArray.
 * The revision comes from the snapshot just built and so matches it.
 */
const apply = (
  bodyHtml: string,
  operations: readonly DraftOperation[],
  change: Partial<SnapshotInput> = {},
  scrub?: (html: string) => string,
) => {
  const { snapshot } = buildEditorSnapshot({
    ...{ bodyHtml, subject: 'Lunch', to: ['ben@x.example'], cc: [], bcc: [], textBeforeCursor: null },
    ...change,
  })
  const mutation = {
    contract_version: CONTRACT_VERSION,
    request_id: '',
    base_revision: snapshot.revision,
    summary: '',
  }
  // Passing undefined selects the default list of all operations, and a missing scrub becomes the
  // function that returns its input.
  const result = applyMutation({ ...mutation, operations }, snapshot, undefined, document, scrub)
  return result.ok ? result.state : result.rejections
}

/**
 * The default target rewrites the first authored segment and drops the other authored ones. Any
 * other id changes that one segment.
 */
const replace = (html: string, target_id = 'body'): DraftOperation => ({
  type: 'replace_body',
  target_id,
  html,
})

// The last column is a difference in string length, so it counts UTF-16 units. Where both are
// repeated, the signature, the quote and the line break behind them go, hence the + 1. The
// signature amid the user's words strips nothing: its mark is in an authored segment too, so no
// signature marker is left to filter by.
test.for<[name: string, before: string, html: string, after: string, strippedLength: number]>([
  ['a draft without either', '<p>a</p>', '<p>b</p>', '<p>b</p>', 0],
  ['a new text alone', DRAFT, '<p>b</p>', `<p>b</p>${SIGNATURE}${QUOTE}`, 0],
  [
    'a new text that repeats both',
    DRAFT,
    `<p>b</p>${SIGNATURE}${QUOTE}\n`,
    `<p>b</p>${SIGNATURE}${QUOTE}`,
    SIGNATURE.length + QUOTE.length + 1,
  ],
  [
    'a signature in the middle of the user’s words, which the new text brings along',
    `<div>a${SIGNATURE}</div>${SIGNATURE}`,
    `<div>b${SIGNATURE}</div>`,
    `<div>b${SIGNATURE}</div>${SIGNATURE}`,
    0,
  ],
  [
    'a quote that only looks like the draft’s',
    `<p>a</p><blockquote type="cite">Old</blockquote>`,
    `<p>b</p><blockquote type="cite">Mine</blockquote>`,
    `<p>b</p><blockquote type="cite">Mine</blockquote><blockquote type="cite">Old</blockquote>`,
    0,
  ],
  [
    'a repeated quote with new words below, which would go with it',
    '<p>a</p><div class="gmail_quote" id="q">Old</div>',
    '<p>b</p><div class="gmail_quote" id="q">Old</div>PS',
    '<p>b</p><div class="gmail_quote" id="q">Old</div>PS<div class="gmail_quote" id="q">Old</div>',
    0,
  ],
  [
    'words below the quote, which go',
    '<p>a</p><div class="gmail_quote">Old</div><p>c</p>',
    '<p>b</p>',
    '<p>b</p><div class="gmail_quote">Old</div>',
    0,
  ],
])('quote and signature outlive a new body, once each: %s', ([, before, html, after, strippedLength]) => {
  expect(apply(before, [replace(html)])).toMatchObject({
    bodyHtml: after,
    strippedReEmissionBytes: strippedLength,
    changed: { body: true, subject: false, recipients: false },
  })
})

test('several changes are made at once, and what none names stays equal to the letter', () => {
  // Upper-case tags, an unquoted attribute and unclosed elements would all change if the body were
  // parsed and written again.
  const source = `<P class=x>Hi 👋 Ben</P>${SIGNATURE}<div class="gmail_quote">Old &amp; <b>odd</div><p>Below`
  // The operations run in this order, each on the segments the one before it left. The caret is at
  // offset 15 in code points, just behind the emoji, which is index 16 in the string. Used as an
  // index, 15 would split the emoji in two.
  const operations: readonly DraftOperation[] = [
    { type: 'insert_at_anchor', target_id: 'caret', html: ' dear' },
    replace('<p>End</p>', 'text-below'),
    { type: 'set_subject', subject: 'Dinner' },
    { type: 'set_recipients', to: [], cc: ['eve@x.example'], bcc: [] },
  ]
  // The expected body is cut from the source itself, so a change anywhere else fails the test.
  expect(apply(source, operations, { textBeforeCursor: 'Hi 👋' })).toMatchObject({
    bodyHtml: source.replace('👋', '👋 dear').replace('<p>Below', '<p>End</p>'),
    ...{ subject: 'Dinner', to: [], cc: ['eve@x.example'] },
    changed: { body: true, subject: true, recipients: true },
  })
})

test('a repeated signature is recognised before its marks are scrubbed', () => {
  // Takes away the id that marks the signature. Run before the copy filter, it would leave the
  // repeated signature unrecognised, and the body would hold two. The signature that stays keeps
  // its id, because only the proposed HTML is scrubbed.
  const scrub = (html: string) => html.replace(/ (id|onclick)="[^"]*"/g, '')
  const html = `<p onclick="run()">b</p>${SIGNATURE}`
  expect(apply(DRAFT, [replace(html)], {}, scrub)).toMatchObject({ bodyHtml: `<p>b</p>${SIGNATURE}${QUOTE}` })
})

/**
 * One refused selection ends the whole proposal, so the list has a single entry and no state comes
 * back.
 */
const DEFORMED = [
  { code: 'malformed_proposal', detail: 'Selection replacement produces invalid HTML structure' },
]
/**
 * Expected when the text alone fits two places, or when the offsets lie inside a tag.
 */
const STALE = [{ code: 'stale_revision', detail: 'Selection position is stale or ambiguous' }]

/** Brackets mark the selection. Without them it is the word "two", wherever that is. */
test.for<[name: string, source: string, html: string, after: unknown]>([
  ['a word behind an emoji', '<p>👋 one [two]</p>', '<b>2</b>', '<p>👋 one <b>2</b></p>'],
  ['a word that is there twice', '<p>two [two]</p>', '2', '<p>two 2</p>'],
  ['a word that is there twice, at no known place', '<p>two two</p>', '2', STALE],
  [
    'the end of a paragraph and the start of the next',
    '<p>one [two</p>\n<p>three] four</p>',
    '2',
    '<p>one 2 four</p>',
  ],
  [
    'the same in paragraphs that differ',
    '<p>one [two</p><div>three] four</div>',
    '2',
    '<p>one </p>2<div> four</div>',
  ],
  [
    'whole paragraphs',
    '<p>one</p>[<p>two</p>]<p>three</p>',
    '<p>2</p><p>3</p>',
    '<p>one</p><p>2</p><p>3</p><p>three</p>',
  ],
  ['source that a browser would write otherwise', '<P CLASS=x>one [two]</P>', '2', '<P CLASS=x>one 2</P>'],
  ['a paragraph inside a line', '<p>one [two] three</p>', '<p>2</p>', DEFORMED],
  ['paragraphs of such source that differ', '<P>one [two</P><div>three] four</div>', '2', DEFORMED],
  [
    'a quoted paragraph and the next one',
    '<blockquote><p>one [two</p></blockquote><p>three] four</p>',
    '2',
    '<blockquote><p>one </p></blockquote>2<p> four</p>',
  ],
  ['a word inside a tag', '<p title="[two]">one</p>', '2', STALE],
])('a selection gives way to the new text: %s', ([, source, html, after]) => {
  const bodyHtml = source.replace(/[[\]]/g, '')
  // Spreading counts code points, so an emoji is one step. In the first case the brackets are at 9
  // and 13, and the selection is 9 to 12, because the opening bracket is gone from the body.
  // Without brackets both values are -1.
  const [start = 0, end = 0] = ['[', ']'].map(bracket => [...source].indexOf(bracket))
  // Without offsets the place has to be found from the text. With them, the text is cut from the
  // source and includes the tags between two paragraphs.
  const place =
    start < 0
      ? { selectionText: 'two' }
      : {
          ...{ selectionStart: start, selectionEnd: end - 1 },
          selectionText: [...bodyHtml].slice(start, end - 1).join(''),
        }
  const result = apply(bodyHtml, [{ type: 'replace_selection', target_id: 'selection', html }], place)
  // A state without a body would give false, which equals no expected value.
  expect(Array.isArray(result) ? result : 'bodyHtml' in result && result.bodyHtml).toEqual(after)
})
