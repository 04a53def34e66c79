import { expect, test } from 'vitest'
import { openSync } from '#tests/support/mailbox/open-sync.ts'
import { _createAccountProgress, _persistState } from './sync-state.ts'

const TIME = '2025-01-01T00:00:00.000Z'

const progressOf = (id: string) =>
  _createAccountProgress({ id, email: 'ada@mail.test', platform: 'outlook' }, TIME)

test('a restart finds the whole state as it was saved', async () => {
  const { sync, startManager } = await openSync({ messagesPerMailbox: 0 })
  const progress = {
    ...progressOf('a'),
    historyId: 'https://link/inbox',
    imapFolderCursors: { INBOX: 'cursor' },
    folderDeltaLinks: { inbox: 'https://link/inbox' },
    outlookDeltaPageTokens: { drafts: 'https://link/page' },
    outlookFailedDeltaFolders: ['archive'],
    oldestSyncedDate: '2025-01-02',
    lastOutlookPoll: '2025-01-03',
    lastIncrementalSyncAt: '2025-01-04',
    lastSyncedAt: '2025-01-05',
    lastReconcileAt: '2025-01-06',
    backfillComplete: true,
    syncedCount: 7,
    lastIncrementalChangesCount: 0,
    totalIncrementalSyncs: 3,
  }
  sync.state = {
    phase: 'cleanup',
    initialSync: {
      isComplete: true,
      startedAt: TIME,
      completedAt: '2025-02-01',
      targetDays: 9,
      accounts: { a: progress },
    },
    lastIncrementalSync: '2025-03-01',
    stats: { totalEmailsSynced: 1, totalBodiesSynced: 2, storageUsed: 3 },
  }
  await _persistState(sync)
  const restarted = startManager()
  await restarted.hydrate()
  expect(restarted.state).toStrictEqual(sync.state)
})

test('a new database is idle without accounts, and what a row lacks takes its default', async () => {
  const { manager, storage, clock } = await openSync({ messagesPerMailbox: 0 })
  const fresh = structuredClone(manager.state)
  await manager.hydrate()
  expect(manager.state).toEqual(fresh)

  await storage.saveGlobalSyncState({})
  await storage.saveAccountSyncState({
    accountId: 'a',
    lastIncrementalSyncAt: TIME,
    lastSyncedAt: null,
    imapFolderCursors: 7,
  })
  await manager.hydrate()
  const progress = manager.state.initialSync.accounts.a
  const targetDate = new Date(clock.now() - 30 * 86_400_000).toISOString()
  expect(progress).toMatchObject({
    email: '',
    platform: 'gmail',
    historyId: null,
    targetDate,
    lastSyncedAt: TIME,
  })
  expect(progress).not.toHaveProperty('imapFolderCursors')
})

test('an account that is removed during a save is not written back, and loses its back-off', async () => {
  const { sync, manager, gate, query } = await openSync({ messagesPerMailbox: 0 })
  sync.state.initialSync.accounts = { a: progressOf('a'), b: progressOf('b') }
  gate.recordThrottle('a')
  const saving = _persistState(sync)
  manager.removeAccount('a')
  await saving
  expect(query('SELECT account_id FROM account_sync_state')).toEqual(['b'])
  expect(gate.isThrottled('a')).toBe(false)
})
