/*
 * Checks the choice of repair work as a tick makes it: each row is a ladder of segments in short
 * notation, which goes through selectDue and then pickSegments, and the folder ids that come out
 * must match in order.
 */
import { expect, test } from 'vitest'
import { pickSegments, selectDue } from './pick-segments.ts'

const NOW = Date.parse('2026-06-01T00:00:00Z')
const folders = { primary: [{ id: 'AAMk', name: 'Archiv', well_known_name: 'archive' }] }
const ACCOUNTS = [{ id: 'a', email: 'a@mail.test', platform: 'outlook', folders }]

/** Reads "folder/band/minutes since the segment was compared". Without minutes, it never was. */
const toSegment = (text: string) => {
  const [folderId = '', band, minutes] = text.split('/')
  const lastReconciledAt = minutes ? new Date(NOW - Number(minutes) * 60_000).toISOString() : null
  return { accountId: 'a', folderId, segmentIdx: Number(band), lastReconciledAt }
}

// In the first row b leads the newest band, and e and d take the two places left although c, at
// 8000 minutes, is staler than both.
test.each([
  ['older bands are not starved', 'a/0/40 b/0/9000 c/0/8000 d/2/400 e/2/500', 'b e d'],
  ['the newest band always gets a place', 'a/1 b/2 c/3 d/0/31', 'd a b'],
  ['the newest band fills what is left', 'a/0/40 b/0/60 c/0/50 d/0/70', 'd b c'],
  ['never reconciled outranks long overdue', 'a/1/1440 b/4 c/3', 'c b a'],
  ['due means past the interval', 'INBOX/0/30 SENT/0/31', 'SENT'],
  ['a stamp from a clock that has been set back counts for nothing', 'a/0/-30 b/0/-90', 'b'],
  ['archive and trash wait twice as long', 'TRASH/0/60 AAMk/0/60 Archive/0/61', 'Archive'],
])('%s', (_rule, ladder, expected) => {
  const due = selectDue(ladder.split(' ').map(toSegment), ACCOUNTS, NOW)
  expect(pickSegments(due, 3).map(({ folderId }) => folderId)).toEqual(expected.split(' '))
})
