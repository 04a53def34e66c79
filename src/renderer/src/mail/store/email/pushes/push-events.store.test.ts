/*
 * Drives the email store with pushes from a simulated main process, then checks what the store
 * shows and which calls it makes. Most tests open a loaded list, attach the store to the pushes
 * and send events that should and should not concern the view. Answers are held back or replaced
 * where the order of a push and a read matters, and timers are faked where a delay does. Many
 * steps build on the state left by the step before, so their order counts.
 */
import { createPinia, disposePinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import { insertFolderIntoTree } from '#shared/mail/folder-tree.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { EmailsUpdate } from '#shared/types/mail-events.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { failureOf, openList } from '#tests/support/store/open-list.ts'
import { useEmailStore } from '../email-store.ts'

/**
 * The list is loaded before the store is attached, so reads made by a test's pushes are not mixed
 * with the first load. The three rows have the ids m0 to m2.
 */
const openAttached = async () => {
  const list = await openList(3)
  await list.load()
  return { ...list, detach: list.store.attachEventBus() }
}

/**
 * Fakes only these two functions. nextTurn needs a real setImmediate and would hang if that were
 * faked as well. Call it before the push that sets the timer, since a timer that is already
 * running stays real.
 */
const holdTimers = (): void => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  afterUse(() => void vi.useRealTimers())
}

/**
 * Lets the promise callbacks that are already due run before the test goes on.
 */
const nextTurn = () => new Promise(setImmediate)

test('a burst of updates is handled in one pass, 300 ms after the first, and reloads only what it concerns', async () => {
  const { world, main, store, folder } = await openAttached()
  const { accountId } = folder
  const other = world.mail.of('outlook').accountId
  // The order is list reads, folder stats, unread counts. The numbers in the cases below follow
  // it.
  const countCalls = () =>
    (['listWindowRead', 'folderStats', 'countInboxUnread'] as const).map(name => main.callsOf(name).length)
  holdTimers()
  const callsAfter = async (update: EmailsUpdate) => {
    const before = countCalls()
    // Sends 598 updates, the first at 0 ms and the last at 298 ms, and leaves the clock at 299 ms.
    // If later updates postponed the refresh, it would not be due until 598 ms and the check at
    // 300 ms would find no calls.
    for (let ms = 0; ms < 299; ms++) {
      for (const each of [update, update]) main.push('onEmailsUpdated', each)
      vi.advanceTimersByTime(1)
    }
    // Gives a refresh that fired too early the time to make its calls, so that the check can see
    // them.
    await nextTurn()
    expect(countCalls()).toEqual(before)
    vi.advanceTimersByTime(1)
    // Waits for at least one turn, then until the list's reads are through. Otherwise a second
    // reload still in the queue would go uncounted.
    do await nextTurn()
    while (store.windowLaneBusy)
    return countCalls().map((count, index) => count - (before[index] ?? 0))
  }

  // Each case gives the active account, the update and the expected calls. Null as the account
  // shows one kind of folder for all accounts. The viewed folder is neither inbox nor drafts:
  // naming it in folderIds costs no unread count, while an update without folderIds costs one,
  // because any folder may have changed. The last case has an unknown account, whose folders
  // cannot be told apart, so everything is refreshed.
  const cases: readonly [string | null, EmailsUpdate, number[]][] = [
    [accountId, folder, [1, 1, 1]],
    [accountId, { accountId, folderId: 'SENT' }, [0, 1, 1]],
    [accountId, { accountId, folderId: null }, [1, 1, 1]],
    [accountId, { accountId, folderId: null, folderIds: [folder.folderId] }, [1, 1, 0]],
    [accountId, { accountId, folderId: null, folderIds: ['INBOX'] }, [0, 0, 1]],
    [accountId, { accountId: other, folderId: null }, [0, 0, 1]],
    [null, folder, [1, 1, 1]],
    [null, { accountId, folderId: null, folderIds: ['SENT'] }, [0, 0, 0]],
    [null, { accountId: 'gmail-unknown', folderId: null, folderIds: ['SENT'] }, [1, 1, 1]],
  ]
  for (const [activeAccountId, update, calls] of cases) {
    store.activeAccountId = activeAccountId
    // The update stands on both sides so that a failure shows which case it was. The 3 checks that
    // the rows are still listed after the reload.
    expect([update, await callsAfter(update), store.emails.length]).toEqual([update, calls, 3])
  }
})

test('a sync of the viewed folder shows while it runs, and its success ends a sync error', async () => {
  const { main, store, folder, detach } = await openAttached()
  // Makes the refresh fail, so that the steps start with an error on show.
  main.intercept('updateFolder', () => failureOf('HTTP_503'))
  await store.refreshList()
  const elsewhere = { ...folder, folderId: 'SENT' }
  // Each step is followed by the expected refreshing state and error. Events of another folder
  // change neither. A failed end stops the refresh but keeps the error, which only a success
  // clears. Detaching ends a refresh that is still shown, and the push after it is no longer
  // heard.
  const steps = [
    [() => main.push('onFolderSyncStarted', elsewhere), false, 'HTTP_503'],
    [() => main.push('onFolderSyncStarted', folder), true, 'HTTP_503'],
    [() => main.push('onFolderSyncCompleted', { ...elsewhere, ok: true }), true, 'HTTP_503'],
    [() => main.push('onFolderSyncCompleted', { ...folder, ok: false }), false, 'HTTP_503'],
    [() => main.push('onFolderSyncCompleted', { ...folder, ok: true }), false, null],
    [() => main.push('onFolderSyncStarted', folder), true, null],
    [detach, false, null],
    [() => main.push('onFolderSyncStarted', folder), false, null],
  ] as const
  for (const [step, ...expected] of steps) {
    step()
    expect([store.listRefreshing, store.listError]).toEqual(expected)
  }
})

test('the open message is read again when it changes, and closed when it leaves the view', async () => {
  const { main, store, folder } = await openAttached()
  const { accountId } = folder
  // The group id is set on the rows only. The answers below lack it, so finding it on the member
  // afterwards proves that the store has carried it over.
  const [opened, member] = store.emails.map(row => ({ ...row, groupId: 'team' }))
  Object.assign(store, { selectedEmailId: 'm0', detail: opened, thread: [opened, member] })
  main.intercept('readEmail', (_, query) => ({
    success: true,
    data: { id: recordOf(query).emailId, subject: 'New' },
  }))
  // Neither of the first two pushes may cause a read: m2 is not in the open thread, and the second
  // m0 belongs to another account. The exact list of calls below proves it.
  main.push('onEmailDetailUpdated', { accountId, emailId: 'm2' })
  main.push('onEmailDetailUpdated', { accountId: 'gmail-unknown', emailId: 'm0' })
  main.push('onEmailDetailUpdated', { accountId, emailId: 'm1' })
  await expect.poll(() => store.thread).toEqual([opened, { id: 'm1', subject: 'New', groupId: 'team' }])
  expect(main.callsOf('readEmail')).toEqual([{ accountId, emailId: 'm1', skipSilentRefresh: true }])
  // Compares identity, because reading another member again must not replace the open message.
  expect(store.detail).toBe(opened)
  main.push('onEmailDetailUpdated', { accountId, emailId: 'm0' })
  await expect.poll(() => store.detail?.subject).toBe('New')

  // None of these may close the open message: another member is removed, an equal id goes in
  // another account, and m0 leaves a folder that is not in view.
  main.push('onEmailRemoved', { accountId, emailId: 'm1' })
  main.push('onEmailRemoved', { accountId: 'gmail-unknown', emailId: 'm0' })
  main.push('onEmailUnmappedFromFolder', { accountId, folderId: 'SENT', emailId: 'm0' })
  expect([store.selectedEmailId, main.toastTexts()]).toEqual(['m0', []])
  // A message open in the composer is reported when it is deleted, but the selected one stays
  // open.
  store.composerActiveEmailId = 'm2'
  main.push('onEmailRemoved', { accountId, emailId: 'm2' })
  expect([store.selectedEmailId, main.toastTexts()]).toEqual(['m0', [expect.stringContaining('deleted')]])
  // Now m0 leaves the viewed folder itself, which closes it and says that it was moved.
  main.push('onEmailUnmappedFromFolder', { ...folder, emailId: 'm0' })
  expect([store.selectedEmailId, store.detail, main.toastTexts()[0]]).toEqual([
    null,
    null,
    expect.stringContaining('moved'),
  ])
})

test('an open invitation is read again when a newer one comes, also where no push follows', async () => {
  const { main, store, folder } = await openAttached()
  const { accountId } = folder
  // Both invitations share the uid and differ only in the sequence, where the higher number is the
  // newer one.
  const invitation = (sequence: number) => ({ uid: 'tea', sequence })
  Object.assign(store, {
    selectedEmailId: 'm0',
    detail: { ...store.emails[0], calendarInvitation: invitation(0) },
  })
  main.intercept('openEmail', () => ({ success: true, data: {} }))
  main.intercept('readEmail', (_, query) => ({
    success: true,
    data: { id: recordOf(query).emailId, calendarInvitation: invitation(1) },
  }))
  // The push names m1, yet it is the open m0 that has to come back with sequence 1.
  main.push('onEmailDetailUpdated', { accountId, emailId: 'm1' })
  await expect.poll(() => store.detail).toMatchObject({ id: 'm0', calendarInvitation: { sequence: 1 } })
})

test('a mark that the user sets while the open message is read again is kept', async () => {
  const { main, store, folder } = await openAttached()
  const [opened] = store.emails
  Object.assign(store, { selectedEmailId: 'm0', detail: opened, thread: [opened] })
  // Keeps the read open, so that the mark falls between the push and the answer.
  const read = Promise.withResolvers<unknown>()
  main.intercept('readEmail', () => read.promise)
  main.push('onEmailDetailUpdated', { accountId: folder.accountId, emailId: 'm0' })
  await store.setMark({ emailId: 'm0', marked: true })
  read.resolve({ success: true, data: { ...opened, subject: 'New' } })
  await expect.poll(() => store.detail).toMatchObject({ subject: 'New', isStarred: true })
  // The thread holds the open message as well, and both places must show the new subject together
  // with the kept mark.
  expect(store.thread).toEqual([store.detail])
})

test('a created folder is revealed under the account that has it', async () => {
  const { main, store, folder } = await openAttached()
  const created = {
    id: 'Label_new',
    name: 'New',
    wellKnownName: null,
    unreadCount: 0,
    totalCount: 0,
    parentId: 'INBOX',
    type: 'user',
  } as const
  // Only the account of the viewed folder gets the new one, so there is a single right answer.
  const accounts = store.accounts.map(account =>
    account.id === folder.accountId
      ? { ...account, folders: insertFolderIntoTree(account.folders, 'INBOX', created) ?? {} }
      : account,
  )
  // An id that no account has must not reveal anything.
  main.push('onAccountsUpdated', { accounts, createdFolderId: 'nowhere' })
  expect(store.pendingFolderReveal).toBeNull()
  // The accounts come in reverse order, so the right one has to be found by its folder and not by
  // its place in the list.
  main.push('onAccountsUpdated', { accounts: accounts.toReversed(), createdFolderId: created.id })
  expect(store.pendingFolderReveal).toEqual({ accountId: folder.accountId, folderId: created.id })
})

test('the wait for a first account ends when it is listed, with a failure, or after 90 s', async () => {
  const { main, store } = await openAttached()
  const { accounts } = store
  // With accounts already listed, a successful return starts no wait.
  main.push('onOauthReturn', { ok: true, cancelled: false })
  expect(store.oauthBindPending).toBe(false)
  main.push('onAccountsUpdated', { accounts: [] })
  // The timers are faked before the wait starts, so that its 90 s run on the test's clock.
  holdTimers()
  // The three ways to end the wait. The first adds 30 s to the 60 s below and so reaches the limit
  // of 90 s.
  for (const end of [
    () => vi.advanceTimersByTime(30_000),
    () => main.push('onOauthReturn', { ok: false, cancelled: false, flow: 'mail_bind' }),
    () => main.push('onAccountsUpdated', { accounts }),
  ]) {
    main.push('onOauthReturn', { ok: true, cancelled: false })
    // Also shows that an ended wait cancels its timer. The second round ends after 60 s, and a
    // timer left from it would fire 30 s into the third and end that one before the check.
    await vi.advanceTimersByTimeAsync(60_000)
    expect(store.oauthBindPending).toBe(true)
    end()
    // The end by a listed account comes through a watcher, which runs only after the current step.
    await nextTick()
    expect(store.oauthBindPending).toBe(false)
  }
  // Only the failed bind tells the user. Running out of time and success stay silent here.
  expect(main.toastTexts()).toHaveLength(1)
})

test('new mail sets the dot only off the mail screen and without enhanced notifications; it outlives a restart, not the user', async () => {
  const { main, store, folder, detach } = await openAttached()
  const dotAfterNewMail = (enhancedNotificationsEnabled: boolean) => {
    main.push('onNewMailArrived', { accountId: folder.accountId, enhancedNotificationsEnabled })
    return store.hasNewMail
  }
  // The order matters, because the dot stays once it is set: the two cases that must not set it
  // come first.
  expect(dotAfterNewMail(true)).toBe(false)
  store.setMailViewActive(true)
  expect(dotAfterNewMail(false)).toBe(false)
  store.setMailViewActive(false)
  expect(dotAfterNewMail(false)).toBe(true)

  detach()
  // A new Pinia gives a store without the old one's memory, as after a restart. The dot can then
  // come only from what was persisted.
  const nextRun = createPinia()
  afterUse(() => disposePinia(nextRun))
  const restarted = useEmailStore(nextRun)
  restarted.attachEventBus()
  await expect.poll(() => restarted.hasNewMail).toBe(true)

  main.signOut()
  restarted.attachEventBus()
  await restarted.loadAccounts()
  expect(restarted.hasNewMail).toBe(false)
})

test('a pushed badge count replaces the one that was read first', async () => {
  // Not attached yet, because the notification calls must be in the bridge before the store
  // subscribes.
  const { store } = await openList()
  const firstRead = Promise.withResolvers<unknown>()
  // Replaced by the store's own listener when it subscribes, so that the test can push a count
  // directly.
  let pushCount = (_count: number) => {}
  const bridge = Reflect.get(globalThis, BRIDGE_GLOBAL)
  const notifications = {
    getNotificationSettings: async () => ({ success: true, data: { enhanced_notifications_enabled: true } }),
    getNotificationBadgeCount: () => firstRead.promise,
    onNotificationBadgeUpdated(listener: typeof pushCount) {
      pushCount = listener
    },
  }
  vi.stubGlobal(BRIDGE_GLOBAL, { ...bridge, mail: { ...bridge.mail, ...notifications } })
  const detach = store.attachEventBus()
  // The push arrives while the first read is still open, and the read then answers with an older
  // count.
  pushCount(7)
  firstRead.resolve({ success: true, data: 2 })
  // Gives the late answer the chance to overwrite the count before the check.
  await nextTurn()
  expect([store.dockBadgeCount, store.hasNewMail]).toEqual([7, true])
  detach()
  // Stopping also clears the count and the setting, so no sign of new mail is left.
  expect(store.hasNewMail).toBe(false)
})
