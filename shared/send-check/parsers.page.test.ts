/*
 * Checks in a page that each shared parser case gives its expected value.
 */
import { expect, test } from 'vitest'
import { parserCases } from '#tests/support/send-check/parser-cases.ts'

test.each(Object.entries(parserCases))('in a page: %s', (_name, [answer, expected]) => {
  expect(answer).toEqual(expected)
})
