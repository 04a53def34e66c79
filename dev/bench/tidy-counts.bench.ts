// Measures how long it takes to count the mail to tidy in an inbox of 100,000 messages, of which only every
// fiftieth has no label yet.

import { DatabaseSync } from 'node:sqlite'
import { listLocalWindow } from '#main/mail/mailbox/lists/local-window.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { startDatabaseThread } from '#tests/support/database-thread.ts'
import { compare } from './compare.ts'
import { timed } from './large-mailbox.ts'
import { ACCOUNTS, MESSAGES, PAGE, pageOf } from './sample-mail.ts'

/**
 * Fills a store with one account's inbox, then times the listing that leaves out all labelled
 * messages. The yardstick is a plain SQL read of the same inbox through a second connection to the
 * same file.
 */
const [accountId] = ACCOUNTS
const LABELS = Array.from({ length: 50 }, (_, n) => `Label_${n}`)

const { store, fileOf } = startDatabaseThread()
await store.open('ada')
await store.setAccounts([{ id: accountId, email: accountId }])
for (let first = 0; first < MESSAGES; first += PAGE) {
  await store.setEmails(
    pageOf(first, false).map(({ email }, index) => {
      // Messages 0, 50, 100 and so on get "Label_0" and stay in the inbox alone, which makes 2,000
      // of 100,000.
      const label = LABELS[(first + index) % LABELS.length] ?? ''
      // The generator spreads mail over three accounts, so the account is overwritten to gather
      // all of it in one.
      return { email: { ...email, accountId }, folders: label === 'Label_0' ? ['INBOX'] : ['INBOX', label] }
    }),
  )
}

const file = new DatabaseSync(fileOf('ada'))
/**
 * In SQLite, CROSS JOIN fixes the order: folder entries first, then their messages.
 */
const readInbox = file.prepare(`
  SELECT e.* FROM email_folders ef CROSS JOIN emails e ON e.id = ef.email_id
  WHERE ef.account_id = ? AND ef.folder_id = 'INBOX' ORDER BY ef.date_ts DESC, ef.email_id`)
/**
 * The limit lies above the 2,000 unlabelled messages, so it does not cut the count short.
 */
const request = { accountId, folderId: 'INBOX', sinceTs: 0, limit: 3000, excludeFolderIds: LABELS }

try {
  const { emails } = await listLocalWindow({ storage: store }, request)
  console.log(`${emails.length} of ${MESSAGES} messages are not filed`)
  await compare(
    'Counting them',
    () => timed(() => listLocalWindow({ storage: store }, request)),
    'one bare read of the inbox',
    () => timed(() => readInbox.all(accountId)),
    3,
  )
} finally {
  file.close()
  await closeAll()
}
