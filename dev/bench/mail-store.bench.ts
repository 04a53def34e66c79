// Measures the mail store with a large mailbox, compared with the bare work of the database.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { DatabaseSync } from 'node:sqlite'
import { inCountedTransaction } from '#db-worker/mail-store/folders/folder-counters.ts'
import { createMailStore } from '#db-worker/mail-store/mail-store.ts'
import { _canSkipEmailWrite, _putEmail, storedEmailRow } from '#db-worker/mail-store/messages/row-write.ts'
import { _upsertContactsInTx } from '#db-worker/mail-store/records/contacts.ts'
import { inTransaction } from '#db-worker/transaction.ts'
import { ACCOUNTS, bareWriter, EXPIRES, MESSAGES, messageOf, PAGE } from './sample-mail.ts'

/**
 * Holds both the store and the bare database, and is deleted at the end even when a measurement
 * fails.
 */
const folder = mkdtempSync(join(tmpdir(), 'vedovud-bench-'))

const timed = (work: () => void): number => {
  const start = performance.now()
  work()
  return performance.now() - start
}

/**
 * Without `besideMs` only the time is printed. With 300 beside 200 the line ends in 300.0 ms, 1.50
 * times the bare 200.0 ms.
 */
const report = (what: string, ms: number, besideMs?: number): void => {
  const ratio =
    besideMs === undefined ? '' : `, ${(ms / besideMs).toFixed(2)} times the bare ${besideMs.toFixed(1)} ms`
  console.log(`${what}: ${ms.toFixed(1)} ms${ratio}`)
}

const sum = (times: readonly number[]): number => times.reduce((total, ms) => total + ms, 0)

/**
 * Each page is one transaction, since a commit for every message would dominate the time.
 * `MESSAGES` must be a multiple of `PAGE`: ten messages in pages of four would write numbers 0 to
 * 11.
 */
const inBatches = (connection: DatabaseSync, write: (n: number) => void): void => {
  for (let first = 0; first < MESSAGES; first += PAGE) {
    inTransaction(connection, () => {
      for (let n = first; n < first + PAGE; n++) write(n)
    })
  }
}

/**
 * Opening and closing the database are not part of the time.
 */
const writeBare = (): number => {
  const bare = bareWriter(join(folder, 'bare.db'))
  const ms = timed(() => {
    for (let first = 0; first < MESSAGES; first += PAGE) bare.writePage(first)
  })
  bare.close()
  return ms
}

try {
  const quiet = () => {}
  const log = { debug: quiet, info: quiet, warn: quiet, error: console.error }
  const mail = createMailStore({ baseDir: folder, log, emailsWritten: quiet })
  mail.open('bench')
  const store = mail.context

  const writeMs = timed(() =>
    inBatches(store.connection, n => {
      const { email, folders, text } = messageOf(n)
      _putEmail(store, { ...email, textBody: text }, folders)
    }),
  )
  report(`${MESSAGES} messages written`, writeMs, writeBare())

  // Nothing is written here. The printed count should be compared with `MESSAGES`, as a lower one
  // means that unchanged messages would be written again.
  let skipped = 0
  const skipMs = timed(() => {
    for (let n = 0; n < MESSAGES; n++) {
      const { email, folders } = messageOf(n)
      const row = storedEmailRow(store, email.id)
      if (row && _canSkipEmailWrite(store, email, folders, {}, row)) skipped++
    }
  })
  report(`${skipped} of them recognised as known`, skipMs)

  // The same count is taken three times, and only what happened before it differs: nothing yet, an
  // identical count, and a write to the same folder.
  report(
    'first badge',
    timed(() => mail.countUnreadInFolder(ACCOUNTS[0], 'INBOX')),
  )
  report(
    'next badge',
    timed(() => mail.countUnreadInFolder(ACCOUNTS[0], 'INBOX')),
  )
  // Marks message 0 as read, so the count that follows is taken after a change to this folder's
  // mail.
  inCountedTransaction(store, () => _putEmail(store, { ...messageOf(0).email, unread: false }, ['INBOX']))
  report(
    'badge after a write',
    timed(() => mail.countUnreadInFolder(ACCOUNTS[0], 'INBOX')),
  )

  inTransaction(store.connection, () => {
    for (let n = 0; n < 6_000; n++) {
      const email = `person${n}@post.example`
      _upsertContactsInTx(store, [{ email, displayName: `Émile ${n}`, dateMs: n, sourceMask: 1 }])
    }
  })
  // The names that go on with 59 are 59, 590 to 599 and 5900 to 5999, 111 in all. The small é
  // against the stored capital also needs case folding beyond ASCII, which SQLite's own LIKE does
  // not do.
  report(
    'a person among 6000 found',
    timed(() => mail.searchContacts('émile 59')),
  )

  const sweeps: number[] = []
  let hasMore = true
  while (hasMore) {
    // Each sweep is timed alone, because the longest one matters as well as the sum. The
    // assignment inside the timed call sets `hasMore`, which ends the loop. It runs after the
    // other measurements, as it removes their mail.
    sweeps.push(timed(() => ({ more: hasMore } = mail.deleteExpiredEmails(EXPIRES))))
  }
  report(`all expired, in ${sweeps.length} sweeps`, sum(sweeps))
  report('the longest of them', Math.max(...sweeps))
} finally {
  rmSync(folder, { recursive: true, force: true })
}
