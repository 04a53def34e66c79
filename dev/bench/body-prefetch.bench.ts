// Measures the background fetch of message bodies, and how long a list waits while prefetch and repair are
// running.

import { setTimeout as pause } from 'node:timers/promises'
import { ImapFlow } from 'imapflow'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { listWindowRead } from '#main/mail/mailbox/lists/window-read.ts'
import { BodyPrefetchWorker } from '#main/mail/sync/prefetch/body-prefetch.ts'
import { afterUse, closeAll } from '#tests/support/after-use.ts'
import { createMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { compare, median } from './compare.ts'
import { ADDRESS, PASSWORD, startFilledDovecot } from './dovecot-inbox.ts'
import { timed } from './large-mailbox.ts'

const MESSAGES = 1000
const THREAD_LENGTH = 4
const THREADING_HEADERS = ['Message-ID', 'References', 'In-Reply-To']
const DAY_MS = 86_400_000

const openRecentInbox = async () => {
  const { folder, endpoint } = await startFilledDovecot(MESSAGES, Date.now() - 2 * DAY_MS)
  const opened = await createMailbox({ messagesPerMailbox: 0 })
  const { api, backend, mailbox } = opened
  // The SMTP entry only completes the login: nothing here sends mail, so it can repeat the IMAP
  // endpoint.
  const login = { address: ADDRESS, username: ADDRESS, password: PASSWORD, imap: endpoint, smtp: endpoint }
  const { accountId } = backend.store.of(imapAccounts).put(login)
  api.startNativeMail(backend.store.user.id, folder)
  afterUse(api.logoutNativeMail)
  await opened.open()
  const { storage, syncManager } = opened.stores()
  // A query for one column gives its bare values, which is also how the count of missing bodies is
  // read below.
  const listIds = () => opened.query('SELECT id FROM emails WHERE account_id = ?', accountId).map(String)

  const repair = async (): Promise<void> => {
    await mailbox.reconcileService?.runImmediate(accountId, 'bench')
  }
  await syncManager.updateFolder(accountId, 'INBOX')
  // One update need not bring in the whole inbox, so repairs follow until all 1,000 messages are
  // listed. The results are divided by MESSAGES and would be wrong with fewer.
  while (listIds().length < MESSAGES) await repair().then(() => pause(100))

  /** Prefetches all bodies without pauses or a budget. Returns the milliseconds for each body. */
  const prefetchAll = async (): Promise<number> => {
    // Resets the stored bodies, so that every round has all of them to fetch again.
    for (const id of listIds()) await storage.updateEmailBody(id, {})
    const idle = Promise.withResolvers<void>()
    const worker = new BodyPrefetchWorker({
      storage,
      emailApi: api,
      throttleMs: 0,
      wakeDebounceMs: 0,
      accountBudgetPerWindow: Number.POSITIVE_INFINITY,
      // The worker reports its progress by name, and this report ends the measurement. Later ones
      // do no harm, since a promise resolves only once.
      track: name => name === 'body_prefetch_loop_idle' && idle.resolve(),
    })
    const ms = await timed(() => {
      worker.start()
      return idle.promise
    })
    await worker.stop()
    // An idle worker may still have skipped messages, which would make the run look fast. Such a
    // run fails here instead of giving a number.
    const [missing] = opened.query(
      'SELECT count(*) FROM emails WHERE account_id = ? AND NOT has_full_body',
      accountId,
    )
    if (missing !== 0) throw new Error(`${missing} bodies were not stored`)
    return ms / MESSAGES
  }
  const readPage = () =>
    timed(() => listWindowRead(mailbox, { accountId, folderId: 'INBOX', op: 'jump', targetIndex: 0 }))
  return { endpoint, prefetchAll, repair, readPage }
}

try {
  const { endpoint, prefetchAll, repair, readPage } = await openRecentInbox()
  const auth = { user: ADDRESS, pass: PASSWORD }
  const client = new ImapFlow({ host: endpoint.host, port: endpoint.port, secure: true, auth, logger: false })
  afterUse(() => client.close())
  await client.connect()
  await client.mailboxOpen('INBOX', { readOnly: true })
  const fetchBare = async (): Promise<void> => {
    // Asks for four messages at a time, the length of a conversation: 1:4, 5:8 and so on up to
    // 997:1000, in 250 requests.
    for (let first = 1; first <= MESSAGES; first += THREAD_LENGTH)
      await client.fetchAll(`${first}:${first + THREAD_LENGTH - 1}`, { source: true })
  }
  // Takes three rounds instead of the usual five, as each one fetches the whole inbox twice.
  await compare(
    'A body fetched, parsed and stored',
    prefetchAll,
    'a bare fetch',
    async () => (await timed(fetchBare)) / MESSAGES,
    3,
  )

  // The prefetch finds a conversation by searching for its first message, which is most of the server's work.
  const searchAndFetchBare = async (): Promise<void> => {
    for (let first = 0; first < MESSAGES; first += THREAD_LENGTH) {
      await client.mailboxOpen('INBOX', { readOnly: true })
      // A conversation is named after its first message: report-0, report-4 and so on. That
      // message matches by its own Message-ID, and its replies by the headers that refer to it.
      const or = THREADING_HEADERS.map(name => ({ header: { [name]: `report-${first}@mail.test` } }))
      // Search and fetch both use sequence numbers by default, so the result can be passed on as
      // it is. A search that fails gives false, which becomes an empty list.
      await client.fetchAll((await client.search({ or })) || [], { source: true })
    }
  }
  await compare(
    'The same',
    prefetchAll,
    'a bare search and fetch',
    async () => (await timed(searchAndFetchBare)) / MESSAGES,
    3,
  )

  const pageTimes: number[] = []
  // Two repairs run one after the other beside the prefetch. The result true marks the end for the
  // loop below, where a pause gives false.
  const work = Promise.all([prefetchAll(), repair().then(repair)]).then(() => true)
  // Reads a page about every 20 ms until the work is done, one at a time, so the number of samples
  // depends on how long the work takes. If the work fails, the race throws and ends the loop.
  while (!(await Promise.race([work, pause(20, false)]))) pageTimes.push(await readPage())
  const [usual, longest] = [median(pageTimes), Math.max(...pageTimes)].map(ms => ms.toFixed(1))
  console.log(
    `A page of the list during prefetch and repair: ${usual} ms, at most ${longest} ms of ${pageTimes.length}`,
  )
} finally {
  await closeAll()
}
