// What it takes to fill a large mailbox and to read its lists, through the database's own thread. Beside each call stands
// the same work as one bare statement.

import { join } from 'node:path'
import { DatabaseSync, type SQLInputValue } from 'node:sqlite'
import { createOpQueueStorageProxy } from '#main/mail/database/store-proxies.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { startDatabaseThread } from '#tests/support/database-thread.ts'
import { compare } from './compare.ts'
import { ACCOUNTS, bareWriter, MESSAGES, messageOf, PAGE, pageOf } from './sample-mail.ts'

const { store, client, folder, fileOf } = startDatabaseThread()
const queue = createOpQueueStorageProxy(client)
const [account] = ACCOUNTS

const timed = async (work: () => unknown): Promise<number> => {
  const start = performance.now()
  await work()
  return performance.now() - start
}

const report = (what: string, ms: number): void => console.log(`${what}: ${Number(ms.toPrecision(3))} ms`)

const fill = async (): Promise<void> => {
  const bare = bareWriter(join(folder, 'bare.db'))
  let ours = 0
  let others = 0
  for (let first = 0; first < MESSAGES; first += PAGE) {
    const page = pageOf(first)
    ours += await timed(() => store.setEmails(page))
    others += await timed(() => bare.writePage(first))
  }
  bare.close()
  const pages = MESSAGES / PAGE
  report(`A page of ${PAGE} new messages`, ours / pages)
  console.log(`  ${(ours / others).toFixed(2)} times bare inserts`)
  let again = 0
  for (let first = 0; first < MESSAGES; first += PAGE) {
    const page = pageOf(first, false)
    again += await timed(() => store.setEmails(page))
  }
  report('The same page again', again / pages)
}

const ROUNDS = 50

const each = (work: () => unknown) => async (): Promise<number> =>
  (await timed(async () => {
    for (let round = 0; round < ROUNDS; round++) await work()
  })) / ROUNDS

const readLists = async (beside: string): Promise<void> => {
  const file = new DatabaseSync(fileOf('ada'))
  const bare = (sql: string, ...values: readonly SQLInputValue[]) => {
    const statement = file.prepare(sql)
    return each(() => statement.all(...values))
  }
  const rows = `SELECT e.* FROM email_folders ef CROSS JOIN emails e ON e.id = ef.email_id
    WHERE ef.account_id = ? AND ef.folder_id = 'INBOX'`
  const page = (condition: string) =>
    `${rows} AND ${condition} ORDER BY ef.date_ts DESC, ef.email_id LIMIT 50`
  const views = [
    ['all mail', {}, 'true'],
    ['unread mail', { filterUnread: true }, 'e.unread = 1'],
    ['starred mail', { filterFlagged: true }, 'e.is_starred = 1'],
    ['mail with attachments', { filterAttachments: true }, 'e.has_attachments = 1'],
  ] as const
  for (const [name, view, condition] of views) {
    await compare(
      `A page of 50 of ${name}${beside}`,
      each(() => store.getEmailsForFolder(account, 'INBOX', view)),
      'a bare read',
      bare(page(condition), account),
    )
  }
  file.close()
}

/** Each with other filters and other messages that stay in the list. */
const readOnAndOn = async (): Promise<void> => {
  const megabytes = () => Math.round(process.memoryUsage().rss / 2 ** 20)
  const read = async (first: number): Promise<void> => {
    for (let n = first; n < first + 5_000; n++) {
      await store.getEmailsForFolder(account, 'INBOX', {
        filterUnread: n % 2 === 0,
        filterFlagged: n % 3 === 0,
        sinceTs: Date.parse(messageOf(200 + (n % 50)).email.date),
        stickyEmailIds: Array.from({ length: n % 200 }, (_, index) => `m${n + index}`),
        stickyThreadIds: Array.from({ length: n % 7 }, (_, index) => `t0-${n + index}`),
      })
    }
  }
  await read(0)
  const before = megabytes()
  await read(5_000)
  console.log(`Memory after 5,000 reads: ${before} MB, after 10,000: ${megabytes()} MB`)
}

const queueChanges = async (): Promise<void> => {
  const changes = [
    { opType: 'mark-read', apply: { isRead: true } },
    { opType: 'star', apply: { isStarred: true } },
    { opType: 'archive', apply: {}, sourceFolder: 'INBOX' },
    { opType: 'move', apply: { targetFolderId: 'Work' }, sourceFolder: 'INBOX' },
  ] as const
  for (let n = 0; n < 2_000; n++) {
    const change = changes[n % changes.length] ?? changes[0]
    await queue.enqueue({ accountId: account, emailId: `m${n * 3 * ACCOUNTS.length}`, ...change })
  }
}

try {
  await store.open('ada')
  await fill()
  await readLists('')
  await readOnAndOn()
  await queueChanges()
  await readLists(' with 2,000 waiting changes')
} finally {
  await closeAll()
}
