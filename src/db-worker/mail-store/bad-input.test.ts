/*
 * Calls the store with malformed arguments and checks that each call resolves with an ordinary
 * value, such as an empty list, null, false or 0, instead of rejecting. A table pairs each call
 * with its answer. One store with a single message serves the whole table, and the calls run in
 * order, so an entry may depend on an earlier one: getEmail reads what patchEmail has just
 * written.
 */
import { expect, test } from 'vitest'
import type { SqliteStorageProxy } from '#main/mail/database/store-proxies.ts'
import { startDatabaseThread } from '#tests/support/database-thread.ts'

/**
 * None of these ids exists. There are more of them than the 32,766 parameters that SQLite accepts
 * in one statement by default, so a query with one placeholder for each id would fail. Where "m"
 * is added at the end, the answer also shows that the list was not cut short.
 */
const MANY = Array.from({ length: 40_000 }, (_, n) => `x${n}`)
/**
 * NaN is neither above nor below any number, so no message lies on either side of this position.
 * Lists bounded by it must be empty, and counts 0.
 */
const NOWHERE = { ts: Number.NaN, id: 'm' }
/**
 * The folder that does hold the message, so that an empty answer comes from the bad bound and not
 * from an empty folder.
 */
const PAIRS = [{ accountId: 'a', folderId: 'INBOX' }]
const NO_CYCLE = { snoozedAt: null, snoozedUntil: null }

/** Message "m" of account "a" is in the inbox, unread, and belongs to conversation "t". */
const CALLS: readonly (readonly [call: (store: SqliteStorageProxy) => Promise<unknown>, answer: unknown])[] =
  [
    [store => store.getEmails([...MANY, 'm', '']), [expect.objectContaining({ id: 'm' })]],
    [store => store.getEmails([]), []],
    [store => store.getFoldersForEmails('a', [...MANY, 'm']), new Map([['m', ['INBOX']]])],
    [store => store.getFoldersForEmails('', ['m']), new Map()],
    [store => store.getFoldersForEmail(''), []],
    [store => store.isEmailInFolder('m', 'a', ''), false],
    [store => store.getFolderMaxDateTs('a', ''), null],
    [store => store.getUnreadFolderAnchorIds('a', 'INBOX', [...MANY, 'm'], Number.NaN), []],
    [store => store.getAggregateEmails([]), []],
    [store => store.getAggregateEmails(PAIRS, { beforeDate: 'some day' }), []],
    [
      store => store.getAggregateEmailsRange(PAIRS, { limit: Number.NaN, upper: NOWHERE }),
      { rows: [], truncated: false },
    ],
    [store => store.countAggregateRange(PAIRS, { above: NOWHERE }), 0],
    [store => store.locateAggregateCursor(PAIRS, Number.NaN), null],
    [store => store.locateAggregateCursor(PAIRS, 1e9), { ts: 5, id: 'm' }],
    [store => store.getThreadCounts('a', MANY), new Map()],
    [store => store.getEmailsForThread('a', ''), []],
    [store => store.listThreadMemberIds('a', '', { limit: -1 }), []],
    [
      store => store.checkEmailIdsOverlap('a', 'INBOX', [...MANY, 'm']),
      { hasOverlap: true, overlappingIds: ['m'] },
    ],
    [store => store.getNewestCachedEmailDate('a', 'INBOX', { excludeIds: [...MANY, 'm'] }), null],
    [store => store.getFolderEmailIdsBetween('a', 'INBOX', Number.NaN, 9), []],
    [store => store.getFolderEmailIdsAfter('', '', 0), []],
    [store => store.rawUnreadMembership({ accountId: '', emailIds: [] }), { emailIds: [], rows: [] }],
    [store => store.opQueueStatuses(MANY), []],
    [store => store.searchEmails('"*" OR (NEAR -'), []],
    [store => store.searchEmails('', { filters: { participant: `'"%_` } }), []],
    [store => store.listRecentEmails({ sinceMs: Number.POSITIVE_INFINITY }), []],
    [store => store.listCorpusForSweep(Number.NaN), []],
    [store => store.searchContacts('a', Number.NaN), []],
    [store => store.topContacts(-1), []],
    [store => store.pickNextPrefetchCandidate(MANY, MANY, MANY), null],
    [store => store.upsertBodyForPrefetch('', null, null), 'no-row'],
    [store => store.backfillEmailMessageId('', ''), false],
    [store => store.removeEmailFromFolder('', 'a', 'INBOX'), false],
    [store => store.removeThreadFromFolder('t', '', 'INBOX'), 0],
    [store => store.restoreThreadToFolder('', 'a', 'INBOX', Number.NaN), 0],
    [store => store.clearThreadSnooze('a', ''), 0],
    [store => store.markThreadSnoozeAcknowledgedAhead('a', 't', NO_CYCLE), 0],
    [store => store.isSnoozedByEmail('a', ''), false],
    [store => store.reapplySnoozeHides('', 'INBOX'), []],
    [store => store.patchEmailMeta('', { unread: true }), []],
    [
      store =>
        store.patchEmail('m', { subject: {}, from_addr: ['x'], is_draft: 'no', folder_id: 7, extra: [] }),
      undefined,
    ],
    [
      store => store.getEmail('m'),
      expect.objectContaining({ subject: '', from: null, isDraft: true, extra: [] }),
    ],
    [store => store.confirmDraftUpsert(null, '', null), false],
    [store => store.confirmImapMove('m', '', 'a', 'INBOX'), false],
    [store => store.deleteEmail(''), 0],
  ]

test('the thread answers any malformed call with a value of the declared type', async () => {
  const { store, withFile } = startDatabaseThread()
  await store.open('ada')
  // The date, 5 milliseconds after the epoch, comes back as "ts: 5" from locateAggregateCursor.
  await store.setEmails([
    {
      email: { id: 'm', accountId: 'a', threadId: 't', unread: true, date: new Date(5) },
      folders: ['INBOX'],
    },
  ])
  // Cuts the stored JSON short, directly in the file, so that the calls also meet a damaged row.
  // SQLite's JSON functions raise an error on such text unless it is checked first. This has to
  // follow setEmails, which writes the row.
  withFile('ada', connection => connection.exec(`UPDATE emails SET extras_json = '{"to":'`))
  // The source text of the call stands on both sides, so that a failure shows which entry it
  // belongs to. A call that rejects ends the test here.
  for (const [call, answer] of CALLS) expect([`${call}`, await call(store)]).toEqual([`${call}`, answer])
})
