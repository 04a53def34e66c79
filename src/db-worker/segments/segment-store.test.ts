/*
 * Checks against a real mail store how bands are created, reset, deleted and advanced, reading the
 * rows back after each series of calls.
 */
import { expect, test } from 'vitest'
import { DAY_MS } from '#shared/mail/segment-bands.ts'
import { openStore } from '#tests/support/open-mail-store.ts'
import { createSegmentStore } from './segment-store.ts'

const NOW = 1000 * DAY_MS
const STAMP = '2026-01-01T00:00:00.000Z'

test('creates bands down to the oldest mail, keeps their times and never removes one', () => {
  const segments = createSegmentStore(openStore().store)
  const cover = (oldestMs: number | null) => {
    segments.ensureSegmentsCovering('a', 'INBOX', oldestMs, NOW, null)
    return segments.listForFolder('a', 'INBOX').map(({ lastReconciledAt }) => lastReconciledAt)
  }
  expect(cover(null)).toEqual([null])
  segments.upsert('a', 'INBOX', 2, STAMP)
  // Mail 40 days old needs bands 0 to 3. Band 2 keeps its stamp because existing rows are left
  // alone, and the new ones get the null passed as their first time.
  expect(cover(NOW - 40 * DAY_MS)).toEqual([null, null, STAMP, null])
  // The range now ends at band 0, but the older rows stay.
  expect(cover(NOW)).toHaveLength(4)
})

test('resetting and deleting affect only their own bands, and only an upsert creates one again', () => {
  const segments = createSegmentStore(openStore().store)
  for (const account of ['a', 'b', 'c'])
    for (const folder of ['INBOX', 'SENT']) segments.upsert(account, folder, 0, STAMP)
  segments.resetForAccount('a')
  segments.deleteForFolder('a', 'SENT')
  segments.deleteForAccount('b')
  // The row is gone, so this update matches nothing.
  segments.advanceIfExists('b', 'INBOX', 0, STAMP)

  // A null time joins as empty text, hence the trailing space.
  expect(segments.listAll().map(row => Object.values(row).join(' '))).toEqual([
    'a INBOX 0 ',
    `c INBOX 0 ${STAMP}`,
    `c SENT 0 ${STAMP}`,
  ])
  expect(segments.get('b', 'INBOX', 0)).toBeNull()
})
