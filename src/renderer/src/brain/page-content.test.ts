/*
 * Checks the two choices of the brain page as pure functions: where the section of the writing
 * rules stands, and which time counts as the latest.
 */
import { expect, test } from 'vitest'
import type { PersonaEnvelope } from '#shared/types/email-brain.ts'
import { displaySections, resolveLatestUpdatedAt } from './page-content.ts'
import type { BrainProfile } from './persona/brain-profile.ts'

const profileOf = (ids: readonly string[], updatedAt: string | null = null): BrainProfile => ({
  meta: { ownerName: '', emailsAnalyzed: 0, factsLearned: 0, updatedAt },
  sections: ids.map(id => ({ id, title: id, kind: 'rows', rows: [] })),
})

test.each([
  [
    ['identity', 'mailboxes', 'work'],
    ['identity', 'mailboxes', 'how-you-write', 'work'],
  ],
  [
    ['work', 'identity', 'people'],
    ['work', 'identity', 'how-you-write', 'people'],
  ],
  [['work'], ['how-you-write', 'work']],
  [[], ['how-you-write']],
  [
    ['identity', 'work', 'how-you-write'],
    ['identity', 'work', 'how-you-write'],
  ],
])('with the sections %j the writing rules belong to %j', (ids, shown) => {
  // An empty section goes after "mailboxes", else after "identity", else first; one that exists
  // keeps its place. Unstructured personas get none.
  expect(displaySections(profileOf(ids), true).map(({ id }) => id)).toEqual(shown)
  expect(displaySections(profileOf(ids), false).map(({ id }) => id)).toEqual(ids)
})

test.each([
  [['2026-05-01', '2026-05-03', '2026-05-02', null], '2026-05-03'],
  [['2026-05-01T10:00:00+02:00', '2026-05-01T09:00:00Z', null, '2026-04-30'], '2026-05-01T09:00:00Z'],
  [['soon', null, '', '2026-05-01'], '2026-05-01'],
  [['soon', 'later', '', null], 'soon'],
  [[null, undefined, null, null], null],
] as const)('the latest of the times %j is %j', ([lastRefreshAt, at, updatedAt, profileAt], latest) => {
  // With undefined the list of entries is empty, so reading its first item must not fail.
  const entries = at === undefined ? [] : [{ at }]
  const persona = { updatedAt, recentActivity: { lastRefreshAt, entries } } as unknown as PersonaEnvelope
  // Times are compared as moments, not as strings: 10:00+02:00 is 08:00 UTC and loses to 09:00Z.
  // Of two invalid times the first stays.
  expect(resolveLatestUpdatedAt(persona, profileOf([], profileAt))).toBe(latest)
  expect(resolveLatestUpdatedAt(null, profileOf([], profileAt))).toBeNull()
})
