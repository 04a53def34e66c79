/*
 * Runs the cleanup on a database filled with expired rows and checks what is left, what is
 * reported and which phase is stored. The `delay` handed to the manager is called between two
 * chunks, so the tests use it to look at the database in mid-run or to close it there.
 */
import { expect, test } from 'vitest'
import { createOpQueueStorageProxy } from '#main/mail/database/store-proxies.ts'
import { openSync } from '#tests/support/mailbox/open-sync.ts'
import { change } from '#tests/support/queue/open-op-queue.ts'

const EXPIRED = { accountId: 'a', folderId: 'INBOX', expiresAt: '2020-01-01T00:00:00.000Z' }

/**
 * Writes the rows straight into the table in one statement. The counter runs from 1 to `count`, so
 * 600 gives the ids m1 to m600.
 */
const openExpired = async (count: number) => {
  const opened = await openSync({ messagesPerMailbox: 0 })
  opened.database.withFile('user', file =>
    file
      .prepare(
        `WITH RECURSIVE counter (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM counter WHERE n < ?)
        INSERT INTO emails (id, account_id, expires_at) SELECT 'm' || n, 'a', ? FROM counter`,
      )
      .run(count, EXPIRED.expiresAt),
  )
  return opened
}

test('a run deletes 20,000 rows at most, with reads in between, and nothing that only this device has', async () => {
  const { startManager, storage, database, record, query } = await openExpired(20_001)
  const kept = ['draft', 'queued', 'sending', 'snoozed']
  // Each of these is expired but held by something else: a pending draft, a queued change, a send
  // under way or a snoozed thread. The thread id equals the message id so that the snooze below
  // finds its message. "young" has no expiry.
  await storage.setEmails([
    ...kept.map(id => ({ ...EXPIRED, id, threadId: id })),
    { id: 'young', accountId: 'a' },
  ])
  await storage.setPendingDraft('draft', 'a', {})
  await storage.markEmailSending('sending', new Date().toISOString())
  await createOpQueueStorageProxy(database.client).enqueue(
    change('mark-read', { isRead: true }, { emailId: 'queued' }),
  )
  const never = {
    snoozedAt: null,
    snoozedUntil: null,
    version: null,
    resurfacedAt: null,
    effectiveSortAt: null,
  }
  await storage.upsertThreadSnooze({ ...never, accountId: 'a', threadId: 'snoozed', state: 'snoozed' })
  const pauses: unknown[] = []
  const manager = startManager({
    delay: async ms =>
      void pauses.push([ms, (await storage.getGlobalSyncState())?.phase, await storage.countEmails()]),
  })
  const events = record('cleanup', manager)

  await manager.cleanup()
  // 40 chunks have 39 pauses between them. The table starts with 20,001 + 5 rows, so the first
  // pause sees 19,506 and the last 506.
  expect(pauses).toEqual(
    Array.from({ length: 39 }, (_, chunk) => [200, 'cleanup', 20_006 - 500 * (chunk + 1)]),
  )
  expect(await manager.cleanup()).toEqual({ deleted: 1 })
  // The second run ends within its first chunk and adds no pause.
  expect([events, pauses.length]).toEqual([[{ deleted: 20_000 }, { deleted: 1 }], 39])
  expect(query('SELECT id FROM emails ORDER BY 1')).toEqual([...kept, 'young'])
  expect(query('SELECT phase FROM global_sync_state')).toEqual(['idle'])
})

test('a failing chunk and a closing database both end the run, and the engine is idle again', async () => {
  const { startManager, database, killDatabase, query } = await openExpired(600)
  // 600 rows need a second chunk, so the database closes after the first 500.
  const manager = startManager({ delay: killDatabase })
  const alter = (sql: string) => database.withFile('user', file => file.exec(sql))
  alter(`CREATE TRIGGER refuse BEFORE DELETE ON emails BEGIN SELECT raise(ABORT, 'Refused'); END`)
  await expect(manager.cleanup()).rejects.toThrow('Refused')
  expect(query('SELECT phase FROM global_sync_state')).toEqual(['idle'])

  alter('DROP TRIGGER refuse')
  // The refused run deleted nothing, so a full chunk is still there. The closed database ends this
  // run with its count instead of an error.
  expect(await manager.cleanup()).toEqual({ deleted: 500 })
  expect(manager.state.phase).toBe('idle')
})
