/*
 * Confirms three changes, a read mark, a move and a move of a conversation, and then has another
 * device revert them on the server. A folder update brings the reverted state into the cache
 * before the confirmed changes are swept. The sweep must leave that newer state alone.
 */
import { expect, test } from 'vitest'
import { openBadges } from '#tests/support/mailbox/open-badges.ts'
import { listFromRemote } from '../lists/remote-page.ts'

test('a change that is written once more takes back nothing that another device has done since', async () => {
  const { mail, mailbox, stores, clock, query, pull, untilSettled } = await openBadges()
  const server = mail.of('outlook')
  const { accountId } = server
  const inbox = server.folderId('inbox')
  const folder = { id: 'folder-a', name: 'a', wellKnownName: null, parentId: null }
  server.addFolder(folder)
  const [read, moved, thread] = [server.deliver(), server.deliver(), server.deliver()]
  await pull(accountId, inbox)
  const { opsService, syncManager, storage } = stores()
  const move = { accountId, sourceFolder: inbox, targetFolderId: folder.id }
  await opsService.markRead({ accountId, emailId: read.id, isRead: true })
  await opsService.move({ ...move, emailId: moved.id })
  await opsService.threadMove({ ...move, threadId: thread.threadId })
  await untilSettled()

  server.update(read.id, { unread: true })
  for (const { id } of [moved, thread]) server.update(id, { folderIds: [inbox] })
  clock.advance(60_000)
  await syncManager.updateFolder(accountId, inbox, { bypassThrottle: true })
  await listFromRemote(mailbox, { accountId, folderId: inbox })
  // Puts the confirmations 400 seconds further into the past, so that the sweep finds the three
  // changes expired. The clock alone has gone on by 60 seconds.
  query('UPDATE op_queue SET confirmed_at = confirmed_at - 400000')
  expect(await opsService.sweepExpiredConfirmed()).toBe(3)
  expect(await storage.getEmail(read.id)).toMatchObject({ unread: true })
  for (const { id } of [moved, thread]) expect(await storage.getFoldersForEmail(id)).toContain(inbox)
})
