/*
 * Checks that the store gives back how far folders, accounts and the server's feed of changes have
 * been synchronised. The tests save a part of a state, often twice, and read it again to see which
 * fields were replaced, kept or filled with defaults. The last test sends calls through the
 * database thread instead of calling the store directly.
 */
import { beforeEach, expect, test } from 'vitest'
import { startDatabaseThread } from '#tests/support/database-thread.ts'
import { type OpenedStore, openStore } from '#tests/support/open-mail-store.ts'

let mail: OpenedStore['mail']
let values: OpenedStore['values']

beforeEach(() => {
  ;({ mail, values } = openStore())
})

test('a folder stores how far it is synced, and a save changes only the given fields', () => {
  expect(mail.getFolderCursor('a', 'INBOX')).toBeNull()
  // There is no cursor yet, so this creates one, with defaults in the other fields.
  expect(mail.pullDownSyncedOldestDate('a', 'INBOX', 100)).toBe(true)
  expect(mail.getFolderCursor('a', 'INBOX')).toEqual({
    hasMore: false,
    lastFetchedAt: null,
    initialSyncDone: false,
    syncedOldestDateTs: 100,
  })
  // The date only moves back: an equal or later one changes nothing, nor does a value that is not
  // a usable number. The candidate is part of the comparison so that a failure names it.
  for (const candidate of [100, 101, Number.NaN, '5', null]) {
    expect([candidate, mail.pullDownSyncedOldestDate('a', 'INBOX', candidate)]).toEqual([candidate, false])
  }
  mail.saveFolderCursor('a', 'INBOX', { initialSyncDone: true, lastFetchedAt: 'now' })
  // A null is a value and clears `lastFetchedAt`, while the omitted `initialSyncDone` stays true
  // from the save before.
  mail.saveFolderCursor('a', 'INBOX', { hasMore: true, lastFetchedAt: null })
  expect(mail.getAllFolderCursors()).toEqual([
    {
      accountId: 'a',
      folderId: 'INBOX',
      hasMore: true,
      lastFetchedAt: null,
      initialSyncDone: true,
      syncedOldestDateTs: 100,
    },
  ])
})

test('the lists of unread and starred mail have cursors of their own', () => {
  mail.saveUnreadFolderCursor('a', 'INBOX', { lastFetchedAt: 'now' })
  mail.pullDownFlaggedSyncedOldestDate('a', 'INBOX', 50)
  // 60 is later than the stored 50 and is ignored.
  mail.pullDownFlaggedSyncedOldestDate('a', 'INBOX', 60)
  // Neither of the other two lists may create the cursor of the folder itself.
  expect(mail.getFolderCursor('a', 'INBOX')).toBeNull()
  expect(mail.getUnreadFolderCursor('a', 'INBOX')).toEqual({
    hasMore: true,
    lastFetchedAt: 'now',
    syncedOldestDateTs: null,
  })
  expect(mail.getFlaggedFolderCursor('a', 'INBOX')).toMatchObject({ hasMore: true, syncedOldestDateTs: 50 })

  // A save without fields still creates the cursor, so there are two to clear from.
  for (const folder of ['INBOX', 'Work']) mail.saveFolderCursor('a', folder, {})
  mail.clearFolderCursor('a', 'INBOX')
  mail.clearAllUnreadFolderCursorsForAccount('a')
  expect(mail.getAllFolderCursors().map(({ folderId }) => folderId)).toEqual(['Work'])
  // Only the starred cursor of INBOX survives, as neither call clears that kind. Had it gone too,
  // the second value would be undefined.
  expect([
    mail.getUnreadFolderCursor('a', 'INBOX'),
    mail.getFlaggedFolderCursor('a', 'INBOX')?.hasMore,
  ]).toEqual([null, true])
})

test('the state of the synchronisation is restored, with fields that only it knows', () => {
  const state = {
    accountId: 'a',
    historyId: '12',
    backfillComplete: true,
    syncedCount: 3,
    folderDeltaLinks: { INBOX: 'link' },
    imapFolderCursors: { INBOX: { uid: 5 } },
    lastReconcileAt: null,
  }
  mail.saveAccountSyncState({ ...state, syncedCount: 1 })
  // The second save replaces the count of 1 with 3. A field that is undefined is not stored.
  mail.saveAccountSyncState({ ...state, absent: undefined })
  const [read] = mail.getAllAccountSyncStates()
  expect(read).toMatchObject({ ...state, targetDate: null, totalIncrementalSyncs: 0 })
  // `toMatchObject` accepts additional keys, so the missing one needs a check of its own.
  expect(read).not.toHaveProperty('absent')

  mail.saveGlobalSyncState({ phase: 'cleanup' })
  expect(mail.getGlobalSyncState()).toMatchObject({ phase: 'cleanup', initialSyncTargetDays: 30 })
  // 0 means that the column is filled, although the save did not name it.
  expect(values('SELECT contacts_backfilled_at IS NULL FROM global_sync_state')).toEqual([0])
})

test("the position in the server's feed of changes is restored", () => {
  mail.saveLongPollCursor('mail', 'one')
  mail.saveLongPollCursor('mail', 'two')
  // Closing and opening again shows that the position outlives the connection. The second save
  // under the same name has replaced the first.
  mail.close()
  mail.open()
  expect([mail.getLongPollCursor('mail'), mail.getLongPollCursor('other')]).toEqual([{ cursor: 'two' }, null])
  mail.deleteLongPollCursor('mail')
  expect(mail.getLongPollCursor('mail')).toBeNull()
})

// The values sent include booleans, nulls, empty lists and nested objects, which must come back
// with the same types.
test('the answers of the thread reach the main process unchanged', async () => {
  const { store } = startDatabaseThread()
  await store.open('ada')
  await store.setAccounts([{ id: 'a', sendAs: [], senderName: null }])
  await store.saveFolderCursor('a', 'INBOX', { hasMore: true })
  await store.setPendingDraft('d', 'a', { subject: 'Hi' })
  await store.setSnoozeEnabled(false)
  expect(await store.getAccounts()).toMatchObject([{ id: 'a', sendAs: [], senderName: null }])
  expect(await store.getAllFolderCursors()).toMatchObject([{ accountId: 'a', hasMore: true }])
  expect(await store.getPendingDraft('d')).toMatchObject({ payload: { subject: 'Hi' } })
  // Two calls are under way at once, and each must get its own answer.
  expect(await Promise.all([store.getAgentRecents(0, 5), store.searchContacts('x')])).toMatchObject([
    { total: 0 },
    [],
  ])
  // With nothing stored, the deletion reports 0 and that no further round is needed.
  expect(await store.deleteExpiredEmails('2026-01-01')).toEqual({ deleted: 0, more: false })
  expect(await store.getDetailedStorageStats()).toMatchObject({ total: 0, accounts: [] })
})
