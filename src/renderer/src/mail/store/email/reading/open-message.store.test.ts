/*
 * Checks how the store opens messages and caches conversations while answers come late, fail or
 * belong to an earlier user. A test gets its store from `openReadingStore`, delivers mail, selects
 * rows, and compares the store's state with the calls that reached the main process. To fix an
 * order of events it holds a call with `holdNext`, waits for `answered`, acts, and then calls
 * `release`. `intercept` replaces an answer and returns a function that undoes this. `expect.poll`
 * covers work that goes on after the awaited call has ended.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { watch } from 'vue'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import { SCHEDULED_FOLDER_ID } from '#shared/mail/folder-ids.ts'
import { FAILURE, openReadingStore } from '#tests/support/store/open-reading-store.ts'
import { useMail } from '../../../mail-facade.ts'

test('of ten conversations opened in a burst only the last is shown, after two reads', async () => {
  const { store, main, deliverThread, select } = await openReadingStore()
  const rows = []
  for (let count = 0; count < 10; count++) rows.push((await deliverThread(2))[0])
  const shown: unknown[] = []
  // The synchronous flush records each change of the shown id. With the default flush, several
  // changes in one tick would arrive as one, and a message shown in passing would go unnoticed.
  watch(
    () => store.detail?.id,
    id => shown.push(id),
    { flush: 'sync' },
  )

  const held = main.holdNext('openEmail')
  // The first row goes alone, so that its read is under way when the other nine queue up. Each of
  // those waits for the one before it, and rows[1] to rows[8] find on their turn that the
  // selection has moved on, so they end without a read.
  const opens = rows.slice(0, 1).map(row => select(row))
  await held.answered
  opens.push(...rows.slice(1).map(row => select(row)))
  expect([store.detail, store.detailLoading]).toEqual([null, true])
  held.release()
  await Promise.all(opens)

  expect(shown).toEqual([rows[9]?.id])
  expect(main.callsOf('openEmail')).toMatchObject([{ emailId: rows[0]?.id }, { emailId: rows[9]?.id }])
  expect([store.detailLoading, store.thread?.length]).toEqual([false, 2])
})

test('a message opens while the read of an earlier one hangs without a network', async () => {
  const { store, main, deliverThread, select } = await openReadingStore()
  const [[unread], [next]] = [await deliverThread(1), await deliverThread(1)]
  const hanging = main.holdNext('openEmail')
  const opening = select(unread)
  await hanging.answered
  // This resolves although the first read is still held, because the queue waits at most 500 ms
  // for an earlier open.
  await select(next)
  expect([store.detail?.id, store.detailLoading]).toEqual([next?.id, false])
  // The late answer belongs to an opening that is no longer current, so it must leave the pane
  // alone.
  hanging.release()
  await opening
  expect(store.detail?.id).toBe(next?.id)
})

test('a message that cannot be read says so soon after the network is known to be lost', async () => {
  const { store, main, deliverThread, select } = await openReadingStore()
  const [row] = await deliverThread(1)
  // The failed open makes the store fall back to `readEmail`, which is the call that hangs here.
  onTestFinished(main.intercept('openEmail', () => FAILURE))
  const hanging = main.holdNext('readEmail')
  const opening = select(row)
  await hanging.answered
  expect(store.detailLoading).toBe(true)
  main.push('onOpsNetworkStateChanged', { state: 'offline' })
  await opening
  expect([store.detailLoading, store.detailError]).toEqual([false, expect.any(String)])
  // Released only after the checks, so it was the push and not an answer that ended the opening.
  hanging.release()
})

test('a member of the open conversation shows its headers at once, and needs no call once its body is held', async () => {
  const { store, main, deliverThread, select } = await openReadingStore()
  const [reply, first] = await deliverThread(2)
  await select(reply)

  // Not awaited, because the headers must be in place before the read of the body answers.
  const opened = select(first)
  expect([store.detail?.id, store.detail?.htmlBody ?? null, store.detailLoading]).toEqual([
    first?.id,
    null,
    false,
  ])
  await opened
  expect(store.thread?.map(({ htmlBody }) => Boolean(htmlBody))).toEqual([true, true])

  void select(reply)
  expect(store.detail).toMatchObject({ id: reply?.id, htmlBody: expect.stringContaining('<') })
  // Awaiting another call gives a read that the selection above might have started time to appear
  // in the counts. The two opens are one for each member's body.
  await store.refreshFolderStats()
  expect([main.callsOf('openEmail').length, main.callsOf('readEmail').length]).toEqual([2, 0])
  // The cached rows lack the `htmlBody` key altogether. The bodies are held in `thread`.
  expect([...store.threadMessagesCache.values()].flat().map(row => 'htmlBody' in row)).toEqual([false, false])

  // With the conversation view off, `openReadingEmail` does not look for a held member, so even a
  // body it has is opened again, as the third call. The preference lives outside the store and
  // must be restored.
  applyConfirmed({ conversationViewEnabled: false })
  onTestFinished(() => applyConfirmed({ conversationViewEnabled: true }))
  await select(first)
  expect([store.detail?.id, store.thread, main.callsOf('openEmail').length]).toEqual([first?.id, null, 3])
})

test('a reply joins the open conversation when it arrives, and the conversation stays unfolded when a message is removed', async () => {
  const { store, server, accountId, fileNamed, select } = await openReadingStore()
  onTestFinished(store.attachEventBus())
  const sync = () => useMail().listFromNetwork({ accountId, folderId: 'INBOX', limit: 100 })
  // Dated a minute back, so that the answer comes before it in the order expected below.
  const question = server.deliver({ attachments: [], date: Date.now() - 60_000 })
  const { threadId } = question
  const { emails } = await sync()
  await store.loadEmails({ source: 'cache' })
  await select(emails.find(({ id }) => id === question.id))
  // Even with its drawer open, a conversation of one message leaves `thread` null.
  store.syncOpenThreadDrawers([threadId])
  expect(store.thread).toBeNull()

  const answer = server.deliver({ previous: question, attachments: [fileNamed('plan.pdf')] })
  await sync()
  await expect.poll(() => store.thread?.map(({ id }) => id)).toEqual([answer.id, question.id])
  // The answer joined from the sync without a body, while the question keeps the one that was
  // already read.
  expect(store.thread?.map(({ htmlBody }) => Boolean(htmlBody))).toEqual([false, true])
  await expect.poll(() => store.threadAttachments).toMatchObject([{ messageId: answer.id }])

  await store.bulkDelete([answer.id])
  await expect.poll(() => store.threadMessagesCache.get(threadId)?.map(({ id }) => id)).toEqual([question.id])
  // An array of one, and not null as before the answer came: this is what keeps the conversation
  // unfolded.
  expect(store.thread).toHaveLength(1)

  // The same again with the drawer closed, since the open conversation must follow arrivals and
  // removals without it.
  store.syncOpenThreadDrawers([])
  const secondAnswer = server.deliver({ previous: question })
  await sync()
  await expect.poll(() => store.thread).toHaveLength(2)
  await store.bulkDelete([secondAnswer.id])
  await expect.poll(() => store.thread).toHaveLength(1)
})

test("a message that is being deleted has left its conversation also in the user's own folders", async () => {
  const { store, world, accountId } = await openReadingStore()
  const [threadId, folderId] = ['thread', 'Label_1']
  for (const id of ['kept', 'deleted']) await world.cache({ id, threadId }, {}, [folderId])
  // With the service stopped, the deletion stays queued, so the message is still cached in its
  // folder and only the pending operation can hide it.
  await world.stores().opsService.stop()
  await world.stores().opQueueStorage.enqueue({
    accountId,
    emailId: 'deleted',
    opType: 'delete-soft',
    sourceFolder: folderId,
    apply: { folderWellKnownName: null },
  })
  // A folder of the user has an id but no key, so the members must be matched by `activeFolderId`.
  store.$patch({ activeFolderKey: null, activeFolderId: folderId })
  await store.loadLocalThreadMembers(threadId, accountId)
  expect(store.threadMessagesCache.get(threadId)?.map(({ id }) => id)).toEqual(['kept'])
})

test('a conversation of deleted mail has its members also in a trash that is no main folder', async () => {
  const { store, world, accountId } = await openReadingStore()
  const threadId = 'thread'
  for (const id of ['first', 'second']) await world.cache({ id, threadId }, {}, ['TRASH'])
  store.$patch({ activeFolderKey: null, activeFolderId: 'TRASH' })
  await store.loadLocalThreadMembers(threadId, accountId)
  expect(store.threadMessagesCache.get(threadId)).toHaveLength(2)
})

test('the files of a held member are fetched only where the user stays', async () => {
  const { store, main, deliverThread, select, fileNamed } = await openReadingStore()
  const rows = await deliverThread(2, () => ({ attachments: [fileNamed('plan.pdf')] }))
  // A text but no attachment list: the rows count as held, yet their files still have to be
  // fetched.
  store.thread = rows.map(({ attachments, ...row }) => ({ ...row, hasAttachments: true, textBody: 'Held' }))

  // The second selection comes within the 250 ms that a fetch of files waits, so the timer of the
  // first row finds its opening stale and only rows[1] is opened.
  for (const row of rows) await select(row)
  await expect.poll(() => store.detail?.attachments).toMatchObject([{ filename: 'plan.pdf' }])
  expect(main.callsOf('openEmail')).toMatchObject([{ emailId: rows[1]?.id }])
  expect(store.thread[1]).toEqual(store.detail)
})

test('a failed open is read another way, then reported, and a message that is gone closes the pane', async () => {
  const { store, main, server, world, deliverThread, select } = await openReadingStore()
  const [[row], [unreadable]] = [await deliverThread(2), await deliverThread(1)]
  // A success without any data also counts as a failed open, and the message then comes from
  // `readEmail`.
  const repairs = [main.intercept('openEmail', () => ({ success: true }))]
  await select(row)
  expect(store.detail?.id).toBe(row?.id)
  await expect.poll(() => store.thread?.length).toBe(2)

  repairs.push(main.intercept('readEmail', () => FAILURE))
  await select(unreadable)
  expect(store.$state).toMatchObject({ detail: null, detailLoading: false, detailError: expect.any(String) })

  for (const repair of repairs) repair()
  const gone = server.deliver()
  server.remove(gone.id)
  // The copied row points to a message that the server no longer has, as when it was deleted on
  // another device.
  await select(row && { ...row, id: gone.id, threadId: gone.threadId })
  expect(store.$state).toMatchObject({ selectedEmailId: null, detailLoading: false, detailError: null })
  expect(main.toastTexts()).toEqual(['This message was moved or deleted elsewhere.'])
  // One read for `row` and one for `unreadable`. A message reported as gone is not tried another
  // way.
  expect(main.callsOf('readEmail')).toHaveLength(2)
  expect(await world.stores().storage.getEmail(gone.id)).toBeFalsy()
})

test('a post of a group is read from its group; a scheduled send and a row without an account are not read', async () => {
  const { store, main, deliverThread, select } = await openReadingStore()
  const [row] = await deliverThread(1)
  if (!row) throw new Error('Nothing was delivered')
  main.intercept('readEmail', () => ({ success: true, data: { ...row, threadId: null } }))
  await select({ ...row, folderId: 'group-g1', folders: [], conversationId: 'c1' })
  expect(main.callsOf('readEmail')).toMatchObject([{ groupId: 'g1', conversationId: 'c1' }])

  for (const broken of [{ id: '' }, { accountId: '' }, { accountId: 'gmail-nobody@mail.test' }]) {
    // Set by hand to show that a refused row still ends the loading state, while the post opened
    // before stays in the pane.
    store.detailLoading = true
    await select({ ...row, ...broken })
    expect([store.detail?.groupId, store.detailLoading]).toEqual(['g1', false])
  }
  // In the scheduled view the row itself becomes the detail, so neither count of calls grows.
  store.activeFolderId = SCHEDULED_FOLDER_ID
  await select(row)
  expect([store.detail, main.callsOf('openEmail'), main.callsOf('readEmail').length]).toEqual([row, [], 1])
})

test('an answer from before a sign-out does not reach the next user, who need not wait for it', async () => {
  const { store, main, deliverThread, select } = await openReadingStore()
  const [[row], [next]] = [await deliverThread(2), await deliverThread(1)]
  const held = (['openEmail', 'getLocalThreadMembers', 'listThreadMessages'] as const).map(main.holdNext)
  const running = [select(row), store.fetchThreadMembers(row?.threadId ?? '', row?.accountId ?? '')]
  await Promise.all(held.map(({ answered }) => answered))

  main.signOut()
  main.signIn('other')
  await store.loadAccounts()
  await select(next)
  // Selects the earlier user's message again, so that a check of the selection alone would let the
  // late answer through.
  store.markSelectedById(row?.id ?? '', null)
  for (const { release } of held) release()
  await Promise.all(running)
  expect([store.detail?.id, store.threadLoadingIds.size]).toEqual([next?.id, 0])
  expect([...store.threadMessagesCache.keys()]).toEqual([next?.threadId])
})

test('conversations share their reads, and the cache drops the oldest whose members are not on screen', async () => {
  const { store, main, accountId, deliverThread } = await openReadingStore()
  const members = await deliverThread(3)
  const threadId = members[0]?.threadId ?? ''
  store.emails = members.slice(0, 1)
  // Both ask for the same members at the same time and must share one `listThreadMessages` call.
  await Promise.all([store.expandThread({ threadId }), store.fetchThreadMembers(threadId, accountId)])
  expect(main.callsOf('listThreadMessages')).toHaveLength(1)
  expect(store.expandedThreadMembers.get(threadId)?.map(({ htmlBody }) => Boolean(htmlBody))).toEqual([
    true,
    true,
    true,
  ])

  // Its conversation t0 is in the list but its drawer is closed, so being listed does not protect
  // it from being dropped.
  const folded = members.slice(0, 1).map(row => ({ ...row, id: 'folded', threadId: 't0' }))
  store.emails = [...store.emails, ...folded]
  store.syncOpenThreadDrawers([threadId])
  // t0 to t50 and the open conversation make 52 entries for a limit of 50. The open one is the
  // oldest but stays, so t0 and t1 go and t2 comes second.
  for (let count = 0; count < 51; count++) store.cacheThreadMembers(`t${count}`, members)
  const cachedIds = [...store.threadMessagesCache.keys()]
  expect([cachedIds.length, ...cachedIds.slice(0, 2)]).toEqual([50, threadId, 't2'])

  const read = vi.fn((answer: () => unknown) => answer())
  main.intercept('getLocalThreadMembers', read)
  // Four overlapping refreshes cost two reads in all, although 50 conversations are cached. Those
  // without an open drawer leave the cache.
  await Promise.all([1, 2, 3, 4].map(() => store.refreshCachedThreads(accountId)))
  await store.refreshFolderStats()
  expect(read).toHaveBeenCalledTimes(2)
  expect([...store.threadMessagesCache.keys()]).toEqual([threadId])
})

test('an opened drawer is filled from the cache, and a closed one loses the mark of a draft that is gone', async () => {
  const { store, main, deliverThread } = await openReadingStore()
  const members = await deliverThread(2)
  const threadId = members[0]?.threadId ?? ''
  await store.loadEmails({ source: 'cache' })
  await store.reloadListFromCache()
  store.threadsMetadata = new Map(
    [...store.threadsMetadata].map(([id, own]) => [id, { ...own, hasDraft: true }]),
  )
  // Opens the drawer and closes it at once, without waiting for the members to load.
  const isMarkedAfterClosing = () => {
    for (const open of [[threadId], []]) store.syncOpenThreadDrawers(open)
    return store.threadsMetadata.get(threadId)?.hasDraft
  }

  // The members are not cached yet, so nothing shows that the draft is gone and the mark stays.
  expect(isMarkedAfterClosing()).toBe(true)
  await expect.poll(() => store.threadMessagesCache.get(threadId)).toHaveLength(2)
  // The order matters: the draft must keep the mark first, because the second round removes it.
  for (const isDraft of [true, false]) {
    store.patchEmailRow(members[1]?.id ?? '', { isDraft })
    expect(isMarkedAfterClosing()).toBe(isDraft)
  }
  expect(main.callsOf('getLocalThreadMembers')).toHaveLength(1)
})

test('a change finds its row in the list or in a conversation, and only with an account of the roster', async () => {
  const { store, accountId, deliverThread } = await openReadingStore()
  const [listed, member] = await deliverThread(2)
  if (!listed || !member) throw new Error('Nothing was delivered')
  // Only `listed` has an account of the roster. `member` is left out of the list, so it can be
  // found only through the cached conversation.
  store.emails = [
    listed,
    { ...listed, id: 'orphan', accountId: '' },
    { ...listed, id: 'left', accountId: 'gmail-x' },
  ]
  store.cacheThreadMembers('thread', [member])
  const ownersOf = (...ids: string[]) => ids.map(id => store.resolveAccountForEmail(id)?.account.id ?? null)
  expect(ownersOf(listed.id, member.id, 'orphan', 'left', 'unknown')).toEqual([
    accountId,
    accountId,
    null,
    null,
    null,
  ])
  // In the scheduled folder even a listed row with a valid account resolves to none.
  store.activeFolderId = SCHEDULED_FOLDER_ID
  expect(ownersOf(listed.id)).toEqual([null])
})
