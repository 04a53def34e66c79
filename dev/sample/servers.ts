// Starts all servers for a development run: the local backend, and the IMAP and SMTP servers of the sample
// user.

import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { startReminders } from '#local-backend/calendar/reminders.ts'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { imapLogins } from '#local-backend/mail/imap/imap-logins.ts'
import type { Mailbox } from '#local-backend/mail/mailbox.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { type DeliveryOptions, deliver, startDelivery } from '#local-backend/mail/sending/delivery.ts'
import { createArrival } from '#local-backend/sample/recent/arrivals.ts'
import { type BackendOptions, type LocalBackend, startLocalBackend } from '#local-backend/server.ts'
import type { UserStore } from '#local-backend/store/user-store.ts'
import { messageOf } from '#shared/outside-values.ts'
import { type SampleImapServer, startImapServer } from './imap-server.ts'
import { composeDeliveredMail, parseReceivedMail } from './raw-message.ts'
import { postponeSampleMail } from './scheduled-and-snoozed-mail.ts'
import { startSmtpServer } from './smtp-server.ts'

export type SampleServers = AsyncDisposable &
  Readonly<{
    backend: LocalBackend
    /** The environment variables that lead the application to these servers. */
    variables: Readonly<Record<string, string>>
    /** Lets new mail arrive: the first message after 20 s, then one every few minutes. */
    startNewMail(): void
  }>

/**
 * `inboxSize` reaches only the Gmail mailbox; the IMAP mailbox has its own fixed limit.
 */
type ServerOptions = Pick<BackendOptions, 'port' | 'dataFolder' | 'openPasswordKey' | 'model'> &
  Pick<DeliveryOptions, 'answerDelayMs'> &
  Readonly<{ inboxSize?: number | undefined }>

/** How many messages the IMAP mailbox gets. They are all composed and stored at every start. */
const IMAP_MESSAGE_COUNT = 200
const FIRST_MAIL_MS = 20_000
const NEXT_MAIL_MS = 3 * 60_000

export const startSampleServers = async ({
  inboxSize,
  answerDelayMs,
  ...options
}: ServerOptions): Promise<SampleServers> => {
  // Stops what has already started if a later step throws. Entries are released in reverse order:
  // the timer, the SMTP server, the IMAP server, then the backend.
  await using resources = new AsyncDisposableStack()
  const backend = await startLocalBackend({
    ...options,
    sample: { isLifelike: true, gmailInboxSize: inboxSize },
  })
  resources.defer(backend.close)
  const { store } = backend
  const mail = store.of(mailboxes)
  const mailboxOf = { gmail: mail.of('gmail'), outlook: mail.of('outlook'), imap: mail.of('imap') }

  // The backend's own IMAP mailbox only provides the messages. The application reads them from the real
  // server.
  mail.disconnect(mailboxOf.imap.accountId)
  // A failure to start or fill the IMAP server is reported and becomes undefined, which `use`
  // accepts. The run then goes on without IMAP and SMTP.
  const imapServer = resources.use(await startFilledImapServer(mailboxOf.imap).catch(reportMissingImap))
  if (imapServer) {
    const smtpServer = await startDeliveringSmtpServer(store, imapServer)
    resources.defer(smtpServer.close)
    const smtp = { host: smtpServer.host, port: smtpServer.port, tls: 'starttls' } as const
    const login = { ...imapServer.login, smtp }
    store.of(imapLogins).name(login)
    store.of(imapAccounts).put(login)
  }
  postponeSampleMail(store, mailboxOf.gmail)
  store.of(scriptedAgent).conduct.isLifelike = true
  startDelivery(store, { answerDelayMs, imapInbox: imapServer && inboxOn(imapServer, store) })
  startReminders(store)

  let timer: NodeJS.Timeout | undefined
  // Reads `timer` only at disposal, so it clears whichever timeout is pending then.
  resources.defer(() => clearTimeout(timer))
  // Each run arms the next one before it delivers. Position 0 comes 20 s after `startNewMail`,
  // position 1 after 200 s and position 2 after 380 s.
  const deliverNewMail = (position: number) => {
    timer = setTimeout(deliverNewMail, NEXT_MAIL_MS, position + 1)
    const { provider, message } = createArrival(position, provider => mailboxOf[provider].owner)
    const delivered = mailboxOf[provider].deliver(message)
    // The application reads IMAP mail from the real server, so the message must go there as well.
    // The append is not awaited, and its failure is logged here instead of becoming an unhandled
    // rejection.
    if (provider === 'imap')
      imapServer
        ?.append([delivered])
        .catch(error => console.error(`A new sample message could not be delivered: ${messageOf(error)}`))
  }

  // From here the caller owns the servers: the emptied stack releases nothing on return, and
  // disposing the result stops them.
  const running = resources.move()
  return {
    backend,
    variables: {
      ...backend.variables,
      ...(imapServer && { NODE_EXTRA_CA_CERTS: imapServer.authoritiesFile }),
    },
    startNewMail: () => {
      // `timer` stays set once started, so a second call does not begin a second series.
      timer ??= setTimeout(deliverNewMail, FIRST_MAIL_MS, 0)
    },
    [Symbol.asyncDispose]: () => running.disposeAsync(),
  }
}

const startFilledImapServer = async ({ folders, messages }: Mailbox): Promise<SampleImapServer> => {
  await using resources = new AsyncDisposableStack()
  const server = resources.use(await startImapServer())
  await server.createFolders(folders.filter(({ wellKnownName }) => !wellKnownName))
  // `slice` makes a copy, so `reverse` leaves the mailbox's own order alone. With 3 messages, the
  // third is appended first and the first last.
  await server.append(messages.slice(0, IMAP_MESSAGE_COUNT).reverse())
  // Filling has succeeded, so the server leaves this stack and stays open for the caller to
  // dispose. Without this it would be stopped on return.
  resources.move()
  return server
}

/**
 * A rejection while parsing or delivering reaches the client as a 554 answer. The recipients are
 * those of the SMTP envelope, not of the message headers.
 */
const startDeliveringSmtpServer = (store: UserStore, { login, certificates }: SampleImapServer) =>
  startSmtpServer(login, certificates, async received =>
    deliver(store, await parseReceivedMail(store, received), received.recipients),
  )

const inboxOn = (server: SampleImapServer, store: UserStore): DeliveryOptions['imapInbox'] => ({
  address: server.login.address,
  append: async mail => server.appendToInbox(await composeDeliveredMail(store, mail)),
})

const reportMissingImap = (error: NodeJS.ErrnoException): undefined => {
  // ENOENT also stands for a missing file, so the system call must be a spawn before the text says
  // that a program is not installed.
  const isProgramMissing = error.code === 'ENOENT' && error.syscall?.startsWith('spawn')
  const reason = isProgramMissing ? `${error.path} is not installed` : error.message.split('\n')[0]
  console.log(`The sample has no IMAP mailbox: ${reason}.`)
}
