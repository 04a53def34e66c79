/*
 * Runs update cycles against test mailboxes and checks what they leave behind. A test changes the
 * mailbox, or queues answers for the changes route with `answerChanges`, and then calls `update`.
 * It compares the result with the saved cursors, the stored rows and the recorded events.
 * Recording has to start before the update whose events are checked. Several tests update twice,
 * because mail must be announced once even when its page is asked for again.
 */
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { emailRecord } from '#local-backend/mail/email-record.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { changesPage, openLiveInbox } from '#tests/support/mailbox/open-live-inbox.ts'
import { CHANGES_ROUTE, openImapSync } from '#tests/support/mailbox/open-sync.ts'
import { switchSnooze } from '#tests/support/snooze-gate.ts'
import { computeEmailFolders } from './cache/email-folders.ts'

/**
 * Two changes a page make a handful of messages span several pages.
 */
const SMALL_PAGES = { config: { changesPageSize: 2 } }

test('a cycle asks every page from its starting cursor, then saves the new one and announces once', async () => {
  const inbox = await openLiveInbox('gmail', SMALL_PAGES)
  const { mailbox, accountId, progress, storage } = inbox
  // Picks messages without a star, so that starring one is a real change.
  const [starred = '', removed = ''] = mailbox.messages
    .filter(({ folderIds, starred }) => folderIds.includes('INBOX') && !starred)
    .map(({ id }) => id)
  const start = progress.historyId
  const announced = inbox.record('newEmails')
  const ids = inbox.deliver(3)
  mailbox.update(starred, { starred: true })
  mailbox.remove(removed)

  // Three deliveries, one star and one removal make five changes.
  expect(await inbox.update()).toEqual({ ok: true, kind: 'incremental', changeCount: 5 })
  // Five changes at two a page take three requests. All carry the old cursor, because the new one
  // may be saved only after the last page.
  expect(inbox.changeRequests().map(request => request.history_id)).toEqual([start, start, start])
  expect(announced).toMatchObject([{ accountId, byFolder: { INBOX: ids }, newlyAddedIds: ids }])
  expect(await storage.getEmail(starred)).toMatchObject({ isStarred: true })
  expect(await storage.getEmail(removed)).toBeFalsy()
  expect(await inbox.readSavedProgress()).toMatchObject({
    historyId: String(inbox.mail.position),
    lastIncrementalChangesCount: 5,
    totalIncrementalSyncs: 1,
  })
})

test('a failing page keeps the cursor, and the mail of earlier pages is told as new exactly once', async () => {
  const inbox = await openLiveInbox('gmail', SMALL_PAGES)
  const start = inbox.progress.historyId
  const announced = inbox.record('newEmails')
  const ids = inbox.deliver(5)
  // The first two pages are answered as usual and the third is refused, so four of the five
  // messages are in before the failure.
  inbox.answerChanges(null, null, refusal(400, 'refused'))

  expect(await inbox.update()).toEqual({ ok: false, reason: 'refused' })
  expect(inbox.progress.historyId).toBe(start)
  expect(inbox.progress.totalIncrementalSyncs).toBeFalsy()
  // The cursor has not moved, so all five changes come again and are counted again, but only the
  // fifth message is still new.
  expect(await inbox.update()).toMatchObject({ changeCount: 5 })
  expect(announced.map(event => event.newlyAddedIds)).toEqual([ids.slice(0, 4), ids.slice(4)])
})

test.each(['gmail', 'outlook', 'imap'] as const)(
  '%s: a page that arrives while the database restarts is asked for again',
  async provider => {
    const inbox = await openLiveInbox(provider, SMALL_PAGES)
    const { api, progress } = inbox
    // A copy, so that the comparison below does not depend on an object that a cycle may change.
    const before = structuredClone(progress)
    const announced = inbox.record('newEmails')
    const ids = inbox.deliver(4)
    let pages = 0
    const manager = inbox.startManager({
      emailApi: {
        ...api,
        async fetchChanges(params) {
          const page = await api.fetchChanges(params)
          // The database goes down after the second page was fetched and before the cycle receives
          // it. The first page is stored by then, the second cannot be.
          if (++pages === 2) await inbox.killDatabase()
          return page
        },
      },
    })
    await manager.hydrate()
    const told = inbox.record('newEmails', manager)

    const result = await manager.updateFolder(inbox.accountId, inbox.inboxId)
    expect(result).toEqual({ ok: false, reason: 'storage_closed' })
    const after = manager.state.initialSync.accounts[inbox.accountId]
    // The list covers all three providers. A cursor that a provider does not use may be null or
    // undefined, and `?? {}` makes the two equal.
    for (const cursor of [
      'historyId',
      'imapFolderCursors',
      'folderDeltaLinks',
      'outlookDeltaPageTokens',
    ] as const) {
      expect(after?.[cursor] ?? {}).toEqual(before[cursor] ?? {})
    }
    // Only the two messages of the stored page were announced by this manager.
    expect(told.flatMap(event => event.newlyAddedIds).sort()).toEqual(ids.slice(0, 2).sort())

    await inbox.waitForDatabase()
    expect(await inbox.update()).toMatchObject({ changeCount: 4 })
    // The retry goes through all four changes, yet announces just the two messages that were lost
    // with the second page.
    expect(announced.flatMap(event => event.newlyAddedIds).sort()).toEqual(ids.slice(2).sort())
  },
)

test('a page that is larger than one write is stored and announced whole', async () => {
  const inbox = await openLiveInbox('gmail')
  const { mailbox, accountId } = inbox
  const messages = Array.from({ length: 201 }, () => mailbox.deliver({ attachments: [] }))
  const ids = messages.map(({ id }) => id)
  // Puts all 201 messages into a single answer, whatever page size the mailbox would use.
  inbox.answerChanges(
    changesPage(messages.map(message => ({ type: 'added', email: emailRecord(message, mailbox, false) }))),
  )
  const announced = inbox.record('newEmails')

  expect(await inbox.update()).toMatchObject({ changeCount: 201 })
  expect(inbox.storedIds(accountId, 'INBOX')).toEqual(expect.arrayContaining(ids))
  // An array pattern must also match in length, so this demands exactly one event.
  expect(announced).toMatchObject([{ newlyAddedIds: ids }])
})

test('announced mail shows what later pages did to it, so that storing it again undoes nothing', async () => {
  const inbox = await openLiveInbox('gmail')
  const { mailbox, storage } = inbox
  const announced = inbox.record('newEmails')
  const messages = [1, 2, 3, 4].map(() => mailbox.deliver())
  const [deleted, labelled = '', archived = '', restored = ''] = messages.map(({ id }) => id)
  // These records are made before any later change, so what the second page does can reach the
  // announcement only through the cycle itself.
  const added = messages.map(message => ({ type: 'added', email: emailRecord(message, mailbox, false) }))
  const patch = {
    is_read: true,
    subject: 'Changed',
    added_folder_ids: ['Work'],
    removed_folder_ids: ['INBOX'],
  }
  // The first page adds four messages. The second deletes one, patches one and archives one. The
  // fourth is both added again and deleted there, and is expected to survive although its deletion
  // is listed last.
  inbox.answerChanges(
    changesPage(added, { page_token: 'next' }),
    changesPage([
      { type: 'deleted', email_id: deleted },
      { type: 'updated', email_id: labelled, updates: patch },
      { type: 'updated', email_id: archived, updates: { removed_folder_ids: ['INBOX', 'UNREAD'] } },
      ...added.slice(3),
      { type: 'deleted', email_id: restored },
    ]),
  )
  await inbox.update()

  const [{ emails = [], newlyAddedIds, byFolder } = {}] = announced
  expect(newlyAddedIds).toEqual([labelled, archived, restored])
  // The second page took the labelled and the archived message out of the inbox, which leaves one
  // to count there.
  expect(byFolder?.INBOX).toEqual([restored])
  // The sender is still there, so the patch was merged into the message and did not replace it.
  expect(emails[0]).toMatchObject({ unread: false, subject: 'Changed', from: expect.stringContaining('@') })
  for (const email of emails) {
    const stored = await storage.getFoldersForEmail(email.id)
    // If the folders of an announced message differed from the stored ones, storing it again would
    // file it differently. Their order does not matter, hence the sorting.
    expect(computeEmailFolders(email).toSorted()).toEqual(stored.toSorted())
  }
})

test('rows without a folder, odd dates and unknown changes end the cycle normally', async () => {
  const inbox = await openLiveInbox('gmail')
  const start = inbox.progress.historyId
  const announced = inbox.record('newEmails')
  inbox.answerChanges(
    changesPage([
      { type: 'added', email: { id: 'homeless' } },
      { type: 'added', email: { id: 'undated', labelIds: ['INBOX'], date: 'some day' } },
      { type: 'added', email: { subject: 'No id' } },
      { type: 'updated', email_id: 'unknown', updates: { unread: true } },
      { type: 'deleted', email_id: 'unknown' },
      { type: 'exploded', email_id: 'undated' },
    ]),
  )

  // Six rows arrive and four are counted; the odd ones must not fail the cycle.
  expect(await inbox.update()).toEqual({ ok: true, kind: 'incremental', changeCount: 4 })
  expect(announced).toMatchObject([{ emails: [{ id: 'undated' }], newlyAddedIds: ['undated'] }])
  expect(await inbox.storage.getEmail('homeless')).toBeFalsy()
  expect(inbox.progress).toMatchObject({ historyId: start, totalIncrementalSyncs: 1 })
})

test('snoozed IMAP mail that another program has deleted does not return', async () => {
  switchSnooze(true)
  const { manager, storage, accountId, connectOtherClient, query } = await openImapSync()
  const other = await connectOtherClient()
  await other.append('INBOX', plainMessage('Tea'))
  await manager.updateFolder(accountId, 'INBOX')
  const [threadId] = query('SELECT thread_id FROM emails')
  const times = { snoozedAt: null, snoozedUntil: '2031-01-02T08:00:00Z', resurfacedAt: null }
  const snooze = { ...times, accountId, threadId: String(threadId), version: null, effectiveSortAt: null }
  // The snooze is written straight to the database and then applied, without any event from a
  // server.
  await storage.upsertThreadSnooze({ ...snooze, state: 'snoozed' })
  await storage.reapplySnoozeHides(accountId, 'INBOX')
  const update = () => manager.updateFolder(accountId, 'INBOX', { bypassThrottle: true })
  await update()
  // The message is still on the server here, so a cycle must keep its row although the snooze
  // hides it. This makes the empty result at the end meaningful.
  expect(query('SELECT id FROM emails')).toHaveLength(1)

  // IMAP deletes messages only in the mailbox that is currently open.
  await other.mailboxOpen('INBOX')
  await other.messageDelete('1')
  await update()
  expect(query('SELECT id FROM emails')).toEqual([])
})

test.each(['gmail', 'outlook'] as const)('%s: snooze events that come twice act once', async provider => {
  switchSnooze(true)
  const inbox = await openLiveInbox(provider)
  const resurfaced = inbox.record('snoozeResurfaced')
  const { id, threadId } = inbox.mailbox.deliver()
  await inbox.update()
  // Sends the same event with the same version two times and returns the ids that the inbox then
  // lists. Snooze events do not add to the change count, so both cycles report 0.
  const applyTwice = async (type: string, version: number) => {
    const page = changesPage([{ type, version, thread_id: threadId, snoozed_until: '2031-01-02T08:00:00Z' }])
    for (const answer of [page, page]) {
      inbox.manager.markFolderDueNow(inbox.accountId, 'inbox')
      inbox.answerChanges(answer)
      expect(await inbox.update()).toEqual({ ok: true, kind: 'incremental', changeCount: 0 })
    }
    return inbox.storedIds(inbox.accountId, inbox.inboxId)
  }

  expect(await applyTwice('snooze_removed_from_inbox', 1)).not.toContain(id)
  expect(await applyTwice('snooze_resurfaced', 2)).toContain(id)
  // One event for two identical answers: the second was recognized as already applied.
  expect(resurfaced).toMatchObject([{ threadIds: [threadId] }])
})

test('mail that arrives below the oldest synced date lets its folder load more again', async () => {
  const { mailbox, storage, accountId, inboxId, update } = await openLiveInbox('gmail')
  const hasMoreAfter = async (date: number) => {
    mailbox.deliver({ date })
    await update()
    return (await storage.getFolderCursor(accountId, inboxId))?.hasMore
  }
  expect(await hasMoreAfter(Date.now())).toBe(false)
  // The first of January 2001 lies before the mail synced so far, so there may be more between the
  // two. The message dated now left `hasMore` false.
  expect(await hasMoreAfter(Date.UTC(2001, 0))).toBe(true)
})

test('an IMAP cycle moves the cursor of its folder alone', async () => {
  const inbox = await openLiveInbox('imap')
  const { mailbox, accountId, inboxId, progress } = inbox
  const archiveId = mailbox.folderId('archive')
  // Gives the archive a cursor of its own, which the inbox cycle must then leave alone.
  await inbox.update({}, archiveId)
  const before = { ...progress.imapFolderCursors }
  const [leaving = ''] = inbox.storedIds(accountId, inboxId)
  // The move changes both folders on the server, but only the inbox is updated afterwards.
  mailbox.update(String(leaving), { folderIds: [archiveId] })

  expect(await inbox.update()).toMatchObject({ changeCount: 1 })
  expect(await inbox.storage.getEmail(String(leaving))).toBeFalsy()
  // Reads backwards: the new cursor may be neither the old one nor undefined, so it has to exist
  // and to have moved.
  expect([before[inboxId], undefined]).not.toContain(progress.imapFolderCursors?.[inboxId])
  expect(progress).toMatchObject({ historyId: null, imapFolderCursors: { [archiveId]: before[archiveId] } })
  expect(inbox.backend.requests.to(CHANGES_ROUTE)).toEqual([])
})

test('what was written here in the draft of another program outlives that draft on its IMAP server', async () => {
  const { mailbox, accountId, storage, update } = await openLiveInbox('imap')
  const draftsId = mailbox.folderId('drafts')
  const ids = [1, 2].map(() => mailbox.deliver({ folderIds: [draftsId] }).id)
  const [edited = '', untouched = ''] = ids
  await update({}, draftsId)
  // Only one of the two drafts gets local text, while both vanish from the server. The other shows
  // that a draft without such text is dropped.
  await storage.setPendingDraft(edited, accountId, { body: 'Mine' })
  for (const id of ids) mailbox.remove(id)

  await update({}, draftsId)
  expect(await storage.getPendingDraft(edited)).toMatchObject({ payload: { body: 'Mine' } })
  expect(await storage.getFoldersForEmail(edited)).toEqual([draftsId])
  expect(await storage.getEmail(untouched)).toBeFalsy()
})

test('a page that was on its way does not bring back a draft that has been sent since', async () => {
  const { mailbox, manager, storage, update } = await openLiveInbox('gmail')
  const draft = mailbox.deliver({ folderIds: ['DRAFT'] })
  const restored = mailbox.deliver()
  // Both messages are noted as just deleted here but still exist on the server, so the next page
  // brings both. Only the one that is a draft must stay away.
  for (const { id } of [draft, restored]) await manager.context.cache.removeDraft(id)

  await update()
  expect(await storage.getEmail(draft.id)).toBeFalsy()
  expect(await storage.getEmail(restored.id)).toBeTruthy()
})

test('new mail is announced for the inbox also when the page of a label has brought it first', async () => {
  const { mailbox, record, update } = await openLiveInbox('gmail')
  mailbox.addFolder({ id: 'Label_1', name: 'Work', wellKnownName: null, parentId: null })
  const announced = record('newEmails')
  const ids: string[] = []
  // The first round loads the label for the first time and the second refreshes it. Each time the
  // label's page stores the message before the inbox cycle sees it.
  for (const kind of ['initial', 'refresh']) {
    ids.push(mailbox.deliver({ folderIds: ['INBOX', 'Label_1'] }).id)
    expect(await update({ force: true }, 'Label_1')).toMatchObject({ kind })
    await update()
  }
  // A further cycle without new mail would reveal an announcement that is repeated.
  await update()
  const ofInbox = announced.filter(({ byFolder }) => byFolder.INBOX)
  expect(ofInbox.flatMap(({ newlyAddedIds }) => newlyAddedIds)).toEqual(ids)
})
