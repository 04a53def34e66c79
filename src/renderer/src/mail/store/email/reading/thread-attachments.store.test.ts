/*
 * Exercises the attachment strip of a conversation through a store: which messages are read for
 * their files, and what a click on a file yields. Most tests build a thread whose cached files
 * cannot be opened yet, open its newest message and let the background load run. Several hold one
 * `readEmail` answer back, so that clicks, a second load or a departure fall in the middle of a
 * read. The strip, its running reads and the messages already asked for live in the store, so the
 * steps within a test build on one another.
 */
import { expect, test } from 'vitest'
import { nextTick } from 'vue'
import type { EmailRow } from '#shared/types/email.ts'
import { FAILURE, openReadingStore } from '#tests/support/store/open-reading-store.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'

/**
 * Only an upper bound: the wait ends as soon as loading stops, and its result is false if this
 * time runs out first.
 */
const LONG_ENOUGH_MS = 50_000

/**
 * Opens a conversation with one message for each file, the newest first. The cache lacks the ids by which the
 * provider knows the files.
 */
const openThreadWithFiles = async (filenames: readonly string[]) => {
  const opened = await openReadingStore()
  const { store, world, main, deliverThread, fileNamed, select } = opened
  // Index 0 takes the last name: of three files it gets the third, which leaves the first name to
  // the newest message.
  const rows = await deliverThread(filenames.length, index => ({
    attachments: [fileNamed(filenames.at(-1 - index) ?? '')],
  }))
  // Only the cached records change, so the strip must call `readEmail` before these files can be
  // opened.
  for (const { id, attachments } of rows)
    await world.storage.updateEmailAttachments(
      id,
      attachments?.map(attachment => ({ ...attachment, id: '' })),
    )
  return {
    ...opened,
    rows,
    // Counts over the whole test, in call order, and is not reset by another `show`.
    readIds: () => main.callsOf('readEmail').map(query => (query as { emailId: string }).emailId),

    /** Shows a message without reading the whole conversation, which would bring all ids. */
    async show(email: EmailRow | undefined): Promise<void> {
      // The strip loads when the thread or account of the open message changes. Without this empty
      // step and its tick, reopening the same conversation would start no load.
      store.clearSelection()
      await nextTick()
      if (!email) return
      const answer = {
        isThread: false,
        threadMessages: null,
        threadMetadata: null,
        authoritativeRawMembership: false,
      }
      // An open message without attachments does not replace its cached record in the strip, so
      // its file stays listed. The tick after it lets the load start; a wait before that would
      // return true at once.
      await select(email, { ...answer, email: { ...email, attachments: [] } })
      await nextTick()
    },
  }
}

test('the files of a conversation that was opened without a network are listed once the servers answer', async () => {
  const { world, main, store, gmail, sync, settle } = await openWorkspace()
  const question = gmail.deliver({
    attachments: [{ id: 'a', filename: 'a.pdf', mimeType: 'application/pdf', size: 900 }],
  })
  const { id } = gmail.deliver({ previous: question, attachments: [] })
  await sync(gmail, 'INBOX')
  await settle()
  await world.stores().storage.updateEmailAttachments(question.id, [])
  const repairs = (['openEmail', 'readEmail'] as const).map(operation =>
    main.intercept(operation, () => FAILURE),
  )
  main.push('onOpsNetworkStateChanged', { state: 'offline' })
  const row = store.emails.find(email => email.id === id)
  // Setting the detail is enough to start the load, because the strip watches it.
  store.detail = row ?? null
  await expect.poll(() => main.callsOf('readEmail')).toMatchObject([{ emailId: question.id }])
  expect(await store.waitForThreadAttachmentsSettled(LONG_ENOUGH_MS)).toBe(true)
  expect(store.threadAttachments).toEqual([])

  // The reads must work before the network returns: the failed message counts as asked, and is
  // read again only by a click or after that list is emptied.
  for (const repair of repairs) repair()
  main.push('onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => store.threadAttachments.length).toBe(1)
})

test('of twenty other members the twelve newest are read, the rest at the next opening, and none twice', async () => {
  const { store, rows, show, readIds } = await openThreadWithFiles(
    Array.from({ length: 21 }, (_, n) => `${n}.pdf`),
  )
  // Totals after each opening: 12 reads, then the remaining 8 make 20, then none are left.
  for (const readCount of [12, 20, 20]) {
    await show(rows[0])
    expect(await store.waitForThreadAttachmentsSettled(LONG_ENOUGH_MS)).toBe(true)
    expect(readIds()).toEqual(rows.slice(1, 1 + readCount).map(({ id }) => id))
    const openable = store.threadAttachments.filter(({ attachment }) => attachment.id)
    // All 21 files are listed each time, but the open message is never read in the background, so
    // at most 20 can be opened.
    expect([store.threadAttachments.length, openable.length]).toEqual([21, readCount])
  }
})

test('a file that two messages carry is listed once, by the copy that can be opened', async () => {
  const { store, rows, show } = await openThreadWithFiles(['same.pdf', 'other.pdf', 'same.pdf'])
  await show(rows[0])
  await store.waitForThreadAttachmentsSettled(LONG_ENOUGH_MS)
  // The openable copy from the oldest message replaces the newest one under the same key, and a
  // Map keeps the key's first position. Hence the third row comes before the second.
  expect(store.threadAttachments.map(({ messageId }) => messageId)).toEqual([rows[2]?.id, rows[1]?.id])
})

test('a click joins the running read, reports a message that is gone, and is ignored once the user has left', async () => {
  const { store, main, server, rows, show, readIds } = await openThreadWithFiles(['a.pdf', 'b.pdf', 'c.pdf'])
  server.remove(rows[2]?.id ?? '')
  const held = main.holdNext('readEmail')
  await show(rows[0])
  // By now the strip is listed and the read of the second message is under way, so the first click
  // joins it while the other starts its own.
  await held.answered
  const clicks = store.threadAttachments.slice(1).map(entry => store.hydrateThreadEntryForOpen(entry))
  expect(await store.waitForThreadAttachmentsSettled(1)).toBe(false)
  held.release()
  expect(await Promise.all(clicks)).toMatchObject([
    { disposition: 'opened', entry: { attachment: { filename: 'b.pdf' } }, committedAttachments: [{}] },
    { disposition: 'unavailable', reason: 'email-gone' },
  ])
  expect(readIds().filter(id => id === rows[1]?.id)).toHaveLength(1)

  await store.waitForThreadAttachmentsSettled(LONG_ENOUGH_MS)
  const late = main.holdNext('readEmail')
  const [click] = store.threadAttachments.slice(0, 1).map(entry => store.hydrateThreadEntryForOpen(entry))
  // Turns loading on again; otherwise the next wait would return true without watching for the
  // departure.
  void store.loadThreadAttachments(rows[0]?.threadId, rows[0]?.accountId)
  const settled = store.waitForThreadAttachmentsSettled(LONG_ENOUGH_MS)
  await show(undefined)
  late.release()
  expect([await click, await settled, store.threadAttachments]).toEqual([{ disposition: 'stale' }, false, []])
})

test('a click whose answer comes with the network opens the file', async () => {
  const { store, main, rows, show } = await openThreadWithFiles(['a.pdf', 'b.pdf'])
  const held = main.holdNext('readEmail')
  await show(rows[0])
  await held.answered
  const clicks = store.threadAttachments.slice(1).map(entry => store.hydrateThreadEntryForOpen(entry))
  // Starts a new load of the same conversation while the click still waits. The click survives
  // because conversations are compared, not loads.
  store.completeThreadAttachments()
  held.release()
  expect(await Promise.all(clicks)).toMatchObject([{ disposition: 'opened' }])
})

test('the file of a draft that has not reached the server is pending, not lost', async () => {
  const { store, main, world, rows, show } = await openThreadWithFiles(['a.pdf', 'b.pdf'])
  const draft = await world.storage.getEmail(rows[1]?.id ?? '')
  // The draft is the only cached member, and the open message brings no attachments, so the strip
  // has exactly one entry to click.
  main.intercept('getLocalThreadMembers', () => ({ success: true, data: [{ ...draft, isDraft: true }] }))
  main.intercept('readEmail', () => FAILURE)
  await show(rows[0])
  await store.waitForThreadAttachmentsSettled(LONG_ENOUGH_MS)
  expect(await Promise.all(store.threadAttachments.map(store.hydrateThreadEntryForOpen))).toEqual([
    { disposition: 'draft-pending', reason: 'error' },
  ])
})

test('the files of a reply that arrives during a lookup are listed too', async () => {
  const { store, world, main, accountId, rows, fileNamed, show } = await openThreadWithFiles([
    'a.pdf',
    'b.pdf',
  ])
  const held = main.holdNext('readEmail')
  await show(rows[0])
  await held.answered
  const threadId = rows[0]?.threadId ?? ''
  // The held load took its list of members before its first read, so it does not know this reply.
  await world.cache({ id: 'answer', threadId }, { attachments: [fileNamed('answer.pdf')] })
  await store.loadLocalThreadMembers(threadId, accountId)
  held.release()
  await expect
    .poll(() => store.threadAttachments.map(({ attachment }) => attachment.filename))
    .toContain('answer.pdf')
})
