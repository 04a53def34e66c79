/*
 * Tests how a patch changes a stored message, whether it comes from the server through
 * `patchEmail` or from the user through `patchEmailMeta`. Each test gets a new store, puts
 * messages into it, patches them and reads the result back. Since one patch can touch the row, its
 * extras, the folders, the unread counts and the search index, the tests check that these still
 * agree afterwards.
 */
import { beforeEach, expect, test } from 'vitest'
import { type OpenedStore, openStore, queuedChange } from '#tests/support/open-mail-store.ts'

let opened: OpenedStore

beforeEach(() => {
  opened = openStore()
})

/**
 * `more` comes last, so a test can override any default. Two defaults matter below: only Gmail
 * mail gets the synthetic archive, and the shared thread 't' puts all messages of a test in one
 * conversation.
 */
const put = (id: string, more: object = {}, folders: readonly string[] = ['INBOX']) =>
  opened.mail.setEmail(
    { id, accountId: 'a', threadId: 't', platform: 'gmail', subject: 'oil', ...more },
    folders,
  )

/**
 * Sorted by character code, so capitals come before the underscores of the archive's id. Expected
 * lists must follow this order.
 */
const foldersOf = (id: string) => opened.mail.getFoldersForEmail(id).toSorted()

const found = (word: string) => opened.values('SELECT email_id FROM email_fts WHERE email_fts MATCH ?', word)

test("takes the server's field names, and keeps fields without a column", () => {
  put('m1', { unread: true, providerCategory: 'news', labels: ['A'] })
  // The patch mixes four cases. Known names go to their columns, while an empty category is
  // ignored and leaves 'news'. `is_flagged` is dropped. `threadId` has no column under that
  // spelling, so it lands in the extras and the message stays in thread 't'. The last key can only
  // become a JSON key, since column names come from a fixed map.
  const patch = {
    is_read: true,
    is_starred: 1,
    subject: 'lamp',
    to: ['eve@post.example'],
    date: Date.UTC(2026, 0, 1),
    provider_category: '',
    unifiedCategory: 'fyi',
    is_flagged: true,
    threadId: 'other',
    "x'; DROP TABLE emails; --": null,
  }
  opened.mail.patchEmail('m1', patch)
  expect(opened.mail.getEmail('m1')).toMatchObject({
    unread: false,
    isStarred: true,
    subject: 'lamp',
    to: ['eve@post.example'],
    date: '2026-01-01T00:00:00.000Z',
    providerCategory: 'news',
    unifiedCategory: 'fyi',
    threadId: 't',
    labels: ['A'],
  })
  expect(JSON.parse(`${opened.values('SELECT extras_json FROM emails')[0]}`)).toEqual({
    labels: ['A'],
    to: ['eve@post.example'],
    threadId: 'other',
    "x'; DROP TABLE emails; --": null,
  })
  expect([found('oil'), found('lamp'), found('eve')]).toEqual([[], ['m1'], ['m1']])
  // Both names stand for the column `unread`, and the later one counts: null gives 0 for `unread`,
  // then 1 for `is_read`, so the message ends up unread.
  opened.mail.patchEmail('m1', { unread: null, is_read: null })
  expect(opened.mail.getEmail('m1')?.unread).toBe(true)
  // Extras that cannot be parsed must not block later patches.
  opened.store.connection.exec(`UPDATE emails SET extras_json = '{"la'`)
  opened.mail.patchEmail('m1', { labels: ['B'] })
  expect(opened.mail.getEmail('m1')).toMatchObject({ labels: ['B'] })
})

/**
 * In the first case `folder_id` outweighs the added label. In the third, a label alone does not
 * place Gmail mail anywhere, so it joins the archive. In the last, neither a bare string nor an
 * empty id counts as a move.
 */
const MOVES: readonly (readonly [string, Readonly<Record<string, unknown>>, readonly string[]])[] = [
  ['moved', { folder_id: 'Work', added_folder_ids: ['Label'] }, ['Work']],
  ['labelled', { addedFolderIds: ['Label', ''] }, ['INBOX', 'Label']],
  [
    'archived',
    { removed_folder_ids: ['INBOX'], added_folder_ids: ['Label'] },
    ['Label', '__vedovud_archive'],
  ],
  ['left alone', { added_folder_ids: 'Label', folder_id: '' }, ['INBOX']],
]

test.each(MOVES)('a message that was %s is in the folders that the server names', (_, patch, expected) => {
  put('m1', { unread: true })
  put('outlook', { platform: 'outlook' })
  expect(opened.mail.countUnreadInFolder('a', 'INBOX')).toBe(1)
  opened.mail.patchEmail('m1', patch)
  opened.mail.patchEmail('outlook', patch)
  expect(foldersOf('m1')).toEqual(expected)
  expect(foldersOf('outlook')).toEqual(expected.filter(folder => folder !== '__vedovud_archive'))
  expect(opened.mail.calibrateFolderCounters('a', 'INBOX').drifted).toBe(false)
})

test("Gmail's categories and unread mark do not count as folders", () => {
  put('m1')
  opened.mail.patchEmail('m1', { added_folder_ids: ['CATEGORY_PROMOTIONS', 'UNREAD'] })
  expect(foldersOf('m1')).toEqual(['INBOX'])
})

test('a reply that returns from the trash with its conversation is a draft again', () => {
  put('m1', { isDraft: false }, ['TRASH'])
  expect(opened.mail.countDraftsInFolder('a', 'DRAFT')).toBe(0)
  // The patch does not name `is_draft`. The added DRAFT label alone sets the flag.
  opened.mail.patchEmail('m1', { removed_folder_ids: ['TRASH'], added_folder_ids: ['DRAFT'] })
  expect(opened.mail.getEmail('m1')?.isDraft).toBe(true)
  expect(opened.mail.countDraftsInFolder('a', 'DRAFT')).toBe(1)
})

test('a message with a new date moves in the lists, unless it is at the time of its return from a snooze', () => {
  const days = { old: '2026-01-01', new: '2026-01-02', returned: '2026-01-03' }
  for (const [id, date] of Object.entries(days)) put(id, { date })
  opened.mail.patchEmail('old', { date: '2026-01-05' })
  // Only folder rows that still carry the message's old date move with it. This one has another
  // time, so it stays on top; otherwise 'returned' would fall to January 4, below 'old'.
  opened.store.connection.exec(`UPDATE email_folders SET date_ts = 9e12 WHERE email_id = 'returned'`)
  opened.mail.patchEmail('returned', { date: '2026-01-04' })
  const { emails } = opened.mail.getEmailsForFolder('a', 'INBOX')
  expect(emails.map(({ id }) => id)).toEqual(['returned', 'old', 'new'])
})

test('of two accounts with the same mail, only the one whose server has reported a move changes', () => {
  put('m1')
  // The same id is stored again for account b. Folders are kept for each account, so the patch has
  // to say whose it means.
  put('m1', { accountId: 'b' })
  const foldersAfter = (accountId: string) => {
    opened.mail.patchEmail('m1', { removed_folder_ids: ['INBOX'], added_folder_ids: ['TRASH'] }, accountId)
    return ['a', 'b'].map(holder => opened.mail.getFoldersForEmails(holder, ['m1']).get('m1'))
  }
  expect(foldersAfter('a')).toEqual([['TRASH'], ['INBOX']])
  expect(foldersAfter('b')).toEqual([['TRASH'], ['TRASH']])
})

test('a snoozed conversation does not count as archived, and an undo wins over changes from the server', () => {
  put('m1')
  const snooze = { snoozedUntil: 'x', snoozedAt: null, version: 1, resurfacedAt: null, effectiveSortAt: null }
  opened.mail.upsertThreadSnooze({ accountId: 'a', threadId: 't', state: 'snoozed', ...snooze })
  opened.mail.patchEmail('m1', { removed_folder_ids: ['INBOX'] })
  expect(foldersOf('m1')).toEqual([])
  // This message is in the snoozed conversation too, but was archived before the patch, so it
  // keeps its place in the archive.
  put('archived before', {}, ['__vedovud_archive'])
  opened.mail.patchEmail('archived before', { removed_folder_ids: ['INBOX'] })
  expect(foldersOf('archived before')).toEqual(['__vedovud_archive'])
  // Queued changes with a `restoreFolderId` pin the message to that folder, even when the server
  // names only 'Work'. The pin on STARRED gives way once the server removes that label.
  opened.insert('op_queue', queuedChange('move', { restoreFolderId: 'INBOX' }, { email_id: 'm1' }))
  opened.insert('op_queue', queuedChange('not-spam', { restoreFolderId: 'STARRED' }, { email_id: 'm1' }))
  opened.mail.patchEmail('m1', { folder_id: 'Work' })
  expect(foldersOf('m1')).toEqual(['INBOX', 'STARRED', 'Work'])
  opened.mail.patchEmail('m1', { removed_folder_ids: ['STARRED'] })
  expect(foldersOf('m1')).toEqual(['INBOX', 'Work'])
})

test('changes from the server update the flags of a draft with unsaved text, but never the text', () => {
  put('m1', { isDraft: true })
  opened.mail.setPendingDraft('m1', 'a', {})
  // The subject makes this a content patch, so all of it is skipped, including the star. The next
  // patch holds only a flag and goes through.
  opened.mail.patchEmail('m1', { subject: 'lamp', is_starred: true })
  opened.mail.patchEmail('m1', { is_draft: false })
  expect(opened.mail.getEmail('m1')).toMatchObject({ subject: 'oil', isStarred: false, isDraft: false })
})

test('a flag set by the user updates the badges at once, and returns the lists that have changed', () => {
  put('m1', { unread: true }, ['INBOX', 'Work'])
  const badges = () => ['INBOX', 'Work'].map(folder => opened.mail.countUnreadInFolder('a', folder))
  expect(badges()).toEqual([1, 1])
  // Null leaves a flag as it is, just like a flag that is not given.
  expect(opened.mail.patchEmailMeta('m1', { unread: false, isStarred: null }).toSorted()).toEqual([
    'INBOX',
    'Work',
  ])
  expect(badges()).toEqual([0, 0])
  opened.mail.patchEmailMeta('m1', { isStarred: true })
  expect(opened.mail.getEmail('m1')).toMatchObject({ unread: false, isStarred: true })
  expect([opened.mail.patchEmailMeta('gone', { unread: true }), opened.mail.patchEmailMeta('', {})]).toEqual([
    [],
    [],
  ])
})
