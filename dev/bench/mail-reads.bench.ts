// Measures everything that reads a large mailbox through the database thread, such as filtered and merged
// lists, jumps and searches. Each call is compared with the same work as one bare statement.

import { closeAll } from '#tests/support/after-use.ts'
import { compare } from './compare.ts'
import { each, openLargeMailbox, timed } from './large-mailbox.ts'
import { ACCOUNTS, MESSAGES, messageOf, PAGE, pageOf } from './sample-mail.ts'

const { store, bare } = await openLargeMailbox()

const [account] = ACCOUNTS

/**
 * Stores the same messages a second time. Building a page stays outside the measured time. The
 * total is divided by the number of pages: 6,000 ms over 100,000 messages would be 30.0 ms for a
 * page of 500.
 */
const writeAgain = async (): Promise<void> => {
  let ms = 0
  for (let first = 0; first < MESSAGES; first += PAGE) {
    const page = pageOf(first, false)
    ms += await timed(() => store.setEmails(page))
  }
  console.log(`A known page of ${PAGE} messages again: ${((ms * PAGE) / MESSAGES).toPrecision(3)} ms`)
}

/**
 * The view and the SQL condition of a row must select the same messages, or the two times compare
 * different work. The condition is put into the statement as text, so it has to be a constant.
 */
const VIEWS = [
  ['all mail', {}, 'true'],
  ['unread mail', { filterUnread: true }, 'e.unread = 1'],
  ['starred mail', { filterFlagged: true }, 'e.is_starred = 1'],
  ['mail with attachments', { filterAttachments: true }, 'e.has_attachments = 1'],
] as const

const readLists = async (): Promise<void> => {
  for (const [name, view, condition] of VIEWS) {
    await compare(
      `A page of 50 of ${name}`,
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

/**
 * Reads again and again, each time with other filters and other pinned messages, to see whether the memory
 * grows.
 */
const checkMemoryOfManyReads = async (): Promise<void> => {
  // The resident memory of the whole process, which includes the database thread.
  const megabytes = () => Math.round(process.memoryUsage().rss / 2 ** 20)
  const read = async (first: number): Promise<void> => {
    for (let n = first; n < first + 5_000; n++) {
      // The remainders vary both the filters and the lengths of the lists. For n = 9 it asks for
      // starred mail with nine pinned messages, m9 to m17, and two pinned conversations, t0-9 and
      // t0-10. The lists reach 199 and 6 entries and can be empty.
      await store.getEmailsForFolder(account, 'INBOX', {
        filterUnread: n % 2 === 0,
        filterFlagged: n % 3 === 0,
        sinceTs: Date.parse(messageOf(200 + (n % 50)).email.date),
        stickyEmailIds: Array.from({ length: n % 200 }, (_, index) => `m${n + index}`),
        stickyThreadIds: Array.from({ length: n % 7 }, (_, index) => `t0-${n + index}`),
      })
    }
  }
  // The first 5,000 reads let caches fill up. The next 5,000 go on with new numbers, so what is
  // added after `before` points to memory that is kept for each read.
  await read(0)
  const before = megabytes()
  await read(5_000)
  console.log(`Memory after 5,000 reads: ${before} MB, after 10,000: ${megabytes()} MB`)
}

const SIX_FOLDERS = ACCOUNTS.flatMap(accountId =>
  ['INBOX', 'Work'].map(folderId => ({ accountId, folderId })),
)

const readMerged = async (): Promise<void> => {
  // Each folder gives its own newest 101 rows. That is enough, since the newest 101 of all folders
  // cannot include more than 101 from one, and at most 606 rows remain to be sorted. The numbered
  // `?1` lets all six parts share one bound value.
  const arms = SIX_FOLDERS.map(
    ({ accountId, folderId }) => `
      SELECT * FROM (SELECT email_id, date_ts FROM email_folders
        WHERE account_id = '${accountId}' AND folder_id = '${folderId}' AND date_ts <= ?1
        ORDER BY date_ts DESC, email_id LIMIT 101)`,
  ).join(' UNION ALL ')
  const ts = Date.parse(messageOf(MESSAGES / 2).email.date)
  await compare(
    'A window of 100 over six folders',
    each(() =>
      store.getAggregateEmailsRange(SIX_FOLDERS, { limit: 100, upper: { ts, id: '', inclusive: true } }),
    ),
    'a bare read',
    bare(
      `SELECT e.* FROM (${arms}) CROSS JOIN emails e ON e.id = email_id ORDER BY date_ts DESC, e.id LIMIT 101`,
      ts,
    ),
  )
  // The ratio sets the position to jump to: 50,000 of 100,000 for all mail and 5,000 for unread
  // mail, which is the middle if one message in ten is unread.
  for (const [name, view, ratio] of [
    ['all mail', {}, 2],
    ['unread mail', { filterUnread: true }, 20],
  ] as const) {
    await compare(
      `A jump to the middle of ${name}`,
      each(() => store.locateAggregateCursor(SIX_FOLDERS, MESSAGES / ratio, view)),
      'one bare count',
      bare('SELECT count(*) FROM email_folders WHERE date_ts > ?', ts),
    )
  }
  // Checks the result as well as the time: position 50,000 must be message m50000. This relies on
  // the messages being numbered from the newest to the oldest over all six folders. A missing
  // cursor fails too.
  const cursor = await store.locateAggregateCursor(SIX_FOLDERS, MESSAGES / 2)
  if (cursor?.id !== `m${MESSAGES / 2}`) throw new Error(`The jump has landed at ${cursor?.id}`)
}

const findWords = async (): Promise<void> => {
  // The last entry is the same search in the syntax of the full-text index: a quoted word with a
  // star finds all words that begin with it. The bare statement sorts by date and computes no
  // rank.
  const searches = [
    ['a word that nearly all hold', 'lamp', '"lamp"*'],
    ['two letters with which a word of most begins', '1a', '"1a"*'],
  ] as const
  for (const [what, query, match] of searches) {
    await compare(
      `Search for ${what}`,
      each(() => store.searchEmails(query, { skipRanks: true })),
      'a bare read',
      bare(
        `SELECT e.* FROM (SELECT rowid FROM email_fts WHERE email_fts MATCH ?) hit
         CROSS JOIN emails e ON e.rowid = hit.rowid ORDER BY e.date DESC LIMIT 50`,
        match,
      ),
    )
  }
  // Both searches are set beside the same scan of the sender column. Its pattern begins with a
  // percent sign, so no index can lead to the address and rows have to be tested one by one.
  const people = [
    ['sender', { fromSender: 'person7@post.example' }],
    ['sender or recipient', { participant: 'person7@post.example' }],
  ] as const
  for (const [what, filters] of people) {
    await compare(
      `Mail with a person as ${what}`,
      each(() => store.searchEmails('', { filters })),
      'a bare scan',
      bare(
        `SELECT id FROM emails WHERE from_addr LIKE '%<person7@post.example>' ORDER BY date DESC LIMIT 50`,
      ),
    )
  }
  // Months count from zero in `Date.UTC`, so 11 is December and both sides start at 25 December
  // 2025.
  await compare(
    'The mail of the last days',
    each(() => store.listRecentEmails({ sinceMs: Date.UTC(2025, 11, 25) })),
    'a bare read',
    bare(`SELECT * FROM emails WHERE date >= '2025-12-25' ORDER BY date DESC LIMIT 40`),
  )
}

const readThreads = async (): Promise<void> => {
  // The ids run from t0-0 to t0-441 in steps of nine. The bare statement takes them as one JSON
  // parameter, which `json_each` turns back into rows.
  const threads = Array.from({ length: 50 }, (_, n) => `t0-${n * 9}`)
  await compare(
    'The counts of 50 conversations',
    each(() => store.getThreadCounts(account, threads)),
    'a bare read',
    bare(
      `SELECT thread_id, count(*), sum(unread) FROM emails WHERE thread_id IN (SELECT value FROM json_each(?))
       GROUP BY thread_id`,
      JSON.stringify(threads),
    ),
  )
}

const pickForPrefetch = async (): Promise<void> => {
  // Copies of the first 2,000 messages under new ids. The `text` that `messageOf` returns beside
  // the email is left out, so they are stored without one and there is something to pick.
  const bodiless = Array.from({ length: 2_000 }, (_, n) => {
    const { email, folders } = messageOf(n)
    return { email: { ...email, id: `new${n}` }, folders }
  })
  await store.setEmails(bodiless)
  await compare(
    'The next message without a text',
    each(() => store.pickNextPrefetchCandidate(['new0', 'new1'])),
    'a bare read',
    bare('SELECT id FROM emails WHERE has_full_body = 0 ORDER BY date DESC LIMIT 1'),
  )
}

try {
  await writeAgain()
  await readLists()
  await checkMemoryOfManyReads()
  await readMerged()
  await findWords()
  await readThreads()
  // Stays last because it adds 2,000 messages, which would shift the positions that `readMerged`
  // checks.
  await pickForPrefetch()
} finally {
  await closeAll()
}
