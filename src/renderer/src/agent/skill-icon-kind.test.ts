import { expect, test } from 'vitest'
import { resolveIcon } from './skill-icon-kind.ts'

test('a skill has the icon of the first telling word, that of its slug before any other', () => {
  const kinds = [
    resolveIcon('meeting-prep', 'help', 'Prepare'),
    resolveIcon('x-1', 'newspaper', 'Questions'),
    resolveIcon('x-1', null, 'Open questions'),
    resolveIcon('constructor', '', 'Räume'),
  ]
  expect(kinds).toEqual(['calendar', 'news', 'question', 'skill'])
})
