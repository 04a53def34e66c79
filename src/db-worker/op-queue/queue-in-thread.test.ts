/*
 * Checks the queue through the proxies that a client of the database thread uses, against real
 * database files. One test compares what a killed process reported with what recovery leaves in
 * the outbox. The other follows a folder's read mark from enqueueing to the unread count, and has
 * an unknown kind rejected.
 */
import { expect, test } from 'vitest'
import { createOpQueueStorageProxy } from '#main/mail/database/store-proxies.ts'
import type { EnqueueInput } from '#shared/types/op-queue.ts'
import { startDatabaseThread } from '#tests/support/database-thread.ts'
import { queueUntilKilled } from '#tests/support/queue/queue-until-killed.ts'

const KILLS = 3

test('everything queued when the process is killed is there at the next start, and nothing is sent twice', async () => {
  const { client, store, folder } = startDatabaseThread()
  const queue = createOpQueueStorageProxy(client)
  for (let kill = 0; kill < KILLS; kill++) {
    // The second argument is 1, 8 and 15 in the three rounds, so each kill comes at a different
    // point.
    const reported = await queueUntilKilled(folder, 1 + ((kill * 7) % 30))
    await store.open('ada')
    const { interruptedSends } = await queue.recoverRunning()
    const interrupted = new Set(interruptedSends.map(({ id }) => id))
    // Read after recovery, so the states compared below are those it left. Looking up by reported
    // id lets other rows in the outbox go unnoticed.
    const found = new Map((await queue.listOutbox()).map(op => [op.id, op]))
    for (const { opId, opType, claimed } of reported) {
      const op = found.get(opId)
      // The claim may have been written although no answer came.
      const wasClaimed = claimed || op?.attemptCount === 1
      // Only a claimed send ends as dead, since it may have gone out. Other claimed changes are
      // queued again but keep their attempt count of 1.
      const expected = wasClaimed && opType === 'send' ? 'dead send_outcome_unknown' : 'queued null'
      expect(`${op?.status} ${op?.lastErrorCode}`).toBe(expected)
      expect([op?.attemptCount, interrupted.has(opId)]).toEqual([
        wasClaimed ? 1 : 0,
        expected.startsWith('dead'),
      ])
    }
    await store.close()
  }
})

test('the thread runs operations of the queue, refuses unknown ones, and keeps a folder marked as read', async () => {
  const { client, store, withFile } = startDatabaseThread()
  await store.open('ada')
  const queue = createOpQueueStorageProxy(client)
  withFile('ada', connection =>
    connection.exec(`
      INSERT INTO emails (id, account_id, unread) VALUES ('m', 'a', 1);
      INSERT INTO email_folders (email_id, account_id, folder_id, date_ts) VALUES ('m', 'a', 'INBOX', 5)`),
  )
  expect(await store.countUnreadInFolder('a', 'INBOX')).toBe(1)
  await queue.enqueue({
    accountId: 'a',
    emailId: null,
    opType: 'mark-folder-read',
    apply: { folderId: 'INBOX', watermarkDateTs: 5, clickedAt: 5 },
  })
  // The message's date equals the watermark of 5, so the limit itself is included.
  expect(await store.countUnreadInFolder('a', 'INBOX')).toBe(0)
  const unknown = { accountId: 'a', emailId: 'm', opType: 'paint', apply: {} } as unknown as EnqueueInput
  await expect(queue.enqueue(unknown)).rejects.toThrow('paint')
  expect(await queue.computeMetadataOverlayBatch(['m'], 'a')).toEqual(new Map())
  expect(await queue.countByStatus()).toEqual({ queued: 1, running: 0, confirmed: 0, dead: 0 })
})
