/*
 * Runs the small account operations against a mailbox that each test opens for itself with
 * `openReading`: sender names, group names, local changes to a message, reads of the cache and the
 * checkpoint of its database. Results are checked in three places: in what a call returns, in the
 * stored rows and in the events pushed to the windows. Several tests hold back a refresh, stop the
 * queue or close the service midway, so the order of their steps is part of what they prove.
 */
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { openReading } from '#tests/support/mailbox/open-reading.ts'
import { _resolveGroupDisplayName, setPreferredFromAddress, setSenderName } from './identity.ts'
import {
  applyLocalReadUpdate,
  applyLocalStarUpdate,
  archiveLocally,
  removeLocalEmail,
  restoreLocalArchiveSnapshot,
} from './local-changes.ts'
import { listCorpusForSweep, listRecentLocal, listRecentUnread, searchLocal } from './small-reads.ts'

/**
 * Gives every message a thread of its own, so no two of them merge into one conversation.
 */
const message = (id: string) => ({ id, threadId: id })
/**
 * Takes one digit only: 2 gives `2026-03-02T10:00:00.000Z`, while 10 would give the invalid day
 * `010`.
 */
const dayOfMarch = (day: number) => `2026-03-0${day}T10:00:00.000Z`
/**
 * Keeps the order of the rows, so the expectations also check the sorting.
 */
const idsOf = async (rows: Promise<readonly { id: string }[]>) => (await rows).map(({ id }) => id)

test('a sender name outlasts a refresh that was under way, and is stored and pushed', async () => {
  const { mailbox, accountId, accountEmail, backend, storage, pushed } = await openReading()
  const before = [...mailbox.accounts]
  const refresh = Promise.withResolvers<[]>()
  // Stands for a refresh that is still running when the name is saved. The test decides when it
  // ends.
  mailbox.accountsRefreshInFlight = refresh.promise
  const saving = setSenderName(mailbox, accountId, '  Ada L. ')
  await backend.requests.waitFor('POST /api/vu-zodar/mailbox/accounts/sender-name')
  // By the end of this later request, the write has been answered.
  await mailbox.api.listSignatures()
  // Puts back the registry from before the write, as a refresh with an older list would, and only
  // then lets the refresh end. A name that was registered only before this point would be lost.
  mailbox.accounts = new Map(before)
  refresh.resolve([])

  expect(await saving).toBe('Ada L.')
  // Changing a second field of the account shows that the sender name is kept beside it.
  expect(await setPreferredFromAddress(mailbox, accountId, accountEmail)).toBe(accountEmail)
  const saved = expect.objectContaining({ senderName: 'Ada L.', preferredFromAddress: accountEmail })
  expect(await storage.getAccounts()).toContainEqual(saved)
  expect(pushed('onAccountsUpdated').at(-1)?.accounts).toContainEqual(saved)
})

test('a sender name is refused for an unknown account, and dropped after a sign-out', async () => {
  const { mailbox, accountId, service, pushes } = await openReading()
  await expect(setSenderName(mailbox, 'gmail-nobody@post.example', 'Ada')).rejects.toThrow(
    'Account unavailable',
  )
  // Not awaited, so that the service closes while the save is under way. The expectation is
  // attached at once, which gives the rejection a handler before it happens.
  const refused = expect(setSenderName(mailbox, accountId, 'Ada')).rejects.toThrow('Session changed')
  // Drops the events of the opening, so that the last check sees only what came after the sign-out
  // began.
  pushes.length = 0
  await Promise.all([service.close(), refused])
  expect(pushes.map(({ name }) => name)).not.toContain('onAccountsUpdated')
})

test('only the folder of a known group has a group name', async () => {
  const { mailbox, accountId, service } = await openReading()
  const groups = [{ id: 'team', displayName: 'The Team', email: 'team@post.example', unreadCount: 0 }]
  service.registerAccounts(service.listKnownAccounts().map(account => ({ ...account, groups })))
  // `group-team` names a known group, `group-other` has the prefix but no group, and `team` is a
  // group id without the prefix.
  const names = ['group-team', 'group-other', 'team'].map(id =>
    _resolveGroupDisplayName(mailbox, accountId, id),
  )
  expect(names).toEqual(['The Team', '', ''])
})

test('local changes reach the cache and name the folders that they touch', async () => {
  const { mailbox, accountId, storage, cache, query, pushed } = await openReading()
  // Includes the date of each folder row, so the comparisons below would also notice a message
  // that came back at another place in the list.
  const places = () => query(`SELECT folder_id || ' ' || date_ts FROM email_folders ORDER BY 1`)
  await cache(message('one'), { unread: true })
  await applyLocalReadUpdate(mailbox, 'one', accountId, true)
  await applyLocalStarUpdate(mailbox, 'one', accountId, true)
  expect(await storage.getEmail('one')).toMatchObject({ unread: false, isStarred: true })
  expect(pushed('onEmailsUpdated').at(-1)).toEqual({ accountId, folderId: null, folderIds: ['INBOX'] })

  const before = places()
  const snapshot = await archiveLocally(mailbox, 'one', accountId, 'INBOX')
  // Also narrows the type, since archiving gives no snapshot when nothing was moved.
  if (!snapshot) throw new Error('The message has not left the Inbox')
  expect(places()).toEqual([])
  await restoreLocalArchiveSnapshot(mailbox, snapshot)
  // Without an `archiveFolderId` this archiving leaves the folder rows as they were. With one, as
  // below, the message moves there, and without a mode it is deleted from the cache.
  await removeLocalEmail(mailbox, { emailId: 'one', accountId, mode: 'archive' })
  expect(places()).toEqual(before)

  await removeLocalEmail(mailbox, { emailId: 'one', accountId, mode: 'archive', archiveFolderId: 'Old' })
  expect(await storage.getFoldersForEmail('one')).toEqual(['Old'])
  await removeLocalEmail(mailbox, { emailId: 'one', accountId })
  expect(await storage.getEmail('one')).toBeNull()

  // The snapshot belongs to the cache as it was. Once the account is invalidated, restoring it
  // must fail and not write into the newer state.
  mailbox.cache?.invalidateAccount(accountId)
  await expect(restoreLocalArchiveSnapshot(mailbox, snapshot)).rejects.toThrow('Account cache lease expired')
})

test('the newest unread mail is that of registered accounts, as the queue will leave it', async () => {
  const { mailbox, accountId, mail, cache, stores } = await openReading()
  // Keeps the `mark-read` operation below in the queue, so that the cached row still says unread.
  await stores().opsService.stop()
  const outlook = mail.of('outlook').accountId
  await cache(message('oldest'), { unread: true, date: dayOfMarch(1) }, ['SENT'])
  await cache(message('outlook'), { unread: true, date: dayOfMarch(2), accountId: outlook })
  await cache(message('newest'), { unread: true, date: dayOfMarch(3) })
  await cache(message('read'), { date: dayOfMarch(4) })
  await cache(message('removed'), { unread: true, date: dayOfMarch(5), accountId: 'gmail-gone@post.example' })
  await cache(message('being read'), { unread: true, date: dayOfMarch(6) })
  await stores().opQueueStorage.enqueue({
    accountId,
    emailId: 'being read',
    opType: 'mark-read',
    apply: { isRead: true },
  })

  // Day 6 is about to be read, day 5 has no registered account and day 4 is read. That leaves days
  // 3, 2 and 1, and the limit cuts off day 1.
  expect(await idsOf(listRecentUnread(mailbox, { limit: 2 }))).toEqual(['newest', 'outlook'])
  expect(await idsOf(listRecentUnread(mailbox, { accountId }))).toEqual(['newest', 'oldest'])
  expect(await idsOf(listRecentUnread(mailbox, { folderId: 'SENT' }))).toEqual(['oldest'])
})

test('local searches keep to their limit, and find nothing once the mailbox is closed', async () => {
  const { mailbox, service, cache } = await openReading()
  for (const day of [1, 2, 3]) await cache(message(`day ${day}`), { subject: 'Plans', date: dayOfMarch(day) })
  // The first two reads are cut by their limit of 2. The third has room for 5 and is cut by its
  // start, which includes day 2 itself.
  const readAll = () =>
    Promise.all(
      [
        searchLocal(mailbox, { query: 'plans', limit: 2 }),
        listCorpusForSweep(mailbox, 2),
        listRecentLocal(mailbox, 5, Date.parse(dayOfMarch(2))),
      ].map(idsOf),
    )
  expect(await readAll()).toEqual(Array(3).fill(['day 3', 'day 2']))
  await service.close()
  expect(await readAll()).toEqual([[], [], []])
  expect(service.getCacheDir()).toBeNull()
})

test('after a checkpoint a copy of the database file alone is complete', async () => {
  const { service, cache, folder } = await openReading()
  await cache(message('one'))
  // Moves the rows from the write-ahead log into the main file, the only one that is copied below.
  await service.checkpointActiveCache()
  copyFileSync(join(`${service.getCacheDir()}`, 'offline-mail.db'), join(folder, 'copy.db'))
  // `using` closes the copy when the test ends, also after a failed expectation.
  using copy = new DatabaseSync(join(folder, 'copy.db'))
  expect(copy.prepare('SELECT id FROM emails').all()).toEqual([{ id: 'one' }])
})
