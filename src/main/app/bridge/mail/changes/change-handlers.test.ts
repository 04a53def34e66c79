/*
 * Runs the mail calls of a window against a simulated Outlook server and checks three places: the
 * server, the cache and the table of queued operations. `openInbox` puts the same messages on the
 * server and in the cache, and returns lookups that read the current state of the server. A test
 * makes its calls, waits with `untilSettled` where queued work has to reach the server, and then
 * compares. What has to show at once, or must never be queued, is checked without that wait.
 */
import { expect, test } from 'vitest'
import { dataOf } from '#tests/support/data-of.ts'
import { openMailCalls } from '#tests/support/mailbox/open-mail-calls.ts'
import { switchSnooze } from '#tests/support/snooze-gate.ts'

/**
 * Delivers `count` messages to the inbox and writes them to the cache directly, so no sync has to
 * run first. The returned `items` name their folder, which sends them through the queue; a test
 * that wants the direct way leaves the folder out.
 */
const openInbox = async (count: number) => {
  const opened = await openMailCalls()
  const server = opened.mail.of('outlook')
  const { accountId } = server
  const folderId = server.folderId('inbox')
  const messages = Array.from({ length: count }, () => server.deliver())
  await opened.stores().storage.setEmails(
    messages.map(({ id, threadId }) => ({
      email: { id, threadId, accountId, date: new Date().toISOString(), unread: true },
      folders: [folderId],
    })),
  )
  const items = messages.map(({ id }) => ({ emailId: id, accountId, folderId }))
  const find = (emailId: string) => server.messages.find(({ id }) => id === emailId)
  // Gives undefined for a message that the server no longer has, which is how a final deletion is
  // recognised.
  const placeOf = (emailId: string) => find(emailId)?.folderIds[0]
  return { ...opened, server, accountId, folderId, messages, items, find, placeOf }
}

test('each change by a window leads to the same folder on the server and in the cache', async () => {
  const { call, server, accountId, folderId, messages, placeOf, shownIds, untilSettled } = await openInbox(12)
  const [archive, trash, spam] = (['archive', 'trash', 'spam'] as const).map(key => server.folderId(key))
  const target = { targetFolderId: archive as string }
  const inTrash = { folderId: trash, folderWellKnownName: 'deleteditems' }
  type Item = Readonly<{ emailId: string; accountId: string; folderId: string; threadId: string }>
  const thread = ({ threadId }: Item) => ({ accountId, threadId, sourceFolderId: folderId })
  // Each row pairs the folder where the message must end with the change that brings it there;
  // undefined means that it is gone from the server. The third row deletes twice, and the second
  // time the message already lies in the trash. The last row names the folder on the batch instead
  // of the item. Every row uses up one message, so the twelve rows need the 12 of `openInbox`.
  const changes: readonly [string | undefined, (item: Item) => Promise<unknown>][] = [
    [archive, item => call.archive(item)],
    [trash, item => call.remove(item)],
    [
      undefined,
      item =>
        call
          .remove(item)
          .then(untilSettled)
          .then(() => call.remove({ ...item, ...inTrash })),
    ],
    [archive, item => call.moveToFolder({ ...item, ...target })],
    [spam, item => call.markSpam(item)],
    [trash, item => call.reportPhishing(item)],
    [folderId, item => call.markSpam(item).then(() => call.markNotSpam({ ...item, folderId: spam }))],
    [archive, item => call.threadMove({ ...thread(item), ...target })],
    [archive, item => call.threadArchive(thread(item))],
    [trash, item => call.threadTrash(thread(item))],
    [archive, item => call.moveToFolderBatch({ items: [item], ...target })],
    [trash, ({ emailId }) => call.deleteBatch({ items: [{ emailId, accountId }], folderId })],
  ]
  for (const [index, [place, change]] of changes.entries()) {
    const { id: emailId = '', threadId = '' } = messages[index] ?? {}
    expect(await change({ emailId, accountId, folderId, threadId })).toMatchObject({ success: true })
    // Checked before `untilSettled`, so the cache has to show the change without waiting for the
    // server. The message may still be in the inbox only in the row where the spam verdict is
    // taken back.
    expect((await shownIds(accountId, folderId)).includes(emailId), `${change}`).toBe(place === folderId)
    await untilSettled()
    // The text of the function is the message of the assertion, so a failure shows which row it
    // belongs to.
    expect(placeOf(emailId), `${change}`).toBe(place)
    if (place) expect(await shownIds(accountId, place), `${change}`).toContain(emailId)
  }
})

test('flags reach the server, one by one and for a selection', async () => {
  const { call, items, find, untilSettled } = await openInbox(2)
  const [one, other] = items as [(typeof items)[0], (typeof items)[0]]
  await dataOf(call.markRead({ ...one, isRead: true }))
  await dataOf(call.toggleStar({ ...other, isStarred: true }))
  await untilSettled()
  // Reads the server anew at each call, as pairs of unread and starred. After the single changes,
  // the first message is only read and the second only starred, hence [false, false] and [true,
  // true].
  const flags = () => items.map(({ emailId }) => [find(emailId)?.unread, find(emailId)?.starred])
  expect(flags()).toEqual([
    [false, false],
    [true, true],
  ])
  // The selection contains a message that is still unread and one that already has its star, so
  // repeating a flag must leave it as it is.
  await dataOf(call.markReadBatch({ items, isRead: false }))
  await dataOf(call.toggleStarBatch({ items, isStarred: true }))
  await untilSettled()
  expect(flags()).toEqual([
    [true, true],
    [true, true],
  ])
})

test('an archived selection is undone, except for the messages that had no folder', async () => {
  const { call, server, accountId, folderId, items, placeOf, shownIds, untilSettled } = await openInbox(60)
  // The last two of the 60 messages lose their folder and go directly to the server; the other 58
  // are queued.
  const direct = items.slice(-2).map(({ emailId }) => ({ emailId, accountId }))
  const queued = items.slice(0, -2)
  const outcome = await dataOf(call.archiveBatch({ items: [...queued, ...direct] }))
  // The direct messages come first in the answer although they were last in the request, because
  // archiveBatch joins the server's outcome before that of the queue.
  expect(outcome.success).toEqual([...direct, ...queued].map(item => item.emailId))
  expect(outcome.opIds).toHaveLength(queued.length)
  await untilSettled()
  expect(new Set(items.map(item => placeOf(item.emailId)))).toEqual(new Set([server.folderId('archive')]))

  const undo = await dataOf(call.undoRemoval({ kind: 'archive', opIds: outcome.opIds }))
  expect(undo).toMatchObject({ ok: true, reversed: queued.length })
  await untilSettled()
  // Only the 58 queued messages return to the inbox. The two direct ones have no operation ID and
  // stay in the archive.
  expect(items.filter(item => placeOf(item.emailId) === folderId)).toEqual(queued)
  expect(await shownIds(accountId, folderId)).toEqual(
    expect.arrayContaining(queued.map(item => item.emailId)),
  )
})

test('without a folder, moves and deletions are sent straight to the server, and only deleted mail leaves the cache', async () => {
  const { call, server, accountId, folderId, items, placeOf, shownIds, query } = await openInbox(3)
  const [moved = '', deleted = '', lost = ''] = items.map(item => item.emailId)
  // The message disappears from the server without an event, so the cache still lists it and its
  // deletion has to fail.
  server.withoutEvents(() => server.remove(lost))
  await dataOf(call.moveToFolder({ emailId: moved, accountId, targetFolderId: server.folderId('archive') }))
  const outcome = await dataOf(
    call.deleteBatch({ items: [deleted, lost].map(emailId => ({ emailId, accountId })) }),
  )
  expect(outcome).toMatchObject({ success: [deleted], failed: [{ emailId: lost }], opIds: [] })
  expect([placeOf(moved), placeOf(deleted)]).toEqual([server.folderId('archive'), server.folderId('trash')])
  // The moved message is still listed in the inbox, because a direct move leaves the cache alone.
  // The lost one stays because its deletion was not confirmed.
  expect(await shownIds(accountId, folderId)).toEqual([moved, lost].toSorted())
  expect(query('SELECT id FROM op_queue')).toEqual([])
})

test('a selection that is refused changes nothing', async () => {
  const opened = await openInbox(3)
  const { call, accountId, folderId, items, messages, placeOf, shownIds, query } = opened
  // Expects an error that contains `words`, with the cached inbox as it was before the call and no
  // queued operation.
  const expectRefusal = async (batch: unknown, words: string) => {
    const before = await shownIds(accountId, folderId)
    expect(await call.archiveBatch({ items: batch as never })).toMatchObject({
      success: false,
      error: { message: expect.stringContaining(words) },
    })
    expect([await shownIds(accountId, folderId), query('SELECT id FROM op_queue')]).toEqual([before, []])
  }
  // An empty folder ID counts as none, so this item would go straight to the server. Combined with
  // a bad second item, it shows that the whole selection is checked before the first request.
  const withoutFolder = { ...items[0], folderId: '' }
  await expectRefusal([withoutFolder, { ...items[1], accountId: 'gmail-nobody' }], 'account_not_registered')
  await expectRefusal('all', 'invalid_args')
  await expectRefusal([withoutFolder, null], 'invalid_args')
  switchSnooze(true)
  await opened.stores().storage.upsertThreadSnooze({
    accountId,
    threadId: messages[2]?.threadId ?? '',
    state: 'snoozed',
    version: 1,
    snoozedAt: new Date().toISOString(),
    snoozedUntil: '2099-01-01T00:00:00.000Z',
    resurfacedAt: null,
    effectiveSortAt: null,
  })
  // Only the third message is snoozed, yet the two before it may not be queued either.
  await expectRefusal(items, 'SNOOZED_MAIL_IMMOVABLE')
  opened.fillDisk(2)
  // The selection now spans two accounts, so a failure while storing must not leave the operations
  // of one account behind.
  const ofOtherAccount = { emailId: 'm1', accountId: opened.mail.of('gmail').accountId, folderId: 'INBOX' }
  await expectRefusal([...items.slice(0, 2), ofOtherAccount], 'The disk is full')
  // The cache alone would not reveal a direct change, so the server is checked as well.
  expect(items.map(item => placeOf(item.emailId))).toEqual([folderId, folderId, folderId])
})
