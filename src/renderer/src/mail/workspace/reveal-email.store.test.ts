/*
 * Checks that a requested message opens and that the list shows its place, or stays put when the
 * user has scrolled. Requests enter by a push from the main process, an intent, `pendingOpenEmail`
 * or a direct call of `openEmailFromAction`. Sample accounts deliver the mail, and `sync` brings
 * it into the lists before a test relies on them. Tests hold back or replace the answer of
 * `openEmail` to reach the states between request and result. Many expectations are polled,
 * because revealing a row goes on after the request itself has returned.
 */
import { expect, test, vi } from 'vitest'
import { GROUP_FOLDER } from '#local-backend/sample/folders.ts'
import { SAMPLE_GROUP } from '#local-backend/sample/identities.ts'
import { FAILURE } from '#tests/support/store/open-reading-store.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import type { MailListApi } from '../list/list-types.ts'

test('a request that comes before the accounts are known opens its message in the other account', async () => {
  const { shell, store, main, outlook } = await openWorkspace()
  const [accountId, folderId] = [outlook.accountId, outlook.folderId('archive')]
  const { id: emailId } = outlook.deliver({ folderIds: [folderId] })
  // Proves that the push below really comes too early. `openEmailFromAction` must wait for the
  // first view before it can look up the account.
  expect(store.accountsInitialized).toBe(false)
  const closeOverlays = vi.spyOn(shell, 'closeOverlays')
  main.pushInboxAction({ kind: 'openEmail', emailId, accountId, folderId })
  // Both values are needed: the message can open in the pane without having a row in the list.
  await expect.poll(() => [store.detail?.id, store.emails[0]?.id]).toEqual([emailId, emailId])
  expect([store.activeAccountId, store.activeFolderKey]).toEqual([accountId, 'archive'])
  // Open dialogs would cover the message.
  expect(closeOverlays).toHaveBeenCalledOnce()
})

test.each([
  ['moves the window to a row far down', false],
  ['leaves the list to a user who scrolls meanwhile', true],
])('a request %s', async (_, doesUserScroll) => {
  const { store, main, workspace, gmail, sync, settle } = await openWorkspace()
  // One minute lies between neighbours and the newest comes first, so the last of the 130 is the
  // oldest and lies farthest down.
  const sent = Array.from({ length: 130 }, (_, age) =>
    gmail.deliver({ folderIds: ['SENT'], date: Date.now() - age * 60_000 }),
  )
  const target = { emailId: sent.at(-1)?.id ?? '', accountId: gmail.accountId, folderId: 'SENT' }
  store.activeFolderKey = 'sent'
  await sync(gmail, 'SENT')
  await settle()
  // Loads all pages of the sent folder once, so that a later jump can reach the target. The switch
  // to the inbox then takes its row out of the list.
  while (store.emails.length < sent.length) await store.loadMoreEmails('scroll')
  store.activeFolderKey = 'inbox'
  await settle()

  // Keeps back the answer for the message, which leaves time to scroll between the request and its
  // result.
  const late = main.holdNext('openEmail')
  const opening = workspace.openEmailFromAction(target)
  await late.answered
  await expect.poll(() => store.listLoading).toBe(false)
  // Stands for a scroll by the user. It raises the counter that was read before the wait, so the
  // reveal counts as cancelled.
  if (doesUserScroll) workspace.stopReveal()
  late.release()
  await opening
  await settle()
  // The message opens in both cases. Only the move of the list depends on the scrolling.
  expect(store.detail?.id).toBe(target.emailId)
  expect(store.emails.some(({ id }) => id === target.emailId)).toBe(!doesUserScroll)
})

test.each([
  ['search', { listSearchTerm: 'nowhere' }],
  ['filter', { filterFlagged: true }],
  ['tab', { activeCategory: 'promotion' }],
])('a message that an earlier %s hides is listed when it is requested', async (_, hiding) => {
  const { store, workspace, gmail, sync, settle } = await openWorkspace()
  const { accountId } = gmail
  const { id: emailId } = gmail.deliver()
  await sync(gmail, 'INBOX')
  await settle()
  Object.assign(store, hiding)
  await settle()
  // Makes sure that the message is hidden at first. Otherwise the request would find its row and
  // never reach the code that drops the filters.
  expect(store.emails).toEqual([])
  // The search and the flag filter are dropped before the view is chosen. If a tab still hides the
  // message once it has been read, the tab changes to `all`.
  await workspace.openEmailFromAction({ emailId, accountId, folderIds: ['INBOX'] })
  await expect.poll(() => [store.detail?.id, store.emails[0]?.id]).toEqual([emailId, emailId])
})

test('the chosen tab of an inbox stays when it contains the message that is requested from another folder', async () => {
  const { store, workspace, gmail, sync, settle } = await openWorkspace()
  const { accountId } = gmail
  const { id: emailId } = gmail.deliver({ category: 'primary' })
  await sync(gmail, 'INBOX')
  await workspace.openInbox(accountId)
  store.activeCategory = 'primary'
  // Leaves the inbox, so that the message has no row and the request has to change the view.
  store.activeFolderKey = 'sent'
  await settle()
  await workspace.openEmailFromAction({ emailId, accountId, folderIds: ['INBOX'] })
  await expect.poll(() => [store.detail?.id, store.emails[0]?.id]).toEqual([emailId, emailId])
  // The tab is widened to `all` only for a message outside it, and this one is in `primary`.
  expect(store.activeCategory).toBe('primary')
})

test('a message that was searched for from the list of all accounts opens there', async () => {
  const { store, gmail, outlook, sync, settle } = await openWorkspace()
  const { accountId } = gmail
  const { id: emailId, subject } = gmail.deliver({ subject: 'Zanzibar' })
  const other = outlook.deliver()
  await sync(gmail, 'INBOX')
  await sync(outlook, outlook.folderId('inbox'))
  // Null selects the list of all accounts.
  store.setAccountScope(null)
  await settle()

  store.listSearchTerm = subject
  // With `keepListSearch`, a joint list whose folder is also the message's folder counts as the
  // right view, so the request does not navigate to the account.
  store.pendingOpenEmail = { emailId, accountId, folderIds: ['INBOX'], keepListSearch: true }
  await expect.poll(() => store.detail?.id).toBe(emailId)
  await settle()
  expect([store.activeAccountId, store.emails.map(({ id }) => id)]).toEqual([null, [emailId]])
  // Ending the search must bring back the mail of the other account, which shows that the list is
  // still the joint one, and must not close the open message.
  store.listSearchTerm = ''
  await expect.poll(() => store.emails.map(({ id }) => id)).toContain(other.id)
  expect(store.detail?.id).toBe(emailId)
})

test('a found post opens from its group, and not from the account of the user', async () => {
  const { store, main, outlook, sync, settle } = await openWorkspace()
  const { accountId } = outlook
  const { id: emailId, subject } = outlook.deliver({ subject: 'Zanzibar', folderIds: [GROUP_FOLDER.id] })
  await sync(outlook, GROUP_FOLDER.id)
  await settle()

  store.listSearchTerm = subject
  // The folder belongs to a group and is not the viewed one, so here the view does change,
  // although the search is kept.
  store.pendingOpenEmail = { emailId, accountId, folderIds: [GROUP_FOLDER.id], keepListSearch: true }
  await expect.poll(() => store.detail?.id).toBe(emailId)
  await settle()
  expect([store.activeFolderId, store.detail?.groupId]).toEqual([GROUP_FOLDER.id, SAMPLE_GROUP.id])
  expect(store.emails.map(({ id }) => id)).toEqual([emailId])
  // A post is first read from the cache with `readEmail` and then from its group. `openEmail`
  // would ask the user's own account.
  expect(main.callsOf('openEmail')).toEqual([])
})

test('a message that is older than the cached mail of its folder is loaded into the list from the server', async () => {
  const { store, workspace, gmail } = await openWorkspace()
  // The messages lie six hours apart, so the 240 cover 60 days and number 220 is 55 days old.
  // Nothing is synced beforehand: the jump in the list reaches only cached mail, and the rest must
  // come as older pages.
  const sent = Array.from({ length: 240 }, (_, age) =>
    gmail.deliver({ folderIds: ['SENT'], date: Date.now() - age * 6 * 3_600_000 }),
  )
  const emailId = sent[220]?.id ?? ''
  await workspace.openEmailFromAction({ emailId, accountId: gmail.accountId, folderId: 'SENT' })
  await expect.poll(() => store.emails.some(({ id }) => id === emailId)).toBe(true)
  expect(store.selectedEmailId).toBe(emailId)
})

test.each([
  ['shows its place in the list', false],
  ['leaves a list alone that was scrolled meanwhile', true],
])('a request that has failed is repeated without a row for its message, and %s', async (_, hasScrolled) => {
  const { store, main, workspace, gmail } = await openWorkspace()
  const scrollSelectedIntoView = vi.fn()
  // Has only the functions that this path needs. The cast hides that the others are absent, so a
  // call of one of them would throw.
  const list: Partial<MailListApi> = {
    scrollSelectedIntoView,
    clearSelection() {},
    openThread() {},
    scrollEmailIntoView() {},
  }
  workspace.list = list as MailListApi
  const { id: emailId } = gmail.deliver({ folderIds: ['SENT'] })
  // The failed reading leaves an id selected but no row, so the retry has to repeat the whole
  // request.
  const stopFailing = main.intercept('openEmail', () => FAILURE)
  await workspace.openEmailFromAction({ emailId, accountId: gmail.accountId })
  expect(store.detailError).not.toBeNull()
  stopFailing()
  // The scroll comes before the retry. The retry is given the check of the first request, as a new
  // one would start counting too late and move the list.
  if (hasScrolled) workspace.stopReveal()
  workspace.onDetailRetry()
  await expect.poll(() => store.detail?.id).toBe(emailId)
  expect(scrollSelectedIntoView).toHaveBeenCalledTimes(hasScrolled ? 0 : 1)
})

test.each([
  ['deleted', false],
  ['taken out of its IMAP folder', true],
])('opening a message that was %s meanwhile says so, and offers no retry', async (_, isImap) => {
  const { store, main, workspace, gmail } = await openWorkspace()
  const { id: emailId } = gmail.deliver()
  gmail.remove(emailId)
  // A deleted message makes the sample server fail by itself. The IMAP case needs a made-up answer
  // with the code `not_found`.
  if (isImap)
    main.intercept('openEmail', () => ({ success: false, error: { message: 'Missing', code: 'not_found' } }))
  await workspace.openEmailFromAction({ emailId, accountId: gmail.accountId, folderId: 'INBOX' })
  expect(main.toastTexts()).toEqual(['This message was moved or deleted elsewhere.'])
  // Without `detailError` the pane has nothing to retry, and the selection no longer points to a
  // message that is gone.
  expect([store.selectedEmailId, store.detailLoading, store.detailError]).toEqual([null, false, null])
})

test('a request that fails while a message is being written in the same folder says so', async () => {
  const { main, workspace, gmail, settle } = await openWorkspace()
  const { accountId } = gmail
  // The inbox is opened first, so the request stays in the same folder and has no reason to close
  // the composer.
  await workspace.openInbox(accountId)
  await settle()
  await workspace.openComposer('new')
  main.intercept('openEmail', () => FAILURE)
  await workspace.openEmailFromAction({ emailId: 'unlisted', accountId, folderId: 'INBOX' })
  expect(workspace.state.composer?.mode).toBe('new')
  // The composer stays open, so the failure is told in a toast. Without a composer it is found in
  // `detailError`, as in the last test.
  expect(main.toastTexts()).toEqual(['This message could not be loaded.'])
})

test('of two requests only the second counts, also when the first answers last', async () => {
  const { store, main, intents, gmail, outlook, settle } = await openWorkspace()
  await settle()
  const [first, second] = [outlook.deliver(), gmail.deliver({ folderIds: ['SENT'] })]
  // Holds the answer for the first message until the second request has been posted.
  const late = main.holdNext('openEmail')
  store.pendingOpenEmail = { emailId: first.id, accountId: outlook.accountId }
  await late.answered
  const payload = { emailId: second.id, accountId: gmail.accountId, folderId: 'SENT' }
  intents.post({ kind: 'mail.openEmail', target: 'mail', payload })
  late.release()
  await expect.poll(() => store.detail?.id).toBe(second.id)
  // Waits for what is left of the first request. If it still changed the view or the selection,
  // the values below would show it.
  await settle()
  expect([
    store.activeAccountId,
    store.activeFolderKey,
    store.selectedEmailId,
    store.pendingOpenEmail,
  ]).toEqual([gmail.accountId, 'sent', second.id, null])
})

test('a message in several folders shows in the viewed one, else in the inbox, else in the first known', async () => {
  const { store, workspace, settle } = await openWorkspace()
  // The cases share one workspace, and each starts in the folder that the one before has left, so
  // their order matters. The first skips the unknown id and takes `SENT`. The second stays in
  // `sent`, although the inbox is listed first. In the third the viewed folder is not listed, so
  // the inbox wins over `TRASH`.
  for (const [folderIds, key] of [
    [['unknown', 'SENT', 'TRASH'], 'sent'],
    [['INBOX', 'SENT'], 'sent'],
    [['TRASH', 'INBOX'], 'inbox'],
  ] as const) {
    await workspace.openEmailFromAction({ emailId: 'unlisted', folderIds })
    await settle()
    expect(store.activeFolderKey).toBe(key)
  }
})

test('a bad request leaves the open message alone, and a failed one says so', async () => {
  const { store, main, workspace, gmail, sync } = await openWorkspace()
  const { accountId } = gmail
  const { id: emailId } = gmail.deliver()
  await sync(gmail, 'INBOX')
  // Names no account, but the message has a row in the current list and opens from there.
  await workspace.openEmailFromAction({ emailId })
  // The next two must change nothing: this one names an account that does not exist, and the other
  // has no message id, which ends it before its folder is looked at.
  await workspace.openEmailFromAction({ emailId: 'other', accountId: 'gmail-gone@mail.test' })
  await workspace.openEmailFromAction({ emailId: '', accountId, folderId: 'SENT' })
  expect([store.activeAccountId, store.activeFolderKey, store.detail?.id]).toEqual([
    accountId,
    'inbox',
    emailId,
  ])

  // The pane must not show one message while another is selected.
  await workspace.openEmailFromAction({ emailId: 'unlisted' })
  // Without an account the message cannot be read, so its id is selected and the pane stays empty.
  expect([store.selectedEmailId, store.detail]).toEqual(['unlisted', null])

  main.intercept('openEmail', () => FAILURE)
  await workspace.openEmailFromAction({ emailId: 'other', accountId, folderId: 'no such folder' })
  // An unknown folder leaves the view in the inbox with its one row, and the failed reading must
  // also end the loading state.
  expect([store.activeFolderKey, store.emails.length, store.detailLoading, store.detailError]).toEqual([
    'inbox',
    1,
    false,
    'This message could not be loaded.',
  ])
})
