// Measures an IMAP inbox of 30,000 messages in the complete mail service: loading and storing all headers
// page by page, and a check of the flags that finds no change. Both are compared with the bare IMAP client on
// the same Dovecot.

import { DatabaseSync } from 'node:sqlite'
import { ImapFlow } from 'imapflow'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { listFromRemote } from '#main/mail/mailbox/lists/remote-page.ts'
import { _incrementalSyncAccount } from '#main/mail/sync/change-cycle.ts'
import { findProgress } from '#main/mail/sync/sync-accounts.ts'
import { HEADER_QUERY } from '#main/mail-api/direct/imap/fetch-messages.ts'
import { afterUse, closeAll } from '#tests/support/after-use.ts'
import { createMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { compare } from './compare.ts'
import { ADDRESS, PASSWORD, startFilledDovecot } from './dovecot-inbox.ts'
import { timed } from './large-mailbox.ts'
import { PAGE } from './sample-mail.ts'

/**
 * Opens the mail service and a plain IMAP client on the same filled inbox. A first sync stores the
 * newest messages, then paging through the remote list stores the rest, and the number of rows is
 * checked. Only then is a trigger added to the database, so that it records nothing but the
 * updates made by the later passes over the flags. Those passes need the progress that the first
 * sync has left in the sync manager.
 */
const MESSAGES = 30_000

try {
  const { folder, endpoint } = await startFilledDovecot(MESSAGES)
  const { api, backend, mailbox, open, stores, query, fileOf } = await createMailbox({
    messagesPerMailbox: 0,
  })
  const login = { address: ADDRESS, username: ADDRESS, password: PASSWORD, imap: endpoint, smtp: endpoint }
  const { accountId } = backend.store.of(imapAccounts).put(login)
  api.startNativeMail(backend.store.user.id, folder)
  afterUse(api.logoutNativeMail)

  const auth = { user: ADDRESS, pass: PASSWORD }
  const client = new ImapFlow({ host: endpoint.host, port: endpoint.port, secure: true, auth, logger: false })
  afterUse(() => client.close())
  await client.connect()
  // The client stays logged in between runs, so this time covers opening the inbox and the fetch,
  // but no login.
  const fetchBare = (...request: Parameters<ImapFlow['fetch']>) =>
    timed(async () => {
      await client.mailboxOpen('INBOX', { readOnly: true })
      // The empty loop is needed: messages arrive only as the iterator is consumed.
      for await (const _ of client.fetch(...request));
    })
  // Warms up: Dovecot builds its index.
  await fetchBare('1:*', HEADER_QUERY)

  await open()
  const { syncManager } = stores()
  const firstSyncMs = await timed(() => syncManager.updateFolder(accountId, 'INBOX'))
  const countStored = () => query('SELECT count(*) FROM emails WHERE account_id = ?', accountId)[0]
  console.log(`The first sync: ${Math.round(firstSyncMs)} ms for the newest ${countStored()}`)

  const loadAllPages = async (): Promise<void> => {
    let pageToken: string | null = null
    do {
      // The token is left out of the first request, which therefore begins at the first page. Each
      // answer supplies the token for the next request, and an answer without one ends the loop.
      // With full pages of 100, that makes 300 requests.
      const request = { accountId, folderId: 'INBOX', limit: PAGE, includeBody: false }
      ;({ pageToken } = await listFromRemote(mailbox, { ...request, ...(pageToken && { pageToken }) }))
    } while (pageToken)
  }
  // Only the first pass stores new headers. A repetition would find them in the database and
  // measure something else.
  await compare(
    `All ${MESSAGES} headers, stored`,
    () => timed(loadAllPages),
    'a bare fetch',
    () => fetchBare('1:*', HEADER_QUERY),
    1,
  )
  // Paging that stopped early would look fast, so the benchmark goes on only with the complete
  // folder.
  if (countStored() !== MESSAGES) throw new Error(`Stored ${countStored()} of ${MESSAGES} messages`)

  // `using` closes this connection when the block is left, before the `finally` part runs.
  using file = new DatabaseSync(fileOf(), { timeout: 5000 })
  // The trigger fires for updates from other connections too, and even when an update leaves the
  // values as they were. Needless writes therefore become visible.
  file.exec(`CREATE TABLE rewritten (id TEXT);
    CREATE TRIGGER note_rewrite AFTER UPDATE ON emails BEGIN INSERT INTO rewritten VALUES (new.id); END`)
  const progress = findProgress(syncManager.context, accountId)
  if (!progress) throw new Error('The account has not been synced')
  await compare(
    'A pass over unchanged flags',
    () => timed(() => _incrementalSyncAccount(syncManager.context, accountId, progress, 'INBOX')),
    'a bare fetch',
    // The check of the flags only covers messages that the sync itself has listed.
    () => fetchBare(`${MESSAGES - PAGE + 1}:*`, { flags: true }),
    21,
  )
  // A row that is rewritten in several passes is counted each time. Zero means that no pass
  // updated a stored message.
  console.log(`Rows rewritten by these passes: ${query('SELECT count(*) FROM rewritten')}`)
} finally {
  await closeAll()
}
