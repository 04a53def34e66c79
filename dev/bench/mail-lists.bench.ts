// Measures filling, reading and searching a large mailbox through the database thread, compared with the same
// work as bare statements.

import { join } from 'node:path'
import { closeAll } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { compare } from './compare.ts'
import { each, openLargeMailbox, timed } from './large-mailbox.ts'
import { printThreadMemory } from './memory.ts'
import { ACCOUNTS, bareWriter } from './sample-mail.ts'

const [account] = ACCOUNTS

/**
 * Takes the same pages as the store, each named by the number of its first message. `bareMs` adds
 * up the bare writes alone, so it can be set beside `writeMs`.
 */
const bareTables = bareWriter(join(temporaryFolder(), 'bare.db'))
let bareMs = 0
const { store, queue, writeMs, bare } = await openLargeMailbox(async first => {
  bareMs += await timed(() => bareTables.writePage(first))
})
bareTables.close()

/**
 * `beside` only extends the printed name, as the same read runs before and after the changes are
 * queued. In SQLite, CROSS JOIN fixes the order of the tables, so the folder's rows lead and the
 * messages are looked up by id.
 */
const readPage = (beside: string): Promise<void> =>
  compare(
    `A page of 50 out of 100,000 messages${beside}`,
    each(() => store.getEmailsForFolder(account, 'INBOX')),
    'a bare read',
    bare(
      `SELECT e.* FROM email_folders ef CROSS JOIN emails e ON e.id = ef.email_id
       WHERE ef.account_id = ? AND ef.folder_id = 'INBOX' ORDER BY ef.date_ts DESC, ef.email_id LIMIT 50`,
      account,
    ),
  )

const search = (): Promise<void> =>
  compare(
    'A search with 10,000 hits',
    each(() => store.searchEmails('keeper')),
    'a bare read',
    bare(
      `SELECT e.* FROM (SELECT rowid FROM email_fts WHERE email_fts MATCH '"keeper"*') hit
       CROSS JOIN emails e ON e.rowid = hit.rowid ORDER BY e.date DESC LIMIT 50`,
    ),
  )

const queueChanges = async (): Promise<void> => {
  const changes = [
    { opType: 'mark-read', apply: { isRead: true } },
    { opType: 'star', apply: { isStarred: true } },
    { opType: 'archive', apply: {}, sourceFolder: 'INBOX' },
    { opType: 'move', apply: { targetFolderId: 'Work' }, sourceFolder: 'INBOX' },
  ] as const
  // The four kinds take turns, 500 of each. With three accounts the ids go up in steps of nine, so
  // n = 5 stars m45, and no message gets two changes.
  for (let n = 0; n < 2_000; n++) {
    const change = changes[n % changes.length] ?? changes[0]
    await queue.enqueue({ accountId: account, emailId: `m${n * 3 * ACCOUNTS.length}`, ...change })
  }
}

try {
  // With 12,000 ms beside 8,000 ms the line says 12.0 s, 1.50 times bare inserts (8.0 s).
  const [seconds, bareSeconds] = [writeMs, bareMs].map(ms => (ms / 1000).toFixed(1))
  const ratio = (writeMs / bareMs).toFixed(2)
  console.log(`Storing 100,000 messages: ${seconds} s, ${ratio} times bare inserts (${bareSeconds} s)`)
  await printThreadMemory()
  await readPage('')
  await printThreadMemory()
  await search()
  await printThreadMemory()
  // Must come after the first read and the search, which are measured with an empty queue. The
  // second read then shows what the waiting changes cost.
  await queueChanges()
  await readPage(' with 2,000 waiting changes')
  await printThreadMemory()
} finally {
  await closeAll()
}
