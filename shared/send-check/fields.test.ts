/*
 * Tries the checks of the rule, preview and simulation groups on both sides of their limits. One
 * test passes values that are just allowed and expects them back; the other runs a table of
 * refused calls and expects the error text of the group. Many of these calls spread the same valid
 * question or message and change one field, so that nothing else can cause the refusal.
 */
import { expect, test } from 'vitest'
import { parseSendCheckRuleQuestion, previewFields, ruleFields, simulationFields } from './fields.ts'

const RULES = 'invalid_send_check_rules'
const PREVIEW = 'invalid_send_check_preview'
const SIMULATION = 'invalid_simulation'

const question = { instructions: 'x'.repeat(6000), criteria: { true: 'yes', false: 'x'.repeat(3000) } }
const message = { from: '', to: Array(200).fill('x'.repeat(1024)), cc: [], subject: '', body: 'Hello' }

test('accepts a value at each limit', () => {
  // The extra `other` must be gone from the result, since the parser builds a new object from the
  // fields it knows.
  expect(parseSendCheckRuleQuestion({ ...question, other: 1 })).toEqual(question)
  expect(previewFields.message({ ...message, other: 1 })).toEqual(message)
  expect(ruleFields.enabled(false)).toBe(false)
  expect(previewFields.count(0)).toBe(0)
  expect(simulationFields.text('x'.repeat(2000))).toHaveLength(2000)
  expect(simulationFields.simulationId('0af9', 4)).toBe('0af9')
  expect(simulationFields.array([1, 2], 2)).toEqual([1, 2])
  expect([1, 100].map(simulationFields.pageSize)).toEqual([1, 100])
})

/**
 * Each call is wrapped in a function, so that it throws inside the expectation and not while the
 * table is built.
 */
const refused: readonly (readonly [string, () => unknown])[] = [
  [RULES, () => parseSendCheckRuleQuestion({ ...question, instructions: 'x'.repeat(6001) })],
  [RULES, () => parseSendCheckRuleQuestion({ ...question, instructions: '   ' })],
  [RULES, () => parseSendCheckRuleQuestion({ ...question, criteria: { true: 'yes' } })],
  [
    RULES,
    () => parseSendCheckRuleQuestion({ ...question, criteria: { true: 'x'.repeat(3001), false: 'no' } }),
  ],
  [RULES, () => ruleFields.enabled(1)],
  [PREVIEW, () => previewFields.message({ ...message, to: Array(201).fill('a') })],
  [PREVIEW, () => previewFields.message({ ...message, cc: ['x'.repeat(1025)] })],
  [PREVIEW, () => previewFields.message({ ...message, from: 'x'.repeat(1025) })],
  [PREVIEW, () => previewFields.message({ ...message, subject: undefined })],
  ...[-1, Number.POSITIVE_INFINITY, '3'].map(count => [PREVIEW, () => previewFields.count(count)] as const),
  [SIMULATION, () => simulationFields.text('x'.repeat(2001))],
  ...['0AF9', '0af', '0af90', 5].map(id => [SIMULATION, () => simulationFields.simulationId(id, 4)] as const),
  [SIMULATION, () => simulationFields.array([1, 2], 1)],
  ...[0, 101, 2.5, '5'].map(size => [SIMULATION, () => simulationFields.pageSize(size)] as const),
  ...[null, [], 'text', undefined].flatMap(value => [
    [RULES, () => parseSendCheckRuleQuestion(value)] as const,
    [PREVIEW, () => previewFields.message(value)] as const,
    [SIMULATION, () => simulationFields.object(value)] as const,
  ]),
]

test('refuses an invalid value with the error text of its group', () => {
  // Given an Error, `toThrow` compares the whole message, where a string would only have to occur
  // in it. The function's source text tells which case failed.
  for (const [errorText, parse] of refused) expect(parse, String(parse)).toThrow(new Error(errorText))
})
