import { expect, test } from 'vitest'
import { withoutPrivateWords } from './private-words.ts'

const parseFailureOf = (text: string): string => {
  try {
    return JSON.stringify(JSON.parse(text))
  } catch (error) {
    return String(error)
  }
}

test('a log line tells what went wrong, and nothing of the mail or of a signed address', () => {
  for (const text of ['Dear Ann, see you', '{"subject": Dear "Ann", see you', 'Dear\n"Ann'])
    expect(withoutPrivateWords(`${parseFailureOf(text)} at read`)).toBe(
      "SyntaxError: Unexpected token 'D', … is not valid JSON at read",
    )
  expect(withoutPrivateWords('GET https://host/a?sig=b%2Fc&se=1#top, "http://host/b?q=Ann" 404')).toBe(
    'GET https://host/a?sig=…&se=…#top, "http://host/b?q=…" 404',
  )
  const line = 'at https://host/app.js:12:5 {"is":"JSON"} path:/api/a?b=c'
  expect(withoutPrivateWords(line)).toBe(line)
})
