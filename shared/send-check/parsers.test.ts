/*
 * Checks that each shared parser case gives its expected value.
 */
import { expect, test } from 'vitest'
import { parserCases } from '#tests/support/send-check/parser-cases.ts'

test.each(Object.entries(parserCases))('%s', (_name, [answer, expected]) => {
  expect(answer).toEqual(expected)
})
