/*
 * Checks the reads of conversations and folders against a store that is opened anew before each
 * test. The tests store mail, queue changes that have not been applied, and compare what the reads
 * return. The queue is attached to the store as an overlay, so a waiting change shows in a read
 * although the stored rows stay as they were. Time comes from a clock that the tests set, which
 * decides what counts as future or late mail.
 */
import { beforeEach, expect, test } from 'vitest'
import type { OpType } from '#shared/types/op-kinds.ts'
import { change, type OpenedQueue, openOpQueue } from '#tests/support/queue/open-op-queue.ts'

let opened: OpenedQueue

beforeEach(() => {
  opened = openOpQueue()
  opened.mail.setOpQueueOverlay(opened.queue)
  // Months count from 0, so this is 1 February 2026: mail dated on a day of January lies in the
  // past.
  opened.clock.now = Date.UTC(2026, 1, 1)
})

/**
 * A `day` beyond 31 runs on into later months: 300 gives 27 October 2026. `more` is spread last,
 * so it can replace the account and the date.
 */
const put = (id: string, day: number, more: object = {}, folders: readonly string[] = ['INBOX']) =>
  opened.mail.setEmail(
    { id, accountId: 'a', threadId: 't', date: new Date(Date.UTC(2026, 0, day)).toISOString(), ...more },
    folders,
  )

const membersOf = (options: object = {}) =>
  opened.mail.getEmailsForThread('a', 't', options).map(({ id }) => id)

/**
 * The empty id is dropped before the query. The result is undefined, not 0, when the conversation
 * has nothing to show.
 */
const countOf = (options: object = {}) =>
  opened.mail.getThreadCounts('a', ['t', ''], options).get('t')?.messageCount

test('a conversation shows and counts the messages outside trash and spam', () => {
  opened.insert('folder_kinds', { account_id: 'a', folder_id: 'Trash', is_trash: 1 })
  opened.insert('folder_kinds', { account_id: 'a', folder_id: 'Spam', is_spam: 1 })
  put('m1', 1, { textBody: 'oil', unread: true })
  // One shown place is enough, so the copy in the trash does not hide this message.
  put('both', 2, {}, ['INBOX', 'Trash'])
  put('trash', 3, { isDraft: true }, ['Trash'])
  put('spam', 4, { hasAttachments: true }, ['Spam'])
  // A message without any folder row counts as shown.
  put('nowhere', 5, {}, [])
  put('sending', 6)
  // Stays out of all four views below, because mail that is being sent is suppressed whatever the
  // options are.
  opened.mail.markEmailSending('sending', 'now')
  const views: readonly (readonly [object, readonly string[]])[] = [
    [{}, ['nowhere', 'both', 'm1']],
    [{ includeTrash: true }, ['nowhere', 'trash', 'both', 'm1']],
    [{ includeSpam: true }, ['nowhere', 'spam', 'both', 'm1']],
    [{ includeTrash: true, includeSpam: true }, ['nowhere', 'spam', 'trash', 'both', 'm1']],
  ]
  for (const [options, expected] of views) {
    // The options are part of the compared value, so that a failure tells which view it was.
    expect([options, membersOf(options), countOf(options)]).toEqual([options, expected, expected.length])
  }
  // The draft in the trash now counts, while the attachment in spam stays out. Of the four members
  // only `m1` is unread.
  expect(opened.mail.getThreadCounts('a', ['t'], { includeTrash: true }).get('t')).toMatchObject({
    unreadCount: 1,
    hasDraft: true,
    hasAttachments: false,
  })
  // The newest is `nowhere`: its empty folder list is read as null, and so `folders` is undefined.
  const [newest, , oldest] = opened.mail.getEmailsForThread('a', 't')
  expect([newest?.folders, oldest?.folders, oldest?.textBody]).toEqual([undefined, ['INBOX'], 'oil'])
  expect(opened.mail.getEmailsForThread('a', 't', { includeBodies: false })[2]).not.toHaveProperty('textBody')

  // The waiting deletion hides `m1` only if the view names the folder from which the conversation
  // is opened. Without `viewFolderId` all three messages remain.
  opened.queue.enqueue(
    change('delete-soft', { folderWellKnownName: null }, { emailId: 'm1', sourceFolder: 'INBOX' }),
  )
  expect([membersOf(), membersOf({ viewFolderId: 'INBOX' }), countOf({ viewFolderId: 'INBOX' })]).toEqual([
    ['nowhere', 'both', 'm1'],
    ['nowhere', 'both'],
    2,
  ])
  expect(opened.mail.getThreadCounts('a', ['']).size).toBe(0)
})

test('the trash shows what was deleted elsewhere, but no discarded draft', () => {
  put('deleted', 1)
  put('discarded', 2, { isDraft: true }, ['Drafts'])
  put('gone', 3, {}, ['Trash'])
  const wait = (opType: OpType, emailId: string, sourceFolder: string) =>
    opened.queue.enqueue(change(opType, {}, { emailId, sourceFolder }))
  wait('delete-soft', 'deleted', 'INBOX')
  wait('delete-server-draft', 'discarded', 'Drafts')
  wait('delete-permanent', 'gone', 'Trash')
  // `includeTrash` together with a `viewFolderId` makes this a view from the trash, where a soft
  // deletion from another folder counts as arrived.
  const trash = { includeTrash: true, includeSpam: true, viewFolderId: 'Trash' }
  expect([membersOf(trash), countOf(trash)]).toEqual([['deleted'], 1])
})

test('lists the members for a fetch, an undo and a change on the server', () => {
  put('imap:v2:1', 1)
  put('imap:v2:2', 2, { textBody: 'oil' }, ['Work', 'INBOX'])
  put('imap:v2:3', 3, {}, ['Work'])
  put('local', 4, { isDraft: true })
  put('unsaved', 5)
  opened.mail.setPendingDraft('unsaved', 'a', {})
  opened.mail.setEmailDraftState('imap:v2:1', 'sending')
  const { mail } = opened
  // `imap:v2:1` is missing for its draft state and `unsaved` for its pending draft. `local` stays,
  // since being a draft alone does not exclude it here.
  expect(mail.listThreadMemberIds('a', 't')).toEqual(['local', 'imap:v2:3', 'imap:v2:2'])
  expect(mail.listThreadMemberIds('a', 't', { bodilessOnly: true, limit: 1 })).toEqual(['local'])
  // Here the draft flag decides: `local` drops out, while the pending and the sending message
  // stay.
  expect(mail.listThreadMembersInFolder('a', 't', 'INBOX')).toEqual(['unsaved', 'imap:v2:2', 'imap:v2:1'])
  // The account id has neither the Gmail nor the Outlook prefix, so ids without the server's form,
  // such as `unsaved`, are left out.
  expect(mail.listThreadActionMemberIds('a', 't', 'INBOX')).toEqual(['imap:v2:2', 'imap:v2:1'])
  expect(mail.listFolderIdsForEmails('a', ['imap:v2:2', 'gone'])).toEqual(
    new Map([['imap:v2:2', ['INBOX', 'Work']]]),
  )

  // Adds 400 messages to the two that qualify, which makes 402. A change must reach them all,
  // while the list for a fetch stops at its default of 100.
  for (let day = 10; day < 410; day++) put(`imap:v2:${day}`, day)
  expect(mail.listThreadActionMemberIds('a', 't', 'INBOX')).toHaveLength(402)
  expect(mail.listThreadMemberIds('a', 't')).toHaveLength(100)
})

test('a change on an IMAP server leaves out later mail, but not mail dated by a fast clock', () => {
  const start = opened.clock.now
  const receive = (id: string, atMs: number, datedMs: number) => {
    // The clock must move before the message is stored, because the time of caching is compared
    // with the time of the click.
    opened.clock.now = start + atMs
    put(id, 1, { unread: true, date: new Date(start + datedMs).toISOString() })
  }
  receive('imap:v2:1', 0, 4000)
  const clickedAt = start + 2000
  receive('imap:v2:2', 3000, 3000)
  receive('imap:v2:3', 3000, 60_000)
  receive('imap:v2:4', 3000, 86_400_000)
  opened.clock.now = start + 9000
  const members = opened.mail.listThreadActionMemberIds('a', 't', 'INBOX', undefined, clickedAt)
  // The first was cached at 0 s, before the click at 2 s, so its date of 4 s does not matter. The
  // second and third were cached at 3 s and have later dates within the allowed lead. The fourth
  // is dated a day ahead, beyond that lead, and counts as seen.
  expect(members).toEqual(['imap:v2:4', 'imap:v2:1'])
})

test('a change on an IMAP server includes mail that has come back unread from a snooze', () => {
  put('imap:v2:1', 1, { unread: true })
  // Moves only the place in the list to 1 February. The message's own date stays 1 January, before
  // `seenUpTo`, and keeps it included although it was cached later.
  opened.store.connection.exec(`UPDATE email_folders SET date_ts = ${opened.clock.now}`)
  const seenUpTo = Date.UTC(2026, 0, 1) + 60_000
  const members = opened.mail.listThreadActionMemberIds('a', 't', 'INBOX', undefined, seenUpTo)
  expect(members).toEqual(['imap:v2:1'])
})

test('a refresh starts at the newest mail that the server has listed', () => {
  const anchor = (account = 'a') => opened.mail.getNewestSyncAnchorDate(account, 'INBOX')
  expect(anchor()).toBeNull()
  put('m1', 5)
  const fetched = anchor()
  // This and the next three messages are all newer than `m1`, so the anchor would move if one of
  // them counted.
  put('0f8fad5b-d9cb-469f-a165-70867728950e', 8)
  put('draft', 9)
  opened.mail.setEmailDraftState('draft', 'editing')
  put('unsaved', 9)
  opened.mail.setPendingDraft('unsaved', 'a', {})
  put('future', 300)
  expect(anchor()).toBe(fetched)
  const imap = 'imap-ada@post.example'
  put('imap:v2:1', 6, { accountId: imap })
  // Newer than the other message, but an IMAP account accepts only ids with the prefix of server
  // references.
  put('<sent@post.example>', 7, { accountId: imap })
  expect(anchor(imap)).toBe(opened.mail.getEmail('imap:v2:1')?.date)

  // A conversation that has come back is above newer mail.
  opened.store.connection.exec(
    `UPDATE email_folders SET date_ts = ${Date.UTC(2026, 0, 20)} WHERE email_id = 'm1'`,
  )
  // `m1` is now listed at 20 January but dated the 5th. The search must go on past it, down to
  // places no later than the 5th, to find `m2` on the 6th.
  put('m2', 6)
  expect(anchor()).toBe(opened.mail.getEmail('m2')?.date)
  // Unsent mail counts in this read, so the draft of the 9th wins once `future` is excluded.
  expect(opened.mail.getNewestCachedEmailDate('a', 'INBOX', { excludeIds: ['future'] })).toBe(
    opened.mail.getEmail('draft')?.date,
  )
})

test('returns the date range of a folder, and the mail after a date', () => {
  const { mail } = opened
  expect(mail.getDateRange('a', 'INBOX')).toEqual({ newest: null, oldest: null, count: 0 })
  for (const day of [1, 2, 3, 4]) put(`m${day}`, day, { providerCategory: day % 2 ? 'news' : '' })
  const dateOf = (id: string) => mail.getEmail(id)?.date ?? ''
  expect(mail.getDateRange('a', 'INBOX')).toEqual({ newest: dateOf('m4'), oldest: dateOf('m1'), count: 4 })
  const after = (options: object) => {
    const { emails, hasMore } = mail.getEmailsForFolderAfter('a', 'INBOX', options)
    return [emails.map(({ id }) => id).join(' '), hasMore]
  }
  // The date itself is included, so `excludeId` is needed to continue after `m3`. One row more
  // than the limit is read, and that row, `m1`, sets `hasMore`.
  expect(after({ beforeDate: dateOf('m3'), excludeId: 'm3', limit: 1 })).toEqual(['m2', true])
  expect(after({ beforeDate: dateOf('m3') })).toEqual(['m3 m2 m1', false])
  expect(after({ categoryRaw: 'news' })).toEqual(['m3 m1', false])
  opened.queue.enqueue(change('archive', {}, { emailId: 'm3', sourceFolder: 'INBOX' }))
  // The waiting archive removes `m3` before the limit applies, so three rows fill the page and no
  // fourth is left.
  expect(after({ limit: 3 })).toEqual(['m4 m2 m1', false])
  // Ids are returned as they were asked for, duplicates included.
  expect(mail.checkEmailIdsOverlap('a', 'INBOX', ['m9', 'm2', 'm2'])).toEqual({
    hasOverlap: true,
    overlappingIds: ['m2', 'm2'],
  })
  expect(mail.checkEmailIdsOverlap('a', 'Work', ['m2'])).toEqual({ hasOverlap: false, overlappingIds: [] })
})

test('two accounts with the same mail have separate folders, changes and snoozes', () => {
  const { mail, queue } = opened
  opened.insert('folder_kinds', { account_id: 'b', folder_id: 'Trash', is_trash: 1 })
  put('m1', 1, { unread: true, subject: 'lamp' }, ['INBOX'])
  put('m2', 2, { unread: true, subject: 'lamp' }, ['INBOX'])
  // Stores the same ids again for the second account, which must not change the folders that the
  // first one sees.
  put('m1', 1, { accountId: 'b', unread: true, subject: 'lamp' }, ['Trash'])
  put('m2', 2, { accountId: 'b', unread: true, subject: 'lamp' }, ['Label'])
  queue.enqueue(change('mark-read', { isRead: true }, { emailId: 'm1' }))
  queue.enqueue(change('archive', {}, { accountId: 'b', emailId: 'm2', sourceFolder: 'Label' }))
  const snooze = { snoozedUntil: 'x', snoozedAt: null, version: 1, resurfacedAt: null, effectiveSortAt: null }
  mail.upsertThreadSnooze({ accountId: 'b', threadId: 't', state: 'snoozed', ...snooze })

  const seenBy = (accountId: string) => {
    const show = (emails: ReturnType<typeof mail.getEmailsForThread>) =>
      emails.map(({ id, unread, folders }) => `${id} ${unread ? 'unread' : 'read'} ${folders?.join(' ')}`)
    return {
      conversation: show(mail.getEmailsForThread(accountId, 't')),
      found: show(mail.searchEmails('lamp', { accountId }).map(({ email }) => email)),
      unread: mail.getThreadCounts(accountId, ['t']).get('t')?.unreadCount,
      total: ['INBOX', 'Label'].map(folder => mail.getEmailsForFolder(accountId, folder).total),
      merged: mail.getAggregateEmails([
        { accountId, folderId: 'INBOX' },
        { accountId, folderId: 'Label' },
      ]).length,
      isSnoozed: mail.isSnoozedByEmail(accountId, 'm1'),
    }
  }
  expect(seenBy('a')).toEqual({
    conversation: ['m2 unread INBOX', 'm1 read INBOX'],
    found: ['m2 unread INBOX', 'm1 read INBOX'],
    unread: 1,
    total: [2, 0],
    merged: 2,
    isSnoozed: false,
  })
  // `m1` is in this account's trash, so the search finds it but the conversation omits it. The
  // waiting archive empties the `Label` list, yet `m2` stays in the conversation, which is read
  // without a view folder.
  expect(seenBy('b')).toEqual({
    conversation: ['m2 unread Label'],
    found: ['m2 unread Label', 'm1 unread Trash'],
    unread: 1,
    total: [0, 0],
    merged: 0,
    isSnoozed: true,
  })
})
