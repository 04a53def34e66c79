/*
 * Checks that the change feed still delivers what a folder's first page has missed. Each test
 * opens a simulated mailbox, disturbs the sync at a chosen moment and then updates the inbox
 * again. The proof is what the storage holds for one message at the end.
 */
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { openSync } from '#tests/support/mailbox/open-sync.ts'

const NOW = { bypassThrottle: true }

test('a first sync that ends between its page and the live flag misses no change', async () => {
  const { mail, manager, startManager, storage, database } = await openSync({ messagesPerMailbox: 5 })
  const gmail = mail.of('gmail')
  const { id } = gmail.deliver()
  const execute = (sql: string) => database.withFile('user', connection => connection.exec(sql))
  // Makes the cursor insert fail after the page's messages are stored, which stands for a process
  // that dies between the two.
  execute(`CREATE TRIGGER crash BEFORE INSERT ON folder_cursors BEGIN SELECT RAISE(ABORT, 'crash'); END`)
  expect(await manager.updateFolder(gmail.accountId, 'INBOX')).toMatchObject({ ok: false })
  expect(await storage.getEmail(id)).toBeTruthy()
  execute('DROP TRIGGER crash')
  gmail.remove(id)

  const restarted = startManager()
  await restarted.hydrate()
  await restarted.updateFolder(gmail.accountId, 'INBOX', NOW)
  await restarted.updateFolder(gmail.accountId, 'INBOX', NOW)
  expect(await storage.getEmail(id)).toBeNull()
})

// `isInboxLive` updates the inbox once beforehand, and `endsAfterPage` holds the overtaking cycle
// until the trash page is written.
test.each([
  { overtaker: 'another first page', isInboxLive: false, endsAfterPage: false },
  { overtaker: 'a whole cycle', isInboxLive: true, endsAfterPage: false },
  { overtaker: 'a cycle that ends after it', isInboxLive: true, endsAfterPage: true },
])('the feed repeats what a first page has missed, when $overtaker knew more', async row => {
  const { api, mail, startManager, storage } = await openSync({ messagesPerMailbox: 5 })
  const gmail = mail.of('gmail')
  const { id } = gmail.deliver({ folderIds: ['TRASH'] })
  const update = (folderId: string) => manager.updateFolder(gmail.accountId, folderId, NOW)
  const [isApplied, isPageWritten] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  let overtaking: Promise<unknown> | undefined
  const manager = startManager({
    emailApi: {
      ...api,
      async listEmails(request) {
        const page = await api.listEmails(request)
        if (request.folderId !== 'TRASH') return page
        // The page is already fetched, so it still shows the old unread state. The delivery adds a
        // second change, which the limit of 1 below puts on another feed page.
        gmail.update(id, { unread: false })
        gmail.deliver()
        overtaking = update('INBOX')
        // Waiting for the whole overtaking cycle in the last row would hang: that cycle waits for
        // `isPageWritten`, which is resolved only after this page has returned.
        await (row.endsAfterPage ? isApplied.promise : overtaking)
        return page
      },
      async fetchChanges(request) {
        if (request.pageToken && row.endsAfterPage) {
          isApplied.resolve()
          await isPageWritten.promise
        }
        return api.fetchChanges({ ...request, limit: 1 })
      },
    },
  })
  if (row.isInboxLive) await update('INBOX')
  await update('TRASH')
  isPageWritten.resolve()
  await overtaking

  // Must bring the unread change once more, as the trash page was written with the older state.
  await update('INBOX')
  expect(await storage.getEmail(id)).toMatchObject({ unread: false })
})

test('the inbox of an Outlook account follows its own feed, also when another folder came first and no links did', async () => {
  const { mail, backend, manager, storage, clock } = await openSync({ messagesPerMailbox: 5 })
  const outlook = mail.of('outlook')
  const update = (key: 'trash' | 'inbox') =>
    manager.updateFolder(outlook.accountId, outlook.folderId(key), NOW)
  // Refuses the links, so that the inbox has to get its feed without them.
  backend.faults.plan('POST /api/vu-zodar/outlook/delta-links', { answer: refusal(503, 'unavailable') }, 9)
  await update('trash')
  await update('inbox')
  // Arrives after both first pages, so neither of them can have shown it.
  const { id } = outlook.deliver()
  clock.advance(600_000)
  await update('inbox')
  expect(await storage.getEmail(id)).toBeTruthy()
})
