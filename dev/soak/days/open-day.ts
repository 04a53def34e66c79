// Opens a mailbox for a random day: its server, its mail service and the calls of a window, all in this
// process. A day takes only seconds, so there can be many.

import { ImapFlow } from 'imapflow'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { mailHandlers } from '#main/app/bridge/mail/mail-handlers.ts'
import { RETRY_DELAYS } from '#main/mail/ops/worker/retry-delays.ts'
import { TRACKED_FOLDER_KEYS } from '#main/mail/sync/outlook/folder-keys.ts'
import type { mailTable } from '#shared/bridge/mail.ts'
import type { NamespaceApi } from '#shared/bridge/table.ts'
import type { ProviderKind } from '#shared/mail/account-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { createMailbox, USER } from '#tests/support/mailbox/open-mailbox.ts'
import { switchSnooze } from '#tests/support/snooze-gate.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import type { SampleImapServer } from '../../sample/imap-server.ts'
import { startSmtpServer } from '../../sample/smtp-server.ts'
import type { ReceivedMail } from '../../sample/smtp-session.ts'
import { openServerLine } from '../server-line.ts'
import { type Box, openBackendServer, openImapServer, type Server } from './servers.ts'

export type Day = Awaited<ReturnType<typeof openDay>>

const CLOCK_STEP_MS = 50

// The retry delays are short, otherwise most of the time would pass between two attempts.
Object.assign(RETRY_DELAYS, { networkMs: () => 100, backoffMs: () => 100, providerMs: () => 100 })

export const openDay = async (provider: ProviderKind, imapServer: SampleImapServer) => {
  switchSnooze(true)
  const world = await createMailbox({ messagesPerMailbox: 0 })
  const { backend, service, mailbox, api, clock, stores } = world
  for (const other of [...world.mail.all])
    if (other.provider !== provider || provider === 'imap') world.mail.disconnect(other.accountId)
  const { server, cutLine, delivered } =
    provider === 'imap'
      ? await addImapAccount(world, imapServer)
      : {
          server: openBackendServer(backend.store, world.mail.of(provider)),
          cutLine: () => () => {},
          delivered: undefined,
        }
  const { accountId, folderIds } = server

  // These times are compared with those of the servers and the queue, so they need the real clock.
  Object.assign(mailbox, { now: () => Date.now(), elapsedMs: () => Date.now() })
  const timer = setInterval(() => clock.advance(Math.max(0, Date.now() - clock.now())), CLOCK_STEP_MS)
  afterUse(() => clearInterval(timer))
  const handlers = mailHandlers({ emailApi: api, mailService: service })
  const call = Object.fromEntries(
    Object.entries(handlers).map(([name, handler]) => [
      name,
      (...args: never[]) => Reflect.apply(handler, undefined, [undefined, ...args]),
    ]),
  ) as unknown as Pick<NamespaceApi<typeof mailTable>, keyof typeof handlers>

  const visit = async () => {
    // Without this, the feeds of most Outlook folders are only read every five minutes.
    if (provider === 'outlook')
      for (const key of TRACKED_FOLDER_KEYS) stores().syncManager.markFolderDueNow(accountId, key)
    const visited = [...Object.values(folderIds), ...(server.readStarred ? ['STARRED'] : [])]
    await Promise.all(visited.map(folderId => call.updateFolder({ accountId, folderId })))
  }

  // The local backend's feed is never late, and the other device acts within the same second.
  const removeFeedLag = () => Object.assign(stores().syncManager.context.config, { feedLagMs: 0 })

  return {
    ...world,
    provider,
    server,
    accountId,
    call,
    visit,
    cutLine,
    /** Returns the subjects of the mail that the SMTP server of an IMAP account has accepted. */
    delivered,
    async start(): Promise<void> {
      service.markSessionRestoreComplete()
      await world.open()
      removeFeedLag()
      await visit()
    },
    /**
     * Restarts the mail service, if possible as after a crash, and returns whether it was one. While a
     * message or draft waits for the server, the service is closed properly: after a crash, the message could
     * come back as one that may have left, and the draft could exist twice. "work-kills" tests these cases.
     */
    async restart({ isCrash }: Readonly<{ isCrash: boolean }>): Promise<boolean> {
      const waiting = await stores().opQueueStorage.listOutbox(accountId)
      const isWriting = waiting.some(
        ({ opType, status }) => ['send', 'draft-upsert'].includes(opType) && status !== 'confirmed',
      )
      const hasCrashed = isCrash && !isWriting
      if (!hasCrashed) await service.flushHeldOps()
      await (hasCrashed ? service.close() : service.closeForQuit())
      await service.openForUser(USER)
      removeFeedLag()
      await mailbox.accountsRefreshInFlight
      return hasCrashed
    },
    /** Lists a folder as the window shows it. */
    async list(place: Box | 'starred'): Promise<readonly EmailRow[]> {
      const folder = { accountId, folderId: place === 'starred' ? 'STARRED' : folderIds[place] }
      const list = await call.listWindowRead({ ...folder, op: 'reload', limit: 1000 })
      if (!list.success) throw new Error(`${place} cannot be read: ${list.error.message}`)
      return list.data.emails
    },
    backend,
    stores,
  }
}

type World = Awaited<ReturnType<typeof createMailbox>>

const addImapAccount = async (
  { backend, api }: World,
  { login, certificates }: SampleImapServer,
): Promise<{ server: Server; cutLine: () => () => void; delivered: () => readonly string[] }> => {
  const line = await openServerLine(login.imap.port)
  const mails: ReceivedMail[] = []
  const smtp = await startSmtpServer(
    { address: login.username, password: login.password },
    certificates,
    async mail => void mails.push(mail),
  )
  afterUse(smtp.close)
  const { store } = backend
  const { accountId } = store
    .of(imapAccounts)
    .put({ ...login, imap: { ...login.imap, port: line.port }, smtp: { ...login.imap, port: smtp.tlsPort } })
  api.startNativeMail(store.user.id, temporaryFolder())
  afterUse(api.logoutNativeMail)
  const client = new ImapFlow({
    host: login.imap.host,
    port: login.imap.port,
    secure: true,
    auth: { user: login.username, pass: login.password },
    logger: false,
    socketTimeout: 2 ** 31 - 1,
  })
  afterUse(() => client.close())
  await client.connect()
  return {
    server: await openImapServer(accountId, client),
    delivered: () => mails.map(({ content }) => /^Subject: (.*)$/m.exec(content)?.[1]?.trim() ?? ''),
    cutLine() {
      line.cutAfter(0)
      return () => line.cutAfter(Infinity)
    },
  }
}
