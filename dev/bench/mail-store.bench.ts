// How long the mail store takes for a large mailbox, beside the bare work of the database.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { _upsertContactsInTx } from '#db-worker/mail-store/contacts.ts'
import { inCountedTransaction } from '#db-worker/mail-store/folder-counters.ts'
import { createMailStore } from '#db-worker/mail-store/mail-store.ts'
import { _canSkipEmailWrite, _putEmail, storedEmailRow } from '#db-worker/mail-store/row-write.ts'
import { SCHEMA_SQL } from '#db-worker/mail-store/schema.ts'
import { inTransaction } from '#db-worker/transaction.ts'

const MESSAGES = 100_000
const IN_ONE_TRANSACTION = 100
const EXPIRES = '2026-06-01T00:00:00.000Z'

const folder = mkdtempSync(join(tmpdir(), 'vedovud-bench-'))

const timed = (work: () => void): number => {
  const start = performance.now()
  work()
  return performance.now() - start
}

const report = (what: string, ms: number, besideMs?: number): void => {
  const ratio =
    besideMs === undefined ? '' : `, ${(ms / besideMs).toFixed(2)} times the bare ${besideMs.toFixed(1)} ms`
  console.log(`${what}: ${ms.toFixed(1)} ms${ratio}`)
}

const sum = (times: readonly number[]): number => times.reduce((total, ms) => total + ms, 0)

const words = Array.from({ length: 20_000 }, (_, n) => (n * 7_919 + 104_729).toString(36))
/** About 1 KB, another one for each message. */
const textOf = (n: number): string =>
  Array.from({ length: 180 }, (_, index) => words[(n * 31 + index * index * 17) % words.length]).join(' ')

const messageOf = (n: number) => ({
  id: `m${n}`,
  accountId: 'gmail-a',
  threadId: `t${n >> 1}`,
  subject: `${words[n % words.length]} ${n}`,
  snippet: 'A few words',
  from: `Person ${n % 500} <person${n % 500}@post.example>`,
  to: ['Ada <ada@post.example>'],
  date: new Date(Date.UTC(2026, 0, 1) - n * 60_000).toISOString(),
  unread: n % 10 === 0,
  expiresAt: EXPIRES,
})

const inBatches = (connection: DatabaseSync, write: (n: number) => void): void => {
  for (let first = 0; first < MESSAGES; first += IN_ONE_TRANSACTION) {
    inTransaction(connection, () => {
      for (let n = first; n < first + IN_ONE_TRANSACTION; n++) write(n)
    })
  }
}

const writeBare = (): number => {
  const connection = new DatabaseSync(join(folder, 'bare.db'))
  connection.exec(
    `PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA cache_size = -65536; ${SCHEMA_SQL}`,
  )
  const email = connection.prepare(`
    INSERT INTO emails (rowid, id, account_id, thread_id, subject, snippet, from_addr, date, unread, has_full_body, expires_at, extras_json)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 1, ?, ?)`)
  const body = connection.prepare('INSERT INTO email_bodies VALUES (?, NULL, ?, ?)')
  const place = connection.prepare('INSERT INTO email_folders VALUES (?, ?, ?, ?)')
  const entry = connection.prepare(`
    INSERT INTO email_fts (rowid, email_id, subject, snippet, from_addr, body, recipients) VALUES (?, ?, ?, ?, ?, ?, ?)`)
  const ms = timed(() =>
    inBatches(connection, n => {
      const { id, accountId, threadId, subject, snippet, from, to, date, unread, expiresAt } = messageOf(n)
      const text = textOf(n)
      email.run(
        n + 1,
        id,
        accountId,
        threadId,
        subject,
        snippet,
        from,
        date,
        unread ? 1 : 0,
        expiresAt,
        JSON.stringify({ to }),
      )
      body.run(id, text, date)
      place.run(id, accountId, 'INBOX', Date.parse(date))
      entry.run(n + 1, id, subject, snippet, from, text, to.join(' '))
    }),
  )
  connection.close()
  return ms
}

try {
  const quiet = () => {}
  const log = { debug: quiet, info: quiet, warn: quiet, error: console.error }
  const mail = createMailStore({ baseDir: folder, log, emailsWritten: quiet })
  mail.open('bench')
  const store = mail.context

  const writeMs = timed(() =>
    inBatches(store.connection, n => _putEmail(store, { ...messageOf(n), textBody: textOf(n) }, ['INBOX'])),
  )
  report(`${MESSAGES} messages written`, writeMs, writeBare())

  let skipped = 0
  const skipMs = timed(() => {
    for (let n = 0; n < MESSAGES; n++) {
      const row = storedEmailRow(store, `m${n}`)
      if (row && _canSkipEmailWrite(store, messageOf(n), ['INBOX'], {}, row)) skipped++
    }
  })
  report(`${skipped} of them recognised as known`, skipMs)

  report(
    'first badge',
    timed(() => mail.countUnreadInFolder('gmail-a', 'INBOX')),
  )
  report(
    'next badge',
    timed(() => mail.countUnreadInFolder('gmail-a', 'INBOX')),
  )
  inCountedTransaction(store, () => _putEmail(store, { ...messageOf(0), unread: false }, ['INBOX']))
  report(
    'badge after a write',
    timed(() => mail.countUnreadInFolder('gmail-a', 'INBOX')),
  )

  inTransaction(store.connection, () => {
    for (let n = 0; n < 6_000; n++) {
      const email = `person${n}@post.example`
      _upsertContactsInTx(store, [{ email, displayName: `Émile ${n}`, dateMs: n, sourceMask: 1 }])
    }
  })
  report(
    'a person among 6000 found',
    timed(() => mail.searchContacts('émile 59')),
  )

  const sweeps: number[] = []
  let hasMore = true
  while (hasMore) {
    sweeps.push(timed(() => ({ more: hasMore } = mail.deleteExpiredEmails(EXPIRES))))
  }
  report(`all expired, in ${sweeps.length} sweeps`, sum(sweeps))
  report('the longest of them', Math.max(...sweeps))
} finally {
  rmSync(folder, { recursive: true, force: true })
}
