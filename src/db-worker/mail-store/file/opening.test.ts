/*
 * Opens files of several earlier versions through the store on its database thread, then looks
 * into them directly with SQL. Each test writes its old file first, lets `store.open` migrate it,
 * and compares the result with a new file or with expected rows. The cases cover lost processes,
 * expired mail, conversation ids and the separation of users. Every test gets a fresh folder and
 * store from the setup before it.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { imapThreadScope } from '#shared/mail/imap-thread-ids.ts'
import { type DatabaseThread, startDatabaseThread } from '#tests/support/database-thread.ts'
import { dieWhileOpening } from '../../fixtures/die-while-opening.ts'
import { insertRow, writeEarlierDatabase } from '../../fixtures/earlier-database.ts'

let folder: string
let logLines: readonly string[]
let store: DatabaseThread['store']
let fileOf: DatabaseThread['fileOf']
let withFile: DatabaseThread['withFile']
let valuesOf: DatabaseThread['valuesOf']

// The leading semicolon keeps the parenthesis from being read as a call on the line before it. The
// parentheses are needed because a statement cannot begin with a destructuring brace.
beforeEach(() => {
  ;({ folder, logLines, store, fileOf, withFile, valuesOf } = startDatabaseThread())
})

const MESSAGE = {
  id: 'm1',
  account_id: 'gmail-a',
  thread_id: 't1',
  subject: 'The lighthouse keeper',
  date: '2026-01-01T00:00:00.000Z',
  has_full_body: 1,
  extras_json: '{"to":["Ada <ada@post.example>"]}',
}

/**
 * The folders of `gmail-b` and the extras of `m2` are cut off in the middle, so each migration
 * also has to get past JSON that cannot be parsed.
 */
const MAIL = {
  accounts: [
    { id: 'gmail-a', folders_json: '{"primary":[{"id":"TRASH"}]}' },
    { id: 'gmail-b', folders_json: '{"primary":[{"id"' },
  ],
  emails: [MESSAGE, { ...MESSAGE, id: 'm2', subject: 'Nothing', extras_json: '{"to":' }],
  email_bodies: [{ email_id: 'm1', text_body: 'Oil for the lamp', fetched_at: MESSAGE.date }],
  email_folders: [{ email_id: 'm1', account_id: 'gmail-a', folder_id: 'INBOX', date_ts: 1 }],
  op_queue: ['archive', 'star'].map((op_type, n) => ({
    id: `op${n}`,
    account_id: 'gmail-a',
    email_id: 'm1',
    op_type,
    payload_json: '{}',
    status: 'queued',
    created_at: 1,
  })),
}

/**
 * Leaves out SQLite's own tables and those of the text index, whose set depends on how far the
 * index has been rebuilt.
 */
const namesOf = (user: string, type: 'table' | 'index') =>
  valuesOf(
    user,
    `SELECT name FROM sqlite_schema WHERE type = ? AND name NOT LIKE 'sqlite_%' AND name NOT LIKE 'email_fts%'`,
    type,
  ).map(String)

test('a new file is complete', async () => {
  await store.open('new')
  const pragmas = ['user_version', 'journal_mode', 'auto_vacuum', 'integrity_check']
  expect(pragmas.map(pragma => valuesOf('new', `PRAGMA ${pragma}`)[0])).toEqual([53, 'wal', 2, 'ok'])
  expect(valuesOf('new', 'SELECT count(*) FROM sqlite_stat1')).toEqual([16])
  expect(valuesOf('new', `SELECT v FROM email_fts_config WHERE k = 'rank'`)).toEqual([
    'bm25(0, 5, 1, 4, 1, 2)',
  ])
})

// Version 3 loses its messages because the first step drops the mail tables. The queue is empty up
// to version 37, as the step to 39 drops it, and keeps its rows from 40 on.
test.each([
  { version: 3, messages: [], operations: [] },
  { version: 4, messages: ['m1'], operations: [] },
  { version: 8, messages: ['m1'], operations: [] },
  { version: 26, messages: ['m1'], operations: [] },
  { version: 37, messages: ['m1'], operations: [] },
  { version: 40, messages: ['m1'], operations: ['op0', 'op1'] },
  { version: 48, messages: ['m1'], operations: ['op0', 'op1'] },
  { version: 48, messages: ['m1'], operations: ['op0', 'op1'], stashed: true },
  { version: 53, messages: ['m1'], operations: ['op0', 'op1'] },
])(
  'migrates a file of version $version to the present one',
  async ({ version, messages, operations, stashed }) => {
    writeEarlierDatabase(fileOf('old'), version, MAIL)
    // Puts the file in the state where the queue has been renamed but its rows have not come back.
    // They must still return in their old order.
    if (stashed) withFile('old', file => file.exec('ALTER TABLE op_queue RENAME TO op_queue_pre49'))
    await store.open('new')
    await store.open('old')
    // Otherwise the text index would go on changing.
    await store.close()

    expect(valuesOf('old', 'PRAGMA user_version')).toEqual([53])
    expect(valuesOf('old', 'PRAGMA integrity_check')).toEqual(['ok'])
    expect(valuesOf('old', 'PRAGMA foreign_key_check')).toEqual([])
    expect(namesOf('old', 'table').sort()).toEqual(namesOf('new', 'table').sort())
    // An old file may keep indexes that a new one does not have, whereas the tables have to be the
    // same.
    expect(namesOf('old', 'index')).toEqual(expect.arrayContaining(namesOf('new', 'index')))
    expect(valuesOf('old', 'SELECT id FROM op_queue ORDER BY rowid')).toEqual(operations)
    expect(valuesOf('old', 'SELECT folder_id FROM folder_kinds WHERE is_trash = 1')).toEqual(['TRASH'])

    // An index without recipients is kept under the legacy name until the new one is filled.
    // Whichever holds the old entries has to find the messages by their row ids.
    const index =
      valuesOf('old', `SELECT name FROM sqlite_schema WHERE name = 'email_fts_legacy'`)[0] ?? 'email_fts'
    const found = `SELECT id FROM ${index} JOIN emails ON emails.rowid = ${index}.rowid WHERE ${index} MATCH ?`
    expect([valuesOf('old', found, 'lighthouse'), valuesOf('old', found, 'lamp')]).toEqual([
      messages,
      messages,
    ])

    // These columns accept only certain words, while the others take a 1. A queue that had not
    // been rebuilt would refuse this kind of change.
    const checked = { draft_state: 'editing', op_type: 'report-phishing' }
    // Has to come last, since it empties each table to make room for its own row. The insert shows
    // that the constraints of the migrated table accept what a new file would.
    for (const table of namesOf('new', 'table')) {
      const columns = valuesOf('new', 'SELECT name FROM pragma_table_info(?)', table).map(String)
      const row = { ...Object.fromEntries(columns.map(column => [column, 1])), ...checked }
      withFile('old', file => {
        file.exec(`DELETE FROM ${table}`)
        insertRow(file, table, row)
      })
      expect(valuesOf('old', 'SELECT name FROM pragma_table_info(?)', table)).toEqual(
        expect.arrayContaining(columns),
      )
    }
  },
)

test('a process that is killed during a migration loses nothing', async () => {
  writeEarlierDatabase(fileOf('old'), 26, MAIL)
  // The file is not restored in between, so each opening starts from what the killed one before it
  // left.
  for (const line of [2, 9, 25]) dieWhileOpening(folder, 'old', line)
  await store.open('old')
  expect(valuesOf('old', 'PRAGMA integrity_check')).toEqual(['ok'])
  // The name occurs only among the recipients in `extras_json`, so the hit shows that they are in
  // the rebuilt index.
  expect(valuesOf('old', `SELECT email_id FROM email_fts('ada')`)).toEqual(['m1'])
  expect(valuesOf('old', 'SELECT folder_id FROM email_folders')).toEqual(['INBOX'])
})

test('deletes expired mail, unless the user is working on it or no server has it, and search hits stay with their messages', async () => {
  // Each subject has a word of its own, so a search can hit only one message.
  const message = (id: string, more: object = {}) => ({
    ...MESSAGE,
    id,
    subject: `word${id}`,
    expires_at: '2020-01-01T00:00:00.000Z',
    ...more,
  })
  const operation = (email_id: string, status: string) => ({
    ...MAIL.op_queue[0],
    id: email_id,
    email_id,
    status,
  })
  // The first four have expired as well, but are kept for a draft state, a pending draft, a
  // running change and an id without the `imap:` prefix in an IMAP account.
  const kept = ['state', 'pending', 'queued', 'local', ...Array.from({ length: 40 }, (_, n) => `fresh${n}`)]
  // Expired and fresh messages alternate, so the deletion leaves gaps between the row ids. `gone`
  // lies in INBOX at 5, past the cursor's 2, so that cursor has to move to 6 while SENT stays at
  // 2. The running change protects `queued` only as long as `op_queue` exists, so the deletion
  // must come before the step to 29.
  writeEarlierDatabase(fileOf('old'), 26, {
    emails: [
      message('state', { draft_state: 'editing' }),
      message('gone'),
      message('pending'),
      message('queued'),
      message('dead'),
      message('local', { account_id: 'imap-a' }),
      message('imap:1', { account_id: 'imap-a' }),
      ...kept.slice(4).flatMap((id, n) => [message(`old${n}`), message(id, { expires_at: null })]),
    ],
    email_folders: [{ email_id: 'gone', account_id: 'gmail-a', folder_id: 'INBOX', date_ts: 5 }],
    folder_cursors: ['INBOX', 'SENT'].map(folder_id => ({
      account_id: 'gmail-a',
      folder_id,
      synced_oldest_date_ts: 2,
    })),
    email_bodies: [{ email_id: 'gone', fetched_at: MESSAGE.date }],
    draft_pending: [
      { email_id: 'pending', account_id: 'gmail-a', payload_json: '{}', created_at: MESSAGE.date },
    ],
    op_queue: [operation('queued', 'running'), operation('dead', 'dead')],
  })
  await store.open('old')
  expect(logLines.filter(line => line.includes('VACUUM'))).toHaveLength(1)
  expect(valuesOf('old', 'SELECT id FROM emails ORDER BY rowid')).toEqual(kept)
  expect(
    valuesOf('old', 'SELECT email_id FROM email_folders UNION ALL SELECT email_id FROM email_bodies'),
  ).toEqual([])
  // The server is asked again where mail was deleted.
  expect(valuesOf('old', 'SELECT synced_oldest_date_ts FROM folder_cursors ORDER BY folder_id')).toEqual([
    6, 2,
  ])
  const found =
    'SELECT id FROM email_fts JOIN emails ON emails.rowid = email_fts.rowid WHERE email_fts MATCH ?'
  // Compacting could number the rows anew and close the gaps. The index knows messages by row id
  // alone, so each word would then lead to another message.
  expect(kept.map(id => valuesOf('old', found, `word${id}`)[0])).toEqual(kept)
})

test('IMAP conversations get their present ids', async () => {
  const idOf = (version: string, root: string) =>
    `imap-thread:${version}:${Buffer.from(root).toString('base64url')}`
  const scoped = (root: string) => idOf(`v2:${imapThreadScope('imap-a')}`, root)
  const first = idOf('v1', 'root@post.example')
  // The conversation of all mail whose mailer wrote `null` in place of an id. Its last part is
  // `bnVsbA`, the encoded form of that word.
  const merged = scoped('null')
  const message = (id: string, thread_id: string, message_id: string | null, extras: object = {}) => ({
    ...MESSAGE,
    id,
    account_id: 'imap-a',
    thread_id,
    message_id,
    extras_json: JSON.stringify(extras),
  })
  const operation = (id: string, payload_json: string) => ({
    ...MAIL.op_queue[0],
    id,
    account_id: 'imap-a',
    thread_id: first,
    payload_json,
  })
  // `imap:1` only gains the account, and `g` keeps its id as it is not IMAP mail. `imap:2` has no
  // usable reference and falls back on its own message id. `imap:3` answers the root and so joins
  // `imap:1`, and `imap:4` is left with its row id.
  writeEarlierDatabase(fileOf('old'), 40, {
    emails: [
      message('imap:1', first, null),
      { ...message('g', first, null), account_id: 'gmail-a' },
      message('imap:2', merged, '<two@post.example>', { references: ['null', 3] }),
      message('imap:3', merged, '<three@post.example>', { inReplyTo: '<root@post.example>' }),
      { ...message('imap:4', merged, null), extras_json: '{"references":' },
    ],
    op_queue: [
      operation('same', JSON.stringify({ apply: { threadId: first } })),
      operation('other', '{"apply":{"threadId":"t9"}}'),
      operation('damaged', '{"apply":'),
    ],
  })
  await store.open('old')
  const root = scoped('root@post.example')
  expect(valuesOf('old', 'SELECT thread_id FROM emails ORDER BY rowid')).toEqual([
    root,
    first,
    scoped('two@post.example'),
    root,
    'imap:4',
  ])
  expect(valuesOf('old', 'SELECT thread_id FROM op_queue')).toEqual([root, root, root])
  // The id inside the payload changes only where it was the old id of the same row. Another id and
  // damaged JSON stay exactly as they were.
  expect(valuesOf('old', 'SELECT payload_json FROM op_queue ORDER BY rowid')).toEqual([
    JSON.stringify({ apply: { threadId: root } }),
    '{"apply":{"threadId":"t9"}}',
    '{"apply":',
  ])
})

test('each user has a separate file, whatever the id', async () => {
  // Fails if the user's file has no `contacts` table, so it also shows that the store has created
  // the file in this place.
  const write = (user: string) =>
    withFile(user, file => file.exec(`INSERT INTO contacts (email_lower) VALUES ('${user}')`))
  // In `../x` both dots and the slash become underscores, which gives `___x` and keeps the file
  // inside the cache folder.
  await Promise.all([store.open('ada@post.example'), store.open('../x')])
  write('ada@post.example')
  write('___x')
  // Makes this user's file the open one again, which is the one that the deletion below removes.
  await store.open('ada@post.example')
  const contacts = 'SELECT email_lower FROM contacts'
  expect(valuesOf('ada@post.example', contacts)).toEqual(['ada@post.example'])
  expect(valuesOf('___x', contacts)).toEqual(['___x'])
  expect(readdirSync(join(folder, 'cache')).sort()).toEqual(['___x', 'ada@post.example'])
  expect(logLines.join()).not.toContain('OfflineCache] Database opened user_id:ada')

  await store.deleteDatabase()
  expect(readdirSync(join(folder, 'cache', 'ada@post.example'))).toEqual([])
  expect(existsSync(fileOf('___x'))).toBe(true)
})
