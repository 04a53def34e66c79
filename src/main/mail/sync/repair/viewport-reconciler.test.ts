/*
 * Runs the viewport's comparison over a range of days and checks the counts it returns together
 * with the rows left in the cache. Unlike a pass over a band, it takes any two times, patches and
 * removes within them, and leaves unknown mail out. The expected results are built from `NOTHING`,
 * so a test names only the counts that differ.
 */
import { expect, test } from 'vitest'
import { openRepair, type Repair } from '#tests/support/mailbox/open-repair.ts'

const NOTHING = { serverCount: 0, patched: 0, deleted: 0, errors: 0, truncated: false }

/**
 * Both bounds are ages in days, so `from` is normally the larger number.
 */
const runDays = ({ viewport, accountId, inboxId, daysAgo }: Repair, from: number, to: number) =>
  viewport.runRange(
    accountId,
    inboxId,
    new Date(daysAgo(from)).toISOString(),
    new Date(daysAgo(to)).toISOString(),
  )

test('it patches and removes, also beyond the oldest band, and never inserts', async () => {
  const repair = await openRepair('outlook')
  const { server, inboxSubjects, daysAgo } = repair
  for (const subject of ['deleted', 'opened']) await server.add(subject, daysAgo(300))
  await repair.fillInbox()
  await server.remove('deleted')
  await server.markRead('opened')
  await server.add('added', daysAgo(300))

  // The server lists `opened` and `added`, which gives a count of 2, but `added` is not inserted.
  expect(await runDays(repair, 301, 299)).toEqual({ ...NOTHING, serverCount: 2, patched: 1, deleted: 1 })
  expect([inboxSubjects(), inboxSubjects('unread')]).toEqual([['opened'], []])
})

test('a draft stays that its server has saved after the range', async () => {
  const repair = await openRepair('outlook')
  const { server, storage, clock, accountId, inboxId, daysAgo } = repair
  await server.add('draft', daysAgo(1))
  await repair.fillInbox()
  const [id = ''] = repair.query('SELECT id FROM emails').map(String)
  const date = new Date(daysAgo(3)).toISOString()
  const cachedAt = new Date(clock.now() - 20_000).toISOString()
  const draft = { id, accountId, folderId: inboxId, subject: 'draft', isDraft: true, date, cachedAt }
  // Dates the cached draft three days back while the server has it at one day. The range from four
  // to two days ago then holds the row, but the server's list for it is empty.
  await storage.setEmails([draft])

  expect(await runDays(repair, 4, 2)).toEqual(NOTHING)
  expect(repair.inboxSubjects('is_draft = 1')).toEqual(['draft'])
})

test('a range of more than three pages is patched as far as it was listed', async () => {
  const repair = await openRepair('outlook')
  for (const day of [1, 2, 3, 4]) await repair.server.add(`day ${day}`, repair.daysAgo(day))
  await repair.fillInbox()
  for (const day of [3, 4]) await repair.server.star(`day ${day}`)
  repair.interceptListings((params, list) => list({ ...params, limit: 1 }))

  // With one message on a page, three pages reach `day 3`. Of the two starred messages only that
  // one is patched, and `day 4` is not removed, because a list that was cut short proves no
  // absence.
  expect(await runDays(repair, 5, 0)).toEqual({ ...NOTHING, serverCount: 3, patched: 1, truncated: true })
})

test('an empty range, a removed account and a closed database ask the server nothing', async () => {
  const repair = await openRepair('gmail')
  // The range starts one day ago and ends two days ago, so it holds no time at all.
  expect(await runDays(repair, 1, 2)).toEqual(NOTHING)
  await repair.cache.removeAccountData(repair.accountId)
  expect(await runDays(repair, 2, 1)).toEqual(NOTHING)
  await repair.storage.close()
  expect([await runDays(repair, 2, 1), repair.listings]).toEqual([NOTHING, []])
})
