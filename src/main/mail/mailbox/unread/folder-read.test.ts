/*
 * Runs folder marking from the click to the final badge against simulated mail servers and a real
 * SQLite cache. A click puts a row into the operation queue, and that row hides the folder's
 * unread mail while the cached rows stay as they are. The tests then change what happens around
 * the click: mail arrives, moves, is marked again, the job is refused or held back, the app
 * restarts. Most plan the server's answer before they click, because the job may go out at once,
 * and wait for the queue to settle before they compare badge, visible list and server state.
 */
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { ok, refusal } from '#local-backend/answers.ts'
import { forceOffline } from '#main/foundation/offline-switch.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { MARK_ALL_READ_ROUTE, openBadges, openImapBadges } from '#tests/support/mailbox/open-badges.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import {
  _releaseFolderReadIfSettled,
  markAggregateFolderReadViaOps,
  markFolderReadViaOps,
} from './folder-read.ts'

const HOUR_MS = 3_600_000

/** Puts three unread messages into Outlook's archive, all cached. */
const openFolder = async () => {
  const opened = await openBadges()
  const { mailbox, service, query, backend } = opened
  const server = opened.mail.of('outlook')
  const [{ accountId }, folderId] = [server, server.folderId('archive')]
  const deliver = (date: number) => server.deliver({ folderIds: [folderId], date }).id
  // Oldest first: three hours, two hours, one hour. The folder list comes newest first, so
  // expectations about these ids use the reversed order.
  const emailIds = [3, 2, 1].map(hours => deliver(Date.now() - hours * HOUR_MS))
  await opened.pull(accountId, folderId)
  // Asks for the whole account, so a marking of another folder in it would count as a mask too.
  const isMasked = async () => (await service.listActiveFolderReadOps(accountId)).length > 0
  return {
    ...opened,
    server,
    accountId,
    folderId,
    emailIds,
    deliver,
    isMasked,
    markAll: () => markFolderReadViaOps(mailbox, { accountId, folderId }),
    /** Makes the server accept to mark the folder, and leaves the marking to the test. */
    delayJob: () => backend.faults.plan(MARK_ALL_READ_ROUTE, { answer: ok() }),
    badge: () => opened.badgeOf(accountId, folderId),
    // Counts the raw rows of the cache, in whatever folder, past the mask. Compared with
    // `shownUnread`, it tells mail that is merely hidden from mail that has been written as read.
    storedUnread: () => query('SELECT count(*) FROM emails WHERE unread = 1')[0],
    untilUnmasked: () => waitFor('the mask to fall', async () => !(await isMasked())),
    async shownUnread() {
      // Reads through the storage's folder list, where the mask applies, so masked mail comes back
      // as read here although its row still says unread.
      const { emails } = await opened.stores().storage.getEmailsForFolder(accountId, folderId, { limit: 50 })
      return emails.filter(({ unread }) => unread).map(({ id }) => id)
    },
  }
}

test('a folder shows as read at once, without new and re-marked mail, and is written when a count agrees', async () => {
  const folder = await openFolder()
  const { accountId, folderId, server, emailIds, countPollClock } = folder
  const [remarked = '', ...others] = emailIds
  folder.delayJob()
  await folder.markAll()
  // The mask alone brings badge and list to zero. The three rows stay unread, which is what allows
  // a refusal to restore them.
  expect([await folder.badge(), await folder.shownUnread(), folder.storedUnread()]).toEqual([0, [], 3])

  await folder.untilSettled()
  await folder.stores().opsService.markRead({ accountId, emailId: remarked, isRead: false })
  await folder.untilSettled()
  // Arrives after the click with a later date than the newest row at that time, so it lies above
  // the watermark and the mask leaves it visible.
  const arrived = folder.deliver(Date.now())
  await folder.pull(accountId, folderId)
  expect([await folder.badge(), await folder.shownUnread()]).toEqual([2, [arrived, remarked]])
  // Four rows are unread in the cache: the three old ones and the new arrival. Two of them are
  // hidden, hence the badge of 2.
  expect([await folder.isMasked(), folder.storedUnread()]).toEqual([true, 4])

  // The server accepted the job without marking anything, so its count was 4 against 2 visible.
  // Reading the two others brings it to 2, and a count no higher than the visible one confirms the
  // mask.
  for (const id of others) server.update(id, { unread: false })
  folder.clock.advance(10_000)
  // The count poll has a clock of its own. Its next round fetches the count that now agrees, and
  // the confirmation writes the hidden rows as read.
  await countPollClock.advance(60_000)
  await folder.untilUnmasked()
  expect([await folder.badge(), await folder.shownUnread()]).toEqual([2, [arrived, remarked]])
  expect(folder.storedUnread()).toBe(2)
})

test('mail that was marked unread before the click is read as well, but not what has left the folder', async () => {
  const folder = await openFolder()
  const { accountId, folderId, server, emailIds } = folder
  const { opsService } = folder.stores()
  const [first = '', second = '', moved = ''] = emailIds
  await opsService.markRead({ accountId, emailId: first, isRead: false })
  await folder.untilSettled()
  // Unlike the first message, these two are not waited for, so their changes may still be in the
  // queue when the folder is marked.
  for (const emailId of [second, moved]) await opsService.markRead({ accountId, emailId, isRead: false })
  const target = { sourceFolder: folderId, targetFolderId: server.folderId('inbox') }
  await opsService.move({ accountId, emailId: moved, ...target })
  await folder.markAll()
  expect([await folder.badge(), await folder.shownUnread()]).toEqual([0, []])
  await folder.untilSettled()
  // No answer is planned here, so the server does the marking itself. The message moved to the
  // inbox before the click is the one left unread.
  expect(emailIds.filter(id => server.find(id)?.unread)).toEqual([moved])
})

test.each(['move', 'threadMove'] as const)(
  'unread mail that comes by a %s after the click stays unread',
  async change => {
    const folder = await openFolder()
    const { accountId, folderId, server } = folder
    // Two hours old is older than the folder's newest message, which is one hour old. The date
    // alone would put this mail under the watermark, so its later arrival has to be what keeps it
    // unread.
    const [inbox, date] = [server.folderId('inbox'), Date.now() - 2 * HOUR_MS]
    const { id: emailId, threadId } = server.deliver({ folderIds: [inbox], date })
    await folder.pull(accountId, inbox)
    folder.delayJob()
    await folder.markAll()
    // Carries both ids because `move` goes by message and `threadMove` by conversation.
    const mail = { accountId, emailId, threadId }
    await folder.stores().opsService[change]({ ...mail, sourceFolder: inbox, targetFolderId: folderId })
    await folder.untilSettled()
    expect([await folder.badge(), await folder.shownUnread()]).toEqual([1, [emailId]])
    expect(server.find(emailId)).toMatchObject({ unread: true, folderIds: [folderId] })
  },
)

test('conversations that are filed after the click are read where they lie then', async () => {
  const { mail, pull, stores, untilSettled, mailbox, backend } = await openBadges()
  const server = mail.of('outlook')
  const [{ accountId }, sourceFolder, targetFolderId] = [
    server,
    server.folderId('inbox'),
    server.folderId('archive'),
  ]
  const [moved, archived] = [server.deliver(), server.deliver()]
  await pull(accountId, sourceFolder)
  // The accepted job marks nothing on the server, so the read state expected there at the end must
  // come with the moved conversations.
  backend.faults.plan(MARK_ALL_READ_ROUTE, { answer: ok() })
  await markFolderReadViaOps(mailbox, { accountId, folderId: sourceFolder })
  const { opsService, storage } = stores()
  await opsService.threadMove({ accountId, threadId: moved.threadId, sourceFolder, targetFolderId })
  await opsService.threadArchive({ accountId, threadId: archived.threadId, sourceFolder })
  await untilSettled()
  const { emails } = await storage.getEmailsForFolder(accountId, targetFolderId, { limit: 50 })
  expect(emails.map(({ unread }) => unread)).toEqual([false, false])
  expect([moved, archived].map(({ id }) => server.find(id)?.unread)).toEqual([false, false])
})

test('mail that left the folder after the click, and is brought back, stays read', async () => {
  const folder = await openFolder()
  const { accountId, folderId, server, emailIds } = folder
  const { opsService } = folder.stores()
  const [emailId = '', filed = '', reported = ''] = emailIds
  const inbox = server.folderId('inbox')
  const conversation = { accountId, threadId: server.find(filed)?.threadId ?? '' }
  const report = { accountId, emailId: reported }
  folder.delayJob()
  await folder.markAll()
  // Three ways out of the folder: deletion, a conversation move and a spam report. The way back
  // differs for each, and deletion needs the operation ids kept here.
  const { opIds } = await opsService.deleteEmail({ accountId, emailId, sourceFolder: folderId })
  await opsService.threadMove({ ...conversation, sourceFolder: folderId, targetFolderId: inbox })
  await opsService.markSpam({ ...report, sourceFolder: folderId })
  await folder.untilSettled()
  await opsService.undoRemoval({ kind: 'delete', opIds })
  await opsService.threadMove({ ...conversation, sourceFolder: inbox, targetFolderId: folderId })
  await opsService.notSpam({ ...report, sourceFolder: server.folderId('spam'), restoreFolderId: folderId })
  await folder.untilSettled()
  // Checks first that all three are back in the folder. Otherwise an empty unread list could just
  // mean that they are missing.
  expect(emailIds.map(id => server.find(id)?.folderIds)).toEqual([[folderId], [folderId], [folderId]])
  expect([await folder.badge(), await folder.shownUnread()]).toEqual([0, []])
})

test.each(['before', 'after'])(
  'Gmail mail that was moved %s the click, and returns with its label, is as unread as it was then',
  async moved => {
    const { mail, pull, stores, untilSettled, mailbox, backend } = await openBadges()
    const server = mail.of('gmail')
    const { accountId } = server
    // The second message stays in the inbox, so the folder is not empty when the click follows the
    // move.
    const [emailId = ''] = [['INBOX', 'Label_1'], ['INBOX']].map(
      folderIds => server.deliver({ folderIds, date: Date.now() - HOUR_MS }).id,
    )
    await pull(accountId, 'INBOX')
    backend.faults.plan(MARK_ALL_READ_ROUTE, { answer: ok() })
    const { opsService, storage } = stores()
    const steps = [
      () => opsService.move({ accountId, emailId, sourceFolder: 'INBOX', targetFolderId: 'Label_2' }),
      () => markFolderReadViaOps(mailbox, { accountId, folderId: 'INBOX' }),
    ]
    // Each step settles before the next one starts. The order of move and click is therefore
    // definite, not two changes waiting together.
    for (const step of moved === 'before' ? steps : steps.toReversed()) {
      await step()
      await untilSettled()
    }
    const back = { sourceFolder: 'Label_2', targetFolderId: 'INBOX', inboxLabelId: 'Label_1' }
    await opsService.move({ accountId, emailId, ...back })
    await untilSettled()
    const { emails } = await storage.getEmailsForFolder(accountId, 'INBOX', { limit: 50 })
    // Moved before the click, the message was not in the inbox to be read and returns unread.
    // Moved after it, the message had been read already. The message that stayed is hidden in both
    // cases.
    expect(emails.filter(({ unread }) => unread).map(({ id }) => id)).toEqual(
      moved === 'before' ? [emailId] : [],
    )
  },
)

test('unread mail that left the inbox before the click is unread still after Undo', async () => {
  const { mail, pull, stores, untilSettled, mailbox, backend } = await openBadges()
  const server = mail.of('gmail')
  const { accountId } = server
  const sourceFolder = 'INBOX'
  const deliver = () => server.deliver({ date: Date.now() - HOUR_MS }).id
  // The third message has no name because it just stays in the inbox. It must be absent from the
  // unread ids at the end, which shows that the click did work.
  const [emailId, archivedId] = [deliver(), deliver(), deliver()]
  await pull(accountId, sourceFolder)
  backend.faults.plan(MARK_ALL_READ_ROUTE, { answer: ok() })
  const { opsService, storage } = stores()
  const deletion = await opsService.deleteEmail({ accountId, emailId, sourceFolder })
  const filing = await opsService.archive({ accountId, emailId: archivedId, sourceFolder })
  await untilSettled()
  await markFolderReadViaOps(mailbox, { accountId, folderId: sourceFolder })
  await untilSettled()
  await opsService.undoRemoval({ kind: 'delete', ...deletion })
  await opsService.undoRemoval({ kind: 'archive', ...filing })
  await untilSettled()
  const { emails } = await storage.getEmailsForFolder(accountId, sourceFolder, { limit: 50 })
  const unreadIds = emails.filter(({ unread }) => unread).map(({ id }) => id)
  // Sorted on both sides, as the messages have nearly the same date and their order in the list
  // does not matter.
  expect(unreadIds.toSorted()).toEqual([emailId, archivedId].toSorted())
})

test('a message dated years ahead does not make later mail read', async () => {
  const folder = await openFolder()
  // About three and a half years ahead. Taken as the watermark unchanged, this date would also
  // hide the message that arrives later, dated one hour from now.
  const ahead = folder.deliver(Date.now() + 30_000 * HOUR_MS)
  await folder.pull(folder.accountId, folder.folderId)
  folder.delayJob()
  await folder.markAll()
  const later = folder.deliver(Date.now() + HOUR_MS)
  await folder.pull(folder.accountId, folder.folderId)
  // The watermark is cut to the click time plus a slack, which must be under an hour for this to
  // hold. The message dated ahead lies above it as well and stays unread.
  expect(await folder.shownUnread()).toEqual([ahead, later])
})

test('a refusal brings the old state back', async () => {
  const folder = await openFolder()
  folder.backend.faults.plan(MARK_ALL_READ_ROUTE, { answer: refusal(400, 'invalid_request') })
  await folder.markAll()
  await folder.untilUnmasked()
  // Nothing was written to the rows while they were masked, so dropping the mask is enough to show
  // all three again, newest first.
  expect([await folder.badge(), await folder.shownUnread()]).toEqual([3, folder.emailIds.toReversed()])
})

test('a sync that finds all of it read takes the mask down', async () => {
  const folder = await openFolder()
  folder.delayJob()
  await folder.markAll()
  await folder.untilSettled()
  // The server still counts 3 unread against 0 visible, so this refresh cannot confirm the marking
  // and the mask stays for the sync to remove.
  await folder.refreshCounts()
  for (const id of folder.emailIds) folder.server.update(id, { unread: false })
  await folder.stores().syncManager.updateFolder(folder.accountId, folder.folderId)
  await folder.untilUnmasked()
  expect(folder.storedUnread()).toBe(0)
})

test('a click that has not reached the server outlives an empty cache and a count of zero', async () => {
  const { mail, mailbox, backend, service, planCounts, refreshCounts } = await openBadges()
  const server = mail.of('outlook')
  const [{ accountId }, folderId] = [server, server.folderId('archive')]
  const answered = Promise.withResolvers<void>()
  // Holds the answer back, which leaves the operation queued or running for the whole test.
  backend.faults.plan(MARK_ALL_READ_ROUTE, { heldUntil: answered.promise })
  await markFolderReadViaOps(mailbox, { accountId, folderId })
  // The archive has no cached mail, so nothing unread is left under the mask. Without the check
  // for unsent operations, this call would remove the row and lose the click.
  await _releaseFolderReadIfSettled(mailbox, accountId, folderId)
  // Zero on the server against zero visible looks like a confirmation too, and the same check has
  // to stop it.
  planCounts({ [accountId]: { [folderId]: 0 } })
  await refreshCounts()
  expect(await service.listActiveFolderReadOps(accountId)).toHaveLength(1)
  answered.resolve()
})

test('a job that never ends outlives a restart; at its fuse the first page is repaired and the mask falls', async () => {
  const folder = await openFolder()
  const { server, emailIds, countPollClock } = folder
  folder.delayJob()
  await folder.markAll()
  // The poll must be armed before closing, or the empty list of delays below would prove nothing.
  await waitFor('the poll', () => countPollClock.armedDelays().length > 0)
  await folder.service.close()
  expect(countPollClock.armedDelays()).toEqual([])
  await folder.open()
  expect([await folder.badge(), await folder.shownUnread()]).toEqual([0, []])

  const [done = '', ...left] = emailIds
  // Changes the server silently, so that the cache has to learn of it from the repair and not from
  // an event.
  server.withoutEvents(() => server.update(done, { unread: false }))
  using file = new DatabaseSync(folder.fileOf(), { timeout: 5000 })
  // Makes the confirmation five minutes older in the database itself, through a second connection,
  // instead of waiting for the fuse.
  file.exec('UPDATE op_queue SET confirmed_at = confirmed_at - 300000')
  // The time is up before the network is back, as after a sleep of the computer.
  forceOffline(true)
  afterUse(() => forceOffline(false))
  await folder.stores().opsService.sweepExpiredConfirmed()
  // Offline, the first page cannot be fetched for the repair. Dropping the mask now would show
  // stale unread mail, so the sweep has to keep it.
  expect([await folder.isMasked(), await folder.shownUnread()]).toEqual([true, []])
  forceOffline(false)
  await folder.stores().opsService.sweepExpiredConfirmed()
  // The repair has learned that one message is read. The other two were not marked by the server
  // and show as unread again.
  expect([await folder.isMasked(), await folder.shownUnread()]).toEqual([false, left.toReversed()])
})

test('one of all the accounts refuses, and the others are marked', async () => {
  const opened = await openImapBadges()
  const { mail, mailbox, backend, badgeOf, service } = opened
  await (await opened.connectOtherClient()).append('INBOX', plainMessage('Hello'))
  for (const provider of ['gmail', 'outlook'] as const) mail.of(provider).deliver()
  const inboxes = [...mailbox.accounts.keys()].map(id => [id, service.getInboxFolderId(id)] as const)
  for (const inbox of inboxes) await opened.pull(...inbox)
  // Sorted, because it does not matter which account gets the refusal.
  const badges = async () => (await Promise.all(inboxes.map(inbox => badgeOf(...inbox)))).toSorted()

  await markAggregateFolderReadViaOps(mailbox, { folderKey: 'sent' })
  // This key is not among those offered for marking, so the call returns before it queues
  // anything.
  expect(opened.query('SELECT id FROM op_queue')).toEqual([])
  backend.faults.plan(MARK_ALL_READ_ROUTE, { answer: refusal(400, 'invalid_request') })
  await markAggregateFolderReadViaOps(mailbox, { folderKey: 'inbox' })
  await waitFor('every job to end', () => opened.query('SELECT id FROM op_queue').length === 0)
  // The refused inbox is back at its one unread message, and the other three stay at zero.
  expect(await badges()).toEqual([0, 0, 0, 1])

  // Clearing one account's cache must not fail the call, which rejects only when no account could
  // be queued.
  await mailbox.cache?.removeAccountData(opened.accountId)
  await expect(markAggregateFolderReadViaOps(mailbox, { folderKey: 'inbox' })).resolves.toBeUndefined()
  // With the operations stopped no account can be queued, so the last failure is thrown to the
  // caller.
  await opened.stores().opsService.stop()
  await expect(markAggregateFolderReadViaOps(mailbox, { folderKey: 'inbox' })).rejects.toThrow()
})
