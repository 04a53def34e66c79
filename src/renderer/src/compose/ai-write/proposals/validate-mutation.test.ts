/*
 * Holds `validateMutation` to the exact faults it reports for proposals against one small draft,
 * which has text, a signature, a quote and text below. `build` makes a fresh snapshot for each
 * test, and the operations name their targets by the ids in it. Each row of the table pairs
 * operations with the faults expected, where an empty list means that the proposal may be applied.
 * The last test breaks rules of different checks together, to show that an early fault doesn't end
 * the search.
 */
import { expect, test } from 'vitest'
import type { DraftOperation } from '#shared/types/ai-write.ts'
import { CONTRACT_VERSION } from './contract.ts'
import { buildEditorSnapshot } from './editor-snapshot.ts'
import { validateMutation } from './validate-mutation.ts'

const SIGNATURE = '<div id="vedovud-signature">Ada</div>'
/**
 * The cases know these four parts as `text`, `signature`, `quote` and `text-below`. A new body
 * takes the first and the last away, but the signature stays, so an edit there can go along with
 * it.
 */
const BODY = `<p>Hello Ben</p>${SIGNATURE}<div class="gmail_quote">Old</div><p>Below</p>`

/** The selection is in the text, and so is the caret unless the case says otherwise. */
const build = (textBeforeCursor = 'Hello') =>
  buildEditorSnapshot({
    ...{ bodyHtml: BODY, subject: 'Lunch', to: [], cc: [], bcc: [] },
    ...{ selectionText: 'Ben', textBeforeCursor },
  }).snapshot

const replace = (target_id: string): DraftOperation => ({ type: 'replace_body', target_id, html: 'x' })
const insert: DraftOperation = { type: 'insert_at_anchor', target_id: 'caret', html: 'x' }
const select: DraftOperation = { type: 'replace_selection', target_id: 'selection', html: 'x' }
const subject: DraftOperation = { type: 'set_subject', subject: 'x' }
const ask: DraftOperation = { type: 'ask_clarification', question: 'x' }
const rest: DraftOperation = { type: 'no_change', message: 'x' }
/**
 * The entry in `to` is usable, so a recipient fault can come only from `cc`.
 */
const address = (...cc: string[]): DraftOperation => ({
  type: 'set_recipients',
  to: ['a@x.example'],
  cc,
  bcc: [],
})

/**
 * Runs through "Hello Ben" and two letters of "Ada", which puts the caret inside the signature.
 */
const IN_SIGNATURE = 'Hello BenAd'
const conflict = (detail: string): string => `conflicting_operations: ${detail}`

// Faults are listed in the order in which the checks run. Selecting twice, for example, first
// gives the repeated target and then the shared segment. `constructor` must count as unknown
// although plain objects inherit a property of that name.
test.for<[name: string, operations: readonly DraftOperation[], faults: readonly string[], caret?: string]>([
  ['a new body and signature', [replace('body'), replace('signature')], []],
  ['a new body, and words in the signature', [replace('body'), insert], [], IN_SIGNATURE],
  ['every part on its own', [replace('text-below'), select, subject, address('Ada <ada@x.example>')], []],
  ['the quote', [replace('quote')], ['target_kind_mismatch: replace_body may not target quote']],
  [
    'a part that is not there, or only in every object',
    [replace('text-9'), { ...insert, target_id: 'constructor' }],
    [
      'unknown_target: replace_body targets text-9, which is not in the editor',
      'unknown_target: insert_at_anchor targets constructor, which is not in the editor',
    ],
  ],
  [
    'one selection twice',
    [select, select],
    [
      conflict('replace_selection:selection appears twice'),
      conflict('replace_selection on selection and selection both edit segment text'),
    ],
  ],
  [
    'two places in one part',
    [select, insert],
    [conflict('insert_at_anchor on caret and selection both edit segment text')],
  ],
  [
    'words in a text that goes',
    [replace('body'), insert],
    [conflict('replace_body discards segment text that insert_at_anchor edits')],
  ],
  [
    'words in a signature that goes',
    [insert, replace('signature')],
    [conflict('replace_body discards segment signature that insert_at_anchor edits')],
    IN_SIGNATURE,
  ],
  [
    'parts of a body that goes',
    [replace('text-below'), replace('text'), replace('body')],
    [conflict('replace_body on body discards segment(s) text, text-below another replace_body edits')],
  ],
  [
    'a question and a change',
    [ask, subject],
    ['clarification_not_exclusive: ask_clarification must be the only operation'],
  ],
  ['a change that is none', [rest, subject], [conflict('no_change must be the only operation')]],
  ['two subjects', [subject, subject], [conflict('set_subject appears twice')]],
  [
    'recipients that are none, or two in one',
    [address('Ben', 'b@x.example, c@x.example')],
    ['invalid_recipient: Ben', 'invalid_recipient: b@x.example, c@x.example'],
  ],
])('a proposal may change what does not get in its own way: %s', ([, operations, faults, caret]) => {
  const snapshot = build(caret)
  // Version and revision match the snapshot, so that only the operations can cause faults.
  const mutation = { contract_version: CONTRACT_VERSION, request_id: '', base_revision: snapshot.revision }
  const found = validateMutation({ ...mutation, summary: '', operations }, snapshot)
  expect(found.map(({ code, detail }) => `${code}: ${detail}`)).toEqual(faults)
})

test('all faults of a proposal are reported at once', () => {
  const mutation = { contract_version: '', request_id: '', base_revision: 'old', summary: '' }
  // With only `replace_body` supported, `set_subject` becomes the unsupported one, while `gone`
  // fails as a target.
  const found = validateMutation({ ...mutation, operations: [replace('gone'), subject] }, build(), [
    'replace_body',
  ])
  expect(found.map(({ code }) => code)).toEqual([
    ...['contract_version_mismatch', 'stale_revision', 'unknown_target', 'unsupported_capability'],
  ])
})
