// Measures a sync compared with a bare fetch from Dovecot, and the refresh of a large cached folder.

import { monitorEventLoopDelay } from 'node:perf_hooks'
import { type FetchQueryObject, ImapFlow } from 'imapflow'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { createSyncManager } from '#main/mail/sync/sync-manager.ts'
import type { SyncResult } from '#main/mail/sync/sync-types.ts'
import { HEADER_QUERY } from '#main/mail-api/direct/imap/fetch-messages.ts'
import { afterUse, closeAll } from '#tests/support/after-use.ts'
import { openLiveInbox } from '#tests/support/mailbox/open-live-inbox.ts'
import { LIST_ROUTE, openSync } from '#tests/support/mailbox/open-sync.ts'
import { compare } from './compare.ts'
import { ADDRESS, PASSWORD, startFilledDovecot } from './dovecot-inbox.ts'
import { timed } from './large-mailbox.ts'
import { MESSAGES, PAGE, pageOf } from './sample-mail.ts'

/**
 * Makes two independent comparisons. The first repeatedly empties the cache of an IMAP account and
 * syncs one page into it, beside a plain client that logs in and fetches the same range. The
 * second fills one of two Gmail inboxes with cached messages and refreshes both after new mail,
 * which shows what the size of the cache costs. Both go through `timeUpdate`, so a failed sync
 * stops the benchmark instead of counting as a fast one.
 */
const IMAP_MESSAGES = 30_000

const timeUpdate = (update: () => Promise<SyncResult>): Promise<number> =>
  timed(async () => {
    const result = await update()
    // A sync can report failure in its result without throwing, so the result has to be checked
    // here.
    if (!result.ok) throw new Error(result.reason)
  })

const compareFirstImapPage = async (): Promise<void> => {
  const { folder, endpoint } = await startFilledDovecot(IMAP_MESSAGES)
  const { api, backend, storage, storedIds } = await openSync({ messagesPerMailbox: 0 })
  const login = { address: ADDRESS, username: ADDRESS, password: PASSWORD, imap: endpoint, smtp: endpoint }
  const { accountId } = backend.store.of(imapAccounts).put(login)
  afterUse(api.logoutNativeMail)

  const fetchBare = (query: FetchQueryObject) => () =>
    timed(async () => {
      const auth = { user: ADDRESS, pass: PASSWORD }
      // A new client for each run puts the connection and the login into the measured time, as in
      // `pull`.
      const client = new ImapFlow({
        host: endpoint.host,
        port: endpoint.port,
        secure: true,
        auth,
        logger: false,
      })
      await client.connect()
      await client.mailboxOpen('INBOX', { readOnly: true })
      // The range is that of the newest page: with 30,000 messages and a page of 100 it is
      // `29901:*`.
      await client.fetchAll(`${IMAP_MESSAGES - PAGE + 1}:*`, query)
      client.close()
    })

  /** Syncs into an empty cache, beginning with the login. `initialSyncDone` leaves out the bodies. */
  const pull = (cursor: Readonly<{ initialSyncDone: boolean }>) => async (): Promise<number> => {
    // Ending the previous session first makes the next sync log in again, instead of using an open
    // connection.
    await api.logoutNativeMail()
    api.startNativeMail(backend.store.user.id, folder)
    await storage.deleteAccount(accountId)
    // The cursor is saved after the account is deleted, so that the deletion cannot take it away.
    await storage.saveFolderCursor(accountId, 'INBOX', cursor)
    // A new manager carries no state in memory from the run before. The single page size keeps the
    // sync to `PAGE` messages, which the check below relies on.
    const manager = createSyncManager({ storage, emailApi: api, config: { refreshPageSizes: [PAGE] } })
    manager.setMailboxAccounts([{ id: accountId, email: ADDRESS, platform: 'imap' }])
    const ms = await timeUpdate(() => manager.updateFolder(accountId, 'INBOX'))
    if (storedIds(accountId, 'INBOX').length !== PAGE) throw new Error('The page was not stored')
    return ms
  }

  // Warms up: Dovecot builds its index, and the parser is loaded.
  await pull({ initialSyncDone: false })()
  await compare(
    'Login, and 100 headers stored',
    pull({ initialSyncDone: true }),
    'a bare fetch',
    fetchBare(HEADER_QUERY),
  )
  await compare(
    'Login, and 100 messages stored',
    pull({ initialSyncDone: false }),
    'a bare fetch',
    fetchBare({ source: true }),
  )
}

const compareLargeRefresh = async (): Promise<void> => {
  // Both inboxes are opened alike, and only the large one gets the additional cached messages. The
  // difference between the two times therefore comes from the cache.
  const [small, large] = [await openLiveInbox('gmail'), await openLiveInbox('gmail')]
  const { storage, accountId, inboxId } = large
  for (let first = 0; first < MESSAGES; first += PAGE)
    await storage.setEmails(
      pageOf(first, false).map(({ email }) => ({ ...email, accountId, folderId: inboxId })),
    )

  let longestStallMs = 0
  let mostRequests = 0
  const refresh = (inbox: typeof large) => async (): Promise<number> => {
    inbox.deliver(PAGE)
    // The backend keeps its list of requests across runs, so the requests of this run are the
    // difference of two lengths.
    const requestsBefore = inbox.backend.requests.to(LIST_ROUTE).length
    const loopDelay = monitorEventLoopDelay({ resolution: 1 })
    loopDelay.enable()
    const ms = await timeUpdate(() => inbox.update({ force: true }))
    loopDelay.disable()
    // The histogram counts in nanoseconds: a maximum of 12,000,000 becomes 12 ms. Both maxima
    // cover the runs of both folders, because both use this function.
    longestStallMs = Math.max(longestStallMs, loopDelay.max / 1e6)
    mostRequests = Math.max(mostRequests, inbox.backend.requests.to(LIST_ROUTE).length - requestsBefore)
    return ms
  }
  await compare(
    `A refresh over ${MESSAGES} cached messages`,
    refresh(large),
    'one of a small folder',
    refresh(small),
  )
  console.log(
    `At most ${mostRequests} requests; the main loop stood for ${Math.round(longestStallMs)} ms at most`,
  )
}

try {
  await compareFirstImapPage()
  await compareLargeRefresh()
} finally {
  await closeAll()
}
