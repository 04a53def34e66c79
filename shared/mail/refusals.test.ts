import { expect, test } from 'vitest'
import { isGroupOpUnsupportedError, refusalCodeOf, SNOOZE_IMMOVABLE_CODE } from './refusals.ts'

test('a window knows a refusal by its message, also after the way through the bridge', () => {
  expect(refusalCodeOf(new Error(SNOOZE_IMMOVABLE_CODE))).toBe(SNOOZE_IMMOVABLE_CODE)
  expect(refusalCodeOf({ message: SNOOZE_IMMOVABLE_CODE })).toBe(SNOOZE_IMMOVABLE_CODE)
  expect([new Error('offline'), null, undefined, {}].map(refusalCodeOf)).toEqual([null, null, null, null])
  expect(isGroupOpUnsupportedError(new Error('GROUP_OP_UNSUPPORTED'))).toBe(true)
  expect(isGroupOpUnsupportedError(new Error(SNOOZE_IMMOVABLE_CODE))).toBe(false)
})
