/*
 * Drives an opened workspace through changes of account, folder, tab, filter and search, and
 * checks which list, message and composer are left afterwards. Many tests start from
 * openWithMessage, which syncs two messages and opens the one in the inbox. A test then changes
 * the store or pushes a request from the main process, waits for the work to settle, and compares
 * the store with the recorded calls. Where the order of answers matters, holdNext keeps one back
 * until it is released.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { nextTick, toRaw } from 'vue'
import { refusal } from '#local-backend/answers.ts'
import { SAMPLE_GROUP } from '#local-backend/sample/identities.ts'
import { hasFieldJustGone } from '#renderer/core/keymap/suspension.ts'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import { GROUP_FOLDER_PREFIX } from '#shared/mail/folder-ids.ts'
import { isPinnedFolder } from '#shared/mail/folders.ts'
import { LIST_ROUTE } from '#tests/support/mailbox/open-sync.ts'
import { FAILURE } from '#tests/support/store/open-reading-store.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import { useMail } from '../mail-facade.ts'
import { useSearchStore } from '../search/search-store.ts'
import { useAccountsStore } from '../store/accounts.ts'

/** Opens the Gmail inbox with one open message. Another one is in Sent. */
const openWithMessage = async () => {
  const opened = await openWorkspace()
  const { gmail, store, workspace, sync, settle } = opened
  const received = gmail.deliver({ starred: true })
  gmail.deliver({ folderIds: ['SENT'] })
  await sync(gmail, 'SENT')
  await sync(gmail, 'INBOX')
  await settle()
  // The inbox holds one message here, so the loop opens just that one. The check after it stops a
  // test whose starting point is wrong.
  for (const row of store.emails) await workspace.selectEmail(row)
  expect(store.detail?.id).toBe(received.id)
  // A function, so that each call reads the current view. A known folder has a key and a null id,
  // while a label or a group has a null key and an id.
  const readView = () => [store.activeAccountId, store.activeFolderKey, store.activeFolderId]
  return { ...opened, received, readView }
}

test('the first list is read once, although the last view is restored with the accounts', async () => {
  const { store, main, gmail, settle } = await openWorkspace()
  await settle()
  // The count of 1 would be higher if the restored view and the arriving accounts each started a
  // load.
  expect([store.activeAccountId, main.callsOf('listFromCache').length]).toEqual([gmail.accountId, 1])
})

test('a list that answers late is not shown in the next folder, and returning to the folder reopens its message', async () => {
  const { store, main, received, settle } = await openWithMessage()
  // Holds back the list of Sent. Until it arrives, the rows and the message of the inbox must
  // already be gone.
  const late = main.holdNext('listFromCache')
  store.activeFolderKey = 'sent'
  await late.answered
  expect([store.emails, store.detail]).toEqual([[], null])

  store.activeFolderKey = 'inbox'
  await expect.poll(() => store.detail?.id).toBe(received.id)
  // The rows of Sent arrive while the inbox is shown again, and must be dropped instead of
  // replacing its list.
  late.release()
  await settle()
  expect(store.emails.map(({ id }) => id)).toEqual([received.id])
})

test('a folder that loads slowly does not reopen its message over a new composer', async () => {
  const { store, main, workspace, settle } = await openWithMessage()
  store.activeFolderKey = 'sent'
  await settle()
  // Keeps the inbox list back, so that the composer opens between the change of folder and the
  // arrival of the rows.
  const list = main.holdNext('listFromCache')
  store.activeFolderKey = 'inbox'
  await list.answered
  await workspace.openComposer('new')
  list.release()
  await settle()
  // The row proves that the list did arrive. Without this check, a list that never loaded would
  // pass as well.
  expect(store.emails).toHaveLength(1)
  expect(workspace.state.composer?.mode).toBe('new')
})

test('a message that the user has marked as unread stays so when its folder reopens it', async () => {
  const { store, main, received, workspace, settle } = await openWithMessage()
  // Opening the message has marked it as read, so this toggle makes it unread. The calls are
  // counted after it, and from then on the number must not grow.
  await workspace.onPrimaryToggleRead()
  const callsBefore = main.callsOf('markRead').length
  // Both requests that load a message fail at first, so the test covers the reopening and the
  // retry after it. Calling a returned function ends that interception.
  const repairs = (['openEmail', 'readEmail'] as const).map(name => main.intercept(name, () => FAILURE))
  for (const folderKey of ['sent', 'inbox'] as const) {
    store.activeFolderKey = folderKey
    await settle()
  }
  await expect.poll(() => store.detailError).not.toBeNull()
  for (const repair of repairs) repair()
  workspace.onDetailRetry()
  await expect.poll(() => store.detail?.id).toBe(received.id)
  // Neither the failed reopening nor the successful retry may send markRead.
  expect([store.selection?.unread, main.callsOf('markRead').length]).toEqual([true, callsBefore])
})

test('a message far down in its folder does not open by itself when the user scrolls there later', async () => {
  const { store, workspace, gmail, sync, settle } = await openWorkspace()
  // Each message is a minute older than the one before, which gives the 120 rows a fixed order.
  for (let age = 0; age < 120; age++) gmail.deliver({ subject: `${age}`, date: Date.now() - age * 60_000 })
  await sync(gmail, 'INBOX')
  const loadAll = async () => {
    while (store.emails.length < 120) await store.loadMoreEmails('scroll')
  }
  await loadAll()
  // The last row can be reached only after further pages have been loaded, so the first page does
  // not contain it when the folder is shown again.
  const last = store.emails.at(-1)
  if (last) await workspace.selectEmail(last)
  for (const folderKey of ['sent', 'inbox'] as const) {
    store.activeFolderKey = folderKey
    await settle()
  }
  // Confirms that the list has started again from a part of its rows. With all 120 present, the
  // message could have been reopened at once and the scroll would show nothing.
  expect(store.emails.length).toBeLessThan(120)
  await loadAll()
  await settle()
  expect(store.selection).toBeNull()
})

test('the list is loaded again after the user has cleared the mail on this device', async () => {
  const { world, store, gmail, received, settle } = await openWithMessage()
  // Runs once for a single account and once for the view of all accounts, which null stands for.
  for (const accountId of [gmail.accountId, null]) {
    store.setAccountScope(accountId)
    await settle()
    const findRow = () => store.emails.find(({ id }) => id === received.id)
    // Kept for a comparison by identity. A reload creates new row objects, so the old list cannot
    // pass for a reloaded one.
    const formerRow = findRow()
    // The message that was opened is marked read on the server first.
    await expect.poll(() => world.stores().storage.findUnsentWork()).toBeNull()
    await world.service.clearLocalCache()
    const countCached = async () => (await world.stores().storage.getEmails([received.id])).length
    // Waits until the message is stored again, because the list can show it only from the cache.
    await expect.poll(countCached).toBe(1)
    await expect.poll(() => findRow() !== formerRow && findRow()?.subject).toBe(received.subject)
  }
})

test('opening another view clears the search text and the open message, unless the options keep them', async () => {
  const { store, workspace, received, settle } = await openWithMessage()
  store.listSearchTerm = 'bridge'
  // With both options the change to Sent leaves the search text and the open message as they were.
  workspace.navigateToView(null, 'SENT', { keepListSearch: true, preserveComposer: true })
  await settle()
  expect([store.listSearchTerm, store.selectedEmailId, store.detail?.id]).toEqual([
    'bridge',
    received.id,
    received.id,
  ])

  // The options of a request that changes nothing must not apply to the next one.
  workspace.navigateToView(null, 'SENT', { keepListSearch: true })
  // An unknown folder id leads to the inbox. This request has no options, so the search text kept
  // by the earlier ones must now go.
  workspace.navigateToView(null, 'no such folder')
  await settle()
  expect([store.activeFolderKey, store.listSearchTerm, store.emails.length]).toEqual(['inbox', '', 1])
  expect(store.selectedEmailId).toBeNull()
})

test('opening the shown folder again after a search shows all of its mail', async () => {
  const { store, main, workspace, settle } = await openWithMessage()
  // Both requests name the folder that is already shown. No change of folder can start the load,
  // so the end of the search has to do it.
  for (const ask of [
    () => workspace.showFolder('inbox'),
    () => main.pushInboxAction({ kind: 'openInbox' }),
  ]) {
    store.listSearchTerm = 'nowhere'
    await settle()
    // The term matches nothing, so the row that appears later must come from the request.
    expect(store.emails).toEqual([])
    ask()
    await expect.poll(() => store.emails.length).toBe(1)
  }
})

test('a search covers all tabs of the inbox, and its end keeps the open message and the chosen tab', async () => {
  const { store, received, settle } = await openWithMessage()
  applyConfirmed({ unifiedCategoriesEnabled: true })
  // The preference is shared beyond this workspace, so it is put back even if the test fails.
  onTestFinished(() => applyConfirmed({ unifiedCategoriesEnabled: false }))
  // The message does not belong to this tab. The empty list before the search shows that the later
  // hit comes from outside the tab.
  store.activeCategory = 'social'
  await settle()
  expect(store.emails).toEqual([])

  store.listSearchTerm = received.subject
  await settle()
  expect(store.emails.map(({ id }) => id)).toEqual([received.id])
  // A tab that is chosen during the search does limit it, so the hit disappears.
  store.activeCategory = 'promotion'
  await settle()
  expect(store.emails).toEqual([])

  // A new search text covers all tabs again, although one was chosen during the previous search.
  store.listSearchTerm = received.from.name
  await settle()
  // Opens the message by a request that keeps the search, so it is open when the search ends.
  store.pendingOpenEmail = { emailId: received.id, keepListSearch: true }
  await expect.poll(() => store.detail?.id).toBe(received.id)
  store.listSearchTerm = ''
  await settle()
  // The tab from before the search returns, and not 'promotion', which was chosen during it. The
  // message stays open although this tab does not list it.
  expect([store.activeCategory, store.detail?.id, store.selectedEmailId]).toEqual([
    'social',
    received.id,
    received.id,
  ])
})

test('an old message that a search has found can be archived and brought back when the search has ended', async () => {
  const { store, main, workspace, gmail, sync, settle } = await openWorkspace()
  for (let age = 0; age < 60; age++) gmail.deliver({ subject: `${age}`, date: Date.now() - age * 60_000 })
  // 3,600,000 ms are 60 minutes, while the other messages are 0 to 59 minutes old. This makes it
  // the oldest of the 61.
  const found = gmail.deliver({ subject: 'Zanzibar', date: Date.now() - 3_600_000 })
  await sync(gmail, 'INBOX')
  // Loads all 61 rows first, so the message has once been in the list before the search replaces
  // it.
  while (store.emails.length < 61) await store.loadMoreEmails('scroll')
  store.listSearchTerm = found.subject
  await settle()
  for (const row of store.emails) await workspace.selectEmail(row)
  store.listSearchTerm = ''
  await settle()
  // After the search the list starts again without this old message, which stays open with no row
  // of its own.
  expect(store.emails.map(({ id }) => id)).not.toContain(found.id)
  expect(store.detail?.id).toBe(found.id)

  // The archive action starts only once the conversation is cached, since no row of the list can
  // describe the message now.
  await expect.poll(() => store.threadMessagesCache.has(found.threadId)).toBe(true)
  await workspace.onPrimaryArchive()
  expect(main.toastTexts()).toEqual(['Message archived'])
  await expect.poll(() => gmail.find(found.id)?.folderIds).not.toContain('INBOX')
})

test('a found message that did not load can be tried again when the search has ended', async () => {
  const { store, main, workspace, received, settle } = await openWithMessage()
  applyConfirmed({ unifiedCategoriesEnabled: true })
  onTestFinished(() => applyConfirmed({ unifiedCategoriesEnabled: false }))
  // The message is not in this tab, so it has no row once the search has ended.
  store.activeCategory = 'social'
  await settle()
  store.listSearchTerm = received.subject
  await settle()
  // Both requests fail, so the message is selected but its content never arrives.
  const repairs = (['openEmail', 'readEmail'] as const).map(name => main.intercept(name, () => FAILURE))
  for (const row of store.emails) await workspace.selectEmail(row)
  store.listSearchTerm = ''
  await settle()
  // The error has to outlive the search, because the empty list offers no row to try again from.
  expect([store.emails, store.detailError]).toEqual([[], expect.any(String)])

  // The retry needs to know which message to load, so the selection must still name it.
  await expect.poll(() => store.selection?.id).toBe(received.id)
  for (const repair of repairs) repair()
  workspace.onDetailRetry()
  await expect.poll(() => store.detail?.id).toBe(received.id)
})

test('"openInbox" shows the inbox with its last open message, and an unknown account changes nothing', async () => {
  const { store, main, shell, gmail, outlook, received, readView, settle } = await openWithMessage()
  store.activeFolderKey = 'sent'
  // Starts from another screen, because the request must bring up the mail screen even when its
  // account is unknown.
  shell.activeMode.value = 'calendar'
  main.pushInboxAction({ kind: 'openInbox', accountId: 'gmail-gone@mail.test' })
  await expect.poll(() => shell.activeMode.value).toBe('mail')
  await settle()
  // The unknown account is not replaced by another one: account and folder stay as they were.
  expect(readView()).toEqual([gmail.accountId, 'sent', null])

  // Without an account the request applies to the current one, and the inbox reopens the message
  // that was last open there.
  main.pushInboxAction({ kind: 'openInbox' })
  await expect.poll(() => store.detail?.id).toBe(received.id)
  // With a known account the request changes to that account and shows its inbox.
  main.pushInboxAction({ kind: 'openInbox', accountId: outlook.accountId })
  await expect.poll(readView).toEqual([outlook.accountId, 'inbox', null])
})

test('a draft that the agent has written opens the drafts folder, from any other screen', async () => {
  const { main, shell, store, readView, settle } = await openWithMessage()
  const accountId = store.activeAccountId
  const search = useSearchStore()
  search.openOverlay()
  shell.activeMode.value = 'calendar'
  // The second request arrives while the drafts folder is already shown, and must leave the same
  // view.
  for (let times = 0; times < 2; times += 1) {
    main.ai.push('onNavigate', { kind: 'open-drafts-folder' })
    await settle()
    expect([shell.activeMode.value, ...readView()]).toEqual(['mail', accountId, 'drafts', null])
  }
  // The user has not asked for it, so an open search stays.
  expect(search.overlayOpen).toBe(true)
})

test('a draft that the agent has written does not interrupt a user who is writing on another screen', async () => {
  const { main, shell, store, settle } = await openWithMessage()
  shell.activeMode.value = 'catch'
  const field = { matches: () => true, value: '' }
  // Replaces the whole document by an object with just a focused element. Its matches() accepts
  // whatever selector it is asked about, so the element counts as a text field.
  vi.stubGlobal('document', { activeElement: field })
  // The next letter that the user types must not run a shortcut of the mail screen.
  for (const [value, mode, isHeld] of [
    ['Archive', 'catch', false],
    ['', 'mail', true],
  ] as const) {
    // A field with text keeps the user on the screen, and only the folder behind it changes. An
    // empty field lets the mail screen open, and shortcuts are then held back.
    field.value = value
    main.ai.push('onNavigate', { kind: 'open-drafts-folder' })
    // Checked before settle(), because the hold has to be in place as soon as the field goes.
    expect(hasFieldJustGone.value).toBe(isHeld)
    await settle()
    expect([shell.activeMode.value, store.activeFolderKey]).toEqual([mode, 'drafts'])
  }
})

test('a draft that the agent has written closes no message that the user is writing', async () => {
  const { main, workspace, store, settle } = await openWithMessage()
  await workspace.openComposer('new')
  // Remembered so that the ids can be compared: a new composer with the same mode would not be the
  // one the user is writing in.
  const { composer } = workspace.state
  main.ai.push('onNavigate', { kind: 'open-drafts-folder' })
  await settle()
  expect([store.activeFolderKey, workspace.state.composer?.id]).toEqual(['drafts', composer?.id])
})

test("a request for a folder that is only named like the account's archive shows that folder", async () => {
  const { store, workspace, outlook, settle } = await openWorkspace()
  const parentId = outlook.folderId('inbox')
  // The id and the name look like the archive, but wellKnownName is null, so this is an ordinary
  // folder inside the inbox.
  outlook.addFolder({ id: 'Archive', name: 'Archive', wellKnownName: null, parentId })
  // The folder was added at the provider, so the accounts must be read again before the workspace
  // can know it.
  await useMail().refreshAccounts()
  await settle()
  workspace.navigateToView(outlook.accountId, 'Archive')
  // The key stays null, because a key would lead to the account's real archive instead of this
  // folder.
  expect([store.activeFolderKey, store.activeFolderId]).toEqual([null, 'Archive'])
  expect(store.pendingFolderReveal).toEqual({ accountId: outlook.accountId, folderId: 'Archive' })
})

test('a folder that was deleted elsewhere is replaced by the inbox, and an open composer stays', async () => {
  const { store, workspace, gmail, readView, settle } = await openWithMessage()
  const roster = useAccountsStore()
  // Kept to bring the labels back, both within a round and for the next one.
  const complete = roster.accounts
  // Keeps just the pinned folders. The account still lists folders, so the absence of Label_1
  // means that it is deleted.
  const withoutLabels = complete.map(account => ({
    ...account,
    folders: { ...account.folders, more: [], primary: account.folders?.primary?.filter(isPinnedFolder) },
  }))
  // The first round has no composer, the second an open one that has to survive the change of
  // folder.
  for (const mode of [null, 'new'] as const) {
    workspace.navigateToView(gmail.accountId, 'Label_1')
    await settle()
    if (mode) await workspace.openComposer(mode)
    expect(readView()).toEqual([gmail.accountId, null, 'Label_1'])
    // A provider that does not answer lists no folders at all.
    roster.accounts = complete.map(({ folders, ...account }) => account)
    // Accounts without a folder list say nothing about the label, so the view must not move.
    await settle()
    expect(readView()).toEqual([gmail.accountId, null, 'Label_1'])
    // The full list returns first, so that the next step removes only the labels.
    roster.accounts = complete
    await settle()
    roster.accounts = withoutLabels
    await settle()
    // A closed composer reads as undefined through the optional chain, and so the expected null is
    // turned into undefined too.
    expect([
      ...readView(),
      store.emails.length,
      store.selectedEmailId,
      workspace.state.composer?.mode,
    ]).toEqual([gmail.accountId, 'inbox', null, 1, null, mode ?? undefined])
    // The next round opens Label_1 again, which must exist for that.
    roster.accounts = complete
  }
})

test('a group that the user has left is replaced by the inbox', async () => {
  const { store, outlook, readView, settle } = await openWithMessage()
  const roster = useAccountsStore()
  const groupFolderId = GROUP_FOLDER_PREFIX + SAMPLE_GROUP.id
  // Sets the account and the folder in one step, so that the group is not paired with the Gmail
  // account in between.
  store.$patch({ activeAccountId: outlook.accountId, activeFolderKey: null, activeFolderId: groupFolderId })
  await settle()
  // Each refresh of the accounts brings new objects.
  roster.accounts = structuredClone(toRaw(roster.accounts))
  await settle()
  expect(readView()).toEqual([outlook.accountId, null, groupFolderId])
  // An empty list says that the user is in no group, so the view must leave the one it shows.
  roster.accounts = roster.accounts.map(account => ({ ...account, groups: [] }))
  await settle()
  // The move to the inbox must not leave behind an error from the group that is gone.
  expect([...readView(), store.listError]).toEqual([outlook.accountId, 'inbox', null, null])
})

test('the main process is told about the first folder and about each real one after it', async () => {
  const { store, main, gmail, settle } = await openWorkspace()
  await settle()
  // The first step has no account and the second is the snoozed view, which is no folder of the
  // provider. Neither may be reported, so only the last one follows the first inbox.
  for (const [accountId, key, id] of [
    [null, 'sent', null],
    [gmail.accountId, null, '__vedovud_snoozed'],
    [gmail.accountId, 'sent', null],
  ] as const) {
    store.$patch({ activeAccountId: accountId, activeFolderKey: key, activeFolderId: id })
    await settle()
  }
  // The view names Sent by the key 'sent', while the main process gets the provider's id 'SENT'.
  expect(main.callsOf('setActiveFolder')).toEqual(
    ['INBOX', 'SENT'].map(folderId => ({ accountId: gmail.accountId, folderId })),
  )
})

test('a folder whose first sync has failed is synced again after a change of the filter, and after a search', async () => {
  const { world, store, gmail, settle } = await openWorkspace()
  await settle()
  // The fault has no limit on its number of uses, so each repeated sync fails too.
  world.backend.faults.plan(LIST_ROUTE, { answer: refusal(400, 'Out of order') }, Number.POSITIVE_INFINITY)
  // Waits until the list no longer expects its first sync and shows the error. The error alone
  // would not prove that the waiting has ended.
  const expectFailure = async () => {
    await settle()
    await expect
      .poll(() => [store.listAwaitingFirstSync, store.listError])
      .toEqual([false, 'Initial folder sync failed'])
  }
  store.$patch({ activeAccountId: gmail.accountId, activeFolderKey: 'sent' })
  await expectFailure()
  // The new filter loads the list again, which must not pass off an unsynced folder as an empty
  // one.
  store.activeFilter = 'with-attachments'
  await expectFailure()
  store.listSearchTerm = 'bridge'
  await settle()
  // The error belongs to the folder and not to the search, so it disappears while a search is
  // shown and returns after it.
  expect(store.listError).toBeNull()
  store.listSearchTerm = ''
  await expectFailure()
})

test('the flag filter and the other filters exclude each other, with one load for each change', async () => {
  const { store, main, workspace, settle } = await openWithMessage()
  // Makes one change and reports what it caused. Calls and events add up over the test, so the
  // counts from before are subtracted.
  const change = async (run: () => void) => {
    const [loads, events] = [main.callsOf('listFromCache').length, main.usageEvents().length]
    run()
    // Lets Vue run the watchers of the change before waiting for the work that they start.
    await nextTick()
    await settle()
    return {
      filters: [store.activeFilter, store.filterFlagged],
      loads: main.callsOf('listFromCache').length - loads,
      events: main
        .usageEvents()
        .slice(events)
        .map(([name]) => name),
    }
  }
  // Sets another filter first, so that switching on the flag filter has something to reset.
  await change(() => workspace.onFilterChange('without-attachments'))
  // Two values change, yet there is one load. Each of the two changes is counted as a usage event.
  expect(await change(() => workspace.onFlaggedFilterChange(true))).toEqual({
    filters: ['all', true],
    loads: 1,
    events: ['search_filter_toggled', 'mail_filter_flagged_toggled'],
  })
  // With 'auto' the change is not counted as an act of the user, so neither the new filter nor the
  // cleared flag adds an event.
  expect(await change(() => workspace.onFilterChange('unread', 'auto'))).toEqual({
    filters: ['unread', false],
    loads: 1,
    events: [],
  })
})

// The flags differ only in the trash: an IMAP account can delete for good, while Gmail and the
// view of several accounts have the delete action disabled. In the inbox both are false.
test.each([
  ['imap-a@mail.test', 'trash', { canPermanentlyDelete: true, deleteDisabledInTrash: false }],
  ['imap-a@mail.test', 'inbox', { canPermanentlyDelete: false, deleteDisabledInTrash: false }],
  ['gmail-a@mail.test', 'trash', { canPermanentlyDelete: false, deleteDisabledInTrash: true }],
  [null, 'trash', { canPermanentlyDelete: false, deleteDisabledInTrash: true }],
] as const)('deleting for good in %s, %s', async (activeAccountId, activeFolderKey, flags) => {
  const { store, workspace, settle } = await openWorkspace()
  await settle()
  store.$patch({ activeAccountId, activeFolderKey })
  // The flags are computed when they are read, so they match the new view without another wait.
  const { canPermanentlyDelete, deleteDisabledInTrash } = workspace
  expect({ canPermanentlyDelete, deleteDisabledInTrash }).toEqual(flags)
})
