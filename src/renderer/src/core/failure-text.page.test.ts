/*
 * Runs failures of different shapes (Error, plain object, string) through the classification and
 * compares the text shown to the user.
 */
import { expect, test } from 'vitest'
import { localizedFailure } from './failure-text.ts'

test('names only problems that the user can solve; messages of services stay in the log', () => {
  // Keyed by the expected text. The third offline case has a meaningless message, so its `code`
  // alone must be enough to recognise it.
  const cases = {
    'No connection. Check your network and try again.': [
      new Error('connect ECONNREFUSED 127.0.0.1:4870'),
      { message: 'fetch failed' },
      { message: 'Something', code: 'offline' },
    ],
    'The project was not shared.': [
      new Error('x is undefined'),
      { message: 'HTTP_500', status: 500 },
      'SQLITE_BUSY',
    ],
  }
  for (const [text, failures] of Object.entries(cases)) {
    for (const failure of failures)
      expect(localizedFailure(failure, 'The project was not shared.', '[Share]', 'share_update')).toBe(text)
  }
})
