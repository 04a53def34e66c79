// All that the application talks to in a development run: the local backend, and the IMAP server of the sample user.

import { imapAccounts } from '#local-backend/mail/imap-accounts.ts'
import { imapLogins } from '#local-backend/mail/imap-logins.ts'
import type { Mailbox } from '#local-backend/mail/mailbox.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { createArrival } from '#local-backend/sample/recent/arrivals.ts'
import { type BackendOptions, type LocalBackend, startLocalBackend } from '#local-backend/server.ts'
import { messageOf } from '#shared/outside-values.ts'
import { type SampleImapServer, startImapServer } from './imap-server.ts'

export type SampleServers = AsyncDisposable &
  Readonly<{
    backend: LocalBackend
    /** What leads the application to them. */
    variables: Readonly<Record<string, string>>
    /** The first mail comes after 20 s, then one every few minutes. */
    startNewMail(): void
  }>

type ServerOptions = Pick<BackendOptions, 'port' | 'dataFolder'> &
  Readonly<{ inboxSize?: number | undefined }>

/** Each is composed and stored at every start. */
const IMAP_MESSAGE_COUNT = 200
const FIRST_MAIL_MS = 20_000
const NEXT_MAIL_MS = 3 * 60_000

export const startSampleServers = async ({
  inboxSize,
  ...options
}: ServerOptions): Promise<SampleServers> => {
  await using resources = new AsyncDisposableStack()
  const backend = await startLocalBackend({
    ...options,
    sample: { isLifelike: true, gmailInboxSize: inboxSize },
  })
  resources.defer(backend.close)
  const { store } = backend
  const mail = store.of(mailboxes)
  const mailboxOf = { gmail: mail.of('gmail'), outlook: mail.of('outlook'), imap: mail.of('imap') }

  // The backend's own copy only supplies the messages: the application finds them on the real server.
  mail.disconnect(mailboxOf.imap.accountId)
  const imapServer = resources.use(await startFilledImapServer(mailboxOf.imap).catch(reportMissingImap))
  if (imapServer) {
    store.of(imapLogins).name(imapServer.login)
    store.of(imapAccounts).put(imapServer.login)
  }

  let timer: NodeJS.Timeout | undefined
  resources.defer(() => clearTimeout(timer))
  const deliver = (position: number) => {
    timer = setTimeout(deliver, NEXT_MAIL_MS, position + 1)
    const { provider, message } = createArrival(position, provider => mailboxOf[provider].owner)
    const delivered = mailboxOf[provider].deliver(message)
    if (provider === 'imap')
      imapServer
        ?.append([delivered])
        .catch(error => console.error(`A new sample mail is lost: ${messageOf(error)}`))
  }

  const running = resources.move()
  return {
    backend,
    variables: {
      VEDOVUD_PLATFORM_PORT: String(backend.port),
      ...(imapServer && { NODE_EXTRA_CA_CERTS: imapServer.authoritiesFile }),
    },
    startNewMail: () => {
      timer ??= setTimeout(deliver, FIRST_MAIL_MS, 0)
    },
    [Symbol.asyncDispose]: () => running.disposeAsync(),
  }
}

const startFilledImapServer = async ({ folders, messages }: Mailbox): Promise<SampleImapServer> => {
  await using resources = new AsyncDisposableStack()
  const server = resources.use(await startImapServer())
  await server.createFolders(folders.filter(({ wellKnownName }) => !wellKnownName))
  await server.append(messages.slice(0, IMAP_MESSAGE_COUNT).reverse())
  resources.move()
  return server
}

const reportMissingImap = (error: NodeJS.ErrnoException): undefined => {
  const isProgramMissing = error.code === 'ENOENT' && error.syscall?.startsWith('spawn')
  const reason = isProgramMissing ? `${error.path} is not installed` : error.message.split('\n')[0]
  console.log(`The sample has no IMAP mailbox: ${reason}.`)
}
