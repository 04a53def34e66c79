/*
 * Checks what the sync engine tells its hooks when it deletes or writes mail. The hooks here
 * throw, reject or never settle, and neither the deletions nor the update may fail or hang because
 * of it.
 */
import { expect, test } from 'vitest'
import { createOpQueueStorageProxy } from '#main/mail/database/store-proxies.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { openLiveInbox } from '#tests/support/mailbox/open-live-inbox.ts'
import { openSync } from '#tests/support/mailbox/open-sync.ts'
import { change } from '#tests/support/queue/open-op-queue.ts'

const accountId = 'a'

test('a deletion keeps a draft whose save is queued, and tells the windows only of rows that were deleted', async () => {
  const { manager, storage, database, query } = await openSync({ messagesPerMailbox: 0 })
  await storage.setEmails(['draft', 'mail', 'late'].map(id => ({ id, accountId, folderId: 'INBOX' })))
  await createOpQueueStorageProxy(database.client).enqueue(
    change('draft-upsert', { composeData: composeData() }, { emailId: 'draft' }),
  )
  const [toQueue, toWindows]: [string[], string[]] = [[], []]
  manager.installHook('onEmailHardDeleted', id => {
    toQueue.push(id)
    throw new Error('A failing hook')
  })
  // Notes the id and rejects in one expression.
  manager.installHook('onEmailRemovedNotify', id => Promise.reject(toWindows.push(id)))

  // The queued save spares 'draft', so no hook hears of it. 'unknown' has no row, so the queue is
  // told but the windows are not.
  for (const id of ['draft', 'mail', 'unknown']) await manager.hardDeleteEmail(id, accountId)
  // Not awaited: the account goes while the deletion is still at its first checks, so 'late' keeps
  // its row and no hook is called.
  const overtaken = manager.hardDeleteEmail('late', accountId)
  manager.removeAccount(accountId)
  await overtaken
  expect(query('SELECT id FROM emails ORDER BY 1')).toEqual(['draft', 'late'])
  expect([toQueue, toWindows]).toEqual([['mail', 'unknown'], ['mail']])
})

test('a written page offers the sends that it may confirm, without waiting for the answer', async () => {
  const { manager, storage, update, accountId } = await openLiveInbox('gmail')
  const offered: string[] = []
  manager.installHook('onSendConfirmCandidates', candidates => {
    offered.push(...candidates.map(({ id }) => id))
    // Never settles, so the update below would hang if it waited for the hook.
    return new Promise(() => {})
  })
  await storage.setEmails([{ id: 'sent', accountId, folderId: 'SENT', messageId: '<1@mail.test>' }])
  await storage.markEmailSending('sent', new Date().toISOString())
  expect(await update({ force: true })).toMatchObject({ ok: true })
  expect(offered).toEqual(['sent'])
})
