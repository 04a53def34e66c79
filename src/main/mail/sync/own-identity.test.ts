/*
 * Checks which addresses count as the user's own, and when a thread counts as replied to. Both
 * rest on normalised addresses, so the spellings of Ann's address here differ on purpose.
 */
import { expect, test } from 'vitest'
import type { SendAsIdentity } from '#shared/types/account.ts'
import { buildOwnIdentitySet, hasRepliedInThread, type ThreadMember } from './own-identity.ts'

test('own addresses are the primary one, aliases and groups that may be sent as', () => {
  const identity = (address: string, source: SendAsIdentity['source'], more = {}): SendAsIdentity => ({
    address,
    source,
    displayName: '',
    verified: true,
    ...more,
  })
  // The first alias normalises to the primary address and merges with it in the set, and the empty
  // one is dropped. `verified: false` excludes a group but not an alias, while an undefined value
  // lets a group pass.
  const sendAs = [
    identity('A.nn+news@googlemail.com', 'alias'),
    identity('', 'alias'),
    identity('alias@example.org', 'alias', { verified: false }),
    identity('team@example.org', 'group', { verified: undefined }),
    identity('unverified@example.org', 'group', { verified: false }),
    identity('denied@example.org', 'group', { learnedOutcome: 'denied' }),
    identity('shared@example.org', 'shared'),
  ]
  expect([...buildOwnIdentitySet({ email: 'an.n@gmail.com', sendAs })]).toEqual([
    'ann@gmail.com',
    'alias@example.org',
    'team@example.org',
  ])
  expect(buildOwnIdentitySet(null).size).toBe(0)
})

/**
 * `day` must be a single digit, or the date cannot be parsed and the member is skipped.
 */
const own = (day: number): ThreadMember => ({
  from: 'Ann <A.nn@gmail.com>',
  date: `2026-03-0${day}`,
  isDraft: false,
})
const other = (day: number): ThreadMember => ({ ...own(day), from: 'bob@example.org' })

// The newest own message must be strictly later than the oldest foreign one: in the first row day
// 3 beats day 2, although day 4 is foreign. Equal times give false.
test.each([
  ['an answer, although others wrote again', [other(4), own(3), other(2), own(1), null], true],
  ['only own messages', [own(1), own(2)], false],
  ['an unanswered reply to the user', [own(1), other(2)], false],
  ['two messages of the same moment', [other(1), own(1)], false],
  ['an own draft', [other(1), { ...own(2), isDraft: true }], false],
  ['a message without a sender', [{ ...other(1), from: null }, own(2)], false],
  ['an answer beside an unreadable date', [other(1), own(2), { ...other(1), date: 'soon' }], true],
])('replied with %s', (_, members, hasReplied) => {
  expect(hasRepliedInThread(members, new Set(['ann@gmail.com']))).toBe(hasReplied)
})
