/*
 * Checks that `findJsonValue` returns the first complete value between log lines, and gives up
 * with null once its steps are used up.
 */
import { expect, test } from 'vitest'
import { findJsonValue } from './embedded-json.ts'

test.for<readonly [text: string, value: unknown]>([
  ['[12:04:31] [info] 3 found {x}\n{"emails": [{"id": 1}]}\nDone.', { emails: [{ id: 1 }] }],
  ['{"a": "}\\"]", "b": [ ]} {"c": 1}', { a: '}"]', b: [] }],
  ['{"a": [1}} then {"b": 2}', { b: 2 }],
  ['{"cut off": "in the middle', null],
  ['took [-1.5e3, 2] ms {"a": 1}', [-1500, 2]],
  ['[ true ]', [true]],
  ['no value at all', null],
])('finds the first value in %j', ([text, value]) => {
  expect(findJsonValue(text)).toEqual(value)
})

// Without a limit, each of these cases would take minutes.
test.for<readonly [what: string, text: string]>([
  ['brackets that stay open', '['.repeat(500_000)],
  ['brackets around what is no JSON', `${'['.repeat(250_000)}x${']'.repeat(250_000)}`],
  ['a log with an odd number of quotes', `{"${'{"text" said '.repeat(30_000)}`],
])('the search in a long text is limited: %s', ([, text]) => {
  // The open brackets allow 4,000,000 steps. Each attempt stops 1000 levels deep, so the search
  // ends after 4000 of them.
  expect(findJsonValue(text)).toBeNull()
})

test('finds a value after a long log', () => {
  const log = '[12:04:31] {"open\n'.repeat(5)
  // Five false starts cost at most 350,000 steps each, which leaves enough of the 2.8 million to
  // reach the value.
  expect(findJsonValue(`${log}${'a line\n'.repeat(50_000)}{"a": 1}`)).toEqual({ a: 1 })
})
