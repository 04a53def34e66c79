// Opens both reconcilers with the real database thread, for one empty account whose server does not report its changes.
// Messages are named by their subjects.

import type { Mailbox } from '#local-backend/mail/mailbox.ts'
import { createOpQueueStorageProxy, createSegmentStoreProxy } from '#main/mail/database/store-proxies.ts'
import {
  type ReconcileCollaborators,
  ReconcileService,
  type SegmentReconcileSummary,
} from '#main/mail/sync/repair/reconcile-service.ts'
import { ViewportReconciler } from '#main/mail/sync/repair/viewport-reconciler.ts'
import type { EmailListPage } from '#main/mail-api/lists/email-list-page.ts'
import type { ListEmailsParams } from '#main/mail-api/lists/folder-pages.ts'
import { DAY_MS } from '#shared/mail/segment-bands.ts'
import { afterUse } from '../after-use.ts'
import { plainMessage } from '../mail-servers/open-imap.ts'
import { openImapSync, openSync } from './open-sync.ts'

export const PROVIDERS = ['gmail', 'outlook', 'imap'] as const

type List = (params: ListEmailsParams) => Promise<EmailListPage>

/** A server that does not report its changes. New mail is unread and in the inbox. */
type SilentServer = Readonly<{
  add(subject: string, dateMs: number): Promise<unknown>
  remove(subject: string): Promise<unknown>
  markRead(subject: string): Promise<unknown>
  star(subject: string): Promise<unknown>
}>

export type Repair = Awaited<ReturnType<typeof openRepair>>

/** Opens the reconcilers for a provider. "imap" is a mailbox on Dovecot. */
export const openRepair = async (provider: Mailbox['provider']) =>
  addReconcilers(provider === 'imap' ? await openDovecot() : await openHosted(provider))

/** Does the same for "imap", and returns what only a mailbox on Dovecot has. */
export const openImapRepair = async () => addReconcilers(await openDovecot())

const addReconcilers = async <Opened extends Awaited<ReturnType<typeof openHosted>>>(opened: Opened) => {
  const { api, storage, manager, database, clock, accountId, inboxId, query } = opened
  // Starts at a whole second, because IMAP dates have no milliseconds.
  clock.advance(1000 - (clock.now() % 1000))
  const segmentStore = createSegmentStoreProxy(database.client)
  const summaries: SegmentReconcileSummary[] = []
  const listings: ListEmailsParams[] = []
  let list: List = api.listEmails
  const emailApi = {
    listEmails(params: ListEmailsParams) {
      listings.push(params)
      return list(params)
    },
    confirmAbsentFromFolder: api.confirmAbsentFromFolder,
  }
  const logger = { debug() {}, info() {}, warn() {}, error() {} }
  const collaborators = { storage, emailApi, syncManager: manager, logger }

  const startService = async (more: Partial<ReconcileCollaborators> = {}) => {
    const started = new ReconcileService({
      ...collaborators,
      segmentStore,
      nowProvider: clock.now,
      resolveCanonicalFolderId: (_accountId, folderId) => folderId,
      onSegmentReconciled: summary => summaries.push(summary),
      ...more,
    })
    afterUse(() => started.dispose())
    await started.started
    return started
  }
  const service = await startService()

  return {
    ...opened,
    segmentStore,
    queue: createOpQueueStorageProxy(database.client),
    emailApi,
    service,
    startService,
    viewport: new ViewportReconciler(collaborators),
    summaries,
    listings,
    daysAgo: (days: number) => clock.now() - days * DAY_MS,
    /** Compares one segment of a folder, and returns whether this was completed. */
    pass: (segmentIdx = 0, folderId = inboxId) =>
      service.scheduleSegmentReconcile(accountId, folderId, segmentIdx),

    /** Intercepts the lists that the reconcilers request from now on. */
    interceptListings(intercept: (params: ListEmailsParams, list: List) => Promise<EmailListPage>): void {
      list = params => intercept(params, api.listEmails)
    },

    /** Runs the first sync of the inbox, and lets the minute pass in which its rows count as new. */
    async fillInbox(): Promise<void> {
      const result = await manager.updateFolder(accountId, inboxId)
      if (!result.ok) throw new Error(`The inbox did not fill: ${result.reason}`)
      clock.advance(60_000)
    },

    /** Returns the sorted subjects in the inbox that meet a condition on the table `emails`. */
    inboxSubjects: (condition = 'true') =>
      query(
        `SELECT subject FROM emails JOIN email_folders ON email_id = id WHERE folder_id = ? AND ${condition} ORDER BY 1`,
        inboxId,
      ),
  }
}

const openHosted = async (provider: Mailbox['provider']) => {
  const opened = await openSync({ messagesPerMailbox: 0 })
  const mailbox = opened.mail.of(provider)
  for (const { id } of mailbox.messages) mailbox.withoutEvents(() => mailbox.remove(id))
  const idOf = (subject: string) => mailbox.messages.find(message => message.subject === subject)?.id ?? ''
  const silently = async (change: () => unknown) => mailbox.withoutEvents(change)
  const server: SilentServer = {
    add: (subject, date) => silently(() => mailbox.deliver({ subject, date, attachments: [] })),
    remove: subject => silently(() => mailbox.remove(idOf(subject))),
    markRead: subject => silently(() => mailbox.update(idOf(subject), { unread: false })),
    star: subject => silently(() => mailbox.update(idOf(subject), { starred: true })),
  }
  return { ...opened, server, accountId: mailbox.accountId, inboxId: mailbox.folderId('inbox') }
}

const openDovecot = async () => {
  const opened = await openImapSync()
  const other = await opened.connectOtherClient()
  await other.mailboxOpen('INBOX')
  const server: SilentServer = {
    add(subject, dateMs) {
      const date = new Date(dateMs)
      return other.append('INBOX', `Date: ${date.toUTCString()}\r\n${plainMessage(subject)}`, [], date)
    },
    remove: subject => other.messageDelete({ subject }),
    markRead: subject => other.messageFlagsAdd({ subject }, ['\\Seen']),
    star: subject => other.messageFlagsAdd({ subject }, ['\\Flagged']),
  }
  return { ...opened, server, inboxId: 'INBOX' }
}
