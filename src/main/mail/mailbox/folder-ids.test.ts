/*
 * Checks how a folder id is turned into the provider's own, and what happens to an id that belongs
 * to another account or that the server refuses. The tests start from openQuietly, which has
 * pulled the Gmail and the Outlook inbox once. Those on refusals plan faults for the list route
 * and follow the path from the refused pull through a refresh of the accounts to the rejection
 * that isFolderIdRejected reports.
 */
import { expect, test } from 'vitest'
import { json, refusal } from '#local-backend/answers.ts'
import { isFolderIdRejected } from '#main/mail-api/gates/folder-id-gate.ts'
import { flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { openMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { LIST_ROUTE } from '#tests/support/mailbox/open-sync.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { _resolveCanonicalFolderId } from './folder-ids.ts'
import { _isOutboxFolder, _resolveOutboxFolderId, _resolveSentItemsFolderId } from './folder-lookups.ts'

const ACCOUNTS_ROUTE = 'GET /api/vu-zodar/mailbox/accounts'
const REFUSED = { answer: refusal(400, 'invalid_folder_id') }

const openQuietly = async () => {
  const opened = await openMailbox({ messagesPerMailbox: 20, longPollOptions: { enabled: false } })
  const { mail, service, clock } = opened
  const [gmail, outlook] = [mail.of('gmail').accountId, mail.of('outlook').accountId]
  for (const accountId of [gmail, outlook])
    await service.updateFolderManual(accountId, service.getInboxFolderId(accountId))
  clock.advance(1)
  return { ...opened, gmail, outlook, inboxGuid: mail.of('outlook').folderId('inbox') }
}

test('folder ids become those of the provider, or null', async () => {
  const { service, mailbox, mail, gmail, outlook, inboxGuid } = await openQuietly()
  const nested = flattenAccountFolders(mailbox.accounts.get(outlook)?.folders).flatMap(
    ({ children }) => children ?? [],
  )[0]
  expect(nested).toBeDefined()
  // Outlook finds a folder by alias, by id in another letter case and by the name of a nested
  // folder, and gives null for the rest. Gmail hands an unknown label back as it is, but not an
  // Outlook id. For an account that is not registered there is nothing to compare with, so the id
  // comes back unchanged.
  for (const [accountId, asked, expected] of [
    [outlook, 'INBOX', inboxGuid],
    [outlook, inboxGuid.toLowerCase(), inboxGuid],
    [outlook, nested?.name ?? '', nested?.id],
    [outlook, 'unknown', null],
    [outlook, '', null],
    [gmail, 'Label_unknown', 'Label_unknown'],
    [gmail, inboxGuid, null],
    ['gmail-new@example.org', inboxGuid, inboxGuid],
  ] as const)
    expect(_resolveCanonicalFolderId(mailbox, accountId, asked), asked).toBe(expected)

  expect(_resolveSentItemsFolderId(mailbox, outlook)).toBe(mail.of('outlook').folderId('sent'))
  expect(_resolveSentItemsFolderId(mailbox, 'outlook-new@example.org')).toBe('SENT')

  const outbox = {
    id: 'O',
    name: 'Outbox',
    wellKnownName: 'Outbox',
    unreadCount: 0,
    totalCount: 0,
    parentId: null,
    type: 'system',
  } as const
  // This id differs from its parent's only in case, 'o' against 'O'. The exact match must win: a
  // lookup that ignored case from the start would meet the parent first and return 'O'.
  const trips = { ...outbox, id: 'o', name: 'Trips', wellKnownName: null }
  const folders = { more: [{ ...outbox, children: [trips] }] }
  service.registerAccounts(service.listKnownAccounts().map(account => ({ ...account, folders })))
  expect(_resolveCanonicalFolderId(mailbox, outlook, trips.id)).toBe(trips.id)
  expect(_resolveOutboxFolderId(mailbox, outlook)).toBe('O')
  // Both accounts were given the same folders above, yet 'O' counts as the outbox for Outlook
  // alone.
  expect([_isOutboxFolder(mailbox, outlook, 'O'), _isOutboxFolder(mailbox, gmail, 'O')]).toEqual([
    true,
    false,
  ])
})

test("another account's folder never stays the active one", async () => {
  const { service, mailbox, gmail, inboxGuid, stores } = await openQuietly()
  const { scheduler } = stores()
  service.setActiveFolder(gmail, inboxGuid)
  expect(scheduler.getActiveFolder()).toEqual({ accountId: gmail, folderId: 'INBOX' })
  // Goes past the check in the mailbox's setActiveFolder, so the scheduler holds the foreign id
  // for a while and the inbox has to be waited for.
  scheduler.setActiveFolder(gmail, inboxGuid)
  await waitFor('the inbox to be active', () => scheduler.getActiveFolder()?.folderId === 'INBOX')
  // The same pair of account and folder came up twice and is kept once.
  expect(mailbox.foreignFolderPairsSeen.size).toBe(1)
})

test('a refused folder is tried once more after a refresh, then only when the user asks', async () => {
  const { service, mailbox, backend, gmail, stores, clock, pushed } = await openQuietly()
  const pull = () => stores().syncManager.updateFolder(gmail, 'SENT', { force: true })
  const listsBefore = backend.requests.to(LIST_ROUTE).length
  const countLists = () => backend.requests.to(LIST_ROUTE).length - listsBefore
  const refreshesBefore = pushed('onAccountsUpdated').length
  const accept = backend.faults.plan(LIST_ROUTE, REFUSED, Infinity)

  expect(await pull()).toMatchObject({ ok: false })
  // One pull leads to two list requests: the refusal causes a refresh of the accounts, and the
  // folder is then tried again. By the second request that refresh has already been announced,
  // once.
  await backend.requests.waitFor(LIST_ROUTE, listsBefore + 2)
  expect(pushed('onAccountsUpdated')).toHaveLength(refreshesBefore + 1)
  clock.advance(1)
  await waitFor('the second refusal', () => isFolderIdRejected(gmail, 'SENT'))
  await mailbox.accountsRefreshInFlight
  // Even with force, these pulls fail before they reach the backend, so the count stays at 2.
  expect([await pull(), await pull()]).toMatchObject([{ ok: false }, { ok: false }])
  expect(countLists()).toBe(2)

  // updateFolderManual clears the rejection before it pulls, so the request goes out again and the
  // count becomes 3. The refusal reaches the caller as an error.
  await expect(service.updateFolderManual(gmail, 'SENT')).rejects.toThrow()
  expect(countLists()).toBe(3)
  accept()
  await service.updateFolderManual(gmail, 'SENT')
})

test.each([
  ['the refresh fails', 'SENT', { answer: json({}, 500) }],
  ['the account no longer has it', 'Label_gone', {}],
])('a refused folder is not tried again when %s', async (_, folderId, fault) => {
  const { service, mailbox, backend, gmail, stores } = await openQuietly()
  backend.faults.plan(LIST_ROUTE, REFUSED)
  backend.faults.plan(ACCOUNTS_ROUTE, fault)
  service.setActiveFolder(gmail, folderId)
  await waitFor('the inbox to be active', () => stores().scheduler.getActiveFolder()?.folderId === 'INBOX')
  await mailbox.accountsRefreshInFlight
  // The inbox can be pulled again by now, so the backend no longer refuses, and the rejection of
  // the other folder must still stand.
  await service.updateFolderManual(gmail, 'INBOX')
  expect(isFolderIdRejected(gmail, folderId)).toBe(true)
})
