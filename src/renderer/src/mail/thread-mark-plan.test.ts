/*
 * Tests the plan for flagging or unflagging a conversation, including the cases where nothing can
 * be changed.
 */
import { expect, test } from 'vitest'
import { planThreadMarkToggle } from './thread-mark-plan.ts'

test.each([
  [[false, true, true], true, 'm0', { ids: ['m1', 'm2'], marked: false }],
  [[false, false], false, 'm0', { ids: ['m0'], marked: true }],
  [[false], true, 'm0', null],
  [[false], false, null, null],
])('members flagged %j, conversation flagged %s', (flags, isFlagged, newestId, plan) => {
  // The ids follow the positions, so `m0` is the first member.
  const members = flags.map((marked, n) => ({ id: `m${n}`, marked }))
  expect(planThreadMarkToggle(members, isFlagged, newestId)).toEqual(plan)
})
