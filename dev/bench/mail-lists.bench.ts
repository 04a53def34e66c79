// What it takes to fill a large mailbox and to read its lists, through the database's own thread. Beside each call stands
// the same work as one bare statement.

import { join } from 'node:path'
import { closeAll } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { compare } from './compare.ts'
import { openLargeMailbox, timed } from './large-mailbox.ts'
import { ACCOUNTS, bareWriter, MESSAGES, messageOf, PAGE, pageOf } from './sample-mail.ts'

const [account] = ACCOUNTS
const pages = MESSAGES / PAGE

const bareTables = bareWriter(join(temporaryFolder(), 'bare.db'))
let bareMs = 0
const { store, queue, writeMs, each, bare } = await openLargeMailbox(async first => {
  bareMs += await timed(() => bareTables.writePage(first))
})
bareTables.close()

const report = (what: string, ms: number): void => console.log(`${what}: ${Number(ms.toPrecision(3))} ms`)

const writeAgain = async (): Promise<void> => {
  let ms = 0
  for (let first = 0; first < MESSAGES; first += PAGE) {
    const page = pageOf(first, false)
    ms += await timed(() => store.setEmails(page))
  }
  report('The same page again', ms / pages)
}

const VIEWS = [
  ['all mail', {}, 'true'],
  ['unread mail', { filterUnread: true }, 'e.unread = 1'],
  ['starred mail', { filterFlagged: true }, 'e.is_starred = 1'],
  ['mail with attachments', { filterAttachments: true }, 'e.has_attachments = 1'],
] as const

const readLists = async (beside: string): Promise<void> => {
  for (const [name, view, condition] of VIEWS) {
    await compare(
      `A page of 50 of ${name}${beside}`,
      each(() => store.getEmailsForFolder(account, 'INBOX', view)),
      'a bare read',
      bare(
        `SELECT e.* FROM email_folders ef CROSS JOIN emails e ON e.id = ef.email_id
         WHERE ef.account_id = ? AND ef.folder_id = 'INBOX' AND ${condition}
         ORDER BY ef.date_ts DESC, ef.email_id LIMIT 50`,
        account,
      ),
    )
  }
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
  report(`A page of ${PAGE} new messages`, writeMs / pages)
  console.log(`  ${(writeMs / bareMs).toFixed(2)} times bare inserts`)
  await writeAgain()
  await readLists('')
  await readOnAndOn()
  await queueChanges()
  await readLists(' with 2,000 waiting changes')
} finally {
  await closeAll()
}
