/*
 * Checks which proposals `parseMutation` refuses, with the exact detail of each refusal, and what
 * it keeps of a valid one. Most refusals start from the valid operations `replace` and
 * `recipients` and spoil a field.
 */
import { expect, test } from 'vitest'
import { parseMutation } from './parse-mutation.ts'

const withOperation = (operation: unknown) => ({ base_revision: 'r', operations: [operation] })
/**
 * The empty `html` is valid, because it only has to be a text. `target_id` must not be empty.
 */
const replace = { type: 'replace_body', target_id: 'body', html: '' }
const recipients = { type: 'set_recipients', to: ['a@x.example'], cc: [], bcc: [] }

// 'constructor' is a name that every plain object inherits, and a record whose `toString` is not a
// function makes `String()` throw. With both `cc` and `bcc` wrong, the first one is named.
test.each<[detail: string, sent: unknown]>([
  ['mutation was not valid JSON', 'Hello'],
  ['mutation was not an object', '[]'],
  ['base_revision missing', { base_revision: '' }],
  ['operations missing', { base_revision: 'r', operations: [] }],
  [
    'suggested_actions must contain rewrite and agent booleans',
    { ...withOperation(replace), suggested_actions: { rewrite: true } },
  ],
  ['operation was not an object', withOperation(null)],
  ['unknown operation type undefined', withOperation([])],
  ['unknown operation type constructor', withOperation({ type: 'constructor' })],
  ['unknown operation type object', withOperation({ type: { toString: 1 } })],
  ['replace_body is missing target_id', withOperation({ ...replace, target_id: '' })],
  ['replace_selection is missing html', withOperation({ type: 'replace_selection', target_id: 's' })],
  ['replace_body has an invalid preview_mode', withOperation({ ...replace, preview_mode: 'line' })],
  ['set_subject is missing subject', withOperation({ type: 'set_subject' })],
  ['set_recipients cc is not a list of addresses', withOperation({ ...recipients, cc: [1], bcc: null })],
  ['ask_clarification is missing question', withOperation({ type: 'ask_clarification', question: '' })],
  ['no_change is missing message', withOperation({ type: 'no_change', message: ' ' })],
  [
    'no_change suggest_agent_handoff must be a boolean',
    withOperation({ type: 'no_change', suggest_agent_handoff: 'yes' }),
  ],
])('refuses a proposal: %s', (detail, sent) => {
  expect(parseMutation(sent)).toEqual({ rejection: { code: 'malformed_proposal', detail } })
})

test('a proposal is passed on unchanged, with every field that later steps read', () => {
  const operations = [
    { ...replace, preview_mode: 'paragraph', note: 'kept' },
    recipients,
    { type: 'set_subject', subject: '' },
  ]
  // Null actions count as absent, the summary 7 becomes an empty text, and `other` is dropped.
  // Inside an operation even the unknown field `note` is kept.
  const sent = { base_revision: 'r', operations, suggested_actions: null, summary: 7, other: 'dropped' }
  const mutation = { base_revision: 'r', operations, contract_version: '', request_id: '', summary: '' }
  expect(parseMutation(JSON.stringify(sent))).toEqual({ mutation })
})
