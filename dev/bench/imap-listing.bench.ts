// Measures listing and reading over IMAP, compared with the bare IMAP client on the same Dovecot. For a
// larger folder: node dev/bench/imap-listing.bench.ts 200000

import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setDefaultCACertificates } from 'node:tls'
import { ImapFlow } from 'imapflow'
import { HEADER_QUERY } from '#main/mail-api/direct/imap/fetch-messages.ts'
import { createNativeImap } from '#main/mail-api/direct/imap/imap-session.ts'
import { createCertificates } from '#tests/support/mail-servers/certificates.ts'
import { startDovecot } from '#tests/support/mail-servers/dovecot.ts'
import { credentialsFor } from '#tests/support/mail-servers/mail-credentials.ts'
import { compare } from './compare.ts'
import { ADDRESS, fillInbox, fillMigratedFolder, PASSWORD } from './dovecot-inbox.ts'

/**
 * Compares IMAP sessions of the application with a plain client, without the database or the sync
 * around them. One session, `imap`, is shared by the comparisons that leave out the login, and its
 * first listing supplies the sync token and the message that later steps use. Comparisons that
 * include the login open and close their own sessions. `fetchBare` and `timeOf` serve the
 * different cases, and `listAllHeaders` also watches the main loop. The folders must be filled
 * before the first login.
 */
const MESSAGES = Number(process.argv[2] ?? 30_000)
const MIGRATED_MESSAGES = 20_000
const HEADERS_ONLY = { includeBody: false, priority: 'background' } as const

const folder = mkdtempSync(join(tmpdir(), 'vedovud-bench-'))
const certificates = createCertificates(join(folder, 'certificates'))
// Must come before any connection: the certificate of the server is signed by this authority,
// which Node does not know by default.
setDefaultCACertificates([readFileSync(certificates.authority, 'utf8')])
const server = await startDovecot(folder, certificates)
const credentials = credentialsFor({ ...server, host: 'localhost', address: ADDRESS, password: PASSWORD })
const imap = createNativeImap(credentials)

const logInBare = async (): Promise<ImapFlow> => {
  const auth = { user: ADDRESS, pass: PASSWORD }
  const client = new ImapFlow({ host: 'localhost', port: server.tlsPort, secure: true, auth, logger: false })
  await client.connect()
  return client
}

const fetchBare = async (client: ImapFlow, ...request: Parameters<ImapFlow['fetch']>): Promise<void> => {
  await client.mailboxOpen('INBOX', { readOnly: true })
  // Consuming the iterator is what downloads the messages, so the loop is needed although it does
  // nothing with them.
  for await (const _ of client.fetch(...request));
}

/**
 * Returns the average of one repetition, so that short work can be measured: 20 repetitions in 60
 * ms give 3 ms.
 */
const timeOf =
  (work: () => Promise<unknown>, repeats = 1) =>
  async (): Promise<number> => {
    const start = performance.now()
    for (let repeat = 0; repeat < repeats; repeat++) await work()
    return (performance.now() - start) / repeats
  }

let longestStallMs = 0

const listAllHeaders = async (): Promise<void> => {
  const loopDelay = monitorEventLoopDelay({ resolution: 1 })
  loopDelay.enable()
  let listed = 0
  let pageToken: string | undefined
  do {
    // Without a token the listing begins at the first page. With full pages of 200, 30,000
    // messages take 150 calls.
    const page = await imap.list({ ...HEADERS_ONLY, limit: 200, pageToken })
    listed += page.emails.length
    pageToken = page.pageToken ?? undefined
  } while (pageToken)
  loopDelay.disable()
  longestStallMs = Math.max(longestStallMs, loopDelay.max / 1e6)
  // Skipped or repeated messages change the total, so a faulty listing cannot pass as a fast one.
  if (listed !== MESSAGES) throw new Error(`Listed ${listed} of ${MESSAGES} messages`)
}

try {
  // Has to come first, because it creates the directory into which `fillMigratedFolder` writes.
  fillInbox(folder, MESSAGES)
  fillMigratedFolder(folder, 'Migrated', MIGRATED_MESSAGES)
  const bare = await logInBare()
  // Warms up: Dovecot builds its index, and the parser is loaded.
  await fetchBare(bare, '1:*', HEADER_QUERY)
  const { emails, syncToken } = await imap.list({ ...HEADERS_ONLY, limit: 200 })
  // Messages are numbered in the order of filling, so the newest have the highest numbers: of
  // 30,000, the newest 100 are `29901:*`.
  const newest = (count: number) => `${MESSAGES - count + 1}:*`

  await compare(
    'Login and the newest 100',
    timeOf(async () => {
      const session = createNativeImap(credentials)
      await session.list({ ...HEADERS_ONLY, limit: 100 })
      session.close()
    }),
    'the bare client',
    timeOf(async () => {
      const client = await logInBare()
      await fetchBare(client, newest(100), HEADER_QUERY)
      client.close()
    }),
  )
  // Each repetition passes the same token and ignores the one it gets back, so all of them ask for
  // the same check.
  await compare(
    'A pass over 200 unchanged flags',
    timeOf(() => imap.list({ ...HEADERS_ONLY, syncToken }), 20),
    'the bare client',
    timeOf(() => fetchBare(bare, newest(200), { flags: true }), 20),
  )
  const firstPageOf = (folderId: string) => async () => {
    const session = createNativeImap(credentials)
    await session.list({ ...HEADERS_ONLY, folderId, limit: 100, fillsGaps: true })
    session.close()
  }
  // The inbox has already been read by the warm-up above. This unmeasured call does the same for
  // the migrated folder, so that neither is compared on its first opening.
  await firstPageOf('Migrated')()
  // In the migrated folder the numbers run against the dates: message 20,000 is appended first, so
  // number 1 has the newest date.
  await compare(
    `The first page of ${MIGRATED_MESSAGES} messages that were filed newest first`,
    timeOf(firstPageOf('Migrated')),
    'that of the inbox, which is in order',
    timeOf(firstPageOf('INBOX')),
  )
  // Reads the first message of the earlier listing, while the plain client fetches the last number
  // in the folder. Both are the same message as long as the listing begins with the newest.
  await compare(
    'A body fetched and decoded',
    timeOf(() => imap.read(emails[0]?.id ?? '', 'INBOX', 'prefetch'), 200),
    'fetching it',
    timeOf(() => fetchBare(bare, newest(1), { source: true }), 200),
  )
  const fetchAllBare = async () => {
    const client = await logInBare()
    await fetchBare(client, '1:*', HEADER_QUERY)
    client.close()
  }
  // The last comparison logs in with a new client for each run, so the shared one is no longer
  // needed.
  bare.close()
  await compare(
    `All ${MESSAGES} headers, decoded`,
    timeOf(listAllHeaders),
    'fetching them',
    timeOf(fetchAllBare),
    3,
  )
  console.log(`The main loop stood for ${Math.round(longestStallMs)} ms at most while they were listed`)
} finally {
  // The session is closed before its server, and the folder is removed last, because the server
  // works in it.
  imap.close()
  await server.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
}
