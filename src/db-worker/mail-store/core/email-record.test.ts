/*
 * Checks the conversion of a message from a server's record to stored values and from a row back
 * to a record. Most tests pass plain values in and compare what comes out, following the way of a
 * message: names, sender and date first, then the extras and attachment ids, then the row as it is
 * read. Only the last test opens a database, in memory, because it needs real constraint errors.
 */
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { serializeError } from '../../serialize-error.ts'
import {
  buildExtrasJson,
  coerceFromField,
  type EmailTableRow,
  isUniqueConstraintError,
  mergeExtrasJson,
  normaliseEmail,
  preserveEmptyAttachmentIds,
  rowToEmail,
  toIsoDate,
} from './email-record.ts'

test('reads the fields of a record under all names that servers use', () => {
  // Several names compete here. The empty folderId counts as missing, so the first filled
  // alternative, "F1", is taken, and "C1" serves as both thread and conversation. For flags false
  // is a value: isStarred stays false although is_starred is true, and is_unread 0 decides before
  // is_read, which alone would give unread true.
  const received = {
    id: 'm1',
    account_id: 'gmail-ann@example.org',
    folderId: '',
    parent_folder_id: 'F1',
    conversation_id: 'C1',
    google_draft_id: 'D1',
    sender: { emailAddress: { name: 'Ann', address: 'ann@example.org' } },
    timestamp: 1_700_000_000_000,
    is_unread: 0,
    is_read: false,
    isStarred: false,
    is_starred: true,
    has_attachment: 1,
  }
  // A deep copy, so that the comparison below also notices a change inside the nested sender.
  const copy = structuredClone(received)
  expect(normaliseEmail(received)).toMatchObject({
    accountId: 'gmail-ann@example.org',
    folderId: 'F1',
    threadId: 'C1',
    conversationId: 'C1',
    draftId: 'D1',
    from: 'Ann <ann@example.org>',
    date: '2023-11-14T22:13:20.000Z',
    unread: false,
    isStarred: false,
    hasAttachments: true,
  })
  expect(received).toEqual(copy)
  // Compares the whole record: folderId, from and date are filled in even when nothing was sent,
  // while other missing fields stay missing.
  expect(normaliseEmail({ is_read: true })).toEqual({
    is_read: true,
    unread: false,
    folderId: 'INBOX',
    from: null,
    date: null,
  })
})

// A list counts by its first entry, and an empty email gives way to address. A name without an
// address stands alone.
test.each([
  [undefined, null],
  ['Ann <ann@example.org>', 'Ann <ann@example.org>'],
  [[{ email: 'ann@example.org' }, 'bob@example.org'], 'ann@example.org'],
  [[], null],
  [{ name: 'Ann', email: '', address: 'ann@example.org' }, 'Ann <ann@example.org>'],
  [{ emailAddress: { address: 'ann@example.org' } }, 'ann@example.org'],
  [{ name: 'Ann' }, 'Ann'],
  [{}, null],
  [7, '7'],
])('reads the sender %j as %j', (value, sender) => expect(coerceFromField(value)).toBe(sender))

// The number 0 counts as no date, but a Date object at 0 is the epoch. 1e300 lies beyond the range
// of Date and gives null. Text that cannot be parsed is kept, only trimmed.
test.each([
  [0, null],
  [Number.NaN, null],
  [1e300, null],
  [new Date(Number.NaN), null],
  [new Date(0), '1970-01-01T00:00:00.000Z'],
  ['Tue, 14 Nov 2023 23:13:20 +0100', '2023-11-14T22:13:20.000Z'],
  [' 2023-11-14T22:13:20Z ', '2023-11-14T22:13:20.000Z'],
  ['  some day ', 'some day'],
  ['  ', null],
  [['2023-11-14'], null],
])('reads the date %j as %j', (value, date) => expect(toIsoDate(value)).toBe(date))

test('keeps fields without a column, and replaces stored values by new ones', () => {
  const email = {
    id: 'm1',
    subject: 'Hi',
    replyToMessageId: 'r',
    htmlBody: '<p>',
    folders: ['INBOX'],
    listSortTs: 5,
    folderReadMasked: true,
    unreadUntrusted: true,
    labels: ['B'],
    cc: null,
    bcc: undefined,
  }
  // The other fields have a column, are a body or belong to one read or write, and bcc is
  // undefined. The null of cc is kept, so that it can clear a stored value in the merge below.
  expect(buildExtrasJson(email)).toBe('{"labels":["B"],"cc":null}')
  const stored = '{"to":["ann@example.org"],"labels":["A"],"cc":["x"]}'
  const merged = mergeExtrasJson(stored, email)
  // Stored keys keep their places and take the new values, so merging the same record again gives
  // the same text, character for character.
  expect(merged).toBe('{"to":["ann@example.org"],"labels":["B"],"cc":null}')
  expect(mergeExtrasJson(merged, email)).toBe(merged)
  for (const damaged of [null, '{"to":', '[1]', '"text"']) {
    expect(mergeExtrasJson(damaged, email)).toBe('{"labels":["B"],"cc":null}')
  }
})

test('attachments without an id get their known one', () => {
  const file = { id: '', filename: 'a.pdf', size: 9 }
  const stored = JSON.stringify({
    attachments: [
      { ...file, id: '1' },
      { ...file, id: '2' },
      { id: '3', contentId: 'logo' },
    ],
  })
  // Each stored id is given out once. The first file takes "1", the logo finds "3" by its
  // contentId, the next file takes "2", and the one after finds none left. An entry with its own
  // id, or one that is no record, passes unchanged.
  const incoming = [file, { contentId: 'logo' }, file, file, { ...file, id: 'own' }, 'odd']
  expect(preserveEmptyAttachmentIds(incoming, stored)).toEqual([
    { ...file, id: '1' },
    { contentId: 'logo', id: '3' },
    { ...file, id: '2' },
    file,
    { ...file, id: 'own' },
    'odd',
  ])
  // With no stored ids to give, the very same list comes back, not a copy.
  expect(preserveEmptyAttachmentIds(incoming, '{"attachments":7}')).toBe(incoming)
  expect(preserveEmptyAttachmentIds('none', stored)).toBe('none')
})

/**
 * The extras hold an old subject, folders and a read hint on purpose. None of them may show in the
 * result: the null subject column gives an empty text, not "old".
 */
const row: EmailTableRow = {
  id: 'm1',
  account_id: 'gmail-ann@example.org',
  thread_id: null,
  conversation_id: null,
  subject: null,
  snippet: null,
  from_addr: null,
  date: '2023-11-14T22:13:20.000Z',
  unread: 1,
  is_starred: 0,
  is_draft: 0,
  has_attachments: null,
  platform: 'gmail',
  draft_id: null,
  message_id: null,
  reply_to_message_id: null,
  has_full_body: 1,
  cached_at: null,
  expires_at: null,
  provider_category: null,
  unified_category: null,
  draft_state: null,
  sending_since: null,
  extras_json: '{"labels":["A"],"subject":"old","folders":["GONE"],"folderReadMasked":true}',
}

test('converts a row into a record, and adds only columns that the read has joined', () => {
  const plain = rowToEmail(row)
  expect(plain).toMatchObject({
    subject: '',
    snippet: '',
    unread: true,
    hasAttachments: false,
    labels: ['A'],
  })
  for (const field of ['folders', 'folderReadMasked', 'listSortTs', 'htmlBody']) {
    expect(plain).not.toHaveProperty(field)
  }
  const joined = {
    ...row,
    extras_json: '{',
    membership_account_id: 'gmail-bob@example.org',
    list_sort_ts: 0,
    folder_ids_json: '["Bills, paid","INBOX"]',
  }
  // A sort time of 0 is still added, the null HTML body is not, and the account of the membership
  // replaces that of the row. The broken extras "{" count as empty, so the labels are gone.
  expect(rowToEmail(joined, { html_body: null, text_body: 'Hello' }, 'INBOX')).toEqual({
    ...plain,
    labels: undefined,
    accountId: 'gmail-bob@example.org',
    folderId: 'INBOX',
    folders: ['Bills, paid', 'INBOX'],
    listSortTs: 0,
    textBody: 'Hello',
  })
})

test('distinguishes a taken key from all other violations, on both sides of the thread', () => {
  const connection = new DatabaseSync(':memory:')
  // The id needs NOT NULL, because SQLite otherwise accepts NULL in a text primary key. The
  // reference to a parent works because node:sqlite enforces foreign keys by default.
  connection.exec(`
    CREATE TABLE notes (id TEXT PRIMARY KEY NOT NULL, code INTEGER UNIQUE, parent TEXT REFERENCES notes (id));
    INSERT INTO notes VALUES ('a', 1, NULL)`)
  const failureOf = (values: string): unknown => {
    try {
      connection.exec(`INSERT INTO notes VALUES (${values})`)
    } catch (error) {
      return error
    }
    // Stands outside the try, so that an accepted row fails the test instead of being returned as
    // the expected error.
    throw new Error('The row was accepted')
  }
  // In order: a taken primary key, a taken unique code, a missing parent and a missing id. Every
  // insert fails, so the table keeps its one row for the next case.
  const cases = [
    [`'a', 2, NULL`, true],
    [`'b', 1, NULL`, true],
    [`'b', 2, 'nobody'`, false],
    ['NULL, 2, NULL', false],
  ] as const
  for (const [values, isTaken] of cases) {
    const error = failureOf(values)
    expect([values, isUniqueConstraintError(error)]).toEqual([values, isTaken])
    expect([values, isUniqueConstraintError(serializeError(error))]).toEqual([values, isTaken])
  }
  // Without an SQLite code the message decides, in any letter case. A bare string is no error
  // object and gives false.
  expect(isUniqueConstraintError(new Error('unique constraint failed: notes.id'))).toBe(true)
  expect(isUniqueConstraintError('UNIQUE constraint failed')).toBe(false)
  connection.close()
})
