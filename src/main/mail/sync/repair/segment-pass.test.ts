/*
 * Runs passes over single age bands against mail servers made for the test, and compares the rows,
 * the shown list and the reported summaries afterwards. A test usually fills a folder by a first
 * sync, changes the server or the cache without telling the sync, and then calls `pass`. The age
 * given to `daysAgo` decides which band sees a message: one day lies in band 0, 20 days in band 2.
 * Intercepted listings place a change between the server's answer and its use, or cut the answer
 * short.
 */
import { expect, test } from 'vitest'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openImapRepair, openRepair, PROVIDERS, type Repair } from '#tests/support/mailbox/open-repair.ts'
import { change } from '#tests/support/queue/open-op-queue.ts'
import { unmapAndMaybeDelete } from '../cache-repair.ts'
import { findProgress } from '../sync-accounts.ts'

/** Returns a function that counts the rows of mail and its folders that have been written since. */
const countWrites = ({ database, query }: Repair) => {
  // Triggers catch a write even when it leaves the row's values as they were, which a comparison
  // of contents would miss. The time that a pass notes for its segment lies in another table and
  // does not count.
  database.withFile('user', file => {
    file.exec('CREATE TABLE writes (table_name TEXT)')
    for (const table of ['emails', 'email_folders'])
      for (const event of ['INSERT', 'UPDATE', 'DELETE'])
        file.exec(
          `CREATE TRIGGER ${table}_${event} AFTER ${event} ON ${table} BEGIN INSERT INTO writes VALUES ('${table}'); END`,
        )
  })
  return () => query('SELECT * FROM writes').length
}

/**
 * Reads the folder through the storage call that honours snoozes and the floor, so a row can be in
 * the cache and still be absent here. The limit of 500 exceeds the largest inbox of these tests,
 * which has 120 messages.
 */
const readList = async ({ storage, accountId, inboxId }: Repair) => {
  const { emails } = await storage.getEmailsForFolder(accountId, inboxId, { limit: 500 })
  return emails.map(({ subject, unread }) => (unread ? subject : `${subject} (read)`))
}

test.each(PROVIDERS)(
  '%s: a pass puts right what changed without an event, the next writes nothing',
  async provider => {
    const repair = await openRepair(provider)
    const { server, accountId, inboxId, inboxSubjects, daysAgo } = repair
    for (const subject of ['deleted', 'opened', 'starred']) await server.add(subject, daysAgo(20))
    await repair.fillInbox()
    await server.remove('deleted')
    await server.markRead('opened')
    await server.star('starred')
    await server.add('added', daysAgo(19))

    // The changed messages are 19 and 20 days old, outside band 1, so this pass must find nothing
    // and report nothing.
    await repair.pass(1)
    expect(repair.summaries).toEqual([])
    expect(await repair.pass(2)).toBe(true)
    expect(repair.query('SELECT subject FROM emails ORDER BY 1')).toEqual(['added', 'opened', 'starred'])
    expect([inboxSubjects('NOT unread'), inboxSubjects('is_starred')]).toEqual([['opened'], ['starred']])
    expect(await readList(repair)).toContain('added')

    // The triggers are set after the repairing pass, so they count the writes of the second one
    // alone.
    const writes = countWrites(repair)
    expect(await repair.pass(2)).toBe(true)
    expect(writes()).toBe(0)
    // Three passes leave one summary, since a pass without changes adds none. The two patched
    // messages are `opened` and `starred`.
    expect(repair.summaries).toEqual([{ accountId, folderId: inboxId, added: 1, patched: 2, deleted: 1 }])
  },
)

test('a snoozed conversation, a waiting archive and a waiting "read" show the same after a pass', async () => {
  const repair = await openRepair('gmail')
  const { storage, queue, accountId, inboxId } = repair
  const mailbox = repair.mail.of('gmail')
  const deliver = (subject: string) => mailbox.deliver({ subject, date: repair.daysAgo(1) })
  const [snoozed, archived, opened] = [deliver('snoozed'), deliver('archived'), deliver('opened')]
  await repair.fillInbox()
  const times = { snoozedAt: null, snoozedUntil: null, resurfacedAt: null, effectiveSortAt: null }
  await storage.upsertThreadSnooze({
    ...times,
    accountId,
    threadId: snoozed.threadId,
    state: 'snoozed',
    version: 1,
  })
  await storage.reapplySnoozeHides(accountId, inboxId)
  await queue.enqueue(change('archive', {}, { accountId, emailId: archived.id, sourceFolder: inboxId }))
  await queue.enqueue(change('mark-read', { isRead: true }, { accountId, emailId: opened.id }))
  // The snooze hides one message, the queued archive takes out another, and the third already
  // shows as read.
  expect(await readList(repair)).toEqual(['opened (read)'])

  const writes = countWrites(repair)
  await repair.pass()
  // The server's list still disagrees with the cache here. A pass that took the server's word
  // would bring back the archived message or the unread mark, and would count as a write.
  expect([await readList(repair), writes(), repair.summaries]).toEqual([['opened (read)'], 0, []])

  // New members of the snoozed conversation, which the cache has never seen. One comes by way of a label.
  mailbox.addFolder({ id: 'Label_1', name: 'Work', wellKnownName: null, parentId: null })
  // The first round lists the new member through the inbox, the second through `Label_1`, though
  // the message is in the inbox too. Both must inherit the hiding of their conversation on
  // insertion, whichever folder the pass compares.
  for (const folderId of [inboxId, 'Label_1']) {
    mailbox.deliver({ threadId: snoozed.threadId, date: repair.daysAgo(1), folderIds: [inboxId, folderId] })
    await repair.pass(0, folderId)
    expect(await readList(repair)).toEqual(['opened (read)'])
  }
})

test('cached mail is filed in a folder that lists it, and keeps its others', async () => {
  const repair = await openRepair('gmail')
  const { storage, accountId } = repair
  const { id } = repair.mail.of('gmail').deliver({ date: repair.daysAgo(1) })
  await repair.fillInbox()
  // Takes the message out of the inbox in the cache alone. The pass then meets an id that is
  // cached but not held by the inbox, and must add the folder without replacing `Label_1`.
  await storage.setEmailFolders(id, accountId, ['Label_1'])

  await repair.pass()
  expect(await storage.getFoldersForEmail(id)).toEqual(expect.arrayContaining(['INBOX', 'Label_1']))
})

test('new mail that a pass finds before the change feed does is announced all the same, once', async () => {
  const repair = await openRepair('imap')
  const { manager, server, clock, accountId, inboxId } = repair
  const update = () => manager.updateFolder(accountId, inboxId, { bypassThrottle: true })
  await repair.fillInbox()
  expect(await update()).toMatchObject({ kind: 'incremental' })
  clock.advance(1000)
  await server.add('new', clock.now())
  // Dated ten minutes before its arrival, it still counts as new mail, whereas the message dated a
  // day back does not.
  await server.add('late', clock.now() - 600_000)
  await server.add('old', repair.daysAgo(1))
  clock.advance(1000)

  const announced = repair.record('newEmails')
  await repair.pass()
  // The pass has inserted all three messages but announced none. That is left to the feed, which
  // must still recognise them as new although their rows exist.
  expect([repair.inboxSubjects(), announced]).toEqual([['late', 'new', 'old'], []])
  await update()
  // The feed of an IMAP folder reports the messages again once they are starred.
  for (const subject of ['new', 'late', 'old']) await server.star(subject)
  await update()
  const ids = repair.query("SELECT id FROM emails WHERE subject IN ('new', 'late') ORDER BY 1")
  // The ids of all events are joined without removing duplicates, so a second announcement after
  // the starring would fail here.
  expect(announced.flatMap(({ newlyAddedIds }) => newlyAddedIds).sort()).toEqual(ids)
})

test('a message that is deleted during the listing does not come back with it', async () => {
  const repair = await openRepair('gmail')
  const { id } = repair.mail.of('gmail').deliver({ date: repair.daysAgo(1) })
  await repair.fillInbox()
  repair.interceptListings(async (params, list) => {
    // The page is fetched before the deletion and therefore still lists the message. The pass
    // knows its id from the cached ids it read at the start, and so does not take it for missing
    // mail.
    const page = await list(params)
    await repair.manager.hardDeleteEmail(id, repair.accountId)
    return page
  })

  await repair.pass()
  expect(repair.inboxSubjects()).toEqual([])
})

test.each([
  ['gmail', 'a pass'],
  ['outlook', 'a pass'],
  ['gmail', 'the viewport'],
] as const)('at %s, %s takes back no change that has overtaken its listing', async (provider, reconciler) => {
  const repair = await openRepair(provider)
  const { server, manager, accountId, inboxId, daysAgo } = repair
  const mailbox = repair.mail.of(provider)
  const read = mailbox.deliver({ subject: 'read', date: daysAgo(1) })
  await repair.fillInbox()
  await server.add('moved', daysAgo(1))
  repair.interceptListings(async (params, list) => {
    const page = await list(params)
    mailbox.update(read.id, { unread: false })
    const moved = mailbox.messages.find(({ subject }) => subject === 'moved')
    mailbox.update(moved?.id ?? '', { folderIds: [mailbox.folderId('trash')] })
    // The feed brings the newer state into the cache while the pass still waits for its page. That
    // page shows `read` as unread and `moved` in the inbox, and neither may win.
    await manager.updateFolder(accountId, inboxId, { bypassThrottle: true })
    return page
  })

  if (reconciler === 'a pass') await repair.pass()
  else {
    const [from, to] = [daysAgo(2), daysAgo(0)].map(ms => new Date(ms).toISOString())
    await repair.viewport.runRange(accountId, inboxId, from ?? '', to ?? '')
  }
  expect([repair.inboxSubjects(), repair.inboxSubjects('unread')]).toEqual([['read'], []])
})

/**
 * Opens an inbox with a message for each of 120 days, of which the first sync has brought three, and a stray old one.
 */
const openLargeInbox = async () => {
  // Half a day is added to each age, which keeps the messages off the edges of the bands.
  const repair = await openRepair('outlook')
  const subjects = Array.from({ length: 120 }, (_, day) => `day ${day}`)
  for (const [day, subject] of subjects.entries()) {
    await repair.server.add(subject, repair.daysAgo(day + 0.5))
    if (day === 2) await repair.fillInbox()
  }
  const { storage, accountId, inboxId } = repair
  const { id, subject, date = 0 } = repair.mail.of('outlook').messages.at(-1) ?? {}
  // Puts the oldest message, `day 119`, into the cache without those in between. A floor that
  // sinks too early would show it right after the recent mail.
  await storage.setEmails([{ id, subject, accountId, folderId: inboxId, date: new Date(date).toISOString() }])
  return { ...repair, subjects }
}

test.each(['01234', '43210', '40213', '13042'])(
  'bands in the order %s open no gap in the list',
  async order => {
    const repair = await openLargeInbox()
    // Band 4 runs once more at the end, because an early pass of it cannot lower the floor past
    // unlisted bands. In the order 43210, bands 4 to 1 lower nothing, band 0 takes the floor to
    // `day 6`, and the repeated band 4 finds all bands above it listed and takes it to the bottom.
    for (const segmentIdx of [...order, '4']) {
      await repair.pass(Number(segmentIdx))
      const shown = await readList(repair)
      // The list must be an unbroken run from the newest message after every pass. An empty list
      // would pass too, hence the count of 120 at the end.
      expect(shown).toEqual(repair.subjects.slice(0, shown.length))
    }
    expect(await readList(repair)).toHaveLength(120)
  },
)

test('the floor stays above a band that was cut short', async () => {
  const repair = await openLargeInbox()
  await repair.pass(0)
  repair.interceptListings(async (params, list) => ({
    ...(await list({ ...params, limit: 2 })),
    pageToken: null,
  }))
  expect(await repair.pass(1)).toBe(false)
  repair.interceptListings((params, list) => list(params))
  // Band 2 is listed whole, but band 1 is not among the listed bands, so the floor stays at `day
  // 6` and seven messages show.
  await repair.pass(2)

  expect(await readList(repair)).toEqual(repair.subjects.slice(0, 7))
})

test('in a folder that was empty at first, a pass over new mail hides none that is older', async () => {
  const repair = await openRepair('gmail')
  await repair.fillInbox()
  const mailbox = repair.mail.of('gmail')
  for (const [subject, age] of Object.entries({ older: 40, newer: 1 }))
    mailbox.deliver({ subject, date: repair.daysAgo(age), unread: true })
  // The feed brings both messages into a folder whose first sync found none and set no floor. If
  // the pass set a first floor at `newer`, one day back, it would hide `older` at 40 days.
  await repair.manager.updateFolder(repair.accountId, repair.inboxId, { bypassThrottle: true })
  await repair.pass()
  expect(await readList(repair)).toEqual(['newer', 'older'])
})

test('an IMAP message that arrived today with a date of last year takes the floor no lower than its band', async () => {
  const repair = await openImapRepair()
  await repair.server.add('recent', repair.daysAgo(1))
  await repair.fillInbox()
  const other = await repair.connectOtherClient()
  const header = `Date: ${new Date(repair.daysAgo(365)).toUTCString()}\r\n`
  // Without a filing date the server files the message as of now, so the listing of band 0
  // includes it despite its header.
  await other.append('INBOX', header + plainMessage('late'))

  await repair.pass()
  const cursor = await repair.storage.getFolderCursor(repair.accountId, 'INBOX')
  // The oldest date found is a year back, but it is raised to the start of the band, seven days
  // ago.
  expect(cursor?.syncedOldestDateTs).toBe(repair.daysAgo(7))
  expect(repair.summaries).toMatchObject([{ added: 1 }])
})

test('the rows of an IMAP folder that was made again go with the pass of their band, when no sync has noticed', async () => {
  const repair = await openImapRepair()
  const { manager, accountId, clock, query } = repair
  const other = await repair.connectOtherClient()
  const fillWork = async (subject: string, days: number) => {
    const date = new Date(repair.daysAgo(days))
    await other.mailboxCreate('Work')
    // The same date goes into the header and the filing, so server and cache place the message in
    // the same band.
    await other.append('Work', `Date: ${date.toUTCString()}\r\n${plainMessage(subject)}`, [], date)
  }
  await fillWork('before', 20)
  await manager.updateFolder(accountId, 'Work')
  // Lets the cached row grow old enough to lose the protection of freshly cached mail, which would
  // otherwise keep it from removal.
  clock.advance(60_000)
  await other.mailboxDelete('Work')
  await fillWork('after', 1)
  expect(query('SELECT subject FROM emails')).toEqual(['before'])

  await repair.pass(2, 'Work')
  // `after` is one day old, so a pass of band 2 removes `before` and brings nothing in its place.
  expect(query('SELECT subject FROM emails')).toEqual([])
})

test('a pass finds what changed while a live folder had no cursor', async () => {
  const repair = await openRepair('gmail')
  const { manager, sync, accountId, inboxId, server } = repair
  for (const subject of ['kept', 'gone']) await server.add(subject, repair.daysAgo(1))
  await repair.fillInbox()
  // Takes the account's change cursor away. The next update then starts afresh and cannot learn of
  // the removal, as `gone` in the cache shows.
  Object.assign(findProgress(sync, accountId) ?? {}, { historyId: null })
  await server.remove('gone')
  expect(await manager.updateFolder(accountId, inboxId)).toMatchObject({ kind: 'initial' })
  expect(repair.inboxSubjects()).toEqual(['gone', 'kept'])

  await repair.pass()
  expect(repair.inboxSubjects()).toEqual(['kept'])
})

test('a database thread that dies in a removal leaves the message where the next pass finds it', async () => {
  const repair = await openRepair('gmail')
  const { storage, accountId, inboxId } = repair
  const { id } = repair.mail.of('gmail').deliver({ subject: 'gone', date: repair.daysAgo(1) })
  await repair.fillInbox()
  await repair.server.remove('gone')
  const dying = {
    notifyUnmappedFromFolder() {},
    // The database dies after the removal has begun and before the message is deleted. A pass
    // looks only at mail still filed in the folder, so a row that had lost its folder by then
    // would never be found again.
    async hardDeleteEmail() {
      await repair.killDatabase()
      await storage.deleteEmail(id)
    },
  }
  const deps = { storage, syncManager: dying, log: { info() {} }, logTag: '' }
  await expect(unmapAndMaybeDelete(id, inboxId, accountId, deps)).rejects.toThrow()
  await repair.waitForDatabase()

  await repair.pass()
  expect(repair.query('SELECT id FROM emails')).toEqual([])
})

test('drafts and sent copies of this device follow when their folder has another name on the IMAP server', async () => {
  const { pass, storage, accountId, query } = await openImapRepair()
  // The old `cachedAt` rules out the protection of fresh mail, so the rows survive only as a draft
  // and a sent copy of this device.
  const local = { accountId, platform: 'imap', cachedAt: '2020-01-01T00:00:00Z' }
  const copy = { ...local, id: '<own@mail.test>', messageId: '<own@mail.test>', localSmtpSent: true }
  await storage.setEmail({ ...local, id: 'draft-1', isDraft: true }, ['INBOX.Drafts'])
  await storage.setEmail(copy, ['INBOX.Sent'])

  // The server has no folder of either name. The pass therefore takes the path for vanished
  // folders, spares both rows and files them in the account's own folders for drafts and sent
  // mail.
  for (const folderId of ['INBOX.Drafts', 'INBOX.Sent']) expect(await pass(0, folderId)).toBe(true)
  expect(query('SELECT folder_id FROM email_folders ORDER BY 1')).toEqual(['Drafts', 'Sent'])
})

// The second resolver knows no folder at all. An IMAP pass must not depend on it, since the server
// is asked by the cached id itself.
test.each([
  ['', (folderId: string) => folderId],
  [', also when another mailbox has a folder of the old one', () => null],
])(
  'the mail of an IMAP folder that was renamed elsewhere stays only under its new name%s',
  async (_, resolve) => {
    const repair = await openImapRepair()
    const service = await repair.startService({
      resolveCanonicalFolderId: (_accountId, folderId) => resolve(folderId),
    })
    const { accountId, manager, clock, connectOtherClient, query, segmentStore, daysAgo } = repair
    const other = await connectOtherClient()
    await other.mailboxCreate('Work')
    // The two ages lie in different bands, yet one pass of band 0 must clear both, because a
    // vanished folder loses all its mail at once.
    for (const days of [1, 200]) {
      const date = new Date(daysAgo(days))
      await other.append('Work', `Date: ${date.toUTCString()}\r\n${plainMessage(`Day ${days}`)}`, [], date)
    }
    const readFolders = () => query('SELECT folder_id FROM email_folders ORDER BY 1')
    await manager.updateFolder(accountId, 'Work')
    await service.onBootstrapComplete(accountId, 'Work', daysAgo(200))
    await other.mailboxRename('Work', 'Jobs')
    await manager.updateFolder(accountId, 'Jobs')
    // A message that was cached just now is not deleted, and must not be forgotten.
    await service.scheduleSegmentReconcile(accountId, 'Work', 0)
    expect(readFolders()).toEqual(['Jobs', 'Jobs', 'Work', 'Work'])
    // The ladder has to survive while mail remains, or no later pass would come back to delete it.
    expect(await segmentStore.listForFolder(accountId, 'Work')).not.toEqual([])

    clock.advance(60_000)
    expect(await service.scheduleSegmentReconcile(accountId, 'Work', 0)).toBe(true)
    expect(readFolders()).toEqual(['Jobs', 'Jobs'])
    expect(repair.summaries).toMatchObject([{ folderId: 'Work', deleted: 2 }])
    expect(await segmentStore.listForFolder(accountId, 'Work')).toEqual([])

    await other.mailboxRename('Jobs', 'Work')
    await manager.updateFolder(accountId, 'Work')
    // The old name must be filled anew, which needs the sync state of the vanished folder to be
    // gone. `Jobs` keeps its rows because no pass has compared it since.
    expect(readFolders()).toEqual(['Jobs', 'Jobs', 'Work', 'Work'])
  },
)
