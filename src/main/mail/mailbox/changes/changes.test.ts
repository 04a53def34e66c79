/*
 * Makes changes to folders, messages and conversations through the mail calls, and compares what
 * the local lists show with what the test server holds. Existing mail is first read into the
 * cache, because the changes start from what is known there. Checks before `untilSettled` concern
 * what the user sees at once, and checks after it what remains when the queue has done its work.
 * To catch changes in between, tests report the network as gone or plan faults for single routes
 * of the backend.
 */
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { findFolderById, findFolderByKey } from '#shared/mail/folder-tree.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { dataOf } from '#tests/support/data-of.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openImapMailCalls, openMailCalls } from '#tests/support/mailbox/open-mail-calls.ts'
import { refreshAccounts } from '../accounts/listing.ts'
import { registerAccounts } from '../accounts/registry.ts'
import { moveToFolderBatchAwaitOutcome } from './batch-actions.ts'
import { _reviveRecentlyCreatedFolders } from './folder-creation.ts'

/**
 * The planned faults of the awaited moves hang on this route, because the queue sends those moves
 * through it.
 */
const MOVE_ROUTE = 'POST /api/vu-zodar/emails/move-to-folder-batch'

test('a folder made on an IMAP server shows at once, and outlives account lists that lack it for ten minutes', async () => {
  const { call, accountId, mailbox, service, clock, pushed, connectOtherClient } = await openImapMailCalls()
  // Taken before the folders are made, so that it can later play an account list that lacks them.
  const staleList = service.listKnownAccounts()
  const parent = await dataOf(call.createFolder({ accountId, folderName: 'Travel' }))
  const child = await dataOf(call.createFolder({ accountId, folderName: 'Oslo', parentFolderId: parent.id }))
  expect((await (await connectOtherClient()).list()).map(({ name }) => name)).toContain('Oslo')
  // The child has to hang beneath its parent, not beside it at the top level.
  expect(mailbox.accounts.get(accountId)?.folders?.more?.at(-1)).toMatchObject({
    id: parent.id,
    children: [{ id: child.id }],
  })
  expect(pushed('onAccountsUpdated').findLast(update => update.createdFolderId)).toMatchObject({
    createdFolderId: child.id,
    createdFolderAccountId: accountId,
  })
  // For a known name, the server answers with the folder that it has.
  await dataOf(call.createFolder({ accountId, folderName: 'Travel' }))
  expect(mailbox.accounts.get(accountId)?.folders?.more?.filter(({ id }) => id === parent.id)).toHaveLength(1)

  // Gets the same stale list on each call, so a child that turns up in the result can come only
  // from the memory of recent creations.
  const isRevived = () =>
    _reviveRecentlyCreatedFolders(mailbox, staleList).some(account => findFolderById(account, child.id))
  // Stops one second short of ten minutes, at 599,000 ms, and then goes on to 601,000 ms. The two
  // checks thus lie on either side of the limit.
  clock.advance(10 * 60_000 - 1000)
  expect(isRevived()).toBe(true)
  clock.advance(2000)
  expect(isRevived()).toBe(false)
})

test('a folder that an IMAP server no longer has goes with the first move that fails there', async () => {
  const { call, accountId, mailbox, service, pushed, query, connectOtherClient } = await openImapMailCalls()
  const other = await connectOtherClient()
  await other.mailboxCreate('Travel')
  await other.append('INBOX', plainMessage('Tickets'))
  await service.updateFolderManual(accountId, 'INBOX')
  await refreshAccounts(mailbox)
  // Looks the account up anew on each call, so that polling also notices when its entry has been
  // replaced.
  const isListed = () => findFolderById(mailbox.accounts.get(accountId), 'Travel') !== null
  expect(isListed()).toBe(true)

  // The folder vanishes without the app's knowledge. Its own list still has it, so the move is
  // accepted here and fails at the server.
  await other.mailboxDelete('Travel')
  const [emailId] = query('SELECT id FROM emails WHERE account_id = ?', accountId)
  const move = { accountId, emailId: String(emailId), folderId: 'INBOX', targetFolderId: 'Travel' }
  await dataOf(call.moveToFolder(move))
  // The call has returned once the move was queued. The server's refusal, and with it the end of
  // the folder, comes later.
  await expect.poll(isListed).toBe(false)
  // The arrays must match in length too: one report, with one group in it.
  expect(pushed('onOpsDrainErrors')).toMatchObject([{ groups: [{ opType: 'move' }] }])
})

test('a draft that only this device has moves with a selection of IMAP mail, and back', async () => {
  const { call, accountId, mailbox, service, pushed, ...world } = await openImapMailCalls()
  const { connectOtherClient, shownIds, untilSettled, query } = world
  const other = await connectOtherClient()
  await other.mailboxCreate('Travel')
  await refreshAccounts(mailbox)
  const accountEmail = service.requireAccountEmail(accountId)
  const { emailId } = await dataOf(call.upsertDraft(composeData({ accountId, accountEmail })))
  await untilSettled()
  // Reads from the cache where the draft was filed, as the test must name that folder both as the
  // source and as the target of the way back.
  const [folderId = ''] = query('SELECT folder_id FROM email_folders WHERE email_id = ?', emailId).map(String)

  const items = [{ accountId, emailId, folderId }]
  await dataOf(call.moveToFolderBatch({ items, targetFolderId: 'Travel' }))
  await untilSettled()
  // With the queue empty, the lists can no longer lean on a waiting or confirmed change. What they
  // show now has to be stored with the message itself.
  query(`DELETE FROM op_queue`)
  expect([await shownIds(accountId, folderId), await shownIds(accountId, 'Travel')]).toEqual([[], [emailId]])
  // The server's list of this folder does not contain the draft, and reading it must not sweep the
  // draft away.
  await service.updateFolderManual(accountId, 'Travel')
  const moved = [{ accountId, emailId, folderId: 'Travel' }]
  // An undo queues only the messages that still count as moved and still lie in the target. The
  // draft has to pass both checks, although no server knows it and the queue has no record of its
  // move.
  await dataOf(call.moveToFolderBatch({ items: moved, targetFolderId: folderId, isUndo: true }))
  await untilSettled()
  query(`DELETE FROM op_queue`)
  expect([await shownIds(accountId, folderId), await shownIds(accountId, 'Travel')]).toEqual([[emailId], []])
  expect(pushed('onOpsDrainErrors')).toEqual([])
})

test('the folder that an IMAP server gets with the first report of spam shows at once', async () => {
  const { call, accountId, mailbox, service, query, connectOtherClient } = await openImapMailCalls()
  await (await connectOtherClient()).append('INBOX', plainMessage('You have won'))
  await service.updateFolderManual(accountId, 'INBOX')
  await refreshAccounts(mailbox)
  const account = mailbox.accounts.get(accountId)
  const isListed = () => findFolderByKey(mailbox.accounts.get(accountId), 'spam') !== null
  // Lists the folders as a server does that has none for spam.
  const primary =
    account?.folders?.primary?.filter(({ wellKnownName }) => wellKnownName !== 'junkemail') ?? []
  // Empties `more` as well, so that no folder for spam can hide there. The check that follows
  // makes sure of it, since otherwise the last one would prove nothing.
  if (account) registerAccounts(mailbox, [{ ...account, folders: { primary, more: [] } }])
  expect(isListed()).toBe(false)

  const [emailId] = query('SELECT id FROM emails WHERE account_id = ?', accountId)
  await dataOf(call.markSpam({ accountId, emailId: String(emailId), folderId: 'INBOX' }))
  await expect.poll(isListed).toBe(true)
})

test('a new folder is kept until the server has listed it, and no longer', async () => {
  const { call, mail, mailbox, service, api } = await openMailCalls()
  const { accountId } = mail.of('outlook')
  const staleList = await api.listAccounts({ includeFolders: true })
  const { id } = await dataOf(call.createFolder({ accountId, folderName: 'Travel' }))
  // Keeps the real function, because `isShownAfter` puts others in its place.
  const listAccounts = api.listAccounts
  const isShownAfter = async (list: typeof listAccounts) => {
    Object.assign(api, { listAccounts: list })
    await service.refreshAccountsFromServer({ force: true })
    return findFolderById(mailbox.accounts.get(accountId), id) !== null
  }
  // The order of these three matters. The first stale list is overruled, because the server has
  // not yet listed the new folder. The real list then confirms it. From there on, the very same
  // stale list means that the folder has been deleted.
  expect(await isShownAfter(async () => staleList)).toBe(true)
  expect(await isShownAfter(listAccounts)).toBe(true)
  expect(await isShownAfter(async () => staleList)).toBe(false)
})

test('a folder whose creation has worked shows also when the answer is lost', async () => {
  const { call, mail, mailbox, backend } = await openMailCalls()
  const { accountId } = mail.of('outlook')
  // The server makes the folder and its answer gets lost. The call must find out what has happened
  // and still return the id.
  backend.faults.plan('POST /api/vu-zodar/mailbox/folder/create', { drop: 'after-effect' })
  const { id } = await dataOf(call.createFolder({ accountId, folderName: 'Travel' }))
  expect(findFolderById(mailbox.accounts.get(accountId), id)).toMatchObject({ name: 'Travel' })

  // This time the request never takes effect. A folder named Travel exists from the first part, so
  // finding that name on the server must not be enough to report success.
  backend.faults.plan('POST /api/vu-zodar/mailbox/folder/create', { drop: 'before-effect' })
  await expect(dataOf(call.createFolder({ accountId, folderName: 'Travel' }))).rejects.toThrow('Network')
})

test('a folder that another device has made shows once its name is refused here', async () => {
  const { call, mail, mailbox, api } = await openMailCalls()
  const folder = { accountId: mail.of('outlook').accountId, folderName: 'Travel' }
  // Goes to the backend past the app's own call, as another device would, so the mailbox does not
  // hear of the folder.
  const { id } = await api.createFolder(folder)
  await expect(dataOf(call.createFolder(folder))).rejects.toThrow('exists already')
  // The refusal reaches the caller first, and the list of folders catches up afterwards.
  await expect.poll(() => findFolderById(mailbox.accounts.get(folder.accountId), id)).not.toBeNull()
})

test('marks that wait also reach Outlook mail that another device has filed elsewhere meanwhile', async () => {
  const { call, mail, backend, pull, query, stores } = await openMailCalls()
  const server = mail.of('outlook')
  const { accountId } = server
  const folderId = server.folderId('inbox')
  const { id } = server.deliver({ unread: true })
  await pull(accountId, folderId)
  const { opsService, storage, syncManager } = stores()
  const sync = () => syncManager.updateFolder(accountId, folderId, { bypassThrottle: true })
  // Every folder is read, so that the next pass concerns the inbox alone.
  await sync()
  // Both routes go on failing, without any effect on the server, until the functions collected
  // here are called.
  const mend = ['mark-read-batch', 'toggle-star-batch'].map(route =>
    backend.faults.plan(`POST /api/vu-zodar/emails/${route}`, { drop: 'before-effect' }, Infinity),
  )
  const message = { accountId, emailId: id, folderId }
  await dataOf(call.markRead({ ...message, isRead: true }))
  await dataOf(call.toggleStar({ ...message, isStarred: true }))
  // Counts changes that have been tried and have failed, as a change that was never sent has no
  // error yet. Both must have reached this state before the message is filed elsewhere.
  const waiting = `SELECT count(*) FROM op_queue WHERE status = 'queued' AND last_error IS NOT NULL`
  await expect.poll(() => query(waiting)).toEqual([2])

  server.update(id, { folderIds: [server.folderId('archive')] })
  syncManager.markFolderDueNow(accountId, 'inbox')
  await sync()
  // The pass has seen the message leave the inbox, but has not read the folder where it went. The
  // cache therefore has no row for it, and the waiting marks have to reach the server without one.
  expect(await storage.getEmail(id)).toBeNull()
  for (const end of mend) end()
  // Otherwise each change would first wait for its next attempt, for up to a minute.
  query('UPDATE op_queue SET next_retry_at = NULL')
  // Plays a full return of the network, first gone and then back, so that the queue sees a change
  // and not just a repeated report.
  for (const isOnline of [false, true]) opsService.reportNavigator(isOnline)
  opsService.reportNetSignal({ kind: 'ok' })
  await expect.poll(() => server.find(id)).toMatchObject({ unread: false, starred: true })
})

test('a move that is waited for reports what has become of each message', async () => {
  const { mail, mailbox, backend, pull, stores, untilSettled } = await openMailCalls()
  const server = mail.of('outlook')
  const { accountId } = server
  const accountEmail = server.owner.address
  const [folderId, targetFolderId] = [server.folderId('inbox'), server.folderId('archive')]
  const [moved, refused, slow, late, post] = [
    server.deliver(),
    server.deliver(),
    server.deliver(),
    server.deliver(),
    server.deliver(),
  ]
  await pull(accountId, folderId)
  // Files the message under a group in the cache alone. The queue makes no move for such a post,
  // so `sortByVerdict` finds none and reports it as "unsupported".
  await stores().storage.setEmailFolders(post.id, accountId, ['group-team'])
  // Without a `timeoutMs`, the value passed on is `undefined`, and the default of 30 seconds
  // applies.
  const move = (ids: readonly string[], timeoutMs?: number) =>
    moveToFolderBatchAwaitOutcome(mailbox, {
      items: ids.map(emailId => ({ emailId, accountId, accountEmail, folderId })),
      targetFolderId,
      timeoutMs,
    })

  expect(await move([post.id, moved.id])).toEqual({
    moved: [moved.id],
    failed: [{ emailId: post.id, reason: 'unsupported' }],
    pending: [],
  })
  backend.faults.plan(MOVE_ROUTE, { answer: refusal(400, 'invalid_request') })
  expect(await move([refused.id])).toMatchObject({ failed: [{ emailId: refused.id, reason: 'rejected' }] })

  const held = Promise.withResolvers<void>()
  backend.faults.plan(MOVE_ROUTE, { heldUntil: held.promise })
  // The request is held, so the wait ends after one millisecond without a verdict. The message is
  // then pending and not failed, because its move goes on.
  expect(await move([slow.id], 1)).toEqual({ moved: [], failed: [], pending: [slow.id] })
  stores().opsService.reportNavigator(false)
  // Without a network there must be no wait at all. A wait of 2,000,000,000 ms, about 23 days,
  // would run into the test's own time limit. The number stays below 2,147,483,647, since Node
  // cuts longer timers down to one millisecond.
  expect(await move([late.id], 2_000_000_000)).toEqual({ moved: [], failed: [], pending: [late.id] })
  stores().opsService.reportNavigator(true)
  // Releases the slow move long after its caller got an answer. It must still arrive at the
  // server, as "pending" has promised.
  held.resolve()
  await untilSettled()
  expect(server.messages.find(({ id }) => id === slow.id)?.folderIds).toEqual([targetFolderId])
})

test('mail that is older than all in a folder shows there once it has moved', async () => {
  const { call, mail, pull, shownIds, untilSettled } = await openMailCalls()
  const outlook = mail.of('outlook')
  const { accountId } = outlook
  const [inbox, archive] = [outlook.folderId('inbox'), outlook.folderId('archive')]
  const deliver = (ageDays: number, folderId: string) =>
    outlook.deliver({ folderIds: [folderId], date: Date.now() - ageDays * 86_400_000 })
  // The archive holds one message that is a day old, while the two to be moved are two and three
  // days old. Both end up below the oldest message that was read from there.
  const [recent, old, older] = [deliver(1, archive), deliver(2, inbox), deliver(3, inbox)]
  await pull(accountId, inbox, archive)
  const item = { accountId, emailId: old.id, accountEmail: '', folderId: inbox }
  await dataOf(call.moveToFolderBatch({ items: [item], targetFolderId: archive }))
  const thread = { accountId, threadId: older.threadId, sourceFolderId: inbox }
  await dataOf(call.threadMove({ ...thread, targetFolderId: archive }))
  await untilSettled()
  // The ids are compared in sorted order, so this checks which messages show and not how they are
  // arranged.
  expect(await shownIds(accountId, archive)).toEqual([recent.id, old.id, older.id].toSorted())
})

test('a move can be taken back also when an undone deletion of the same message has just ended', async () => {
  const { call, mail, pull, untilSettled } = await openMailCalls()
  const gmail = mail.of('gmail')
  const { accountId } = gmail
  const { id: emailId } = gmail.deliver({ folderIds: ['Label_1'] })
  await pull(accountId, 'INBOX', 'Label_1')
  const { opIds } = await dataOf(call.remove({ accountId, emailId, folderId: 'Label_1' }))
  await untilSettled()
  // Leaves an ended deletion and its undo on record for this message, which the moves below must
  // not be confused by.
  await dataOf(call.undoRemoval({ kind: 'delete', opIds }))
  await untilSettled()
  const move = (folderId: string, targetFolderId: string, isUndo: boolean) =>
    dataOf(call.moveToFolderBatch({ items: [{ accountId, emailId, folderId }], targetFolderId, isUndo }))
  await move('Label_1', 'INBOX', false)
  // An undo that finds nothing left to bring back answers with an empty `success`. That would
  // happen here if the old deletion still decided where the message lies.
  expect((await move('INBOX', 'Label_1', true)).success).toEqual([emailId])
})

test('a move that is undone before it was sent keeps all labels of Gmail mail', async () => {
  const { call, mail, stores, pull, shownIds, untilSettled } = await openMailCalls()
  const gmail = mail.of('gmail')
  const { accountId } = gmail
  const [source, other, target] = ['Label_1', 'Label_2', 'Label_3']
  // Adds just those labels that the test server does not bring along itself.
  for (const id of [source, other, target])
    if (!gmail.folders.some(folder => folder.id === id))
      gmail.addFolder({ id, name: id, wellKnownName: null, parentId: null })
  const folderIds = ['INBOX', source, other]
  const single = gmail.deliver({ folderIds })
  const question = gmail.deliver({ folderIds })
  const answer = gmail.deliver({ folderIds, previous: question })
  await pull(accountId, ...folderIds)
  const before = await shownIds(accountId, source)
  const { opsService } = stores()
  // Without a network the moves stay in the queue, so the undo meets them before anything has been
  // sent.
  opsService.reportNavigator(false)

  const move = { accountId, folderId: source, targetFolderId: target }
  await dataOf(call.moveToFolder({ ...move, emailId: single.id }))
  const { threadId } = question
  await dataOf(call.threadMove({ accountId, threadId, sourceFolderId: source, targetFolderId: target }))
  expect(await shownIds(accountId, source)).toEqual([])
  // The messages return one by one, as members do that lay in different folders.
  for (const { id: emailId } of [single, question, answer])
    await dataOf(
      call.moveToFolder({ accountId, emailId, folderId: target, targetFolderId: source, isUndo: true }),
    )
  // The lists have to be right again while the network is still gone, from the cache alone.
  expect(await shownIds(accountId, source)).toEqual(before)

  opsService.reportNavigator(true)
  await untilSettled()
  // The server must have exactly the labels of the start. A leftover `Label_3` would fail here,
  // and so would a missing `Label_2`, which the move never named.
  for (const { id } of [single, question, answer]) expect(gmail.find(id)?.folderIds).toEqual(folderIds)
})

// The last column has the labels that the mail starts with. The first of them, `INBOX` in both
// rows, is the one that it is moved out of.
test.each([
  ['a label', 'Label_3', ['INBOX', 'Label_1', 'Label_2']],
  ['the trash', 'TRASH', ['INBOX', 'Label_1']],
])(
  'Gmail mail is back under all its labels at once when its move into %s is taken back',
  async (_, target, folderIds) => {
    const { call, mail, stores, pull, shownIds, query, untilSettled } = await openMailCalls()
    const gmail = mail.of('gmail')
    const { accountId } = gmail
    for (const id of ['Label_1', 'Label_2', 'Label_3'])
      if (!gmail.folders.some(folder => folder.id === id))
        gmail.addFolder({ id, name: id, wellKnownName: null, parentId: null })
    const [message, question] = [gmail.deliver({ folderIds }), gmail.deliver({ folderIds })]
    const plain = gmail.deliver()
    await pull(accountId, 'INBOX', ...folderIds)
    // Leaves out `plain`, which is in the inbox at the start and gone at the end. With it, the
    // lists from before and after could not be equal.
    const listIn = async (folder: string) =>
      (await shownIds(accountId, folder)).filter(emailId => emailId !== plain.id)
    const listAll = () => Promise.all(folderIds.map(listIn))
    const before = await listAll()
    const [folderId = ''] = folderIds
    const emailIds = [message.id, question.id]
    // Moves one message by itself and the other as a conversation, because the two go through
    // different calls and both must be reversible.
    const moveBoth = async () => {
      await dataOf(call.moveToFolder({ accountId, emailId: message.id, folderId, targetFolderId: target }))
      const { threadId } = question
      await dataOf(call.threadMove({ accountId, threadId, sourceFolderId: folderId, targetFolderId: target }))
      expect(await listIn(folderId)).toEqual([])
    }
    await moveBoth()
    // On a busy machine, all that follows can take longer than Undo is offered.
    query('UPDATE op_queue SET next_retry_at = next_retry_at + 600000')
    // Mail that has no label to lose leaves at once.
    await dataOf(
      call.moveToFolder({ accountId, emailId: plain.id, folderId: 'INBOX', targetFolderId: target }),
    )
    // Once this move has arrived, the queue is known to be sending. The other two are still held
    // for the undo, not stuck behind a queue that stands still.
    await expect.poll(() => gmail.find(plain.id)?.folderIds).toEqual([target])
    for (const emailId of emailIds)
      await dataOf(
        call.moveToFolder({ accountId, emailId, folderId: target, targetFolderId: folderId, isUndo: true }),
      )
    await untilSettled()
    expect(await listAll()).toEqual(before)
    for (const id of emailIds) expect(gmail.find(id)?.folderIds).toEqual(folderIds)

    // The second round is not undone. Flushing ends the time for Undo early, and the moves must
    // then reach the server after all, in spite of the undo before.
    await moveBoth()
    await stores().opsService.flushHeldOps()
    await untilSettled()
    for (const id of emailIds) expect(gmail.find(id)?.folderIds).toContain(target)
  },
)

test('what was just deleted shows with its conversation in the trash, until it is deleted there too', async () => {
  const { call, mail, pull, untilSettled } = await openMailCalls()
  const outlook = mail.of('outlook')
  const { accountId } = outlook
  const [inbox, trash] = [outlook.folderId('inbox'), outlook.folderId('trash')]
  // Dated a minute before its answer, which fixes the order of the members that is expected below.
  const question = outlook.deliver({ date: Date.now() - 60_000 })
  const answer = outlook.deliver({ previous: question })
  await pull(accountId, inbox)
  const { threadId } = question
  await dataOf(call.threadTrash({ accountId, threadId, sourceFolderId: inbox }))
  await untilSettled()
  const listMembers = async (folderId: string) =>
    (await dataOf(call.getLocalThreadMembers({ accountId, threadId, folderId }))).map(({ id }) => id)
  // These ids are not sorted, so the order counts too: the newer answer comes first.
  expect([await listMembers(inbox), await listMembers(trash)]).toEqual([[], [answer.id, question.id]])
  const deleted = { accountId, emailId: answer.id, folderId: trash, folderWellKnownName: 'deleteditems' }
  await dataOf(call.remove(deleted))
  // Checked without waiting for the server, because the message must be gone from the trash as
  // soon as it is deleted there.
  expect(await listMembers(trash)).toEqual([question.id])
})

// Gmail keeps its labels for sent mail and drafts on a message whatever is done to it, so a move
// out of them can only add the target.
test.each([
  ['SENT', 'Label_1'],
  ['SENT', 'INBOX'],
  ['DRAFT', 'Label_1'],
])('Gmail mail that is moved from %s to %s shows in both', async (source, targetFolderId) => {
  const { call, mail, pull, shownIds, untilSettled } = await openMailCalls()
  const gmail = mail.of('gmail')
  const { accountId } = gmail
  const deliver = () => gmail.deliver({ folderIds: [source] })
  const [single, whole] = [deliver(), deliver()]
  const ids = [single.id, whole.id].toSorted()
  await pull(accountId, source)
  const target = { accountId, targetFolderId }
  await dataOf(call.moveToFolder({ ...target, emailId: single.id, folderId: source }))
  await dataOf(call.threadMove({ ...target, threadId: whole.threadId, sourceFolderId: source }))
  // Compared both before and after the server's answer. Mail that left the list at first and came
  // back later would flicker in front of the user.
  expect(await shownIds(accountId, source)).toEqual(ids)
  await untilSettled()
  expect(await shownIds(accountId, source)).toEqual(ids)
  expect(await shownIds(accountId, targetFolderId)).toEqual(ids)
})

test.each(['INBOX', 'Label_1'])('Gmail mail moved to %s, where it lies, stays there', async folderId => {
  const { call, mail, pull, shownIds, untilSettled } = await openMailCalls()
  const gmail = mail.of('gmail')
  const { accountId } = gmail
  const { id: emailId } = gmail.deliver({ folderIds: [folderId] })
  await pull(accountId, folderId)
  // Source and target are the same label. If it were added and then taken off, the mail would be
  // left without it.
  await dataOf(call.moveToFolder({ accountId, emailId, folderId, targetFolderId: folderId }))
  expect(await shownIds(accountId, folderId)).toEqual([emailId])
  await untilSettled()
  expect(await shownIds(accountId, folderId)).toEqual([emailId])
})

test.each(['moved', 'archived'])('Outlook mail %s where it lies stays there', async change => {
  const { call, mail, pull, shownIds, untilSettled } = await openMailCalls()
  const outlook = mail.of('outlook')
  const { accountId } = outlook
  // This folder is the source and also the place where both kinds of change would put the mail.
  const folderId = outlook.folderId('archive')
  const deliver = () => outlook.deliver({ folderIds: [folderId] })
  const [single, whole] = [deliver(), deliver()]
  const ids = [single.id, whole.id].toSorted()
  await pull(accountId, folderId)
  const message = { accountId, emailId: single.id, folderId }
  const thread = { accountId, threadId: whole.threadId, sourceFolderId: folderId }
  if (change === 'moved') {
    await dataOf(call.moveToFolder({ ...message, targetFolderId: folderId }))
    await dataOf(call.threadMove({ ...thread, targetFolderId: folderId }))
  } else {
    // No target is passed here. The archive call finds the folder itself, and has to cope with
    // mail that is there already.
    await dataOf(call.archive(message))
    await dataOf(call.threadArchive(thread))
  }
  expect(await shownIds(accountId, folderId)).toEqual(ids)
  await untilSettled()
  expect(await shownIds(accountId, folderId)).toEqual(ids)
})

test('starred Gmail mail leaves the inbox when it is filed and stays among the starred, until it is thrown away', async () => {
  const { call, mail, pull, shownIds, stores, untilSettled } = await openMailCalls()
  const gmail = mail.of('gmail')
  const { accountId } = gmail
  const deliver = () => gmail.deliver({ starred: true })
  const [single, whole, other] = [deliver(), deliver(), deliver()]
  const ids = [single.id, whole.id].toSorted()
  // A draft that answers `other`, so that this conversation has a member which must survive when
  // the rest is thrown away.
  const unsent = gmail.deliver({ previous: other, folderIds: ['DRAFT'], unread: false })
  await pull(accountId, 'INBOX', 'DRAFT')
  // The filed mail has left the inbox but not the starred list, while `other` stays in both. The
  // same must hold without a network, after the server's answer and after later updates.
  const expectFiled = async () => {
    expect(await shownIds(accountId, 'INBOX')).toEqual([other.id])
    expect(await shownIds(accountId, 'STARRED')).toEqual([...ids, other.id].toSorted())
  }
  const { opsService } = stores()
  opsService.reportNavigator(false)
  const targetFolderId = 'Label_1'
  // The source is the starred list and not the inbox. The mail has to leave the inbox
  // nevertheless, and keep its star.
  await dataOf(call.moveToFolder({ accountId, emailId: single.id, folderId: 'STARRED', targetFolderId }))
  const { threadId } = whole
  await dataOf(call.threadMove({ accountId, threadId, sourceFolderId: 'STARRED', targetFolderId }))
  await expectFiled()
  opsService.reportNavigator(true)
  await untilSettled()
  await expectFiled()
  expect(await shownIds(accountId, targetFolderId)).toEqual(ids)

  // Plays another device that moves `other`, and then reads the inbox alone. The starred list must
  // follow from that one update.
  const moveElsewhere = async (folderId: string) => {
    gmail.update(other.id, { folderIds: [folderId] })
    await stores().syncManager.updateFolder(accountId, 'INBOX', { bypassThrottle: true })
  }
  await moveElsewhere('TRASH')
  expect(await shownIds(accountId, 'STARRED')).toEqual(ids)
  await moveElsewhere('INBOX')
  await expectFiled()

  // Once it is thrown away without a network, the message is gone from all lists and badges.
  const countInbox = () => stores().storage.countUnreadInFolder(accountId, 'INBOX')
  // The one unread message is `other`. The two filed ones no longer count, and the draft was
  // delivered as read.
  expect(await countInbox()).toBe(1)
  opsService.reportNavigator(false)
  await dataOf(call.remove({ accountId, emailId: single.id, folderId: targetFolderId }))
  await dataOf(call.threadTrash({ accountId, threadId: other.threadId, sourceFolderId: 'STARRED' }))
  expect(await shownIds(accountId, 'INBOX')).toEqual([])
  expect(await shownIds(accountId, 'STARRED')).toEqual([whole.id])
  // Throwing the conversation away takes the received message, but leaves the draft that belongs
  // to it.
  expect(await shownIds(accountId, 'DRAFT')).toContain(unsent.id)
  expect(await countInbox()).toBe(0)
  // A plain move into the trash must have the same effect on the starred list as a deletion.
  const discarded = { accountId, emailId: whole.id, folderId: targetFolderId, targetFolderId: 'TRASH' }
  await dataOf(call.moveToFolder(discarded))
  expect(await shownIds(accountId, 'STARRED')).toEqual([])
})

test.each([
  ['gmail', 'archive'],
  ['gmail', 'trash'],
  ['outlook', 'archive'],
] as const)(
  'an answer that comes in the same instant as its conversation is removed returns to the inbox: %s, %s',
  async (provider, removal) => {
    const { call, mail, stores, pull, shownIds, untilSettled } = await openMailCalls()
    const server = mail.of(provider)
    const { accountId } = server
    // In Gmail, archiving means losing the inbox label, and there need not be a folder for it. The
    // target may then be empty, so the lines below treat that case apart.
    const [inbox, target] = [server.folderId('inbox'), server.findFolder(removal)?.id ?? '']
    const previous = server.deliver({ date: Date.now() - 3_600_000 })
    await pull(accountId, inbox, ...(provider === 'outlook' ? [target] : []))
    // Both answers arrive after the pull. The cache does not know them when the conversation is
    // removed, but the server takes them along with it.
    const answer = server.deliver({ previous, date: Date.now() - 2000 })
    const readElsewhere = server.deliver({ previous, date: Date.now() - 1000, unread: false })
    const remove = removal === 'archive' ? call.threadArchive : call.threadTrash
    await dataOf(remove({ accountId, threadId: previous.threadId, sourceFolderId: inbox }))
    await untilSettled()
    // Makes sure that the answer really left the inbox with its conversation. Otherwise its return
    // below would prove nothing.
    expect(server.find(answer.id)?.folderIds).not.toContain(inbox)
    // A rule of the user's has filed this message.
    const folderIds = provider === 'gmail' && removal === 'archive' ? [] : [target]
    // Dated two minutes ahead, so it is newer than the removal. It was never in the inbox, though,
    // and being new must not bring it there.
    const filed = server.deliver({ previous, folderIds, date: Date.now() + 120_000 })

    await stores().syncManager.updateFolder(accountId, inbox, { bypassThrottle: true })
    // The return is a change of its own that has to reach the server first, hence the poll.
    await expect.poll(() => server.find(answer.id)?.folderIds).toEqual([inbox])
    await untilSettled()
    // The unread answer comes back alone. The message that the user did see when removing the
    // conversation stays away, and so do the one read elsewhere and the filed one.
    expect(await shownIds(accountId, inbox)).toEqual([answer.id])
    for (const { id } of [readElsewhere, filed]) expect(server.find(id)?.folderIds).not.toContain(inbox)
  },
)
