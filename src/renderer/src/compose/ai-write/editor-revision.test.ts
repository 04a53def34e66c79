/*
 * Pins which parts of a draft change the result of `computeEditorRevision`, the form of that
 * result and the exact hash behind it.
 */
import { expect, test } from 'vitest'
import { computeEditorRevision } from './editor-revision.ts'

const draft = { bodyHtml: '<p>Hello</p>', subject: 'Lunch', to: ['a@x.example'], cc: [], bcc: [] }

test('a revision changes with everything that the assistant was told of, and with nothing else', () => {
  const revisions = [
    {},
    { bodyHtml: '<p>Hello </p>' },
    { subject: 'lunch' },
    { to: [], cc: draft.to },
    { to: [], bcc: draft.to },
    { selectionText: 'Hello' },
    { selectionText: 'Hello', selectionStart: 3, selectionEnd: 8 },
    { cursorOffset: 0 },
    { cursorOffset: 3 },
    { attachmentKeys: ['a'] },
    { attachmentKeys: ['a', 'b'] },
  ].map(change => computeEditorRevision({ ...draft, ...change }))
  expect(new Set(revisions).size).toBe(revisions.length)
  expect(revisions.filter(revision => !/^rev1:[0-9a-f]{16}$/.test(revision))).toEqual([])
  // A caret of null and an empty list of files add nothing to the hashed text, so they count as
  // not given.
  expect(computeEditorRevision({ ...draft, cursorOffset: null, attachmentKeys: [] })).toBe(revisions[0])
})

test('the hash is FNV-1a, once from the offset basis and once from the prime', () => {
  // The text consists of six zero characters, and each of them only multiplies.
  const empty = { bodyHtml: '', subject: '', to: [], cc: [], bcc: [] }
  // Seven empty parts joined give six separators, and XOR with zero changes nothing, hence the
  // sixth power of the prime. BigInt keeps the product exact before the modulo.
  const multiply = (start: bigint) => ((start * 16_777_619n ** 6n) % 2n ** 32n).toString(16).padStart(8, '0')
  expect(computeEditorRevision(empty)).toBe(`rev1:${multiply(2_166_136_261n)}${multiply(16_777_619n)}`)
})
