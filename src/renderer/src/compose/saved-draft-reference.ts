// The draft of an unfinished message, as its server holds it. The assistant reads the message from there, so the
// message is saved first, and this waits until the save has arrived.

import type { MailFacade } from '#renderer/mail/mail-facade.ts'
import { bareAddressOf } from '#shared/mail/addresses.ts'
import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import { listOf } from '#shared/outside-values.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { DraftSyncState, OutboxEntry } from '#shared/types/op-queue.ts'
import { sendCheckLocalVersion } from './send-check/version.ts'

type DraftIdentity = Readonly<{ messageId: string; draftId: string | null }>

export type SendCheckDraftReference = DraftIdentity &
  Readonly<{
    /** The address of the account that holds the draft. */
    fromAccount: string
    /** A file that describes a draft which only this device has, so that the assistant can read it. */
    localFile?: Readonly<{ name: string; ext: 'json'; size: number; privateStorageUrl: string }>
  }>

/** The draft as its editor shows it. */
type ExpectedDraft = Readonly<{
  /** Absent when it is the account's own address. */
  fromAddress?: string | null | undefined
  to?: readonly string[]
  cc?: readonly string[]
  bcc?: readonly string[]
  subject: string
  body: string
}>

export type WrittenDraft = ExpectedDraft &
  Readonly<{ accountId: string; attachments?: readonly ComposeAttachmentRef[] | undefined }>

const SAVE_TIMEOUT_MS = 15_000
const POLL_INTERVAL_MS = 200
const UNFINISHED_DRAFT_OPS: readonly string[] = ['draft-upsert', 'send', 'delete-server-draft']

/**
 * A text that changes with what the user writes. What the server adds to a file when it saves the draft plays no part.
 */
export const savedSendCheckDraftVersion = (draft: WrittenDraft): string => {
  const { accountId, fromAddress, to, cc, bcc, subject, body, attachments = [] } = draft
  const files = sendCheckLocalVersion(accountId, body, attachments)
  return JSON.stringify([fromAddress, to, cc, bcc, subject, body, files])
}

/** The reference to a saved draft. Null while no server has given the draft an id. */
export const savedSendCheckDraftReference = (
  fromAccount: string | null | undefined,
  messageId: string | null | undefined,
  draftId: string | null | undefined,
): SendCheckDraftReference | null =>
  fromAccount && messageId && !isClientTempEmailId(messageId)
    ? { fromAccount, messageId, draftId: draftId || null }
    : null

/** Saves the draft and waits until `read` finds it. `read` returns null as long as the draft has not arrived. */
export const waitForSavedSendCheckDraft = async <Reference>(
  save: () => Promise<unknown>,
  read: () => Promise<Reference | null>,
  signal: AbortSignal,
): Promise<Reference> => {
  const deadline = AbortSignal.any([signal, AbortSignal.timeout(SAVE_TIMEOUT_MS)])
  deadline.throwIfAborted()
  const expiry = Promise.withResolvers<never>()
  deadline.addEventListener('abort', () => expiry.reject(deadline.reason), { once: true })
  const poll = async (): Promise<Reference> => {
    await save()
    for (;;) {
      deadline.throwIfAborted()
      const reference = await read()
      if (reference) return reference
      await new Promise(resolve => setTimeout(resolve, POLL_INTERVAL_MS))
    }
  }
  return Promise.race([poll(), expiry.promise])
}

/**
 * Uploads what the assistant is to know of an IMAP draft, which no server holds, and adds that file to the reference.
 */
export const localSendCheckDraftReference = async (
  mail: Pick<MailFacade, 'readEmail' | 'uploadAgentFile'>,
  accountId: string,
  reference: SendCheckDraftReference,
  expected: ExpectedDraft,
  signal: AbortSignal,
): Promise<SendCheckDraftReference> => {
  signal.throwIfAborted()
  const { messageId: emailId, fromAccount } = reference
  const saved = await mail
    .readEmail({ emailId, accountId, cacheOnly: true, skipSilentRefresh: true })
    .catch(() => null)
  signal.throwIfAborted()
  if (saved?.id !== emailId || !saved.isDraft || (saved.accountId && saved.accountId !== accountId))
    throw new Error('Saved local draft unavailable')
  if (!holdsDraft(saved, expected, fromAccount))
    throw new Error('Saved local draft does not match the editor')

  const name = `send-check-draft-${crypto.randomUUID()}.json`
  const fileBytes = new TextEncoder().encode(JSON.stringify(describeSavedDraft(saved, fromAccount)))
  const uploaded = await mail
    .uploadAgentFile({ filename: name, mimeType: 'application/json', fileBytes })
    .catch(() => null)
  signal.throwIfAborted()
  if (!uploaded?.fileWrapperUrl) throw new Error('Saved local draft upload failed')
  return {
    ...reference,
    localFile: { name, ext: 'json', size: fileBytes.length, privateStorageUrl: uploaded.fileWrapperUrl },
  }
}

const bodyOf = ({ htmlBody, textBody }: EmailRow): string => htmlBody || textBody || ''

const holdsDraft = (saved: EmailRow, expected: ExpectedDraft, fromAccount: string): boolean =>
  bareAddressOf(saved.from) === bareAddressOf(expected.fromAddress || fromAccount) &&
  bodyOf(saved) === expected.body &&
  saved.subject === expected.subject &&
  (['to', 'cc', 'bcc'] as const).every(
    field => JSON.stringify(listOf(saved[field])) === JSON.stringify(listOf(expected[field])),
  )

/** Describes the draft under the names that the assistant reads. Of the files it only learns that they exist. */
const describeSavedDraft = (saved: EmailRow, fromAccount: string) => ({
  source: 'saved-local-imap-draft',
  fromAccount,
  localMessageId: saved.id,
  from: saved.from,
  to: saved.to,
  cc: saved.cc,
  bcc: saved.bcc,
  subject: saved.subject,
  body: bodyOf(saved),
  contentType: saved.htmlBody ? 'html' : 'plain',
  replyToMessageId: saved.replyToMessageId,
  threadId: saved.threadId,
  attachmentContentsIncluded: false,
  hasAttachments: saved.hasAttachments,
  attachmentMetadataAvailable: saved.attachments !== undefined,
  attachments: listOf(saved.attachments).map(({ filename, mimeType, size, isInlineFromApi }) => ({
    filename,
    mimeType,
    size,
    isInline: isInlineFromApi,
  })),
})

export type QueuedDraftWait = Readonly<{
  bridge: Pick<MailFacade, 'onDraftIdRewired' | 'onDraftSyncState' | 'opsListOutbox'>
  accountId: string
  fromAccount: string
  signal: AbortSignal
  /** Throws once the editor shows another draft. */
  validate(): void
  save(): Promise<unknown>
  /** Returns what the assistant gets for a draft that has arrived. */
  reference(saved: SendCheckDraftReference): Promise<SendCheckDraftReference>
  identity(): DraftIdentity | null
  replaceIdentity(identity: DraftIdentity): void
}>

/** Saves the draft and waits until the queue has brought it to its server, which may give it new ids. */
export const waitForQueuedSendCheckDraft = async (
  wait: QueuedDraftWait,
): Promise<SendCheckDraftReference> => {
  const { bridge, accountId, validate } = wait
  const rewires = new Map<string, DraftIdentity>()
  const states = new Map<string, DraftSyncState['state']>()
  const stops = [
    bridge.onDraftIdRewired(({ accountId: owner, oldId, newId, draftId }) => {
      if (owner === accountId) rewires.set(oldId, { messageId: newId, draftId: draftId || null })
    }),
    bridge.onDraftSyncState(({ accountId: owner, emailId, state }) => {
      if (owner === accountId) states.set(emailId, state)
    }),
  ]

  const findSaved = (): SendCheckDraftReference | null => {
    const before = wait.identity()
    if (!before?.messageId) return null
    const identity = followRewires(before, rewires)
    if (identity !== before) wait.replaceIdentity(identity)
    const state = states.get(identity.messageId)
    if (state === 'failed') throw new Error('Draft sync failed')
    return state === 'saved' ? { fromAccount: wait.fromAccount, ...identity } : null
  }

  const read = async (): Promise<SendCheckDraftReference | null> => {
    validate()
    const saved = findSaved()
    if (!saved) return null
    const outbox = await bridge.opsListOutbox().catch(() => null)
    validate()
    if (!outbox) throw new Error('Draft queue unavailable')
    if (outbox.some(op => changesDraft(op, accountId, saved.messageId))) return null
    if (findSaved()?.messageId !== saved.messageId) return null
    const reference = await wait.reference(saved)
    validate()
    return reference
  }

  try {
    return await waitForSavedSendCheckDraft(wait.save, read, wait.signal)
  } finally {
    for (const stop of stops) stop()
  }
}

/** Whether this entry of the queue still has to change the draft on its server. */
export const changesDraft = (op: OutboxEntry, accountId: string, emailId: string): boolean =>
  op.accountId === accountId &&
  op.emailId === emailId &&
  (op.status === 'queued' || op.status === 'running') &&
  UNFINISHED_DRAFT_OPS.includes(op.opType)

const followRewires = (start: DraftIdentity, rewires: ReadonlyMap<string, DraftIdentity>): DraftIdentity => {
  const passed = new Set<string>()
  let identity = start
  for (;;) {
    passed.add(identity.messageId)
    const next = rewires.get(identity.messageId)
    if (!next) return identity
    const isSameMessage = next.messageId === identity.messageId
    if (!isSameMessage && passed.has(next.messageId)) throw new Error('Draft identity rewrite cycle')
    if (next.draftId !== identity.draftId || !isSameMessage) identity = next
    if (isSameMessage) return identity
  }
}
