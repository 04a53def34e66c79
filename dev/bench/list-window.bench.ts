// Measures in the complete mail service how long the message list takes to read one screen of a folder with
// 100,000 messages, and the reader to open one cached message.

import { DatabaseSync } from 'node:sqlite'
import { setTimeout as pause } from 'node:timers/promises'
import { listWindowRead } from '#main/mail/mailbox/lists/window-read.ts'
import type { WindowCursor } from '#shared/types/email.ts'
import { afterUse, closeAll } from '#tests/support/after-use.ts'
import { folderOf, openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { compare } from './compare.ts'
import { each } from './large-mailbox.ts'
import { MESSAGES, PAGE, pageOf } from './sample-mail.ts'

const DEEP_ROW = 90_000
const LETTER_BYTES = 80_000
/** The time in which a fast server answers between two pages of a sync. */
const SERVER_ANSWER_MS = 50

const { mailbox, mail, stores, fileOf } = await openQuietMailbox()
const { storage } = stores()
const folder = folderOf(mailbox, mail.of('gmail').accountId, 'sent')
const { accountId, folderId } = folder

let written = 0

/** Stores another page. Its messages are always new, because storing known ones takes almost no time. */
const writeNextPage = async (): Promise<void> => {
  await storage.setEmails(
    pageOf(written, false).map(({ email }) => ({ email: { ...email, accountId }, folders: [folderId] })),
  )
  written += PAGE
}

const writePagesUntil = async (signal: AbortSignal, pauseMs: number): Promise<void> => {
  while (!signal.aborted) {
    await writeNextPage()
    if (pauseMs > 0) await pause(pauseMs)
  }
}

/** Writes something before the measured work, because any write clears the database's cached counts. */
const afterWrite = (work: () => unknown) => () =>
  Promise.all([storage.saveLongPollCursor('bench', String(performance.now())), work()])

try {
  while (written < MESSAGES) await writeNextPage()
  // Synced folders always have a stored oldest date.
  await storage.pullDownSyncedOldestDate(accountId, folderId, Date.UTC(2020, 0, 1))
  const file = new DatabaseSync(fileOf())
  afterUse(() => file.close())
  const bareRows = file.prepare(`SELECT e.* FROM email_folders ef CROSS JOIN emails e ON e.id = ef.email_id
    WHERE ef.account_id = ? AND ef.folder_id = ? AND ef.date_ts <= ? ORDER BY ef.date_ts DESC, ef.email_id LIMIT 50`)
  const measure = (what: string, upper: WindowCursor, work: () => unknown) =>
    compare(
      what,
      each(work),
      'a bare read of the rows',
      each(() => bareRows.all(accountId, folderId, upper.ts)),
    )

  for (const row of [0, DEEP_ROW]) {
    const upper = await storage.locateAggregateCursor([folder], row)
    if (!upper) throw new Error(`The folder has no row ${row}`)
    const readWindow = () => listWindowRead(mailbox, { ...folder, op: 'reload', upper })
    await measure(`A window of 50 at row ${row}`, upper, readWindow)
    await measure('  its rows', upper, () => storage.getAggregateEmailsRange([folder], { limit: 50, upper }))
    await measure('  the page above it', upper, () =>
      listWindowRead(mailbox, { ...folder, op: 'up', lower: upper }),
    )
    await measure('  after a small write', upper, afterWrite(readWindow))
    await measure(
      '  its two counts after a small write',
      upper,
      afterWrite(() =>
        Promise.all([
          storage.countAggregateRange([folder], { above: upper }),
          storage.countAggregateRange([folder]),
        ]),
      ),
    )
    await measure(
      '  a jump there after a small write',
      upper,
      afterWrite(() => listWindowRead(mailbox, { ...folder, op: 'jump', targetIndex: row })),
    )

    for (const pauseMs of [SERVER_ANSWER_MS, 0]) {
      const writing = new AbortController()
      const writes = writePagesUntil(writing.signal, pauseMs)
      await measure(`  while pages of 100 are written, ${pauseMs} ms apart`, upper, readWindow)
      writing.abort()
      await writes
    }
  }

  const htmlBody = ''.padEnd(LETTER_BYTES, '<p>A line of a long letter.</p>')
  await storage.updateEmailBody('m0', { htmlBody })
  const bareBody = file.prepare(
    `SELECT * FROM emails e JOIN email_bodies b ON b.email_id = e.id WHERE e.id = 'm0'`,
  )
  await compare(
    'A cached message with 80 KB of HTML',
    each(() => storage.getEmail('m0')),
    'a bare read',
    each(() => bareBody.get()),
  )
} finally {
  await closeAll()
}
