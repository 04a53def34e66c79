// The `mail` operations of the bridge without their envelopes: each returns its data or throws a `MailIpcError`. They
// follow from the bridge's table, so a new operation needs nothing here.

import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { perfSpan } from '#renderer/core/perf/span-flush.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { mailTable } from '#shared/bridge/mail.ts'
import type { NamespaceApi } from '#shared/bridge/table.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { takeFirstRead } from './first-reads.ts'
import { unwrap } from './mail-error.ts'

type Unwrapped<Member> = Member extends (...args: infer Arguments) => Promise<infer Answer>
  ? (...args: Arguments) => Promise<Extract<Answer, { success: true; data: unknown }>['data']>
  : Member

/** The folder menu answers without an envelope: it goes through `callMainPlain`. */
type MailApi = Omit<NamespaceApi<typeof mailTable>, 'popupFolderMenu'>

/** These changes keep their envelope: their callers use it to keep or take back what the list already shows. */
const BATCH_CHANGES = [
  'markReadBatch',
  'toggleStarBatch',
  'archiveBatch',
  'moveToFolderBatch',
  'deleteBatch',
] as const

export type MailFacade = {
  readonly [Name in keyof MailApi]: Name extends (typeof BATCH_CHANGES)[number]
    ? MailApi[Name]
    : Unwrapped<MailApi[Name]>
}

const log = getLogger('Mail')

const memberOf = <Answer>(
  mail: MailApi | undefined,
  name: string,
): ((...args: unknown[]) => Answer) | undefined => mail && Reflect.get(mail, name)

const createOperation =
  (name: string) =>
  async (...args: unknown[]) => {
    const first = takeFirstRead(name, args)
    const early = first && (await first)
    const result = early?.success
      ? early
      : await callMain(({ mail }) => memberOf<Promise<IpcResult<unknown>>>(mail, name)?.(...args))
    return BATCH_CHANGES.some(batch => batch === name) ? result : unwrap(result, name)
  }

const createSubscription = (name: string) => (listener: unknown) =>
  listenToMain(({ mail }) => memberOf<() => void>(mail, name)?.(listener))

const members = Object.fromEntries(
  Object.entries(mailTable).map(([name, { kind }]): [string, unknown] => [
    name,
    kind === 'event' ? createSubscription(name) : createOperation(name),
  ]),
) as MailFacade

const describeCounts = ({ to, cc, bcc, attachments }: ComposeEmailData): string =>
  Object.entries({ to, cc, bcc, attachments })
    .map(([name, list]) => `${name}:${list?.length ?? 0}`)
    .join(' ')

/** Reports that the user begins to connect an account. The main process reports how it has ended. */
const startConnectFunnel = async (use: Readonly<{ accountProvider?: 'imap' }> = {}): Promise<void> => {
  const roster = await callMain(({ mail }) => mail?.listAccounts({}))
  const hasMailbox = roster.success && roster.data.length > 0
  featureFunnel.start(hasMailbox ? 'second_account_add' : 'mailbox_connect', { surface: 'settings', ...use })
}

/** These operations log their parameters before the call, so that support can follow a user's report. */
const facade: MailFacade = {
  ...members,
  async addAccount(provider, options) {
    log.info(`[Mail] addAccount provider:${provider}`)
    await startConnectFunnel()
    return options ? members.addAccount(provider, options) : members.addAccount(provider)
  },
  async connectImapSmtp(login) {
    log.info(`[Mail] connectImapSmtp profile:${login.profile}`)
    await startConnectFunnel({ accountProvider: 'imap' })
    return members.connectImapSmtp(login)
  },
  openEmail(query) {
    const {
      emailId,
      accountId,
      folderId = '',
      folderWellKnownName = '',
      threadId,
      conversationView = true,
    } = query
    log.info(
      `[Mail] openEmail email_id:${emailId} account_id:${accountId} folder_id:${folderId}`,
      `folder_key:${folderWellKnownName} has_thread:${Boolean(threadId)} conversation_view:${conversationView}`,
    )
    return members.openEmail(query)
  },
  send(message) {
    log.info(
      `[Mail] send ${describeCounts(message)} is_reply:${Boolean(message.replyToMessageId)} has_thread:${Boolean(message.threadId)}`,
    )
    const span = perfSpan.start('mail.send')
    return members.send(message).finally(() => span.end())
  },
  scheduleSend(message) {
    log.info(`[Mail] scheduleSend ${describeCounts(message)} scheduled_at:${message.scheduledTime ?? '-'}`)
    return members.scheduleSend(message)
  },
  upsertDraft(draft) {
    const isAutoSave = draft.autoSave === true
    log[isAutoSave ? 'debug' : 'info'](`[Mail] upsertDraft auto_save:${isAutoSave} ${describeCounts(draft)}`)
    return members.upsertDraft(draft)
  },
}

export const useMail = (): MailFacade => facade
