// Measures "Mark all read" on 100,000 unread messages: the click, the reads until the change is stored, and
// the final write.

import { DatabaseSync } from 'node:sqlite'
import { createOpQueueStorageProxy } from '#main/mail/database/store-proxies.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { startDatabaseThread } from '#tests/support/database-thread.ts'
import { compare } from './compare.ts'
import { timed } from './large-mailbox.ts'
import { ACCOUNTS, MESSAGES, PAGE, pageOf } from './sample-mail.ts'

/**
 * Fills one folder with unread messages through the database thread, then follows a single change
 * through its stages. The click only puts an operation into the queue. The badge and the list are
 * read after that and before `applyFolderReadToCache` is first called, so these steps must keep
 * their order. A second connection to the same file counts the stored rows, resets them between
 * runs and supplies the bare statement for comparison.
 */
const [, ACCOUNT] = ACCOUNTS
const FOLDER = 'Work'

const { store, client, fileOf } = startDatabaseThread()
await store.open('ada')
await store.setAccounts([{ id: ACCOUNT, email: ACCOUNT }])
for (let first = 0; first < MESSAGES; first += PAGE) {
  const page = pageOf(first, false)
  await store.setEmails(
    page.map(({ email }) => ({ email: { ...email, accountId: ACCOUNT, unread: true }, folders: [FOLDER] })),
  )
}

/**
 * This connection bypasses the database thread. If the thread holds a lock, it waits up to 5
 * seconds for it instead of failing at once.
 */
const file = new DatabaseSync(fileOf('ada'), { timeout: 5000 })
const countStoredUnread = () =>
  file.prepare('SELECT count(*) AS count FROM emails WHERE unread = 1').get()?.count
const readList = () => store.getEmailsForFolder(ACCOUNT, FOLDER, { limit: 50 })

const clickMs = await timed(async () => {
  // A folder without messages has no newest date, so the watermark falls back to 0.
  const watermarkDateTs = (await store.getFolderMaxDateTs(ACCOUNT, FOLDER)) ?? 0
  const apply = { folderId: FOLDER, watermarkDateTs, clickedAt: Date.now() }
  await createOpQueueStorageProxy(client).enqueue({
    accountId: ACCOUNT,
    emailId: null,
    opType: 'mark-folder-read',
    apply,
  })
})
console.log(`The click: ${clickMs.toFixed(1)} ms; ${countStoredUnread()} messages are still stored as unread`)
const badgeMs = await timed(() => store.countUnreadInFolder(ACCOUNT, FOLDER))
// The count is read a second time for its value, since `timed` returns only the duration. The list
// below is handled in the same way.
console.log(`The badge, ${await store.countUnreadInFolder(ACCOUNT, FOLDER)}: ${badgeMs.toFixed(1)} ms`)
const listMs = await timed(readList)
const shownUnread = (await readList()).emails.filter(({ unread }) => unread).length
console.log(`The list, with ${shownUnread} unread rows: ${listMs.toFixed(1)} ms`)

const listWaitsMs: number[] = []
await compare(
  'Storing the change',
  async () => {
    // Makes every row unread again, outside the timer, so that each run has the whole folder to
    // change.
    file.exec('UPDATE emails SET unread = 1')
    // Both calls are issued together, the storing first, so the time of the list read includes any
    // wait behind it.
    const [landingMs, waitMs] = await Promise.all([
      timed(() => store.applyFolderReadToCache(ACCOUNT, FOLDER)),
      timed(readList),
    ])
    listWaitsMs.push(Math.round(waitMs))
    // A run that left rows unread would give too short a time, so it ends the benchmark.
    if (countStoredUnread() !== 0) throw new Error('The mask has not landed')
    return landingMs
  },
  'a bare UPDATE',
  () => {
    file.exec('UPDATE emails SET unread = 1')
    return timed(() => file.exec('UPDATE emails SET unread = 0'))
  },
  3,
)
console.log(`A list read waits meanwhile: ${listWaitsMs.join(', ')} ms`)
file.close()
await closeAll()
