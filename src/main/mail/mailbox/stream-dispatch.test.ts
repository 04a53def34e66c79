/*
 * These tests feed change events straight into the dispatch and check which folders are pulled,
 * what verdict comes back and what the windows are told. The long poll is switched off, so a wake
 * comes only from the test. Later tests call the sync manager or the service directly, to check
 * announcements, drafts and list cursors after a pass. Nearly all rely on the pushes being emptied
 * first, so that what is read belongs to the step before.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import type { ChangeEvent } from '#main/mail-api/wire/change-event.ts'
import { openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { CHANGES_ROUTE, LIST_ROUTE } from '#tests/support/mailbox/open-sync.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { _dispatchLongPollSignal } from './stream-dispatch.ts'

/**
 * Syncs both inboxes once before handing over, so that a later pull meets folders that are already
 * filled.
 */
const openSynced = async () => {
  const opened = await openMailbox({ messagesPerMailbox: 20, longPollOptions: { enabled: false } })
  const { mail, mailbox, service, pushes } = opened
  const [gmail, outlook] = [mail.of('gmail'), mail.of('outlook')]
  for (const { accountId } of [gmail, outlook])
    await service.updateFolderManual(accountId, service.getInboxFolderId(accountId))
  // Fills in the fields that an event leaves out, and empties the pushes so that each wake is
  // judged alone. Without events it sends the reason for a reset.
  const wake = (...events: readonly Partial<ChangeEvent>[]) => {
    pushes.length = 0
    const complete = events.map(event => ({
      streamId: '1',
      provider: '',
      account: '',
      changeType: 'unknown',
      ...event,
    }))
    return _dispatchLongPollSignal(mailbox, complete, { reason: events.length > 0 ? 'events' : 'reset' })
  }
  return { ...opened, gmail, outlook, wake }
}

test('a wake pulls the accounts and folders that it names, and a reset every inbox', async () => {
  const { gmail, outlook, wake, pushed, mailbox } = await openSynced()
  const pulled = () => new Set(pushed('onFolderSyncStarted').map(({ folderId }) => folderId))
  const outlookInbox = outlook.folderId('inbox')

  expect(await wake({ provider: 'Outlook' })).toBe('consumed')
  expect(pulled()).toEqual(new Set([outlookInbox]))
  // In upper case, to show that an account is matched whatever its case.
  const account = outlook.accountId.toUpperCase()
  // The known name adds the sent folder to the inbox, while the unknown one adds nothing and does
  // not spoil the wake.
  await wake({ account, folderWellKnownName: 'SentItems' }, { account, folderWellKnownName: 'nowhere' })
  expect(pulled()).toEqual(new Set([outlookInbox, outlook.folderId('sent')]))
  // A reset may pull more than the inboxes, so the check asks only that both are among the
  // folders.
  await wake()
  expect([...pulled()]).toEqual(expect.arrayContaining([outlookInbox, gmail.folderId('inbox')]))

  // An address that the mailbox does not list pulls nothing, but sets off a refresh of the
  // accounts. That refresh outlives the verdict and has to be awaited before its push is counted.
  expect(await wake({ account: 'gmail-new@example.org' })).toBe('no_target')
  await mailbox.accountsRefreshInFlight
  expect(pushed('onAccountsUpdated')).toHaveLength(1)
})

test("mail that a rule files in one of the user's own Outlook folders is there with the wake that names the folder", async () => {
  const { outlook, wake, service, stores, backend } = await openSynced()
  const { accountId } = outlook
  const folderId = 'boathouse'
  outlook.addFolder({ id: folderId, name: folderId, wellKnownName: null, parentId: null })
  await service.refreshAccountsFromServer({ force: true })
  await service.updateFolderManual(accountId, folderId)
  // Thirty messages give thirty events that all name one folder. They must end in a single pull of
  // it, not in thirty.
  const ids = Array.from({ length: 30 }, () => outlook.deliver({ folderIds: [folderId] }).id)
  const earlier = backend.requests.to(LIST_ROUTE).length
  expect(await wake(...ids.map(() => ({ account: accountId, folderId })))).toBe('consumed')
  for (const id of ids) expect(await stores().storage.getFoldersForEmail(id)).toEqual([folderId])
  // One request for the inbox, and one for the folder.
  expect(backend.requests.to(LIST_ROUTE)).toHaveLength(earlier + 2)
})

test('a wake whose pull fails is not consumed, unless the account is in a back-off', async () => {
  const { gmail, wake, backend, mailbox } = await openSynced()
  backend.faults.plan(CHANGES_ROUTE, { answer: json({}, 400) })
  expect(await wake({ account: gmail.accountId })).toBe('not_consumed')
  // The throttle puts the account into its back-off, and the same wake now counts as consumed.
  mailbox.rateLimitGate.recordThrottle(gmail.accountId)
  expect(await wake({ account: gmail.accountId })).toBe('consumed')
})

test('closing ends the wait for pulls that hang', async () => {
  const { gmail, wake, backend, service } = await openSynced()
  // Both routes are held for good, so the pull hangs whether it reads changes or a list.
  for (const route of [CHANGES_ROUTE, LIST_ROUTE] as const)
    backend.faults.plan(route, { heldUntil: new Promise(() => undefined) })
  // Kept as a promise, because awaiting it here would never end: only the close below can settle
  // it.
  const verdict = wake({ account: gmail.accountId })
  await service.close()
  expect(await verdict).toBe('not_consumed')
})

test('only unread inbox mail from others is announced, and an idle pass changes no list', async () => {
  const { gmail, pushed, stores, pushes, service } = await openSynced()
  const { accountId } = gmail
  // Skips the throttle, as these passes follow each other too closely for it, and empties the
  // pushes for the next check.
  const pullInbox = () => {
    pushes.length = 0
    return stores().syncManager.updateFolder(accountId, 'INBOX', { bypassThrottle: true })
  }
  const announcementsOf = async (message: Parameters<typeof gmail.deliver>[0]) => {
    gmail.deliver(message)
    await pullInbox()
    // Proves that the message did arrive, so an empty list of announcements means silence and not
    // missing mail.
    expect(pushed('onEmailsUpdated')).not.toEqual([])
    await service.listActiveFolderReadOps(accountId)
    return pushed('onNewMailArrived')
  }
  expect(await announcementsOf({ unread: true })).toEqual([
    { accountId, enhancedNotificationsEnabled: false },
  ])
  expect(await announcementsOf({ unread: true, from: gmail.owner })).toEqual([])
  expect(await announcementsOf({ unread: true, folderIds: ['SPAM'] })).toEqual([])

  // Nothing was delivered since the last pass, so this one completes with a change count of 0 and
  // must leave the lists alone.
  await pullInbox()
  expect(pushed('onFolderSyncCompleted')).toMatchObject([{ changeCount: 0 }])
  expect(pushed('onEmailsUpdated')).toEqual([])
})

test('the list of drafts is read again when a pass for the inbox has found that one is gone', async () => {
  const { gmail, pushed, stores, pushes } = await openSynced()
  const { accountId } = gmail
  const { syncManager, storage } = stores()
  const pullInbox = () => syncManager.updateFolder(accountId, 'INBOX', { bypassThrottle: true })
  const { id } = gmail.deliver({ folderIds: ['DRAFT'] })
  // The pass is for the inbox, yet it also stores the draft, which the next line confirms.
  await pullInbox()
  expect(await storage.getFoldersForEmail(id)).toEqual(['DRAFT'])
  gmail.remove(id)
  pushes.length = 0
  await pullInbox()
  expect(await storage.getFoldersForEmail(id)).toEqual([])
  // The notice names no folder, since the draft that went was not in the inbox that was pulled.
  expect(pushed('onEmailsUpdated')).toEqual([{ accountId, folderId: null }])
})

test('entering a folder lets its list ask for more again', async () => {
  const { outlook, service, stores } = await openSynced()
  const { storage, scheduler } = stores()
  const [accountId, inboxId] = [outlook.accountId, outlook.folderId('inbox')]
  // Stopped so that no scheduled task can change the cursors while the test watches them.
  scheduler.stop()
  await storage.saveUnreadFolderCursor(accountId, inboxId, { hasMore: false })
  // Entered by the name INBOX, while the cursor is kept under Outlook's own folder id, so the name
  // has to be resolved first.
  service.setActiveFolder(accountId, 'INBOX')
  await waitFor('the cursor', async () => (await storage.getUnreadFolderCursor(accountId, inboxId))?.hasMore)
  // The flagged list had no cursor saved here, and entering the folder does not create one.
  expect(await storage.getFlaggedFolderCursor(accountId, inboxId)).toBeNull()
})

test('refreshing the drafts continues after an account that fails', async () => {
  const { outlook, service, backend, pushed } = await openSynced()
  backend.faults.plan(LIST_ROUTE, { answer: json({}, 400) })
  await service.refreshDraftsFolders()
  // Looks for the Outlook entry among the pushes instead of comparing them all, as the account
  // that fails may report too.
  expect(pushed('onFolderSyncCompleted')).toContainEqual(
    expect.objectContaining({ folderId: outlook.folderId('drafts'), ok: true }),
  )
})
