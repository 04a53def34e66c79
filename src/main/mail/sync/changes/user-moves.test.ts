/*
 * Checks that mail ends up where the user or another device last put it, even when a move and a
 * sync overlap. The Outlook tests wrap a method of `mailbox.api` around its original, so that a
 * move or a poll falls at an exact point between a request and the use of its answer. The IMAP
 * tests let a second client change the same mailbox instead. Each test first pulls the folders to
 * fill the cache, then moves mail and polls, and at last reads the folders or the list. The order
 * of these steps is what makes the race, so it must be kept.
 */
import { expect, test, vi } from 'vitest'
import { dataOf } from '#tests/support/data-of.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openImapMailCalls, openMailCalls } from '#tests/support/mailbox/open-mail-calls.ts'
import { RECONCILE_FRESH_CACHE_GRACE_MS } from '../../tuning.ts'

type Request = Readonly<{ accountId: string }>

/** Opens an Outlook account with a message in the inbox, which the user moves into a folder of their own. */
const openMove = async () => {
  const opened = await openMailCalls()
  const { mail, mailbox, clock, pull, stores, untilSettled } = opened
  const server = mail.of('outlook')
  const { accountId } = server
  const inboxId = server.folderId('inbox')
  const ownFolder = server.folders.find(({ wellKnownName, id }) => !wellKnownName && !id.startsWith('group-'))
  if (!ownFolder) throw new Error('The account has no folder of its own')
  const ownId = ownFolder.id
  // The target folder already holds an older message, so it is not empty when the user moves mail
  // into it.
  server.deliver({ folderIds: [ownId], date: Date.now() - 3_600_000 })
  server.deliver()
  await pull(accountId, inboxId)
  // The list shows the message before the change feed reports it.
  const { id } = server.deliver()
  await pull(accountId, inboxId)
  // Twice the grace period passes, so that the message no longer counts as freshly cached when a
  // test begins.
  clock.advance(2 * RECONCILE_FRESH_CACHE_GRACE_MS)

  const { opsService, storage, syncManager } = stores()
  const move = async () => {
    await opsService.move({ accountId, emailId: id, sourceFolder: inboxId, targetFolderId: ownId })
    await untilSettled()
  }
  return {
    ...opened,
    ownId,
    movedId: id,
    move,
    // Without `force`, a folder that is live and has a cursor goes through the change feed. The
    // clock moves first, by an hour unless the test names another time.
    poll: (afterMs = 3_600_000) => {
      clock.advance(afterMs)
      return syncManager.updateFolder(accountId, inboxId, { bypassThrottle: true })
    },
    // `force` keeps this call off the change feed: `choosePull` then bootstraps the folder or
    // refreshes its top, so a list is requested.
    openOwnFolder: () => syncManager.updateFolder(accountId, ownId, { force: true }),
    /** Moves the message while the next answer about this account is on its way. */
    overtakeNext(method: 'fetchChanges' | 'listEmails'): void {
      // The original is read before `spyOn` replaces it, or the wrapper would call itself without
      // end.
      const answer = mailbox.api[method] as (request: never) => Promise<unknown>
      let isDue = true
      const overtake = async (request: never) => {
        // Decided before the first `await`, and `isDue` is cleared at once. Requests that start
        // while this one is under way, also those that the move brings about, pass through
        // unchanged.
        const isOvertaken = isDue && (request as Request).accountId === accountId
        if (isOvertaken) isDue = false
        const page = await answer(request)
        // The page was made before the move and still shows the old state. It is handed over only
        // when the move has settled.
        if (isOvertaken) await move()
        return page
      }
      vi.spyOn(mailbox.api, method).mockImplementation(overtake as never)
    },
    foldersOfMoved: () => storage.getFoldersForEmail(id),
  }
}

test('mail that the user moves stays in its new folder when the news of the old one is late', async () => {
  const { ownId, overtakeNext, poll, foldersOfMoved } = await openMove()
  // The first page still has the message in the inbox. `applyUserMove` files it in the new folder
  // all the same, because the move was noted no earlier than the page was asked for.
  overtakeNext('fetchChanges')
  await poll()
  expect(await foldersOfMoved()).toEqual([ownId])
  // This request is later than the move, so the word of the feed counts again. It may report that
  // the message has left the inbox, which must not touch the new folder.
  await poll()
  expect(await foldersOfMoved()).toEqual([ownId])
})

test('mail that the user moves is there although the list of the new folder was made before', async () => {
  const { ownId, overtakeNext, openOwnFolder, foldersOfMoved } = await openMove()
  // The list is made while the message is still in the inbox, so it lacks the message. Writing
  // that list must not take out what the move has just added.
  overtakeNext('listEmails')
  await openOwnFolder()
  expect(await foldersOfMoved()).toEqual([ownId])
})

test('mail that has left the old folder is kept until the answer to its move has come', async () => {
  const { mailbox, ownId, move, poll, foldersOfMoved } = await openMove()
  const { moveToFolderBatch } = mailbox.api
  vi.spyOn(mailbox.api, 'moveToFolderBatch').mockImplementation(async (...request) => {
    const moved = await moveToFolderBatch(...request)
    // The server has moved the message, but the caller has no answer yet. The feed reports a
    // departure from what the cache holds as the only folder, and `isBeingMoved` is the check that
    // keeps such mail from being dropped.
    await poll()
    return moved
  })
  await move()
  expect(await foldersOfMoved()).toEqual([ownId])
})

test('mail that another device has deleted for good goes, although the user was moving it', async () => {
  const { mail, mailbox, move, poll, foldersOfMoved, movedId } = await openMove()
  const { moveToFolderBatch } = mailbox.api
  vi.spyOn(mailbox.api, 'moveToFolderBatch').mockImplementation(async (...request) => {
    // The message is gone from the server before the move is sent. To the poll on the next line
    // this looks like the departure of mail that is being moved, so it is kept for the time being.
    mail.of('outlook').remove(movedId)
    await poll()
    return moveToFolderBatch(...request)
  })
  await move()
  // The feed does not report the same departure twice. This poll has to drop the message by way of
  // `takeHeldDepartures`.
  await poll(60_000)
  expect(await foldersOfMoved()).toEqual([])
})

test('mail that is no spam after all stays in the inbox when the news of its report is late', async () => {
  const { mail, mailbox, stores, untilSettled, poll, foldersOfMoved, movedId: emailId } = await openMove()
  const server = mail.of('outlook')
  const { accountId } = server
  const { opsService } = stores()
  await opsService.markSpam({ accountId, emailId, sourceFolder: server.folderId('inbox') })
  await untilSettled()
  const { moveToInbox } = mailbox.api
  vi.spyOn(mailbox.api, 'moveToInbox').mockImplementation(async message => {
    // The server has not moved the message back yet, so the feed can only tell of the spam report:
    // the message has left the inbox. That late news must not undo what the user is doing now.
    await poll()
    return moveToInbox(message)
  })
  await opsService.notSpam({ accountId, emailId, sourceFolder: server.folderId('spam') })
  await untilSettled()
  expect(await foldersOfMoved()).toEqual([server.folderId('inbox')])
})

test('mail that another device moves on at once goes with it', async () => {
  const { mail, mailbox, clock, pull, stores, untilSettled } = await openMailCalls()
  const server = mail.of('outlook')
  const { accountId } = server
  const [inboxId, trashId, archiveId] = (['inbox', 'trash', 'archive'] as const).map(key =>
    server.folderId(key),
  )
  if (!inboxId || !trashId || !archiveId) throw new Error('A folder is missing')
  const { id } = server.deliver()
  await pull(accountId, inboxId, trashId, archiveId)

  const { opsService, storage, syncManager } = stores()
  const { fetchChanges } = mailbox.api
  const moveOn = async () => {
    await opsService.deleteEmail({ accountId, emailId: id, sourceFolder: inboxId })
    await untilSettled()
    // Changes the server directly, past the user's operations, so the cache can learn of the
    // archive only from the server.
    server.update(id, { folderIds: [archiveId] })
  }
  let moved: Promise<void> | undefined
  vi.spyOn(mailbox.api, 'fetchChanges').mockImplementation(async request => {
    // The move happens once, and later requests wait for the same promise. Unlike in
    // `overtakeNext`, it comes before the real request: the pull began before the delete, yet its
    // answer already names the archive.
    moved ??= moveOn()
    await moved
    return fetchChanges(request)
  })
  clock.advance(3_600_000)
  await syncManager.updateFolder(accountId, inboxId, { bypassThrottle: true })
  expect(await storage.getFoldersForEmail(id)).toEqual([archiveId])
})

test('an IMAP conversation that is gone when the user deletes it leaves the inbox', async () => {
  const { accountId, call, connectOtherClient, pull, shownIds, stores, untilSettled } =
    await openImapMailCalls()
  const other = await connectOtherClient()
  await other.append('INBOX', plainMessage('gone'))
  await pull(accountId, 'INBOX')
  const { opsService, storage, syncManager } = stores()
  const poll = () => syncManager.updateFolder(accountId, 'INBOX', { force: true })
  await poll()
  const [emailId = ''] = await shownIds(accountId, 'INBOX')
  const { threadId } = (await storage.getEmail(emailId)) ?? {}
  // Without its fiber the account does not send the delete yet, so the other client can take the
  // conversation away first. `ensureFiberFor` lets the delete go on after the poll has seen the
  // departure.
  await opsService.removeFiber(accountId)
  await call.threadTrash({ accountId, threadId: `${threadId}`, sourceFolderId: 'INBOX', platform: 'imap' })
  await other.mailboxOpen('INBOX')
  await other.messageMove('1', 'Archive')
  await poll()
  opsService.ensureFiberFor(accountId, 'ada@mail.test')
  await untilSettled()
  await poll()
  expect(await shownIds(accountId, 'INBOX')).toEqual([])
})

test.each(['message', 'conversation'])(
  'an IMAP %s that another device moves on at once leaves the folder that the user had put it in',
  async moved => {
    const { accountId, badgeOf, connectOtherClient, pull, shownIds, stores, untilSettled } =
      await openImapMailCalls()
    const other = await connectOtherClient()
    for (const subject of ['stays', 'goes']) await other.append('Archive', plainMessage(subject))
    // The inbox is pulled while both messages are still in the archive, so its feed has not listed
    // them. `takeUnlistedDepartures` exists for mail that leaves a folder in this state.
    await pull(accountId, 'INBOX', 'Archive')
    const { opsService, storage } = stores()
    const { emails } = await storage.getEmailsForFolder(accountId, 'Archive', {})
    const move = { accountId, sourceFolder: 'Archive', targetFolderId: 'INBOX' }
    for (const { id: emailId, threadId } of emails)
      if (moved === 'message') await opsService.move({ ...move, emailId })
      else await opsService.threadMove({ ...move, threadId: `${threadId}`, platform: 'imap' })
    // Both messages must have arrived on the server, or the inbox would have no second message to
    // move.
    await untilSettled()
    await other.mailboxOpen('INBOX')
    // The range is a position in the folder. Which subject comes second depends on the order of
    // the loop above, so only the count is checked.
    await other.messageMove('2', 'Trash')
    await pull(accountId, 'INBOX')
    expect(await shownIds(accountId, 'INBOX')).toHaveLength(1)
    expect(await badgeOf(accountId, 'INBOX')).toBe(1)
  },
)

test('archived IMAP mail that another device moves on while the application is closed leaves the archive', async () => {
  const { accountId, connectOtherClient, open, pull, service, shownIds, stores, untilSettled } =
    await openImapMailCalls()
  const other = await connectOtherClient()
  for (const subject of ['stays', 'goes']) await other.append('INBOX', plainMessage(subject))
  await pull(accountId, 'INBOX', 'Archive')
  for (const emailId of await shownIds(accountId, 'INBOX'))
    await stores().opsService.archive({ accountId, emailId, sourceFolder: 'INBOX' })
  // Operations may still be held back at this point. They have to reach the server before the
  // service closes, because the other client needs two messages in the archive.
  await stores().opsService.flushHeldOps()
  await untilSettled()
  await service.close()
  // The departure falls between `close` and `open`, when no sync is running to see it. The first
  // pull after the start has to find it.
  await other.mailboxOpen('Archive')
  await other.messageMove('2', 'Trash')
  await open()
  await pull(accountId, 'Archive')
  expect(await shownIds(accountId, 'Archive')).toHaveLength(1)
})

test('mail goes into and out of an IMAP folder that is named like a group', async () => {
  const { accountId, call, connectOtherClient, pull, shownIds, untilSettled } = await openImapMailCalls()
  // `openMove` passes over Outlook ids with this prefix. In IMAP it is an ordinary folder name,
  // and mail must reach the server's folder of that name.
  const folderId = 'group-travel'
  await dataOf(call.createFolder({ accountId, folderName: folderId }))
  const other = await connectOtherClient()
  await other.append('INBOX', plainMessage('Tickets'))
  const move = async (from: string, targetFolderId: string) => {
    await pull(accountId, from)
    const [emailId = ''] = await shownIds(accountId, from)
    // Marks the message unread on the way out and read on the way back. The counts of 1 and then 0
    // unseen messages show that the flag travels with each move.
    await dataOf(call.markRead({ accountId, emailId, isRead: from === folderId }))
    await dataOf(call.moveToFolder({ accountId, emailId, folderId: from, targetFolderId }))
    await untilSettled()
  }
  await move('INBOX', folderId)
  expect(await other.status(folderId, { messages: true, unseen: true })).toMatchObject({
    messages: 1,
    unseen: 1,
  })
  await move(folderId, 'INBOX')
  expect(await other.status('INBOX', { messages: true, unseen: true })).toMatchObject({
    messages: 1,
    unseen: 0,
  })
})

test('mail that another device deletes also leaves an IMAP folder that is named like a property', async () => {
  const { accountId, connectOtherClient, shownIds, stores } = await openImapMailCalls()
  const other = await connectOtherClient()
  // Plain objects inherit a `toString` function. A lookup by folder name in such an object would
  // find it where no entry was ever made.
  const folderId = 'toString'
  await other.mailboxCreate(folderId)
  for (const subject of ['stays', 'goes']) await other.append(folderId, plainMessage(subject))
  const poll = (polled = folderId) => stores().syncManager.updateFolder(accountId, polled, { force: true })
  await poll('INBOX')
  // Lists both messages before one is deleted, so the next poll has a departure to notice.
  await poll()
  await other.mailboxOpen(folderId)
  await other.messageDelete('2')
  await poll()
  expect(await shownIds(accountId, folderId)).toHaveLength(1)
})
