/*
 * Calls the repair steps directly, with the few dependencies each one takes, instead of going
 * through a sync run. Patching and unmapping work on a real store, with the manager doing the
 * deletions and its hooks showing what was announced. The check for absent mail asks an IMAP test
 * server.
 */
import { expect, test } from 'vitest'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openImapSync, openSync } from '#tests/support/mailbox/open-sync.ts'
import { confirmAbsentBeforeUnmap, diffAndPatchReconcilable, unmapAndMaybeDelete } from './cache-repair.ts'

const accountId = 'gmail-ada@mail.test'
const logging = { logTag: '[Test]', log: { debug() {}, info() {}, warn() {} } }

test('the fields that drifted are patched, and a server without a category clears none', async () => {
  const { storage } = await openSync({ messagesPerMailbox: 0 })
  const cached = { id: 'm1', unread: true, isStarred: false, providerCategory: 'promotions' }
  await storage.setEmails([{ ...cached, accountId, folderId: 'INBOX' }])
  // Compares with the fixed `cached` object, not with the stored row, so both calls start from the
  // same state.
  const patch = (server: object) =>
    diffAndPatchReconcilable(cached, { id: 'm1', ...server }, accountId, { ...logging, storage })

  // A missing star counts as 0 and equals the cached one, and a missing category is passed over,
  // so nothing differs.
  expect(await patch({ unread: true })).toBe(false)
  const drifted = { unread: false, isStarred: true, unifiedCategory: 'social' }
  expect(await patch(drifted)).toBe(true)
  expect(await storage.getEmail('m1')).toMatchObject({ ...drifted, providerCategory: 'promotions' })
})

test('a message leaves its folders one by one, and is deleted with the last', async () => {
  const { storage, manager } = await openSync({ messagesPerMailbox: 0 })
  await storage.setEmails([{ email: { id: 'm1', accountId }, folders: ['INBOX', 'Work'] }])
  const left: string[] = []
  manager.installHook('onEmailUnmappedNotify', (_id, _account, folderId) => left.push(folderId))
  const unmap = (folderId: string, isCurrent = () => true) =>
    unmapAndMaybeDelete('m1', folderId, accountId, { ...logging, storage, syncManager: manager, isCurrent })

  // The calls run in this order: the first has lost its lease and removes nothing, the second
  // takes the message out of the inbox, and the third no longer finds it there.
  expect([await unmap('INBOX', () => false), await unmap('INBOX'), await unmap('INBOX')]).toEqual([
    false,
    true,
    false,
  ])
  expect(await storage.getEmail('m1')).not.toBeNull()
  expect(await unmap('Work')).toBe(true)
  // Only the inbox was announced as unmapped. Leaving the last folder goes through the hard
  // deletion, which does not call this hook.
  expect([await storage.getEmail('m1'), left]).toEqual([null, ['INBOX']])
})

test('a message that is added to one folder while it is removed from its last one stays', async () => {
  const { storage, manager, query } = await openSync({ messagesPerMailbox: 0 })
  const file = (folderId: string) => storage.setEmails([{ id: 'm1', accountId, folderId }])
  await file('Drafts')
  const dropped: string[] = []
  manager.installHook('onEmailHardDeleted', id => dropped.push(id))
  // Gives the true answer but files the message under "Sent" before returning it, so "is last" is
  // already outdated when the caller acts on it.
  const isLastFolderOfEmail: typeof storage.isLastFolderOfEmail = async (...place) => {
    const isLast = await storage.isLastFolderOfEmail(...place)
    await file('Sent')
    return isLast
  }
  // Replaces this one method and inherits the others from the real storage. The manager keeps
  // using the real one.
  const overtaken = Object.create(storage, { isLastFolderOfEmail: { value: isLastFolderOfEmail } })
  await unmapAndMaybeDelete('m1', 'Drafts', accountId, {
    ...logging,
    storage: overtaken,
    syncManager: manager,
  })
  // The deletion must look at the folders again itself: the message stays in "Sent", and no hard
  // deletion is announced.
  expect([query('SELECT folder_id FROM email_folders'), dropped]).toEqual([['Sent'], []])
})

test('IMAP mail counts as absent only when its server says so', async () => {
  const imap = await openImapSync()
  const other = await imap.connectOtherClient()
  for (const subject of ['kept', 'gone']) await other.append('INBOX', plainMessage(subject))
  // Listed before the deletion, so that both ids are candidates.
  const { emails } = await imap.api.listEmails({ accountId: imap.accountId, folderId: 'INBOX' })
  const ids = emails.map(({ id }) => id)
  await other.mailboxOpen('INBOX')
  // Messages are numbered in the order they arrived, so this is "gone".
  await other.messageDelete('2')
  const confirm = (account: string) =>
    confirmAbsentBeforeUnmap(ids, account, 'INBOX', { ...logging, emailApi: imap.api })

  // The listing starts with the newest message, which makes `ids[0]` the deleted one.
  expect(await confirm(imap.accountId)).toEqual({ absent: [ids[0]], failed: false })
  // A failed question must not look like an answer: no id is absent, and `failed` tells the caller
  // why.
  expect(await confirm('imap-unknown@mail.test')).toEqual({ absent: [], failed: true })
  // An account that is not IMAP is not asked about, and all its ids come back as absent.
  expect(await confirm(accountId)).toEqual({ absent: ids, failed: false })
})
