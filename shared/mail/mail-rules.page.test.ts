/*
 * Compares every answer in the shared table with its expected value.
 */
import { expect, test } from 'vitest'
import { mailRuleCases } from '#tests/support/mail-rules/all-cases.ts'

test.each(Object.entries(mailRuleCases))('in a page: %s', (_name, [answer, expected]) => {
  expect(answer).toEqual(expected)
})
