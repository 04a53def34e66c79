/*
 * Exercises whole-message writes, partial updates and deletions against a real store, and checks
 * the outcome through getters, raw table rows and the log. Every test gets a new store whose time
 * comes from `clock`, so moving `clock.now` is enough to make time pass. Most tests build records
 * with `message`, write them through `opened.mail`, and put rows straight into `folder_kinds` or
 * `op_queue` where a rule depends on them. Tests that expect nothing to change compare two results
 * of `everything`, one taken before the write and one after it.
 */
import { beforeEach, expect, test } from 'vitest'
import { type OpenedStore, openStore, queuedChange } from '#tests/support/open-mail-store.ts'
import { listSearchMatch } from '../search/full-text-index.ts'

const NOW = Date.parse('2026-01-01T12:00:00.000Z')

/**
 * An object, so that the function given to `openStore` reads the current value on each call. A
 * test that moves the time must do so after `beforeEach`, which sets it back.
 */
const clock = { now: NOW }
let opened: OpenedStore

beforeEach(() => {
  clock.now = NOW
  opened = openStore(() => clock.now)
})

/**
 * `more` is spread last and can replace any default. Without `folderId` or a wrapper with folders,
 * the record names no folder at all.
 */
const message = (id: string, more: object = {}) => ({
  id,
  accountId: 'a',
  threadId: 't1',
  subject: `Subject ${id}`,
  from: 'Bob <bob@post.example>',
  to: ['Ada <ada@post.example>'],
  date: '2025-12-31T08:00:00.000Z',
  unread: true,
  ...more,
})

/**
 * Undefined, not an empty list, for a message that has no folder.
 */
const foldersOf = (id: string, account = 'a') => opened.mail.getFoldersForEmails(account, [id]).get(id)

/** Reads everything that a write may change. */
const everything = () =>
  ['emails', 'email_folders', 'email_bodies', 'email_fts', 'contacts', 'draft_pending'].map(table =>
    opened.rows(`SELECT * FROM ${table} ORDER BY rowid`),
  )

test('a page is written with one call, and writes almost nothing when it is repeated', () => {
  // Three shapes of input: a wrapper with folders, a record with `folderId`, and one with
  // `folder_id`. The last spelling is not read as a folder, so m3 is stored without one.
  const page = [
    { email: message('m1', { textBody: 'Oil for the lamp' }), folders: ['INBOX', 'Work'] },
    message('m2', { folderId: 'INBOX' }),
    message('m3', { folder_id: 'INBOX' }),
  ]
  expect(opened.mail.setEmails(page)).toEqual(['m1', 'm2', 'm3'])
  expect([foldersOf('m1'), foldersOf('m2'), foldersOf('m3')]).toEqual([
    ['INBOX', 'Work'],
    ['INBOX'],
    undefined,
  ])
  expect(opened.mail.getEmail('m1')).toMatchObject({ subject: 'Subject m1', textBody: 'Oil for the lamp' })
  // Bob sent all three messages, and each new message counts him once.
  expect(opened.mail.searchContacts('bob')).toMatchObject([{ frequency: 3 }])

  const before = everything()
  clock.now += 60_000
  // m1 now comes without its text, as in a list of headers. A missing body is no change, so this
  // page too counts as three unchanged messages.
  const headers = [{ email: message('m1'), folders: ['INBOX', 'Work'] }, ...page.slice(1)]
  expect(opened.mail.setEmails(headers)).toEqual([])
  expect(opened.logLines.at(-1)).toMatch(
    /^\[OfflineCache\] setEmails batch attempted:3 written:0 new:0 adopted_imap_sent:0 skipped_dirty:0 skipped_unchanged:3 accounts:\[ca978112ca1b\] duration_ms:\d+$/,
  )
  // Unchanged messages still get a new `cached_at`. The records carry no `cachedAt`, so all three
  // take the store's time, one minute later than at first.
  const isFresh = opened.values('SELECT cached_at FROM emails')
  expect(new Set(isFresh)).toEqual(new Set([new Date(clock.now).toISOString()]))
  opened.store.connection.exec('UPDATE emails SET cached_at = NULL, expires_at = NULL')
  // Puts both fields on the rows of every table, even where no such column exists. Both sides are
  // treated alike, so only other differences can fail the comparison.
  const timeless = (tables: ReturnType<typeof everything>) =>
    tables.map(rows => rows.map(row => ({ ...row, cached_at: null, expires_at: null })))
  expect(timeless(everything())).toEqual(timeless(before))
})

test('senders of spam are not added to the contacts, unless the mail turns out to be no spam', () => {
  opened.insert('folder_kinds', { account_id: 'a', folder_id: 'JUNK', is_spam: 1 })
  opened.insert('folder_kinds', { account_id: 'a', folder_id: 'TRASH', is_trash: 1 })
  const spam = message('m1', { from: 'Mia <mia@spam.example>' })
  // m1 goes to the spam folder and adds nobody. Ada and Bob come from m2.
  opened.mail.setEmails([{ email: spam, folders: ['JUNK'] }, message('m2', { folderId: 'INBOX' })])
  // A deleted message can have another id.
  opened.mail.patchEmail('m1', { addedFolderIds: ['TRASH'], removedFolderIds: ['JUNK'] }, 'a')
  opened.mail.setEmail({ ...spam, id: 'm3' }, ['TRASH'])
  expect(opened.values('SELECT email_lower FROM contacts ORDER BY 1')).toEqual([
    'ada@post.example',
    'bob@post.example',
  ])
  // Three ways out of the bins: a patch, a new list of folders, and a full write. For m4 the row
  // already exists and is no draft, so the check in `writeEmail` adds nobody, yet the sender must
  // be counted.
  const rescues = [
    () => opened.mail.patchEmail('m1', { addedFolderIds: ['INBOX'], removedFolderIds: ['TRASH'] }, 'a'),
    () => opened.mail.setEmailFolders('m3', 'a', ['INBOX']),
    () => opened.mail.setEmail({ ...spam, id: 'm4' }, ['INBOX']),
  ]
  opened.mail.setEmail({ ...spam, id: 'm4' }, ['JUNK'])
  // The rescues run in order and each adds one mention, so the frequency goes 1, 2, 3.
  for (const [index, rescue] of rescues.entries()) {
    rescue()
    const found = [{ email: 'mia@spam.example', frequency: index + 1 }]
    expect(opened.mail.searchContacts('mia')).toMatchObject(found)
  }
})

test('an error in the middle of a page undoes the whole page', () => {
  opened.mail.setEmails([{ email: message('m1'), folders: ['INBOX'] }])
  expect(opened.mail.countUnreadInFolder('a', 'INBOX')).toBe(1)
  const before = everything()
  // Lets the changed m1 and the new m2 through, then fails on m3, when the transaction already
  // holds work to undo.
  opened.store.connection.exec(`
    CREATE TRIGGER full BEFORE INSERT ON emails WHEN NEW.id = 'm3' BEGIN SELECT raise(ABORT, 'full'); END`)
  // The new subject makes m1 a real change. With the old one it would be skipped as unchanged, and
  // the test would not show that an update is undone.
  const page = ['m1', 'm2', 'm3'].map(id => ({ email: message(id, { subject: 'New' }), folders: ['INBOX'] }))
  expect(() => opened.mail.setEmails(page)).toThrow('full')
  expect(everything()).toEqual(before)
  // The counter has to go back together with the rows: with m2 kept, it would be 2.
  expect(opened.mail.countUnreadInFolder('a', 'INBOX')).toBe(1)
  expect(opened.mail.calibrateFolderCounters('a', 'INBOX').drifted).toBe(false)
})

test('nothing from a server changes a draft with unsaved text', () => {
  const draft = message('d1', { isDraft: true, subject: 'Mine' })
  opened.mail.setEmail(draft, ['DRAFT'])
  opened.mail.setPendingDraft('d1', 'a', { subject: 'Mine' })
  const fromServer = { ...draft, subject: 'Theirs' }
  opened.mail.setEmail(fromServer, ['DRAFT'])
  // The pending text protects d1 even from a record with an empty folder list, while m1 in the
  // same page is written.
  expect(opened.mail.setEmails([{ email: fromServer, folders: [] }, message('m1')])).toEqual(['m1'])
  expect(opened.mail.getEmail('d1')?.subject).toBe('Mine')
  // The bypass lets the server's subject in, and null as folders leaves the draft in its folder.
  opened.mail.setEmail(fromServer, null, { bypassPendingGuard: true })
  expect([opened.mail.getEmail('d1')?.subject, foldersOf('d1')]).toEqual(['Theirs', ['DRAFT']])

  // The message was sent after all, but this write skips drafts.
  opened.mail.setEmailDraftState('d1', 'send_failed')
  // After `send_failed`, a copy that is no draft would make `hasUnsavedText` delete the pending
  // text. The `skipsEditedDraft` check comes before it, so both the draft and its text stay.
  opened.mail.setEmails([{ ...fromServer, isDraft: false }], { skipsEditedDraft: true })
  expect([opened.mail.getEmail('d1')?.isDraft, opened.mail.hasPendingDraft('d1')]).toEqual([true, true])
})

test('a draft that was just saved accepts newer text of another device, but no older one', () => {
  opened.mail.setEmail(message('d1', { isDraft: true, htmlBody: 'Saved here' }), ['DRAFT'])
  // The queue still has the save for some minutes.
  opened.insert('op_queue', queuedChange('draft-upsert', {}, { email_id: 'd1', status: 'confirmed' }))
  opened.mail.confirmDraftUpsert(null, 'd1', null)
  const readBody = (htmlBody: string, offsetMs: number) => {
    const cachedAt = new Date(NOW + offsetMs).toISOString()
    // The save is stamped with NOW. A text read one second earlier is older than that and refused;
    // one read a second later is accepted.
    opened.mail.updateEmail('d1', { isDraft: true, htmlBody, cachedAt })
    return opened.mail.getEmail('d1')?.htmlBody
  }
  expect([readBody('Older', -1000), readBody('Written elsewhere', 1000)]).toEqual([
    'Saved here',
    'Written elsewhere',
  ])
})

test('a page that was read before a save reached the server does not bring removed recipients back', () => {
  const draft = (to: readonly string[]) => message('d1', { folderId: 'DRAFT', isDraft: true, to })
  opened.mail.setEmail(draft(['ann@post.example']))
  // While the save is under way, the server's version of the draft is refused whatever its time.
  opened.insert('op_queue', queuedChange('draft-upsert', {}, { email_id: 'd1', status: 'running' }))
  const older = draft(['ann@post.example', 'ben@post.example'])
  opened.mail.setEmails([older])
  expect(opened.mail.getEmail('d1')).toMatchObject({ to: ['ann@post.example'] })

  // With the queue empty, only the comparison of `cachedAt` with the stored time decides.
  opened.store.connection.exec('DELETE FROM op_queue')
  opened.mail.confirmDraftUpsert(null, 'd1', null)
  const readAt = (offsetMs: number) => ({
    ...older,
    cachedAt: new Date(NOW + offsetMs).toISOString(),
  })
  opened.mail.setEmails([readAt(-1000)])
  expect(opened.mail.getEmail('d1')).toMatchObject({ to: ['ann@post.example'] })
  opened.mail.setEmails([readAt(1000)])
  expect(opened.mail.getEmail('d1')).toMatchObject({ to: older.to })
})

test('the people of a draft are added to the contacts once it is sent, also when it keeps its id', () => {
  opened.insert('folder_kinds', { account_id: 'a', folder_id: 'TRASH', is_trash: 1 })
  const draft = message('d1', { isDraft: true })
  // Taking the draft out of the trash must not add its half-typed address, although leaving the
  // bins adds the people of other mail.
  for (const folder of ['DRAFT', 'TRASH', 'DRAFT'])
    opened.mail.setEmail({ ...draft, to: ['ada@post.exam'] }, [folder])
  const completed = { ...draft, cc: ['Eve <eve@post.example>'] }
  opened.mail.setEmail(completed, ['DRAFT'])
  expect(opened.mail.topContacts()).toEqual([])
  const page = [{ email: { ...completed, isDraft: false }, folders: ['SENT'] }]
  // The id is not new, so both calls return an empty list. The first finds a stored draft and adds
  // its people; the second finds a sent message and adds nobody, which keeps Eve at 1.
  expect([opened.mail.setEmails(page), opened.mail.setEmails(page)]).toEqual([[], []])
  expect(opened.mail.searchContacts('eve')).toMatchObject([{ frequency: 1 }])
  expect(opened.mail.searchContacts('ada')).toMatchObject([{ email: 'ada@post.example' }])
})

test('an outdated page does not take a message out of the inbox to which an undo returns it', () => {
  opened.mail.setEmail(message('m1'), ['INBOX', 'Work'])
  const undo = queuedChange('move', { restoreFolderId: 'INBOX' }, { email_id: 'm1', status: 'running' })
  opened.insert('op_queue', undo)
  // Both writes leave out INBOX, but the running undo keeps it. Work has no such protection and
  // goes with the empty list.
  opened.mail.setEmails([{ email: message('m1'), folders: ['Work'] }])
  opened.mail.setEmailFolders('m1', 'a', [])
  expect(foldersOf('m1')).toEqual(['INBOX'])
})

test('a malformed record does not affect the others', () => {
  // The first six yield no stored message. The last four have an id and an account, and only odd
  // fields. The dates of m2 and m3 are the latest that a JavaScript Date can hold, so adding any
  // time to them gives an invalid date.
  const odd = [
    null,
    'text',
    {},
    { id: 'x1' },
    { accountId: 'a' },
    { email: message('x2'), folders: null },
    message('m1', { to: 'bob@post.example', cc: 7, date: 'some day', extras: 'text' }),
    message('m2', { date: '+275760-09-13T00:00:00.000Z', references: 'x', inReplyTo: {} }),
    message('m3', {
      accountId: 'imap-a@post.example',
      date: 8.64e15,
      imapRelayRewritesId: true,
      messageId: 5,
    }),
    message('m4', { date: Number.NaN, from: { email: 'eve@post.example' }, expiresAt: [] }),
  ]
  const ids = opened.mail.setEmails(odd as Parameters<typeof opened.mail.setEmails>[0])
  expect(ids).toEqual(['m1', 'm2', 'm3', 'm4'])
  expect(opened.mail.queryEmails()).toHaveLength(4)
  // A sender given as an object instead of a string still becomes a contact.
  expect(opened.mail.searchContacts('eve')).toHaveLength(1)
})

test('a partial update does not store changes that are still waiting', () => {
  opened.mail.setEmail(message('m1', { textBody: 'Oil', labels: ['A'] }), ['INBOX'])
  opened.mail.setOpQueueOverlay({
    computeMetadataOverlay: () => ({ unread: 0, is_starred: 1 }),
    computeMetadataOverlayBatch: () => new Map(),
  })
  // Reading shows the waiting changes, but `updateEmail` starts from the stored row. If it started
  // from this result, the row would end up read and starred.
  expect(opened.mail.getEmail('m1')).toMatchObject({ unread: false, isStarred: true })
  opened.mail.updateEmail('m1', { snippet: 'New words' })
  opened.mail.updateEmail('unknown', { snippet: 'New words' })
  // The single row also shows that updating an unknown id inserts nothing.
  expect(opened.rows('SELECT unread, is_starred, snippet FROM emails')).toEqual([
    { unread: 1, is_starred: 0, snippet: 'New words' },
  ])
  expect(opened.mail.getEmail('m1')).toMatchObject({ textBody: 'Oil', labels: ['A'] })
  expect(foldersOf('m1')).toEqual(['INBOX'])
})

test('deleting a message removes everything that belongs to it, and updates the badges', () => {
  opened.mail.setEmails([
    { email: message('m1', { textBody: 'Oil' }), folders: ['INBOX', 'Work'] },
    { email: message('m2'), folders: ['INBOX'] },
  ])
  expect(opened.mail.countUnreadInFolder('a', 'INBOX')).toBe(2)
  opened.mail.setPendingDraft('m1', 'a', {})
  // The second call finds no row any more, and an empty id returns 0 before the database is asked.
  expect([opened.mail.deleteEmail('m1'), opened.mail.deleteEmail('m1'), opened.mail.deleteEmail('')]).toEqual(
    [1, 0, 0],
  )
  expect(opened.mail.countUnreadInFolder('a', 'INBOX')).toBe(1)
  expect(opened.mail.calibrateFolderCounters('a', 'INBOX').drifted).toBe(false)
  const found = opened.values(
    'SELECT email_id FROM email_fts WHERE email_fts MATCH ?',
    listSearchMatch('subject'),
  )
  // The numbers follow the order of tables in `everything`. m2 keeps its row, folder and search
  // entry and never had a body; Bob and Ada stay as contacts.
  expect([found, ...everything().map(rows => rows.length)]).toEqual([['m2'], 1, 1, 0, 1, 2, 0])
})
