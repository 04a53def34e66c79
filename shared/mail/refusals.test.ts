/*
 * Feeds both recognisers the shapes in which a failure may arrive: error, plain object, bare text
 * or nothing. Refusals must equal a code exactly, while the IMAP code may also stand inside a
 * longer message.
 */
import { expect, test } from 'vitest'
import {
  imapUnsupportedCodeOf,
  isGroupOpUnsupportedError,
  refusalCodeOf,
  SNOOZE_IMMOVABLE_CODE,
} from './refusals.ts'

test('a window recognises a refusal by its message, also after the bridge', () => {
  expect(refusalCodeOf(new Error(SNOOZE_IMMOVABLE_CODE))).toBe(SNOOZE_IMMOVABLE_CODE)
  expect(refusalCodeOf({ message: SNOOZE_IMMOVABLE_CODE })).toBe(SNOOZE_IMMOVABLE_CODE)
  expect([new Error('offline'), null, undefined, {}].map(refusalCodeOf)).toEqual([null, null, null, null])
  expect(isGroupOpUnsupportedError(new Error('GROUP_OP_UNSUPPORTED'))).toBe(true)
  expect(isGroupOpUnsupportedError(new Error(SNOOZE_IMMOVABLE_CODE))).toBe(false)
})

// Letter case and word borders decide: 'Unsupported' differs in its capital, and
// 'unsupported_media_type' is a single word because the underscore does not split it.
test.each([
  ['unsupported', 'unsupported'],
  [{ code: 'unsupported', message: 'Safe UID deletion requires UIDPLUS' }, 'unsupported'],
  [new Error('moveEmail failed (unsupported)'), 'unsupported'],
  ['code:unsupported', 'unsupported'],
  [new Error('Unsupported IMAP thread identity'), null],
  [new Error('unsupported_media_type'), null],
  [new Error('GROUP_OP_UNSUPPORTED'), null],
  [undefined, null],
])('recognises what an IMAP server cannot do by its code or by the whole word: %o', (error, code) => {
  expect(imapUnsupportedCodeOf(error)).toBe(code)
})
