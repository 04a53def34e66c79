/*
 * Runs buildEditorSnapshot on one small body and compares the segments, caret and selection it
 * returns with slices of the HTML source. Each test changes only the inputs it needs through
 * `build`, whose defaults have no caret and no selection. Offsets are checked by cutting the
 * segment at them in code points, so a wrong unit of counting shows up as wrong text.
 */
import { expect, test } from 'vitest'
import { targetIdsByKind, toRequestExtras } from './contract.ts'
import { buildEditorSnapshot, type SnapshotInput } from './editor-snapshot.ts'

const SIGNATURE = '<div id="vedovud-signature">Ada</div>'
const QUOTE = '<div class="gmail_quote">Old &amp; gone</div>'
/**
 * The emoji is one code point but two UTF-16 units, and `&amp;` is one visible character but five
 * in the source, so offsets after them differ by way of counting. The signature occurs twice to
 * force numbered ids and an ambiguous search.
 */
const BODY = `<p>Hi 👋 Ida &amp; Ben</p>${SIGNATURE}${QUOTE}<p>Below</p>${SIGNATURE}<p>PS</p>`

const build = (change: Partial<SnapshotInput> = {}) =>
  buildEditorSnapshot({
    ...{ bodyHtml: BODY, subject: 'Lunch', to: [], cc: [], bcc: [], textBeforeCursor: null },
    ...change,
  })

/** Counts code points, as the server does. */
const sliceCodePoints = (text: string, start?: number, end?: number) => [...text].slice(start, end).join('')

test('a body is cut into its parts, which together are the body', () => {
  const { segments, snapshot } = build()
  expect(segments.map(({ id, html }) => [id, html])).toEqual([
    ['text', '<p>Hi 👋 Ida &amp; Ben</p>'],
    ['signature', SIGNATURE],
    ['quote', QUOTE],
    ['text-below', '<p>Below</p>'],
    ['signature-2', SIGNATURE],
    ['text-below-2', '<p>PS</p>'],
  ])
  expect(segments.map(({ html }) => html).join('')).toBe(BODY)
  expect([...targetIdsByKind(snapshot).replace_body]).toEqual([
    ...['body', 'text', 'signature', 'text-below', 'signature-2', 'text-below-2'],
  ])
  // An empty text segment is dropped only when its part already has one, so an empty body still
  // yields a place to write.
  expect(build({ bodyHtml: '' }).segments).toMatchObject([{ id: 'text', html: '' }])
})

test.for([
  ['behind an emoji', 'Hi 👋', ['text', '<p>Hi 👋']],
  ['behind a character that the source writes as a name', 'Hi 👋 Ida &', ['text', '<p>Hi 👋 Ida &amp;']],
  ['at the very start', '', ['text', '']],
  ['on the border of two parts', 'Hi 👋 Ida & BenAda', ['signature', '<div id="vedovud-signature">Ada']],
  [
    'in the quote, where nothing may be written',
    'Hi 👋 Ida & BenAdaOld',
    ['text', '<p>Hi 👋 Ida &amp; Ben</p>'],
  ],
] as const)('the caret is a place in the source: %s', ([, textBeforeCursor, expected]) => {
  const { anchors, segments } = build({ textBeforeCursor })
  const [{ segment_id = '', offset = 0 } = {}] = anchors
  const { html = '' } = segments.find(({ id }) => id === segment_id) ?? {}
  expect([segment_id, sliceCodePoints(html, 0, offset)]).toEqual(expected)
})

test('a selection names its part of the text, or else its place in the whole body', () => {
  const select = (text: string) => {
    // `indexOf` counts UTF-16 units, so the slice before the match is counted again: "Ida" is at
    // index 9 but at code point 8.
    const start = [...BODY.slice(0, BODY.indexOf(text))].length
    return build({ selectionText: text, selectionStart: start, selectionEnd: start + [...text].length })
  }
  const { selections } = select('Ida &amp; Ben')
  expect(selections).toMatchObject([{ id: 'selection', segment_id: 'text', text: 'Ida &amp; Ben' }])
  expect(sliceCodePoints('<p>Hi 👋 Ida &amp; Ben</p>', selections[0]?.start, selections[0]?.end)).toBe(
    'Ida &amp; Ben',
  )

  // This range starts in the text and ends in the signature; no single segment holds it, so it
  // becomes a highlight.
  const across = select(`Ben</p>${SIGNATURE}`)
  expect([across.selections, across.snapshot.highlight?.text]).toEqual([[], `Ben</p>${SIGNATURE}`])
  expect(select('gone').selections).toEqual([])

  // Without a position the caret decides among equal texts.
  expect(build({ selectionText: 'Ada' }).selections).toMatchObject([{ segment_id: 'signature' }])
  expect(
    build({ selectionText: 'Ada', textBeforeCursor: 'Hi 👋 Ida & BenAdaOld & goneBelowA' }).selections,
  ).toMatchObject([{ segment_id: 'signature-2' }])
  expect(build({ selectionText: 'gone' }).selections).toEqual([])

  // "Hi" is at 3 to 5. From 4 to 6 the source reads "i ", an empty range is refused, and 4000 lies
  // past the end.
  const place = { selectionText: 'Hi', selectionStart: 4 }
  expect(() => build({ ...place, selectionEnd: 6 })).toThrow('no longer matches the editor')
  expect(() => build({ ...place, selectionEnd: 4 })).toThrow('position invalid')
  expect(() => build({ ...place, selectionEnd: 4000 })).toThrow('position invalid')
})

test('the server gets recipients as bare addresses, and a highlight only when there is one', () => {
  // The comma inside the quoted name must not split the entry, the repeated address counts once,
  // and "Ida" is dropped for having no @.
  const built = build({ to: ['"Lovelace, Ada" <ada@x.example>, ben@x.example', 'ben@x.example', 'Ida'] })
  expect(built.snapshot.to).toEqual(['ada@x.example', 'ben@x.example'])
  const capabilities = {
    operations: [],
    supports_agent_handoff: false,
    supports_suggested_actions: true,
  } as const
  const extras = toRequestExtras(built, capabilities)
  expect(extras).toMatchObject({
    client_capabilities: capabilities,
    editor_anchors: [],
    editor_selections: [],
  })
  expect(extras).not.toHaveProperty('editor_highlight')
})
