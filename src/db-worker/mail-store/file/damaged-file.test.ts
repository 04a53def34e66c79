/*
 * Harms a database file on disk, opens the store on it and checks which mail survives. Before each
 * test a real store creates the file, and raw SQL fills it once that store is closed. Typically a
 * test then strikes the bytes, opens the store again and compares what rescued() reads with ALL or
 * NOTHING, while the old file is expected under the name in copy. Strikes edit the main file
 * directly, so they need a closed store and an emptied journal.
 */
import { randomBytes } from 'node:crypto'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { beforeEach, expect, test, vi } from 'vitest'
import { type DatabaseThread, startDatabaseThread } from '#tests/support/database-thread.ts'
import { dieWhileOpening } from '../../fixtures/die-while-opening.ts'
import { insertRow, writeEarlierDatabase } from '../../fixtures/earlier-database.ts'

let thread: DatabaseThread
let path: string
let copy: string

beforeEach(async () => {
  thread = startDatabaseThread()
  path = thread.fileOf('ada')
  copy = join(dirname(path), 'offline-mail.damaged.db')
  await thread.store.open('ada')
  await thread.store.close()
  thread.withFile('ada', fillWithMail)
})

/** Mail that no server has, between a thousand messages that one has. */
const fillWithMail = (file: DatabaseSync): void => {
  const date = '2026-01-01T00:00:00.000Z'
  const message = (id: string, more: object = {}) => {
    insertRow(file, 'emails', {
      id,
      account_id: 'gmail-a',
      subject: `word${id}`,
      date,
      has_full_body: 1,
      ...more,
    })
    // The text of m500 has 13 × 100 = 1,300 bytes, so at most three such bodies fit on a page and
    // the mail spreads over many pages.
    insertRow(file, 'email_bodies', {
      email_id: id,
      text_body: `Text of ${id} `.repeat(100),
      fetched_at: date,
    })
    insertRow(file, 'email_folders', { email_id: id, account_id: 'gmail-a', folder_id: 'F', date_ts: 1 })
  }
  const operation = { account_id: 'gmail-a', payload_json: '{}', created_at: 1 }
  file.exec('BEGIN')
  insertRow(file, 'op_queue', { ...operation, id: 'op1', op_type: 'send' })
  insertRow(file, 'op_queue', { ...operation, id: 'op2', op_type: 'archive' })
  insertRow(file, 'draft_pending', {
    email_id: 'draft',
    account_id: 'gmail-a',
    payload_json: '{}',
    created_at: date,
  })
  // Mail that must survive is marked in different ways: a row in draft_pending, a draft_state, or
  // an IMAP account with a local id. The message imap:1 is the counterexample, since it has an
  // IMAP account too but is absent from ALL.
  message('draft')
  message('state', { draft_state: 'editing' })
  message('sentcopy', { account_id: 'imap-a' })
  message('imap:1', { account_id: 'imap-a' })
  for (let n = 0; n < 1_000; n++) message(`m${n}`)
  // Comes after the thousand messages, so it is found only if the rescue carries on behind the
  // lost page.
  message('imapdraft', { account_id: 'imap-a', is_draft: 1 })
  for (let n = 0; n < 1_000; n++) insertRow(file, 'contacts', { email_lower: `${n}`.padEnd(200) })
  // Brings everything into the main file. Otherwise a strike on that file could miss rows that are
  // still in the journal.
  file.exec('COMMIT; PRAGMA wal_checkpoint(TRUNCATE)')
}

/** A message counts only with everything that belongs to it. */
const WHOLE_MESSAGES = `
  SELECT id FROM emails JOIN email_bodies ON email_bodies.email_id = id JOIN email_folders ON email_folders.email_id = id
  JOIN email_fts ON email_fts.rowid = emails.rowid WHERE email_fts MATCH 'text' ORDER BY emails.rowid`

const rescued = () => ({
  operations: thread.valuesOf('ada', 'SELECT id FROM op_queue ORDER BY rowid'),
  drafts: thread.valuesOf('ada', 'SELECT email_id FROM draft_pending'),
  messages: thread.valuesOf('ada', WHOLE_MESSAGES),
})

const PAGE_BYTES = 4_096

/** Writes zeros where the disk has lost a page in the middle of the messages. */
const losePage = (): void => {
  const bytes = readFileSync(path)
  // Turns a byte offset into a page number: offset 1,234,567 lies on page 301, counted from zero,
  // so bytes 1,232,896 up to 1,236,992 are cleared.
  const lostPage = Math.floor(bytes.indexOf('wordm500') / PAGE_BYTES)
  writeFileSync(path, bytes.fill(0, lostPage * PAGE_BYTES, (lostPage + 1) * PAGE_BYTES))
}

/** Also removes the end of the file. */
const cutOff = (): void => {
  losePage()
  // The cut ignores page boundaries. Of 101 pages, 401,285 bytes remain, which is 97 whole pages
  // and a part of the next.
  truncateSync(path, Math.floor(statSync(path).size * 0.97))
}

/**
 * Latin-1 maps each byte to one character and back, so the binary content survives the round trip.
 * The replacement must be as long as the original text, or everything behind it would shift.
 */
const changeDefinition = (text: string, damaged: string) => (): void =>
  writeFileSync(path, readFileSync(path, 'latin1').replaceAll(text, damaged), 'latin1')

const NOTHING = { operations: [], drafts: [], messages: [] }
const ALL = {
  operations: ['op1', 'op2'],
  drafts: ['draft'],
  messages: ['draft', 'state', 'sentcopy', 'imapdraft'],
}

test.each([
  {
    damage: 'random bytes over the whole file',
    expected: NOTHING,
    strike: () => writeFileSync(path, randomBytes(statSync(path).size)),
  },
  {
    damage: 'an overwritten first page',
    expected: NOTHING,
    // The first page holds the file header and the start of the schema. Without it SQLite finds no
    // tables, so nothing is rescued although the other pages are intact.
    strike: () => {
      const rest = readFileSync(path).subarray(PAGE_BYTES)
      writeFileSync(path, Buffer.concat([randomBytes(PAGE_BYTES), rest]))
    },
  },
  { damage: 'a lost page and a missing end', expected: ALL, strike: cutOff },
  {
    damage: 'a column under another name',
    expected: ALL,
    strike: changeDefinition('search_text', 'search_tezt'),
  },
  {
    damage: 'a text index with an unknown option',
    expected: ALL,
    strike: changeDefinition('tokenize', 'tokenxze'),
  },
  {
    damage: 'a text index with an unknown tokenizer',
    expected: ALL,
    strike: changeDefinition('unicode61', 'unicode6x'),
  },
  {
    damage: 'a header that tells a length of terabytes',
    expected: ALL,
    strike: () => {
      const bytes = readFileSync(path)
      // SQLite keeps the number of pages at offset 28, in big-endian order. This value claims
      // 4,294,967,280 pages of 4,096 bytes, about 17.6 terabytes.
      bytes.writeUInt32BE(0xffff_fff0, 28)
      writeFileSync(path, bytes)
    },
  },
])('$damage: the user continues with a fresh file', async ({ expected, strike }) => {
  strike()
  const old = readFileSync(path)
  await thread.store.open('ada')
  expect(rescued()).toEqual(expected)
  expect(thread.logLines.filter(line => line.includes('amaged'))).toHaveLength(1)
  // Compares only as many bytes as the struck file had, so the copy may be longer but must begin
  // with exactly the damaged content.
  expect(readFileSync(copy).subarray(0, old.length).equals(old)).toBe(true)
  expect(thread.valuesOf('ada', 'PRAGMA integrity_check')).toEqual(['ok'])

  await thread.store.deleteDatabase()
  expect(readdirSync(dirname(path))).toEqual([])
})

test('damage that shows only when mail is read is reported once, and repaired at the next opening', async () => {
  losePage()
  const onLost = vi.fn()
  thread.client.onLost(onLost)
  await thread.store.open('ada')
  // Three failed reads, one of them repeated, must lead to a single report.
  for (const id of ['m500', 'm501', 'm500'])
    await expect(thread.store.getEmail(id)).rejects.toThrow('malformed')
  await thread.store.countEmails({ accountId: 'gmail-a', folderId: 'F' })
  // The file stays in place while it is open. It moves aside only at the next opening.
  expect([onLost.mock.calls.length, existsSync(copy)]).toEqual([1, false])

  await thread.store.close()
  await thread.store.open('ada')
  expect(rescued()).toEqual(ALL)
  expect(thread.valuesOf('ada', 'PRAGMA integrity_check')).toEqual(['ok'])
})

test('a process that is killed while it moves the file aside leaves the rest to the next one', async () => {
  cutOff()
  // Each process starts from what the one before it left on the disk.
  for (const line of [1, 3, 4]) dieWhileOpening(thread.folder, 'ada', line)
  await thread.store.open('ada')
  expect(rescued()).toEqual(ALL)
  expect(thread.logLines.filter(line => line.includes('amaged'))).toHaveLength(0)
})

test('removing an account also deletes the damaged file, which has its mail', async () => {
  cutOff()
  await thread.store.open('ada')
  await thread.store.deleteAccount('gmail-a')
  expect(existsSync(copy)).toBe(false)
})

test('the journal moves aside together with its file', async () => {
  const log = thread.withFile('ada', file => {
    file.exec(`UPDATE op_queue SET id = 'op3' WHERE id = 'op2'`)
    copyFileSync(path, copy)
    // Read while the connection is open, because SQLite writes the journal back and deletes it
    // when the last connection closes.
    return readFileSync(`${path}-wal`)
  })
  // Killed after the first of the files was renamed.
  rmSync(path)
  writeFileSync(`${path}-wal`, log)
  await thread.store.open('ada')
  // The name op3 exists only in the journal. Finding op2 here would mean that the journal was left
  // behind.
  expect(rescued()).toEqual({ ...ALL, operations: ['op1', 'op3'] })
})

test('rescues what a damaged file of an earlier version has', async () => {
  rmSync(path)
  const date = '2026-01-01T00:00:00.000Z'
  // The body row has no text, so only the subject lets this message match the search in
  // WHOLE_MESSAGES.
  writeEarlierDatabase(path, 26, {
    emails: [{ id: 'sentcopy', account_id: 'imap-a', subject: 'Text', extras_json: '{}' }],
    email_bodies: [{ email_id: 'sentcopy', fetched_at: date }],
    email_folders: [{ email_id: 'sentcopy', account_id: 'imap-a', folder_id: 'F', date_ts: 1 }],
  })
  truncateSync(path, statSync(path).size - PAGE_BYTES)
  await thread.store.open('ada')
  expect(rescued()).toEqual({ ...NOTHING, messages: ['sentcopy'] })
})

test('a file that cannot be opened does not count as damaged', async () => {
  const elsewhere = join(thread.folder, 'moved.db')
  renameSync(path, elsewhere)
  // A directory in place of the file makes SQLite fail with its "cannot open" code, 14, which
  // isDamage does not accept.
  mkdirSync(path)
  await expect(thread.store.open('ada')).rejects.toThrow('unable to open database file')
  expect(existsSync(copy)).toBe(false)
  rmdirSync(path)
  renameSync(elsewhere, path)
  await thread.store.open('ada')
  // The thousand numbered messages and the five special ones are all still there.
  expect(thread.valuesOf('ada', 'SELECT count(*) FROM emails')).toEqual([1_005])
})
