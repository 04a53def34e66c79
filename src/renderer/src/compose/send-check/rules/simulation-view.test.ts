/*
 * Checks the helpers that turn a message and its evaluation into a badge, a count of changed
 * reminders and a rule title. They are plain functions, so small literal records are enough, and
 * badges are compared by translation key instead of by wording.
 */
import { expect, test } from 'vitest'
import type { SendCheckSimulationEvaluation } from '#shared/send-check/simulation.ts'
import { badgeOf, compareFindings, ruleTitle } from './simulation-view.ts'

const item = { id: 'a', subject: '', account: '', sentAt: '', warnings: [] }
const completed: SendCheckSimulationEvaluation = {
  itemId: 'a',
  snapshotId: 'b',
  status: 'completed',
  model: '',
  durationMs: 1,
  findings: [],
  ruleMatches: [{ id: 'late', builtin: false, matched: false }],
}
const failed = { ...completed, status: 'error' } as const

test('the badge of a message says how far its check is', () => {
  const [notChecked, count] = ['sendCheck.simulation.rowError', 'sendCheck.simulation.count']
  // The error of the message wins over its completed evaluation.
  expect(badgeOf({ ...item, error: 'gone' }, completed, 'checking').key).toBe(notChecked)
  // The stored rules are still being tried on this message.
  expect(badgeOf(item, completed, 'checking')).toEqual({ key: count, values: { rules: 0, reminders: 0 } })
  // An evaluation that ended in an error decides the badge even while the phase is still
  // 'checking'.
  expect(badgeOf(item, failed, 'checking').key).toBe(notChecked)
  expect(badgeOf(item, undefined, 'error').key).toBe(notChecked)
  expect(badgeOf(item, undefined, 'checking').key).toBe('sendCheck.checking')
  expect(badgeOf(item, undefined, undefined).key).toBe('sendCheck.simulation.pending')
})

test('a failed check does not look like a message without reminders, and a removed rule keeps its id', () => {
  expect(compareFindings(completed, completed)).toEqual({ added: 0, removed: 0 })
  // Null on either side keeps "not known" apart from "no difference", which is zero and zero.
  expect([compareFindings(failed, completed), compareFindings(completed, undefined)]).toEqual([null, null])
  expect(ruleTitle({ id: 'late', builtin: false }, [], key => key)).toBe('late')
})
