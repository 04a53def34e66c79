/*
 * Runs the real bundle code against temporary folders and SQLite databases that are still being
 * written, then unpacks the archive and compares its content. A test opens its own machine, whose
 * logs, cache and temporary folder lie below one folder, so that leftovers can be counted exactly.
 * The cases go from the plain content over the size limit and a database under constant writes to
 * unusable databases and an abort.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import {
  appendFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as pause } from 'node:timers/promises'
import { unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { EnvProvider } from '#main/foundation/env-provider.ts'
import { LOGIN_ENDPOINTS } from '#main/foundation/login-endpoints.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import type { BundleOptions, DiagnosticBundle } from './bundle-records.ts'
import { createDiagnosticBundle } from './diagnostic-bundle.ts'

const KIB = 1024

const openMachine = () => {
  const folder = temporaryFolder()
  const at = (...path: readonly string[]): string => join(folder, ...path)
  const facts = { ...appFacts, logsFolder: at('logs'), temporaryFolder: at('tmp') }
  // The archive is written here, so the folder has to exist beforehand; write makes the folders it
  // needs itself.
  mkdirSync(facts.temporaryFolder)
  const environment = new EnvProvider(LOGIN_ENDPOINTS, { variables: {}, facts })
  return {
    at,
    // The age in seconds sets the modification time back, because logs are dropped by that time:
    // 120 makes a file look two minutes old.
    write: (path: string, content: string | Uint8Array, ageS = 0) => {
      mkdirSync(dirname(at(path)), { recursive: true })
      writeFileSync(at(path), content)
      const writtenS = Date.now() / 1000 - ageS
      utimesSync(at(path), writtenS, writtenS)
    },
    bundle: (options: Partial<BundleOptions> = {}) =>
      createDiagnosticBundle({ uploadId: 'a1b2c3d4', ...options }, environment),
    leftovers: () => readdirSync(facts.temporaryFolder),
  }
}

const unpack = ({ zipPath }: DiagnosticBundle) => {
  const files = unzipSync(readFileSync(zipPath))
  // A missing file reads as empty text. For the context this makes JSON.parse throw, so an archive
  // without it fails the test at once.
  const read = (name: string): string => Buffer.from(files[name] ?? []).toString()
  return { files, read, names: Object.keys(files), context: JSON.parse(read('diagnostic-context.json')) }
}

/** Opens a database that is being written, as during a sync. Its checkpoints move new data into the file. */
const openBusyDatabase = (path: string) => {
  mkdirSync(dirname(path), { recursive: true })
  const database = new DatabaseSync(path)
  afterUse(() => database.close())
  // Without automatic checkpoints, mail stays in the journal until a test calls checkpoint, which
  // lets a test choose the state of the file.
  database.exec(`PRAGMA journal_mode = WAL; PRAGMA wal_autocheckpoint = 0;
    CREATE TABLE mail (id INTEGER PRIMARY KEY, subject TEXT, body BLOB);
    CREATE INDEX by_subject ON mail (subject)`)
  // The update changes indexed subjects at random places, so pages all over the database are
  // rewritten. A copy that mixed old and new pages would then fail the integrity check.
  const write = (rows: number) =>
    database.exec(`BEGIN;
      WITH RECURSIVE row(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM row WHERE n < ${rows})
      INSERT INTO mail (subject, body) SELECT hex(randomblob(20)), randomblob(1000) FROM row;
      WITH RECURSIVE row(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM row WHERE n < ${rows})
      UPDATE mail SET subject = hex(randomblob(20)) WHERE id IN (SELECT abs(random()) % 1500 FROM row);
      COMMIT`)
  // 1500 bodies of 1000 random bytes hardly compress, so the database alone exceeds the 800 KiB
  // limit used below.
  write(1500)
  return { database, write, checkpoint: (mode: string) => database.exec(`PRAGMA wal_checkpoint(${mode})`) }
}

test('a bundle contains logs, reports and facts about the system, and only its user can read it', async () => {
  const { write, at, bundle } = openMachine()
  write('logs/app.log', 'now')
  write('logs/app.log.2026-01-02T030405', 'before')
  // The empty log, the file without a log's name and the report that ends in .part must all be
  // missing from the names below.
  write('logs/empty.log', '')
  write('logs/Local State', 'of no log')
  write('diagnostics/anr-1.json', '{}')
  write('diagnostics/anr-1.json.part', '{')
  const opsQueue = { total: 0 } as never
  const mailContext = { accountCount: 2, providers: { gmail: 2 }, anonAccountIds: [], opsQueue }
  const made = await bundle({
    diagnosticsDir: at('diagnostics'),
    screenshot: Buffer.from('jpeg'),
    mailContext,
  })

  const { names, read, context } = unpack(made)
  expect(names.toSorted()).toEqual([
    'diagnostic-context.json',
    'diagnostics/anr-1.json',
    'logs/app.log',
    'logs/app.log.2026-01-02T030405',
    'screenshot.jpg',
    'system-info.txt',
  ])
  expect([read('logs/app.log'), read('screenshot.jpg')]).toEqual(['now', 'jpeg'])
  expect(read('system-info.txt')).toMatch(/^Timestamp: .+\nApp: Vedovud v\d.+\nNode: \d/s)
  expect(context).toMatchObject({ uploadId: 'a1b2c3d4', mail: mailContext, sizeCap: { droppedLogFiles: 0 } })
  expect(context).not.toHaveProperty('renderer')
  // The mode joins 0o100000, a regular file, with 0o600, which lets the owner read and write and
  // nobody else.
  expect(statSync(made.zipPath)).toMatchObject({ size: made.size, mode: 0o100600 })
})

test('a bundle above its limit drops the database, and then the oldest logs, while all of them are being written', async () => {
  const { write, at, bundle, leftovers } = openMachine()
  // The files are written in another order than their ages, so that the age alone can explain
  // which ones are dropped.
  for (const age of [3, 1, 2]) write(`logs/app.log.${age}`, randomBytes(300 * KIB), age * 60)
  write('logs/app.log', randomBytes(300 * KIB))
  openBusyDatabase(at('cache/ada/offline-mail.db'))
  // The first call comes with the stage "collecting", before the files are listed, so app.log is
  // listed with 301 KiB. What later calls append is left out.
  const grow = () => appendFileSync(at('logs/app.log'), randomBytes(KIB))
  const made = await bundle({
    maxZipBytes: 800 * KIB,
    cacheRootDir: at('cache'),
    activeUserId: 'ada',
    onProgress: grow,
  })

  const { names, context, files } = unpack(made)
  // The first pass costs the database. The second holds about 1201 KiB of logs, so 401 KiB times
  // 1.2, about 481 KiB, must go: one log of 300 KiB is too little, and the two oldest go.
  expect(made.size).toBeLessThanOrEqual(800 * KIB)
  expect(names.filter(name => name.startsWith('logs/'))).toEqual(['logs/app.log.1', 'logs/app.log'])
  expect(files['logs/app.log']).toHaveLength(301 * KIB)
  expect(context.sizeCap).toMatchObject({
    limitBytes: 800 * KIB,
    droppedLogFiles: 2,
    droppedLogBytes: 600 * KIB,
    droppedCacheDb: { reason: 'zip_over_size_cap', files: [{ name: 'cache/ada/offline-mail.db' }, {}, {}] },
  })
  expect(leftovers()).toHaveLength(1)

  // The parts that are never left out can be too large by themselves.
  const screenshot = randomBytes(20 * KIB)
  // All logs are dropped after the first pass. The picture of 20 KiB still exceeds the limit of 10
  // KiB, and the archive is returned nevertheless.
  const small = await bundle({ maxZipBytes: 10 * KIB, screenshot })
  expect(unpack(small).names).toEqual(['system-info.txt', 'diagnostic-context.json', 'screenshot.jpg'])
})

test.for([
  { state: 'with all mail in its journal', hasJournal: true, prepare: () => {} },
  {
    state: 'after a complete checkpoint',
    hasJournal: false,
    // Moves all mail into the file and empties the journal.
    prepare: (mail: Busy) => mail.checkpoint('TRUNCATE'),
  },
  {
    state: 'with a journal that will be written anew',
    hasJournal: false,
    // Moves all mail into the file but leaves the journal at its length. The next write starts it
    // from the beginning, so it must not be enclosed.
    prepare: (mail: Busy) => mail.checkpoint('PASSIVE'),
  },
])('the enclosed database is whole $state, though mail comes in', async ({ prepare, hasJournal }) => {
  const { at, bundle, write } = openMachine()
  write('cache/eve/offline-mail.db', 'of somebody else')
  const mail = openBusyDatabase(at('cache/ada/offline-mail.db'))
  prepare(mail)
  // The call runs up to its first await before it returns, so the database is already held when
  // the loop starts to write. The state made by prepare therefore decides whether the journal is
  // needed.
  const making = bundle({ cacheRootDir: at('cache'), activeUserId: 'ada' })
  let made: DiagnosticBundle | undefined
  while (!made) {
    mail.write(20)
    mail.checkpoint('PASSIVE')
    // The pause resolves to undefined after a millisecond, which keeps the loop writing and gives
    // the bundle time to proceed.
    made = await Promise.race([making, pause(1, undefined)])
  }

  const { files, names } = unpack(made)
  expect(names.filter(name => name.startsWith('cache/eve'))).toEqual([])
  expect(names.includes('cache/ada/offline-mail.db-wal')).toBe(hasJournal)
  const copy = temporaryFolder()
  // The files keep their names, because SQLite looks for the journal beside the database under the
  // matching name.
  for (const name of names.filter(inside => inside.startsWith('cache/ada/')))
    writeFileSync(join(copy, name.slice('cache/ada/'.length)), files[name] ?? '')
  using enclosed = new DatabaseSync(join(copy, 'offline-mail.db'))
  expect(enclosed.prepare('PRAGMA integrity_check').all()).toEqual([{ integrity_check: 'ok' }])
  // Mail that arrives between the hold and the listing may be in the copied journal, hence at
  // least 1500.
  expect(enclosed.prepare('SELECT count(*) >= 1500 AS complete FROM mail').get()).toEqual({ complete: 1 })

  // The reader has closed the file, and the open database still prevents other programs from removing its journal.
  expect(mail.database.prepare('PRAGMA wal_checkpoint(TRUNCATE)').get()).toMatchObject({ busy: 0 })
  mail.write(1)
  // The last connection to close moves the journal into the file and deletes it. Had this process
  // lost its locks, the visitor would take itself for the last one.
  const visit = `const { DatabaseSync } = require('node:sqlite')
    const visitor = new DatabaseSync(process.argv[1]); visitor.exec('SELECT count(*) FROM mail'); visitor.close()`
  execFileSync(process.execPath, ['-e', visit, at('cache/ada/offline-mail.db')])
  expect(readdirSync(at('cache/ada'))).toContain('offline-mail.db-wal')
})

type Busy = ReturnType<typeof openBusyDatabase>

// Without a user no database is looked for, bob and joe have no database file, and eve's file
// fails when it is first read. In all four cases the bundle goes on without one.
test.for([
  { why: 'nobody is signed in', activeUserId: null },
  { why: 'the user has none', activeUserId: 'bob' },
  { why: 'it is none', activeUserId: 'eve' },
  { why: 'only its journal is there', activeUserId: 'joe' },
])('a bundle comes without a database when $why', async ({ activeUserId }) => {
  const { at, bundle, write } = openMachine()
  write('cache/eve/offline-mail.db', 'no database, but long enough to be read as one'.repeat(100))
  write('cache/joe/offline-mail.db-wal', 'journal')
  const made = await bundle({ cacheRootDir: at('cache'), activeUserId })
  expect(unpack(made).names).toEqual(['system-info.txt', 'diagnostic-context.json'])
})

test.for([
  { when: 'before its archive is opened', leastBytes: 0 },
  { when: 'half way', leastBytes: 1 },
])('a bundle that is aborted $when leaves nothing behind', async ({ leastBytes }) => {
  const { at, bundle, write, leftovers } = openMachine()
  for (const name of ['a.log', 'b.log']) write(`logs/${name}`, randomBytes(2000 * KIB))
  const mail = openBusyDatabase(at('cache/ada/offline-mail.db'))
  const stopping = new AbortController()
  const { signal } = stopping
  const making = bundle({
    cacheRootDir: at('cache'),
    activeUserId: 'ada',
    signal,
    // The first report of this stage has 0 bytes and comes before the archive is opened, so a
    // threshold of 0 stops there, while 1 waits until something was compressed.
    onProgress: progress => {
      if (progress.stage === 'compressing' && progress.bytesProcessed >= leastBytes) stopping.abort()
    },
  })
  await expect(making).rejects.toMatchObject({ name: 'AbortError', message: 'aborted by caller' })
  await expect(bundle({ signal })).rejects.toMatchObject({ message: 'aborted before start' })
  expect(leftovers()).toEqual([])
  // A checkpoint with TRUNCATE is busy as long as a reader is in a transaction, so 0 proves that
  // the hold was released.
  expect(mail.database.prepare('PRAGMA wal_checkpoint(TRUNCATE)').get()).toMatchObject({ busy: 0 })
})
