// Calls a complete mailbox service for one account, as a window does, and reads what server and lists have afterwards.

import { type OutlookOutcome, outlookSends } from '#local-backend/mail/sending/outlook-sends.ts'
import { mailHandlers } from '#main/app/bridge/mail/mail-handlers.ts'
import { findFolderIdByKey } from '#main/mail/mailbox/folder-lookups.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { ProviderKind } from '#shared/mail/account-ids.ts'
import { findFolderByKey } from '#shared/mail/folder-tree.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { composeData } from '../compose-data.ts'
import { dataOf } from '../data-of.ts'
import { waitFor } from '../wait-for.ts'
import { createImapMailbox, createMailbox } from './open-mailbox.ts'

export const WINDOW = {} as PlatformWindow

type Folder = 'drafts' | 'sent'

type Options = Readonly<{ outlook?: OutlookOutcome | undefined; sendsByDraftId?: boolean | undefined }>

export type Sending = Awaited<ReturnType<typeof openSending>>

/** Opens the service with empty mailboxes. Messages are named by their subjects. */
export const openSending = async (
  provider: ProviderKind,
  { outlook, sendsByDraftId = false }: Options = {},
) => {
  const sample = { messagesPerMailbox: 0 }
  // Stays undefined for the hosted providers, and so do the members below that are read from it,
  // such as `smtp` and `connectOtherClient`.
  const imap = provider === 'imap' ? await createImapMailbox(sample) : undefined
  const world = imap ?? (await createMailbox(sample))
  const { service, mailbox, backend, mail, stores } = world
  const accountId = imap?.accountId ?? mail.of(provider).accountId
  // Clears the backend's mailboxes before the service opens, so that the first sync finds no
  // sample messages. Without events, the removals do not show up as changes to be synced.
  for (const box of mail.all) box.withoutEvents(() => box.messages.map(({ id }) => box.remove(id)))
  const failureNotices: unknown[] = []
  // Replaces members of the service's own context object, not of a copy, so the service sees them.
  // Failure notices are collected in a list that the test can read.
  Object.assign(mailbox, {
    isSendByDraftRevisionEnabled: () => sendsByDraftId,
    notifySendFailed: (notice: unknown) => void failureNotices.push(notice),
  })
  if (outlook) backend.store.of(outlookSends).outcome = outlook
  service.markSessionRestoreComplete()
  await world.open()

  const handlers = mailHandlers({ emailApi: world.api, mailService: service })
  // Looks the folder up at each call, and falls back to the key itself. If the account has no
  // folder for "outbox", for example, the id is "outbox".
  const folderId = (key: Folder | 'inbox' | 'outbox') => findFolderIdByKey(mailbox, accountId, key) ?? key
  const sync = (key: Folder | 'inbox') =>
    stores().syncManager.updateFolder(accountId, folderId(key), {
      bypassThrottle: true,
      rerunAfterInFlight: true,
    })
  // Syncs the folders one after another, so that each has had its first sync before the test acts.
  for (const key of ['inbox', 'drafts', 'sent'] as const) await sync(key)

  // The subject also becomes the body: "Hello" gives `<p>Hello</p>`. Fields in `more` win, because
  // they are spread last.
  const message = (subject: string, more?: Partial<ComposeEmailData>) =>
    composeData({ accountId, subject, body: `<p>${subject}</p>`, ...more })
  // Returns the id from the handler's answer. It may be replaced once the server has the draft,
  // which is why `upload` resolves it again.
  const save = async (subject: string, emailId?: string) =>
    (await dataOf(handlers.upsertDraft(WINDOW, message(subject, { emailId })))).emailId
  const outbox = () => dataOf(handlers.opsListOutbox())
  // A dead entry counts as settled too, so a test must check separately whether a send succeeded.
  // An empty outbox is settled at once. This replaces the function of the same name in `world`,
  // which is spread first below.
  const untilSettled = () =>
    waitFor('the queue to rest', async () =>
      (await outbox()).every(({ status }) => status === 'confirmed' || status === 'dead'),
    )
  const list = async (key: Folder | 'outbox') =>
    (await dataOf(handlers.listFromCache(WINDOW, { accountId, folderId: folderId(key) }))).emails
  // Reads the backend's own records, not the cache, so it can differ from `list` until a sync has
  // run.
  const onServer = (key: Folder) => {
    const box = mail.of(provider)
    return box.messages
      .filter(({ folderIds }) => folderIds.includes(box.folderId(key)))
      .map(({ subject }) => subject)
  }

  return {
    ...world,
    smtp: imap?.smtp,
    userDataFolder: imap?.userDataFolder,
    connectOtherClient: imap?.connectOtherClient,
    /** Connects the IMAP account again on the backend. */
    connectAgain: () => imap?.rotateLogin(),
    accountId,
    handlers,
    failureNotices,
    folderId,
    sync,
    message,
    save,
    outbox,
    untilSettled,
    list,
    onServer,

    send: (subject: string, emailId?: string) => dataOf(handlers.send(WINDOW, message(subject, { emailId }))),

    /** Saves a draft, and returns its id when the server has it and the cache has the server's record. */
    async upload(subject: string): Promise<string> {
      const emailId = await save(subject)
      await untilSettled()
      // The queue must be settled first, or the sync could run before the server has the draft.
      // The sync then brings the server's record into the cache.
      await stores().syncManager.updateFolder(accountId, folderId('drafts'), { force: true })
      await waitFor('the sync to rest', () => stores().syncManager.context.updateFolderInFlight.size === 0)
      return stores().opsService.resolveEmailId(emailId)
    },

    /** Returns the subjects in a folder, each with the state of its draft, if it has one. */
    shown: async (key: Folder | 'outbox') =>
      (await list(key)).map(({ subject, draftState }) => [subject, draftState].filter(Boolean).join(' ')),

    // Reads the count kept with the account's folder, not the number of cached rows. An unknown
    // folder or count gives 0.
    total: (key: Folder) => findFolderByKey(mailbox.accounts.get(accountId), key)?.totalCount ?? 0,

    /** Returns the subjects of the delivered messages, the oldest first. */
    delivered: (): readonly (string | undefined)[] =>
      imap
        ? imap.smtp.mails.map(({ content }) => /^Subject: (.*)$/m.exec(content)?.[1])
        : mail.changes.flatMap(change =>
            change.type === 'added' && change.message.folderIds.includes(mail.of(provider).folderId('sent'))
              ? change.message.subject
              : [],
          ),

    /** Makes the backend refuse connections until the returned function is called. */
    goOffline(): () => void {
      const { environment } = world
      const { getURL } = environment
      // The service shares this `environment` object, so requests that ask it for a URL now go to
      // a port where nothing is expected to listen. If calls are nested, undo them in reverse
      // order, because the second one remembers the replaced function as its original.
      environment.getURL = path => `http://127.0.0.1:2${path}`
      const report = (isOnline: boolean) => stores().opsService.reportNavigator(isOnline)
      report(false)
      return () => {
        // The address is restored before the reports, so that work they set off again already
        // reaches the backend.
        environment.getURL = getURL
        report(true)
        stores().opsService.reportNetSignal({ kind: 'ok' })
      }
    },
  }
}
