/*
 * Runs the building of snapshot items and the removal of stale rows against a test mailbox with a
 * real cache. The first test merges folders that a message names itself with those the cache
 * holds. The second fills INBOX with rows that are spared for different reasons, next to two that
 * nothing protects, and calls the removal with and without a usable lower bound. Stored rows and
 * hook notices together tell a deleted message from one that only left the folder.
 */
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { parseEmail } from '#main/mail-api/wire/message.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openImapSync, openSync } from '#tests/support/mailbox/open-sync.ts'
import { _buildSnapshotItems, _unmapStaleFolderRows } from './snapshots.ts'

test("a snapshot keeps the folders that the cache has for this account, after the message's own", async () => {
  const { sync, storage } = await openSync({ messagesPerMailbox: 0 })
  const accountId = 'imap-ada@mail.test'
  await storage.setEmails([
    { email: { id: 'm1', accountId: 'other' }, folders: ['Theirs'] },
    { email: { id: 'm1', accountId }, folders: ['Label_1', 'INBOX'] },
  ])
  const emails = ['m1', 'm2'].flatMap(id => parseEmail({ id, label_ids: ['INBOX', 'UNREAD'] }) ?? [])
  const items = await _buildSnapshotItems(sync, accountId, emails)
  // For "m1" its own INBOX comes first, then the cached Label_1, and the cached INBOX drops out as
  // a duplicate. "Theirs" belongs to another account's message with the same id.
  expect(items.map(({ folders }) => folders)).toEqual([['INBOX', 'Label_1'], ['INBOX']])
})

test('only what a snapshot proves stale leaves the folder, and is deleted when it lies nowhere else', async () => {
  const world = await openImapSync({ messagesPerMailbox: 0 })
  const { accountId, api, sync, storage, manager, storedIds, query, clock } = world
  await (await world.connectOtherClient()).append('INBOX', plainMessage('Left out'))
  const leftOut = (await api.listEmails({ accountId, folderId: 'INBOX' })).emails.map(({ id }) => ({ id }))
  const secondsAgo = (seconds: number) => new Date(clock.now() - seconds * 1000).toISOString()
  // Apart from "listed", none of these is in the server ids that the call gets. The appended
  // message is spared because the server still has it when asked, and the edge row because its
  // date equals the bound.
  const spared = [
    { id: 'listed' },
    ...leftOut,
    { id: 'at the edge', date: secondsAgo(600) },
    { id: 'fresh', cachedAt: secondsAgo(10) },
    { id: 'not eligible' },
    { id: 'pending draft' },
    { id: randomUUID() },
    { id: 'local draft', isDraft: true },
    { id: '<sent@mail.test>', messageId: '<sent@mail.test>', localSmtpSent: true },
  ]
  const rows = [...spared, { id: 'gone' }, { id: 'moved' }]
  // A row is by default dated 60 s back, well inside the 600 s of the snapshot, and cached 20 s
  // ago, which is past the grace that still covers the 10 s of "fresh".
  const stale = {
    accountId,
    platform: 'imap',
    folderId: 'INBOX',
    date: secondsAgo(60),
    cachedAt: secondsAgo(20),
  }
  await storage.setEmails(rows.map(row => ({ ...stale, ...row })))
  await storage.setEmailFolders('moved', accountId, ['INBOX', 'Work'])
  await storage.setPendingDraft('pending draft', accountId, {})
  const notices: string[] = []
  manager.installHook('onEmailRemovedNotify', id => notices.push(`removed ${id}`))
  manager.installHook('onEmailUnmappedNotify', (id, _, folderId) => notices.push(`${id} left ${folderId}`))
  const eligibleIds = new Set(rows.map(({ id }) => id).filter(id => id !== 'not eligible'))
  const unmap = (oldestMs: number) =>
    _unmapStaleFolderRows(sync, accountId, 'INBOX', new Set(['listed']), oldestMs, eligibleIds)

  // Without a finite bound nothing can be proved stale, so the call returns before it reads a row.
  expect(await unmap(Number.NEGATIVE_INFINITY)).toBe(0)
  expect(await unmap(Date.parse(secondsAgo(600)))).toBe(2)
  expect(storedIds(accountId, 'INBOX')).toEqual(spared.map(({ id }) => id).sort())
  // INBOX was the last folder of "gone", so its row went too, while "moved" still lies in Work.
  expect(query(`SELECT id FROM emails WHERE id IN ('gone', 'moved')`)).toEqual(['moved'])
  expect(notices.sort()).toEqual(['moved left INBOX', 'removed gone'])
})
