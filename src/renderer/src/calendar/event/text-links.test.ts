/*
 * Checks that a text is cut into tokens in their original order, with punctuation after an address
 * left in the plain text.
 */
import { expect, test } from 'vitest'
import { tokenizeMeetingText } from './text-links.ts'

test.for<[string, readonly (readonly [string, string])[]]>([
  ['', []],
  ['Bring the plans', [['text', 'Bring the plans']]],
  [
    'Join https://zoom.us/j/123456789?pwd=x, plans at www.example.com/a). Bye',
    [
      ['text', 'Join '],
      ['meeting', 'https://zoom.us/j/123456789?pwd=x'],
      ['text', ', plans at '],
      ['link', 'www.example.com/a'],
      ['text', '). Bye'],
    ],
  ],
])('%s', ([text, tokens]) => {
  const found = tokenizeMeetingText(text)
  // Compares only type and value, since meeting tokens also carry the details of their match.
  expect(found.map(({ type, value }) => [type, value])).toEqual(tokens)
  expect(found.find(({ type }) => type === 'link')).toEqual(
    text.includes('www') ? expect.objectContaining({ href: 'https://www.example.com/a' }) : undefined,
  )
})
