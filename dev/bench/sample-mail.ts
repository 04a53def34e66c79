// Generates the mail of a large mailbox, which is the same in every run.

import { DatabaseSync } from 'node:sqlite'
import { SCHEMA_SQL } from '#db-worker/mail-store/file/schema.ts'
import { inTransaction } from '#db-worker/transaction.ts'

/**
 * Everything about a message is computed from its number, without chance or a clock, so two stores
 * filled from the same numbers hold the same mail. Pages of messages are either returned as
 * objects for a store or written straight into SQLite tables. A caller of the bare writer writes
 * page after page by first number, then closes the connection.
 */
export const MESSAGES = 100_000
export const PAGE = 100
export const EXPIRES = '2100-01-01T00:00:00.000Z'
export const ACCOUNTS = [
  'gmail-ada@post.example',
  'outlook-ada@post.example',
  'imap-ada@post.example',
] as const

/**
 * The numbers rise with n, so all 20,000 words differ. The first is 104729 in base 36, "28t5".
 */
const words = Array.from({ length: 20_000 }, (_, n) => (n * 7_919 + 104_729).toString(36))

const wordAt = (n: number): string => words[n % words.length] ?? ''

/** Generates a text of about 1 KB. Nearly all texts contain "lamp", and every tenth contains "keeper". */
const textOf = (n: number): string =>
  [
    ...Array.from({ length: 180 }, (_, index) => wordAt(n * 31 + index * index * 17)),
    n % 50 === 0 ? '' : 'lamp',
    n % 10 === 0 ? 'keeper' : '',
  ].join(' ')

/** Generates a message. Two thirds of all messages are in the inbox of their account. */
export const messageOf = (n: number) => {
  // The position within the account. Message 7 belongs to the second account at place 2, so it is
  // in "Work" and shares thread "t1-1" with message 10, at place 3. Its date is seven minutes
  // before the start of 2026, since higher numbers are older.
  const place = Math.floor(n / ACCOUNTS.length)
  return {
    email: {
      id: `m${n}`,
      accountId: ACCOUNTS[n % ACCOUNTS.length] ?? '',
      threadId: `t${n % ACCOUNTS.length}-${place >> 1}`,
      subject: `${wordAt(n)} ${n}`,
      snippet: 'A few words',
      from: `Person ${n % 500} <person${n % 500}@post.example>`,
      to: ['Ada <ada@post.example>'],
      date: new Date(Date.UTC(2026, 0, 1) - n * 60_000).toISOString(),
      unread: place % 10 === 0,
      isStarred: place % 50 === 0,
      hasAttachments: place % 5 === 0,
      messageId: `<${n}@post.example>`,
      expiresAt: EXPIRES,
    },
    folders: [place % 3 === 2 ? 'Work' : 'INBOX'],
    text: textOf(n),
  }
}

/**
 * Returns PAGE messages from `first` on, so 100 gives m100 to m199. It does not stop at MESSAGES;
 * the caller keeps to that limit.
 */
export const pageOf = (first: number, withText = true) =>
  Array.from({ length: PAGE }, (_, index) => {
    const { email, folders, text } = messageOf(first + index)
    return { email: withText ? { ...email, textBody: text } : email, folders }
  })

/** Writes the messages into plain tables, for comparison. */
export const bareWriter = (path: string) => {
  const connection = new DatabaseSync(path)
  // A negative cache size counts in KiB, so this allows 64 MiB.
  connection.exec(
    `PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA cache_size = -65536; ${SCHEMA_SQL}`,
  )
  const email = connection.prepare(`
    INSERT INTO emails (rowid, id, account_id, thread_id, subject, snippet, from_addr, date, unread, is_starred,
      has_attachments, message_id, has_full_body, expires_at, extras_json)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 1, ?, ?)`)
  // This and the next statement name no columns, so their values depend on the column order in
  // SCHEMA_SQL.
  const body = connection.prepare('INSERT INTO email_bodies VALUES (?, NULL, ?, ?)')
  const place = connection.prepare('INSERT INTO email_folders VALUES (?, ?, ?, ?)')
  const entry = connection.prepare(`
    INSERT INTO email_fts (rowid, email_id, subject, snippet, from_addr, body, recipients) VALUES (?, ?, ?, ?, ?, ?, ?)`)

  const write = (n: number): void => {
    const { email: message, folders, text } = messageOf(n)
    const { id, accountId, threadId, subject, snippet, from, to, date, unread, isStarred } = message
    // SQLite has no booleans, so they become 0 or 1. Their order must match the three columns in
    // the INSERT.
    const flags = [unread, isStarred, message.hasAttachments].map(Number)
    const extras = JSON.stringify({ to })
    // Row ids start at 1 while messages start at 0. The search entry below gets the same row id,
    // which ties the two rows together.
    email.run(
      n + 1,
      id,
      accountId,
      threadId,
      subject,
      snippet,
      from,
      date,
      ...flags,
      message.messageId,
      EXPIRES,
      extras,
    )
    body.run(id, text, date)
    for (const folder of folders) place.run(id, accountId, folder, Date.parse(date))
    entry.run(n + 1, id, subject, snippet, from, text, to.join(' '))
  }

  return {
    // One transaction holds the whole page, because a commit for each message would take up much
    // of the time.
    writePage: (first: number): void =>
      inTransaction(connection, () => {
        for (let n = first; n < first + PAGE; n++) write(n)
      }),
    close: () => connection.close(),
  }
}
