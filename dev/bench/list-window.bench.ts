// What the message list pays for one window of a folder of 100,000 messages, in a whole mailbox service.

import { DatabaseSync } from 'node:sqlite'
import { setTimeout as pause } from 'node:timers/promises'
import { listWindowRead } from '#main/mail/mailbox/lists/window-read.ts'
import type { WindowCursor } from '#shared/types/email.ts'
import { afterUse, closeAll } from '#tests/support/after-use.ts'
import { folderOf, openQuietMailbox } from '#tests/support/listed-mail.ts'
import { compare } from './compare.ts'
import { timed } from './large-mailbox.ts'
import { MESSAGES, PAGE, pageOf } from './sample-mail.ts'

const ROUNDS = 20
const DEEP_ROW = 90_000
/** A quick server, between two pages of a sync. */
const SERVER_ANSWER_MS = 50

const { mailbox, mail, stores, fileOf } = await openQuietMailbox()
const { storage } = stores()
const folder = folderOf(mailbox, mail.of('gmail').accountId, 'sent')
const { accountId, folderId } = folder

const writePage = (first: number) =>
  storage.setEmails(
    pageOf(first, false).map(({ email }) => ({ email: { ...email, accountId }, folders: [folderId] })),
  )

const writePagesUntil = async (signal: AbortSignal, pauseMs: number): Promise<void> => {
  for (let first = MESSAGES; !signal.aborted; first += PAGE) {
    await writePage(first)
    if (pauseMs > 0) await pause(pauseMs)
  }
}

const each = (work: () => unknown) => async (): Promise<number> =>
  (await timed(async () => {
    for (let round = 0; round < ROUNDS; round++) await work()
  })) / ROUNDS

try {
  for (let first = 0; first < MESSAGES; first += PAGE) await writePage(first)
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
    await measure('  its two counts', upper, () =>
      Promise.all([
        storage.countAggregateRange([folder]),
        storage.countAggregateRange([folder], { above: upper }),
      ]),
    )
    await measure('  its rows', upper, () => storage.getAggregateEmailsRange([folder], { limit: 50, upper }))
    await measure('  a jump there', upper, () =>
      listWindowRead(mailbox, { ...folder, op: 'jump', targetIndex: row }),
    )

    for (const pauseMs of [SERVER_ANSWER_MS, 0]) {
      const writing = new AbortController()
      const writes = writePagesUntil(writing.signal, pauseMs)
      await measure(`  while pages of 100 are written, ${pauseMs} ms apart`, upper, readWindow)
      writing.abort()
      await writes
    }
  }
} finally {
  await closeAll()
}
