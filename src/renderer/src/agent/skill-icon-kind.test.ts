/*
 * Checks the order in which slug, server icon and label are searched, and the fallback when no
 * word is known.
 */
import { expect, test } from 'vitest'
import { resolveIcon } from './skill-icon-kind.ts'

test('the first known word determines the icon of a skill, starting with its slug', () => {
  const kinds = [
    resolveIcon('meeting-prep', 'help', 'Prepare'),
    resolveIcon('x-1', 'newspaper', 'Questions'),
    resolveIcon('x-1', null, 'Open questions'),
    resolveIcon('constructor', '', 'Räume'),
  ]
  // The last slug is also the name of an inherited object property, which the lookup must not
  // find.
  expect(kinds).toEqual(['calendar', 'news', 'question', 'skill'])
})
