/*
 * Checks the flags of the viewed folder together with the actions that rely on them. The first
 * test reduces the accounts to one and deletes from the trash for good, and the second follows the
 * unread number of a tab.
 */
import { expect, test } from 'vitest'
import { exampleEmail } from '#tests/support/page/example-emails.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'

test('in the view of all accounts a selection can be moved and permanently deleted only while there is one account', async () => {
  const { workspace, store, main, settle } = await openWorkspace()
  await settle()
  // Without a chosen account and with several of them, no account can supply the folders to move
  // to. Once one is left, it is used although none is active.
  store.setAccountScope(null)
  expect(workspace.moveTargetFolders).toEqual([])
  store.accounts = store.accounts.slice(0, 1)
  expect(workspace.moveTargetFolders).not.toEqual([])

  // Permanent deletion is offered just for IMAP accounts, so the remaining account gets an IMAP
  // id.
  const accountId = 'imap-a@mail.test'
  store.accounts = store.accounts.map(account => ({ ...account, id: accountId }))
  store.activeFolderKey = 'trash'
  await settle()
  store.emails = [exampleEmail('a', 0, { accountId })]
  // Two messages that were selected far above the loaded rows: another one in the trash, and a reply in Sent.
  store.selectedRowsOutside = ['TRASH', 'SENT'].map(folder =>
    exampleEmail(folder, 0, { accountId, folders: [folder] }),
  )
  // The reply lies in Sent and not in the trash, so it must drop out of the ids.
  await workspace.onBulkDelete(['a', 'TRASH', 'SENT'])
  expect(workspace.permanentDeletePending).toMatchObject({ ids: ['a', 'TRASH'], accountId })
  // The selection is emptied before the confirmation, so the deletion has to use the ids that were
  // stored when it was asked for.
  store.syncSelectedEmails(new Set())
  await workspace.confirmPermanentDelete()
  expect(main.callsOf('deleteBatch')).toMatchObject([{ items: [{ emailId: 'a' }, { emailId: 'TRASH' }] }])
})

test('the number on the chosen tab changes when mail moves to another tab', async () => {
  const { world, store, gmail, sync, settle } = await openWorkspace()
  const { id } = gmail.deliver({ category: 'primary' })
  await sync(gmail, 'INBOX')
  store.activeCategory = 'primary'
  await settle()
  for (const account of store.accounts) await store.refreshInboxUnread(account.id)
  await expect.poll(() => store.categoryUnread).toBe(1)

  // Changes the category in the storage without a sync, and the reload then has to bring the
  // number from 1 to 0.
  await world.mailbox.storage?.patchEmail(id, { provider_category: 'promotion' }, gmail.accountId)
  await store.reloadListFromCache()
  await expect.poll(() => store.categoryUnread).toBe(0)
})
