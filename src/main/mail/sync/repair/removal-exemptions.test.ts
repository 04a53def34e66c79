// Shows what neither reconciler may remove. In each case the server has lost the message "gone", which is removed
// unless the whole list is in doubt.

import { randomUUID } from 'node:crypto'
import { describe, expect, test } from 'vitest'
import { segmentTimeRange } from '#shared/mail/segment-bands.ts'
import { openRepair, PROVIDERS, type Repair } from '#tests/support/mailbox/open-repair.ts'

type Case = Readonly<{
  provider?: (typeof PROVIDERS)[number]
  arrange: (repair: Repair) => unknown
  /** The messages that stay, beside "listed". */
  stays: string
}>

const iso = (ms: number) => new Date(ms).toISOString()

/** Stores a row of the inbox that no server has, cached an hour ago. */
const cacheRow = ({ storage, accountId, inboxId, daysAgo }: Repair, fields: object = {}) => {
  // The hour keeps the row clear of the protection for mail cached moments ago, so a case that
  // spares it must do so for its own reason.
  const row = { id: 'row', subject: 'row', date: iso(daysAgo(1)), cachedAt: iso(daysAgo(1 / 24)) }
  return storage.setEmails([{ ...row, accountId, folderId: inboxId, ...fields }])
}

const CASES: Readonly<Record<string, Case>> = {
  'anything, when the listing fails on its second page': {
    arrange: ({ interceptListings }) =>
      interceptListings(async (params, list) => {
        // The first page names a next one, which makes the reconciler ask again and meet the
        // error. Half a list proves no absence, so "gone" stays.
        if (params.pageToken) throw new Error('broken')
        return { ...(await list(params)), pageToken: 'next' }
      }),
    stays: 'gone',
  },
  'anything, when the pages never end': {
    // Without an end there is no complete list, so the reconciler has to give up by itself and
    // remove nothing.
    arrange: ({ interceptListings }) =>
      interceptListings(async () => ({
        emails: [],
        total: 9,
        syncToken: null,
        hasMore: true,
        pageToken: 'next',
      })),
    stays: 'gone',
  },
  'anything, when the server has more and names no next page': {
    arrange: ({ interceptListings }) =>
      interceptListings(async (params, list) => ({ ...(await list(params)), hasMore: true })),
    stays: 'gone',
  },
  'a message that arrives during the listing': {
    arrange: repair =>
      repair.interceptListings(async (params, list) => {
        const page = await list(params)
        // The row is stored after the server has made its list, so its absence from the page says
        // nothing about it.
        await cacheRow(repair)
        return page
      }),
    stays: 'row',
  },
  'a message that was cached 14 seconds ago': {
    arrange: repair => cacheRow(repair, { cachedAt: iso(repair.clock.now() - 14_000) }),
    stays: 'row',
  },
  'a draft with a temporary id': {
    arrange: repair => cacheRow(repair, { id: randomUUID() }),
    stays: 'row',
  },
  'a draft whose upload is pending': {
    async arrange(repair) {
      await cacheRow(repair)
      await repair.storage.setPendingDraft('row', repair.accountId, {})
    },
    stays: 'row',
  },
  'a message that the user is moving, which its server has done already': {
    async arrange({ query, queue, accountId, inboxId }) {
      // The id comes from the cache, which still holds the message because the inbox was filled
      // before the server lost it.
      const [emailId = ''] = query("SELECT id FROM emails WHERE subject = 'gone'").map(String)
      const change = { accountId, emailId, sourceFolder: inboxId } as const
      await queue.enqueue({ ...change, opType: 'move', apply: { targetFolderId: 'other' } })
    },
    stays: 'gone',
  },
  'a conversation that is back from a snooze': {
    async arrange(repair) {
      await cacheRow(repair, { threadId: 'thread' })
      // All times are empty, so the state alone has to protect the conversation, which the row
      // joins by its thread id.
      const times = { snoozedAt: null, snoozedUntil: null, resurfacedAt: null, effectiveSortAt: null }
      const { storage, accountId } = repair
      await storage.upsertThreadSnooze({
        ...times,
        accountId,
        threadId: 'thread',
        state: 'resurfaced',
        version: 1,
      })
    },
    stays: 'row',
  },
  'an IMAP draft that only this device has': {
    provider: 'imap',
    arrange: repair => cacheRow(repair, { isDraft: true }),
    stays: 'row',
  },
  'an IMAP sent copy that only this device has': {
    provider: 'imap',
    arrange: repair => cacheRow(repair, { platform: 'imap', messageId: 'row', localSmtpSent: true }),
    stays: 'row',
  },
  'an IMAP message that the listing misses and the folder holds': {
    provider: 'imap',
    // An empty listing would condemn both messages. The folder still holds "listed", which
    // therefore stays, and has lost "gone", which is removed.
    arrange: ({ interceptListings }) =>
      interceptListings(async (params, list) => ({ ...(await list(params)), emails: [] })),
    stays: '',
  },
  'an IMAP message whose absence the server fails to confirm': {
    provider: 'imap',
    arrange: ({ emailApi }) => {
      // Without a confirmation nothing may go: an error counts as doubt and not as absence.
      emailApi.confirmAbsentFromFolder = () => Promise.reject(new Error('broken'))
    },
    stays: 'gone',
  },
}

const RECONCILERS: Readonly<Record<string, (repair: Repair, segmentIdx: number) => Promise<unknown>>> = {
  'a pass': ({ pass }, segmentIdx) => pass(segmentIdx),
  'the viewport': ({ viewport, accountId, inboxId, clock }, segmentIdx) => {
    // The viewport takes dates and no band number, so the band is turned into its range and both
    // reconcilers cover the same mail.
    const { startMs, endMs } = segmentTimeRange(segmentIdx, clock.now())
    return viewport.runRange(accountId, inboxId, iso(startMs), iso(endMs))
  },
}

describe.each(Object.entries(RECONCILERS))('%s does not remove', (_name, reconcile) => {
  test.each(Object.entries(CASES))('%s', async (_case, { provider = 'gmail', arrange, stays }) => {
    const repair = await openRepair(provider)
    for (const subject of ['listed', 'gone']) await repair.server.add(subject, repair.daysAgo(2))
    await repair.fillInbox()
    // The order matters: the cache is filled while the server has both messages, and only then is
    // one lost and the case arranged.
    await repair.server.remove('gone')
    await arrange(repair)

    await reconcile(repair, 0)
    // An empty "stays" adds no name. Where "row" stays, the absence of "gone" shows that the run
    // did remove mail.
    expect(repair.inboxSubjects()).toEqual(['listed', stays].filter(Boolean).sort())
  })

  test.each(PROVIDERS)('%s: mail at the edges of its range, or deleted mail beyond them', async provider => {
    const repair = await openRepair(provider)
    const { startMs, endMs } = segmentTimeRange(1, repair.clock.now() + 60_000)
    // The end of a range is exclusive: mail at endMs - 1000 belongs to the band, and mail at endMs
    // does not.
    const inside = { oldest: startMs, newest: endMs - 1000, 'lost within': startMs }
    const outside = { 'lost before': startMs - 1000, 'lost after': endMs }
    for (const [subject, date] of Object.entries({ ...inside, ...outside }))
      await repair.server.add(subject, date)
    await repair.fillInbox()
    for (const subject of ['lost within', ...Object.keys(outside)]) await repair.server.remove(subject)

    await reconcile(repair, 1)
    // The server has lost three messages, but only "lost within" lies in the range and is removed.
    // For the other two the listing is no evidence.
    expect(repair.inboxSubjects()).toEqual(['lost after', 'lost before', 'newest', 'oldest'])
  })
})
