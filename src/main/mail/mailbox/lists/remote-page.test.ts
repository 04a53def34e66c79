/*
 * Checks what a page from listFromRemote leaves behind: stored rows, cursors, snoozes and the
 * answer to the caller. Mail is put on a test server, a page is pulled, and the result is read
 * back through listWindowRead or straight from the database. The cursor tests need a folder with
 * known contents, which openWithSpam prepares. Other tests change the account or the server
 * between the request and its answer, so the order of their steps matters.
 */
import { expect, test } from 'vitest'
import { isMessageGone, markMessageGone } from '#main/mail-api/gates/message-gone-gate.ts'
import { folderOf, idsOf, openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { LIST_ROUTE } from '#tests/support/mailbox/open-sync.ts'
import { _emit } from '../../sync/sync-events.ts'
import { listFromRemote } from './remote-page.ts'
import { listWindowRead } from './window-read.ts'

/**
 * One table for each list that keeps a cursor: all, unread and flagged.
 */
const CURSOR_TABLES = ['folder_cursors', 'unread_folder_cursors', 'flagged_folder_cursors']

/** Puts three unread, flagged messages into Gmail's spam, newest first. */
const openWithSpam = async () => {
  const world = await openQuietMailbox()
  const server = world.mail.of('gmail')
  for (const { id } of server.messages) server.remove(id)
  const folder = folderOf(world.mailbox, server.accountId, 'spam')
  // The dates are 3, 2 and 1 January 2025. With a limit of 2, the first page ends at 2 January and
  // leaves one message for the next.
  const dates = [3, 2, 1].map(day => Date.UTC(2025, 0, day))
  // Being unread and starred, the messages match each combination of filters, so the pages hold
  // the same mail in each case.
  const messages = dates.map(date => server.deliver({ folderIds: [folder.folderId], date, starred: true }))
  return { ...world, folder, dates, messages }
}

test.each([
  [{}, 'folder_cursors'],
  [{ filterUnread: true }, 'unread_folder_cursors'],
  [{ filterFlagged: true }, 'flagged_folder_cursors'],
  [{ filterUnread: true, filterFlagged: true }, null],
])('pages with %o move the cursor in %s and no other', async (filters, moved) => {
  const { mailbox, folder, dates, messages, query, pushed } = await openWithSpam()
  // Leaves out rows with neither a date nor more mail, so a cursor row that merely exists does not
  // count as moved.
  const readCursors = () =>
    CURSOR_TABLES.flatMap(table =>
      query(
        `SELECT '${table} ' || synced_oldest_date_ts || ' ' || has_more FROM ${table}
        WHERE folder_id = ? AND (synced_oldest_date_ts OR has_more)`,
        folder.folderId,
      ),
    )
  const request = { ...folder, ...filters, limit: 2 }

  const first = await listFromRemote(mailbox, request)
  // After two of three messages the moved cursor stands at 2 January with 1 for more mail. The
  // second page takes it to 1 January and 0. With both filters no cursor moves, since such a page
  // has gaps for each list.
  expect(readCursors()).toEqual(moved ? [`${moved} ${dates[1]} 1`] : [])
  await listFromRemote(mailbox, { ...request, pageToken: first.pageToken ?? '' })
  expect(readCursors()).toEqual(moved ? [`${moved} ${dates[2]} 0`] : [])
  // Read without filters: the messages are cached whichever list the pages were for, even when no
  // cursor has moved.
  const window = await listWindowRead(mailbox, { ...folder, op: 'reload' })
  expect(idsOf(window)).toEqual(idsOf({ emails: messages }))
  expect(pushed('onEmailsUpdated')).toContainEqual(folder)
})

test('a further page that has become empty ends the list', async () => {
  const { mailbox, mail, folder, messages } = await openWithSpam()
  const { pageToken } = await listFromRemote(mailbox, { ...folder, limit: 2 })
  // The token was given while a third message was left. Removing it makes the next page empty, and
  // storePage must still record that nothing more follows.
  mail.of('gmail').remove(messages[2]?.id ?? '')
  await listFromRemote(mailbox, { ...folder, pageToken: pageToken ?? '' })
  expect((await listWindowRead(mailbox, { ...folder, op: 'reload' })).hasMoreBelow).toBe(false)
})

test('a message that was not found can be read again once a page lists it', async () => {
  const { mailbox, folder, messages } = await openWithSpam()
  const emailId = messages[0]?.id ?? expect.fail()
  // Marks the message as not found, as a failed read would. Its appearance in a page proves that
  // it exists, so storing the page clears the mark.
  markMessageGone(folder.accountId, emailId)
  await listFromRemote(mailbox, folder)
  expect(isMessageGone(folder.accountId, emailId)).toBe(false)
})

test.each(['a new sign-in', "the account's removal"])(
  'an answer that arrives after %s writes nothing',
  async end => {
    const world = await openWithSpam()
    const { mailbox, folder, backend, query } = world
    const release = Promise.withResolvers<void>()
    const asked = backend.requests.to(LIST_ROUTE).length
    backend.faults.plan(LIST_ROUTE, { heldUntil: release.promise }, 9)
    const page = listFromRemote(mailbox, { ...folder, limit: 2 })
    // Waits until the request has reached the server. Otherwise the account could end before
    // anything was asked, and no late answer would be tested.
    await backend.requests.waitFor(LIST_ROUTE, asked + 1)

    if (end === 'a new sign-in') await world.service.close().then(() => world.open())
    else await mailbox.cache?.removeAccountData(folder.accountId)
    // The answer is let go after the account has ended. The lease that listFromRemote took before
    // asking is no longer current by then, so it skips storePage and returns an empty page.
    release.resolve()
    expect(await page).toMatchObject({ emails: [], hasMore: false, pageToken: null })
    for (const table of ['email_folders', 'folder_cursors'])
      expect(query(`SELECT count(*) FROM ${table} WHERE folder_id = ?`, folder.folderId)).toEqual([0])
  },
)

test('a page of the inbox keeps a snoozed conversation out; a resurfaced one stays on top, also through new mail', async () => {
  const { mailbox, mail, stores } = await openQuietMailbox()
  const { storage, syncManager } = stores()
  const server = mail.of('gmail')
  const inbox = folderOf(mailbox, server.accountId, 'inbox')
  // By its own date of 2020 the resurfaced message would be far down the list. Only its pin can
  // bring it to the top.
  const [hidden, resurfaced] = [server.deliver(), server.deliver({ date: Date.UTC(2020, 0, 1) })]
  // A minute ahead of now, so the pin sorts above mail that arrives during the test.
  const pin = Date.now() + 60_000
  for (const { threadId } of [hidden, resurfaced]) {
    const isBack = threadId === resurfaced.threadId
    await storage.upsertThreadSnooze({
      accountId: inbox.accountId,
      threadId,
      state: isBack ? 'resurfaced' : 'snoozed',
      effectiveSortAt: isBack ? new Date(pin).toISOString() : null,
      snoozedAt: '2026-03-01T08:00:00.000Z',
      snoozedUntil: '2099-01-01T08:00:00.000Z',
      version: 1,
      resurfacedAt: null,
    })
  }
  const readInbox = async () => idsOf(await listWindowRead(mailbox, { ...inbox, op: 'reload' }))

  const page = await listFromRemote(mailbox, inbox)
  expect(idsOf(page)).not.toContain(hidden.id)
  // The conversation must also be gone from the thread data, not just from the rows.
  expect(page.threads).not.toHaveProperty([hidden.threadId])
  expect(page.emails.find(({ id }) => id === resurfaced.id)?.listSortTs).toBe(pin)
  expect(await readInbox()).not.toContain(hidden.id)
  expect((await readInbox())[0]).toBe(resurfaced.id)

  // The reply is a copy under another id, so it belongs to the resurfaced conversation.
  const emails = page.emails
    .filter(({ id }) => id === resurfaced.id)
    .map(email => ({ ...email, id: 'reply' }))
  _emit(syncManager.context, 'newEmails', {
    accountId: inbox.accountId,
    emails,
    byFolder: {},
    newlyAddedIds: [],
  })
  // Compared without regard to order, because both rows carry the same pinned time.
  expect((await readInbox()).slice(0, 2).toSorted()).toEqual([resurfaced.id, 'reply'].toSorted())
})

test('the attachment filter follows the cache, and an unknown Outlook folder asks no server', async () => {
  const { mailbox, mail, query } = await openQuietMailbox(80)
  const inbox = folderOf(mailbox, mail.of('outlook').accountId, 'inbox')
  const page = await listFromRemote(mailbox, { ...inbox, limit: 100, filterAttachments: true })
  // Queried after the page was stored, because the filter goes by the cached flag and not by what
  // the server's list says.
  const expected = query('SELECT id FROM emails WHERE has_attachments AND account_id = ?', inbox.accountId)
  // Without this, a mailbox with no attachments would let the comparison pass on two empty lists.
  expect(expected).not.toEqual([])
  expect(idsOf(page).toSorted()).toEqual(expected.toSorted())
  // The folder id is resolved before listEmails is called, so the error comes without a request.
  await expect(listFromRemote(mailbox, { ...inbox, folderId: 'nowhere' })).rejects.toThrow(
    'listFromRemote: unresolved Outlook folder_id nowhere for',
  )
})
