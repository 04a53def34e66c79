/*
 * Checks the headline, the bullets and the evidence message of an update by calling the text
 * functions directly, with entries that differ in summary, changed parts and evidence count.
 */
import { expect, test } from 'vitest'
import { dimensionBullets, primaryLabel, readLabel } from './update-texts.ts'

const update = (summaryMd: string, changedDimensions: readonly string[] = [], addedEvidenceCount = 0) => ({
  at: '2026-05-03T10:00:00Z',
  account: '',
  summaryMd,
  changedDimensions,
  addedEvidenceCount,
  agentVersion: null,
})

// In the first row "_" has nothing left once its separators are trimmed, so it makes no bullet. In
// the second, the summary has further lines, and these take the place of "habits".
test.each([
  [
    update('You answer **clients** first.', ['how-you-write', '_']),
    'You answer clients first.',
    ['How you write'],
  ],
  [update('\n## Learned\n\n- Short mails\n- `Dates`', ['habits']), 'Learned', ['Short mails', 'Dates']],
  [update('', ['about_you']), { key: 'emailbrain.recent.changed', n: 1 }, ['About you']],
])('an update says what was learned, else what has changed', (entry, headline, bullets) => {
  expect(primaryLabel(entry)).toEqual(headline)
  expect(dimensionBullets(entry)).toEqual(bullets)
})

test('an update says how much mail it is based on, if any', () => {
  expect([readLabel(update('')), readLabel(update('', [], 2))]).toEqual([
    null,
    { key: 'emailbrain.recent.evidence', n: 2 },
  ])
})
