/*
 * Runs the store's changes of mail against intercepted answers of the main process and checks the
 * list, the error texts and the recorded calls. Most tests load a list first, because the changes
 * look up their messages among the loaded rows, cached conversations and the open message.
 * Promises that a test settles itself hold a call or a save open, so that the state in between can
 * be observed. Where the store reloads without being awaited, the tests poll for the result.
 */
import { expect, test } from 'vitest'
import { filedEmail, folderOf } from '#tests/support/mailbox/listed-mail.ts'
import { failureOf, NEWEST_MS, numberedIds, openList } from '#tests/support/store/open-list.ts'
import { isDeleting, startSave } from '../../draft-coordination.ts'

/** Shows a list with the messages m0 to m5. */
const openSix = async () => {
  const opened = await openList(6)
  await opened.load()
  return opened
}

/**
 * The answer as a whole succeeds even when items in it have failed. An operation id such as
 * `op-m0` exists for each success and for no failure.
 */
const partlyFailed = (success: readonly string[], failedIds: readonly string[]) => ({
  success: true,
  data: { success, failed: failedIds.map(emailId => ({ emailId })), opIds: success.map(id => `op-${id}`) },
})

test('a bulk delete hides its rows at once, and a refusal puts them back', async () => {
  const { store, main, shownIds } = await openSix()
  const refusal = Promise.withResolvers()
  // The call stays open until the test rejects the promise, which leaves time to see the list
  // without the two rows.
  main.intercept('deleteBatch', () => refusal.promise)
  const deleting = store.bulkDelete(['m1', 'm5'])
  // Polled, because the delete first waits for running saves and hides the rows after that.
  await expect.poll(shownIds).toEqual(['m0', 'm2', 'm3', 'm4'])
  // Here the call itself rejects, where other tests return a failure answer. Both must end in the
  // same error line.
  refusal.reject(new Error('the bridge is gone'))
  expect(await deleting).toBe(false)
  // The rows are back in their former places, not appended at the end.
  expect(shownIds()).toEqual(numberedIds(0, 6))
  expect(store.listChangeError).toBe('Some mail could not be deleted.')
  expect(isDeleting('m1')).toBe(false)
})

test("a bulk delete that is refused after a switch of folder leaves the new folder's list", async () => {
  const { store, main, shownIds, load } = await openSix()
  const refusal = Promise.withResolvers()
  main.intercept('deleteBatch', () => refusal.promise)
  const deleting = store.bulkDelete(['m1'])
  await expect.poll(shownIds).not.toContain('m1')
  store.activeFolderKey = 'inbox'
  await load()
  refusal.resolve(failureOf('refused'))
  await deleting
  // m0 was never deleted, so it is the row that would give away a return of the old folder's list.
  expect(shownIds()).not.toContain('m0')
})

test('a batch with failed items says so, keeps them listed, and gives the receipt for the rest', async () => {
  const { store, main, shownIds } = await openSix()
  main.intercept('deleteBatch', () => partlyFailed(['m0'], ['m1', 'm2', 'm3']))
  // `numberedIds` excludes its end: m0 to m3 are deleted, m0 succeeds, and m1 to m3 come back as
  // failed.
  expect(await store.bulkDelete(numberedIds(0, 4))).toEqual({
    opIds: ['op-m0'],
    failedIds: numberedIds(1, 4),
  })
  expect(store.listChangeError).toBe('Some mail could not be deleted.')
  // The reload is not awaited by the delete, hence the poll. Whether m0 is listed is left open, as
  // the intercepted answer removes nothing from the cache.
  await expect.poll(shownIds).toEqual(expect.arrayContaining(numberedIds(1, 6)))

  main.intercept('moveToFolderBatch', () => partlyFailed([], ['m1']))
  // No message has moved, so the result is false and not a receipt with an empty success.
  expect(await store.bulkMove(['m1'], 'INBOX')).toBe(false)
  expect(store.listChangeError).toBe('Some mail could not be moved.')
})

test('a draft is deleted after its running save, without an undo', async () => {
  const { store, main, shownIds, cacheRows, load } = await openSix()
  // Adds one row, m6, as a draft behind m0 to m5.
  await cacheRows(6, 7, { isDraft: true, draftId: 'd6' })
  await load()
  const save = Promise.withResolvers<void>()
  startSave('m6', save.promise)
  main.intercept('deleteDraft', () => ({ success: true, data: true }))
  // An undo leaves drafts out unless they are asked for.
  expect(store.buildRemovalUndoItems(['m5', 'm6']).map(({ emailId }) => emailId)).toEqual(['m5'])
  expect(store.buildRemovalUndoItems(['m5', 'm6'], { includeDrafts: true })).toHaveLength(2)

  store.markSelectedById('m6', null)
  const deleting = store.removeSelected()
  // Even after a reload of the list the save is still running, so the draft must not have been
  // deleted yet.
  await store.reloadListFromCache()
  expect(main.callsOf('deleteDraft')).toEqual([])
  save.resolve()
  // The empty list of operations tells the caller that there is nothing to undo.
  expect(await deleting).toEqual({ opIds: [] })
  expect(main.callsOf('deleteDraft')).toMatchObject([{ emailId: 'm6', draftId: 'd6' }])
  expect([shownIds().at(-1), store.selectedEmailId, isDeleting('m6')]).toEqual(['m5', null, false])
})

test('an open draft that is in neither the list nor a conversation is deleted too', async () => {
  const { store, main } = await openSix()
  main.intercept('deleteDraft', () => ({ success: true, data: true }))
  const [row] = store.emails
  // The copied row keeps a registered account, while its new id is found nowhere but in the open
  // message. The lookup therefore has to fall back to `detail`.
  store.detail = row ? { ...row, id: 'written', isDraft: true } : null
  store.markSelectedById('written', null)
  expect(await store.removeSelected()).toEqual({ opIds: [] })
  expect(main.callsOf('deleteDraft')).toMatchObject([{ emailId: 'written' }])
  expect(store.selectedEmailId).toBeNull()
})

test('a flag shows at once and is reverted when it is refused; a failed change is reported beside the list', async () => {
  const { store, main } = await openSix()
  main.intercept('toggleStar', () => failureOf('GROUP_OP_UNSUPPORTED'))
  const flagging = store.setMark({ emailId: 'm0', marked: true })
  // Checked before the promise is awaited: the star must be set in the same turn as the call.
  expect(store.emails[0]?.isStarred).toBe(true)
  await flagging
  expect(store.emails[0]?.isStarred).toBeFalsy()
  // A refusal that has its own explanation goes to a toast, unlike the plain failure below, which
  // goes to the list's error line.
  expect(main.toastTexts()).toEqual(['This action is not available for messages of a group mailbox.'])

  main.intercept('archive', () => failureOf('database or disk is full'))
  store.markSelectedById('m0', null)
  expect(await store.archiveSelected()).toBe(false)
  // The open message stays open and readable.
  expect([store.listChangeError, store.detailError]).toEqual(['Some mail could not be archived.', null])
})

test('spam reports continue after a failure, and name the folder in which they were started', async () => {
  const { store, main, folder } = await openSix()
  main.intercept('markSpam', () => {
    store.activeFolderKey = 'inbox'
    // The call being answered already counts, so the second message, m1, is the one refused. The
    // folder has been switched during the first call, yet both receipts must name the folder of
    // the start.
    return main.callsOf('markSpam').length === 2 ? failureOf('refused') : { success: true, data: true }
  })
  expect(await store.bulkMarkSpam(numberedIds(0, 3))).toEqual([
    { emailId: 'm0', ...folder },
    { emailId: 'm2', ...folder },
  ])
  expect(store.listChangeError).toBe('Some mail could not be marked as spam.')
})

test('a phishing report also works for a row that has left the list while its menu was open', async () => {
  const { store, main, folder } = await openSix()
  main.intercept('reportPhishing', () => ({ success: true, data: true }))
  // "gone" is not listed, so its account can come from this list alone. "not-chosen" checks that a
  // known row is not reported unless its id was passed.
  const known = ['m0', 'gone', 'not-chosen'].map(emailId => ({ emailId, accountId: folder.accountId }))
  const reported = await store.bulkReportPhishing(['m0', 'gone'], 'context_menu', known)
  expect(reported.map(({ emailId }) => emailId)).toEqual(['m0', 'gone'])
})

test("in the list of all accounts each item names its own account's folder", async () => {
  const { store, world, load } = await openList()
  store.activeAccountId = null
  store.activeFolderKey = 'inbox'
  await load()
  // Rows of a single account would prove nothing, so the test waits until at least two accounts
  // are listed.
  await expect.poll(() => new Set(store.emails.map(({ accountId }) => accountId)).size).toBeGreaterThan(1)
  const items = store.buildBulkItems(store.emails.map(({ id }) => id))
  expect(items).toMatchObject(
    store.emails.map(({ accountId }) => folderOf(world.mailbox, accountId, 'inbox')),
  )
})

test('removing a conversation leaves its reply in Sent, and a reply that was moved alone returns there', async () => {
  const { store, main, world, load } = await openList()
  const { accountId } = world.mail.of('outlook')
  const [inbox, sent] = [
    folderOf(world.mailbox, accountId, 'inbox'),
    folderOf(world.mailbox, accountId, 'sent'),
  ]
  // Question and answer share a thread but lie in different folders. With the inbox open, the
  // answer is known merely as a member of the conversation.
  await world
    .stores()
    .storage.setEmails([
      filedEmail(inbox, 'question', NEWEST_MS, { threadId: 't' }),
      filedEmail(sent, 'answer', NEWEST_MS + 1, { threadId: 't' }),
    ])
  store.activeAccountId = accountId
  store.activeFolderKey = 'inbox'
  await load()
  await store.loadLocalThreadMembers('t', accountId)
  const ids = ['answer', 'question']

  for (const operation of ['archiveBatch', 'deleteBatch', 'moveToFolderBatch'] as const)
    main.intercept(operation, () => partlyFailed(['question'], []))
  main.intercept('markSpam', () => ({ success: true, data: true }))
  expect(store.buildRemovalUndoItems(ids)).toMatchObject([{ emailId: 'question' }])
  // A removal changes the list and discards the cached conversation, so both are loaded again
  // before each round. Without that the answer would not be found, and its absence from the calls
  // would prove nothing.
  for (const remove of [store.bulkArchive, store.bulkDelete, store.bulkMarkSpam]) {
    await load()
    await store.loadLocalThreadMembers('t', accountId)
    await remove(ids)
  }
  expect(main.callsOf('archiveBatch')).toMatchObject([{ items: [{ emailId: 'question' }] }])
  expect(main.callsOf('deleteBatch')).toMatchObject([{ items: [{ emailId: 'question' }] }])
  expect(main.callsOf('markSpam')).toMatchObject([{ emailId: 'question' }])

  await load()
  await store.loadLocalThreadMembers('t', accountId)
  // Chosen alone, the answer has no message of the viewed folder beside it and may be removed. Its
  // source is then its own folder, Sent, instead of the open inbox.
  expect(store.buildRemovalUndoItems(['answer'])).toMatchObject([{ restoreFolderId: sent.folderId }])
  await store.bulkMove(['answer'], 'harbour')
  expect(main.callsOf('moveToFolderBatch')).toMatchObject([{ items: [{ emailId: 'answer', ...sent }] }])
})

test('a move is undone in one batch when all messages return to one folder, and succeeds only when all of them have returned', async () => {
  const { store, main, folder } = await openSix()
  // Gives the nth folder to message n: `to('a', 'b')` returns m0 to a and m1 to b.
  const to = (...folderIds: readonly string[]) =>
    folderIds.map((restoreFolderId, n) => ({
      emailId: `m${n}`,
      accountId: folder.accountId,
      restoreFolderId,
    }))
  main.intercept('moveToFolderBatch', () => partlyFailed(['m0'], []))
  main.intercept('moveToFolder', () => ({ success: true, data: true }))
  expect(await store.undoMove(to('a'), 'moved')).toBe(true)
  // Both messages go to one folder and so in one batch, but the answer confirms m0 alone. One
  // missing message makes the undo a failure.
  expect(await store.undoMove(to('a', 'a'), 'moved')).toBe(false)
  expect(await store.undoMove(to('a', 'b'), 'moved')).toBe(true)
  // Two target folders need a call for each message. The earlier undos add nothing here, as they
  // went through the batch.
  expect(main.callsOf('moveToFolder')).toMatchObject([
    { emailId: 'm0', folderId: 'moved', targetFolderId: 'a' },
    { emailId: 'm1', folderId: 'moved', targetFolderId: 'b' },
  ])
})

test('a change that fails after the sign-out leaves nothing for the next user', async () => {
  const { store, main } = await openSix()
  // The sign-out happens while the call is under way, so its failure arrives when the user is
  // already gone.
  main.intercept('deleteBatch', () => {
    main.signOut()
    return failureOf('mailbox_not_open')
  })
  expect(await store.bulkDelete(['m0'])).toBe(false)
  // Neither the hidden row nor the error text may return: both are dropped once the user is no
  // longer the one who began the delete.
  expect([store.emails, store.listError]).toEqual([[], null])
})
