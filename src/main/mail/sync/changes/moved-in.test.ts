/*
 * Checks how one or more change cycles on a simulated Gmail mailbox file mail that has changed
 * folders or lost its labels. Mail delivered inside `withoutEvents` stays out of the feed, so the
 * later `mailbox.update` is the first news of it and finds no cached row. Each `update` then runs
 * the sync, and the assertions read the stored folders, not the mailbox.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import { openLiveInbox, withRetryAfter } from '#tests/support/mailbox/open-live-inbox.ts'

test('uncached Gmail mail that moves into a synced folder shows there, one batch a cycle, and is no new mail', async () => {
  const inbox = await openLiveInbox('gmail', { config: { maxFullBodyBatchSize: 2, changesPageSize: 2 } })
  const { mailbox, accountId, storage } = inbox
  const announced = inbox.record('newEmails')
  const moveUncached = (folderId: string) => {
    const { id } = mailbox.withoutEvents(() => mailbox.deliver({ folderIds: ['SPAM'] }))
    return mailbox.update(id, { folderIds: [folderId] }).id
  }
  // With two changes a page, the first page reads one inbox message, as the trash is not synced.
  // That leaves room for 2 - 1 = 1 on the second page, so the last id waits.
  const ids = ['TRASH', 'INBOX', 'INBOX', 'INBOX'].map(moveUncached)
  await inbox.update()

  const storedIds = inbox.storedIds(accountId, 'INBOX')
  expect(ids.map(id => storedIds.includes(id))).toEqual([false, true, true, false])
  expect(await storage.getEmail(ids[0] ?? '')).toBeNull()
  expect(announced).toEqual([])
})

test('uncached mail that loses its last label shows in the archive', async () => {
  const { mailbox, accountId, update, storedIds } = await openLiveInbox('gmail')
  // Opens the archive first: uncached mail is read only when a folder it may have entered is live.
  await update({}, GMAIL_SYNTHETIC_ARCHIVE_ID)
  const { id } = mailbox.withoutEvents(() => mailbox.deliver({ unread: false }))
  mailbox.update(id, { folderIds: [] })
  await update()
  expect(storedIds(accountId, GMAIL_SYNTHETIC_ARCHIVE_ID)).toContain(id)
})

test('mail that could not be read when it moved shows with the next look at the changes', async () => {
  const { backend, mailbox, accountId, update, storedIds } = await openLiveInbox('gmail')
  const { id } = mailbox.withoutEvents(() => mailbox.deliver({ folderIds: ['SPAM'] }))
  mailbox.update(id, { folderIds: ['INBOX'] })
  const mend = (['read', 'read-batch'] as const).map(read =>
    backend.faults.plan(`POST /api/vu-zodar/emails/${read}`, { drop: 'before-effect' }, Infinity),
  )
  await update()
  expect(storedIds(accountId, 'INBOX')).not.toContain(id)
  for (const end of mend) end()
  // The cursor has passed the move, so only the id kept in `missedMoves` leads to this read.
  await update()
  expect(storedIds(accountId, 'INBOX')).toContain(id)
})

test('mail that could not be read when it moved, because of a rate limit, shows once that has ended', async () => {
  const { backend, clock, mailbox, accountId, update, storedIds } = await openLiveInbox('gmail')
  const { id } = mailbox.withoutEvents(() => mailbox.deliver({ folderIds: ['SPAM'] }))
  mailbox.update(id, { folderIds: ['INBOX'] })
  const limit = { answer: withRetryAfter(json({}, 429), 90) }
  const mend = backend.faults.plan('POST /api/vu-zodar/emails/read-batch', limit, Infinity)
  await update()
  clock.advance(30_000)
  await update()
  // At 90 seconds the first wait is over, but the limit still stands. A failure that starts a new
  // back-off must not use up the one retry.
  clock.advance(60_000)
  await update()
  mend()
  clock.advance(90_000)
  await update()
  expect(storedIds(accountId, 'INBOX')).toContain(id)
})

test('cached mail that moves into a folder whose list ends above it makes that list go on', async () => {
  const { mailbox, accountId, storage, update } = await openLiveInbox('gmail')
  // The old date puts the message below the end of the trash list, where it would stay hidden
  // unless `hasMore` is set again.
  const { id } = mailbox.deliver({ date: Date.UTC(2001, 0) })
  await update()
  await update({}, 'TRASH')
  const readHasMore = async () => (await storage.getFolderCursor(accountId, 'TRASH'))?.hasMore
  expect(await readHasMore()).toBe(false)
  mailbox.update(id, { folderIds: ['TRASH'] })
  await update()
  expect(await readHasMore()).toBe(true)
})

test('new mail that a rule has archived and marked as read shows in the archive at once', async () => {
  const { mailbox, accountId, update, storedIds } = await openLiveInbox('gmail')
  // This arrives as added mail, which is dropped if no folder can be found for it.
  const { id } = mailbox.deliver({ unread: false, folderIds: [] })
  await update()
  expect(storedIds(accountId, GMAIL_SYNTHETIC_ARCHIVE_ID)).toContain(id)
})
