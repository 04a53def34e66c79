// What the queue writes into the cache for a draft: its text at the save, its ids once the server has answered. These
// members run inside the draft's turn, so none asks for another one.

import { isRecent } from '#main/foundation/clock.ts'
import { isImapAccountId, isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { claimCounterpart } from '#shared/mail/file-counterpart.ts'
import { IMAP_MESSAGE_REF_PREFIX, isClientTempEmailId } from '#shared/mail/message-ids.ts'
import type {
  ComposeEmailData,
  PendingDraftPayload,
  ReconciledAttachment,
  SavedAttachment,
  UnsavedVersions,
} from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { OpsCacheBridge } from '../../ops/cache-bridge.ts'
import { digestOfDraft, digestOfLetters } from '../../ops/sending/draft-letters.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { _reconciledToCacheAttachments } from '../drafts/draft-attachments.ts'
import {
  _pullDraftDetailIntoCache,
  _writeLocalDraftRowToCache,
  emitDraftsFolder,
  removeCachedDraft,
} from '../drafts/draft-rows.ts'
import { _composeToPendingPayload } from '../drafts/pending-drafts.ts'
import { captureAccountCacheLease, type MailboxLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _emitOutboxFolder } from '../window-events.ts'
import { leaseStorage } from './leased-storage.ts'

/** For this long after an outage or a sleep, nothing may have told yet what was written on another device. */
const CATCH_UP_MS = 60_000
/** Enough for hours of writing without a network. */
const MOST_VERSIONS = 1000

type LocalDraft = Readonly<{ emailId: string; draftId: string | null; failedAt: string | null }>

export const draftMembers = (mailbox: MailboxContext) =>
  ({
    applyLocalDraftWrite: (data, emailId, draftId) =>
      writeRowAndSnapshot(mailbox, data, { emailId, draftId, failedAt: null }),

    // Once the failed send is discarded, this row is the only copy. The snapshot keeps the server's older draft from
    // replacing it.
    async restoreDraftContentFromSend(data, emailId, enqueuedAt, formerTexts) {
      const lease = captureAccountCacheLease(mailbox, data.accountId)
      if (!mailbox.cache) return
      const cached = await mailbox.cache.getEmail(emailId).catch(() => null)
      if (cached && Date.parse(cached.date) > enqueuedAt && !holdsFormerText(cached, formerTexts)) return
      assertLease(lease)
      const failedAt = new Date().toISOString()
      await writeRowAndSnapshot(mailbox, data, { emailId, draftId: data.draftId ?? null, failedAt })
    },

    async readUnsavedDraft(emailId) {
      const { storage } = mailbox
      if (!storage || (await storage.hasQueuedDraftUpsert(emailId))) return null
      return ((await storage.getPendingDraft(emailId))?.payload as PendingDraftPayload | undefined) ?? null
    },

    async applyDraftUpsertResult(
      oldId,
      newId,
      accountId,
      draftId,
      reconciled,
      isForward,
      clientSentAttachments,
      savedAttachments,
    ) {
      const lease = captureAccountCacheLease(mailbox, accountId)
      const storage = leaseStorage(mailbox, accountId)
      if (!storage || !mailbox.cache) return
      // A draft that another program has put on an IMAP server stays as it was there. Its snapshot keeps that text out.
      const keepsSnapshot = oldId.startsWith(IMAP_MESSAGE_REF_PREFIX)
      const isRewritten =
        keepsSnapshot || (await storage().confirmDraftUpsert(oldId, newId, draftId)) || oldId === newId
      if (!isRewritten)
        mailbox.log.warn('applyDraftUpsertResult row gone — fanning out rewire anyway', {
          old: oldId,
          new: newId,
        })
      const attachments = clientSentAttachments ? reconciled : undefined
      const cachedFiles = attachments && restoreCitedIds(attachments, savedAttachments)
      const hasWrittenAttachments =
        isRewritten && (await writeAttachments(mailbox, lease, newId, cachedFiles))
      mailbox.sendToRenderers('mail', 'onDraftIdRewired', {
        accountId,
        oldId,
        newId,
        draftId,
        ...(attachments && { attachments }),
        savedAttachments,
      })
      emitDraftsFolder(mailbox, accountId)

      const mayBeRewritten =
        clientSentAttachments || !isOutlookAccountId(accountId) || (isForward && oldId !== newId)
      // An IMAP server has not got the save: what it holds under this id is the older text.
      if (hasWrittenAttachments || !mayBeRewritten || isImapAccountId(accountId)) return
      assertLease(lease)
      await _pullDraftDetailIntoCache(mailbox, newId, accountId)
    },

    // Reads nothing back from the server, because the send is waiting.
    async rekeyDraftRowForSend(oldId, newId, accountId, draftId) {
      if (!mailbox.storage || oldId === newId) return
      if (!(await mailbox.storage.confirmDraftUpsert(oldId, newId, draftId)))
        mailbox.log.warn('rekeyDraftRowForSend row gone — fanning out rewire anyway', {
          old: oldId,
          new: newId,
        })
      mailbox.sendToRenderers('mail', 'onDraftIdRewired', { accountId, oldId, newId, draftId })
      emitDraftsFolder(mailbox, accountId)
      _emitOutboxFolder(mailbox, accountId)
    },

    async markDraftSyncFailed(emailId, accountId) {
      try {
        await leaseStorage(mailbox, accountId)?.().markPendingDraftFailed(emailId, new Date().toISOString())
        emitDraftsFolder(mailbox, accountId)
      } catch (error) {
        mailbox.log.warn('bridge.markDraftSyncFailed failed', { emailId, reason: error })
      }
    },

    removeDraft: (emailId, accountId) => removeCachedDraft(mailbox, emailId, accountId),

    readUnsavedVersions: (emailId, sent) => readVersions(mailbox, emailId, sent),

    async readDiscardedVersions(emailId) {
      const { htmlBody, textBody, draftId } = (await mailbox.cache?.getEmail(emailId)) ?? {}
      const body = htmlBody || textBody
      const contentType = htmlBody ? 'html' : 'plain'
      return body ? readVersions(mailbox, emailId, { body, contentType, draftId }) : null
    },

    async readServerDraftId(emailId, accountId) {
      try {
        const row = await leaseStorage(mailbox, accountId)?.().getEmail(emailId)
        if (row?.draftId) return row.draftId
        // Outlook addresses a draft by the id of its message.
        return row?.isDraft && isOutlookAccountId(accountId) && !isClientTempEmailId(emailId) ? emailId : null
      } catch (error) {
        mailbox.log.debug('bridge.readServerDraftId failed', { emailId, reason: error })
        return null
      }
    },
  }) satisfies Partial<OpsCacheBridge>

/**
 * Whether the message still holds a text from before the send. The server dates a draft again when it takes the last
 * words before a send, and a sync brings that date, but no text.
 */
const holdsFormerText = (message: EmailRow, formerTexts: readonly string[]): boolean =>
  message.isDraft && (!(message.htmlBody || message.textBody) || formerTexts.includes(digestOfDraft(message)))

/** Writes the draft and its snapshot. Fails only when the account or the mailbox has gone before it begins. */
const writeRowAndSnapshot = async (
  mailbox: MailboxContext,
  data: ComposeEmailData,
  { emailId, draftId, failedAt }: LocalDraft,
): Promise<void> => {
  const { cache, log } = mailbox
  const lease = captureAccountCacheLease(mailbox, data.accountId)
  if (!cache) return
  assertLease(lease)
  // The snapshot comes first: without it, a sync could write the server's older draft over the row in between.
  try {
    const versions = await listVersions(mailbox, data, emailId).catch(() => [])
    assertLease(lease)
    const payload = { ..._composeToPendingPayload(data), versions }
    await cache.setPendingDraft(emailId, data.accountId, payload, failedAt)
  } catch (error) {
    log.warn('bridge.setPendingDraft failed', { emailId, reason: error })
  }
  if (lease()) await _writeLocalDraftRowToCache(mailbox, data, emailId, draftId)
}

type WrittenText = Pick<ComposeEmailData, 'body' | 'contentType' | 'draftId'>

const readVersions = async (
  mailbox: MailboxContext,
  emailId: string,
  text?: WrittenText,
): Promise<UnsavedVersions | null> => {
  const draft = await mailbox.cache?.getPendingDraft(emailId)
  const digests = text
    ? await listVersions(mailbox, text, emailId)
    : (draft?.payload as PendingDraftPayload | undefined)?.versions
  if (!digests?.length) return null
  const isBehind = isRecent(mailbox.returnedAt, mailbox.now(), CATCH_UP_MS)
  const writtenAt = draft ? Date.parse(draft.createdAt) : mailbox.now()
  return { since: isBehind ? 0 : writtenAt, digests }
}

/** Lists digests of the texts since the server's last one. Empty when the text before them is not known. */
const listVersions = async (
  { cache }: MailboxContext,
  { body, contentType, draftId }: WrittenText,
  emailId: string,
): Promise<readonly string[]> => {
  const present = digestOfLetters(body, contentType === 'html')
  const unsaved = await cache?.getPendingDraft(emailId)
  if (unsaved) {
    const earlier = (unsaved.payload as PendingDraftPayload | null)?.versions ?? []
    if (earlier.length === 0 || earlier.includes(present)) return earlier
    return [...earlier.toSpliced(1, earlier.length < MOST_VERSIONS ? 0 : 1), present]
  }
  const stored = await cache?.getEmail(emailId)
  if (!stored) return draftId ? [] : [present]
  return (stored.htmlBody ?? stored.textBody ?? null) === null ? [] : [digestOfDraft(stored), present]
}

/**
 * Restores the Content-IDs of the save, by which the cached text still cites its pictures. A server may give the
 * pictures others.
 */
const restoreCitedIds = (
  attachments: readonly ReconciledAttachment[],
  savedAttachments: readonly SavedAttachment[],
): readonly ReconciledAttachment[] => {
  const unclaimed = new Set(savedAttachments.filter(({ contentId }) => contentId))
  return attachments.map(file =>
    file.isInline
      ? { ...file, contentId: claimCounterpart(unclaimed, file)?.contentId ?? file.contentId }
      : file,
  )
}

/** Returns false when there were none, or they could not be written. */
const writeAttachments = async (
  { cache, log }: MailboxContext,
  lease: MailboxLease,
  emailId: string,
  attachments: readonly ReconciledAttachment[] | undefined,
): Promise<boolean> => {
  if (!attachments?.length) return false
  try {
    assertLease(lease)
    const entries = _reconciledToCacheAttachments(attachments)
    await cache?.setEmailAttachmentsWithPersist(emailId, entries, { skipsNewerSave: true })
    return true
  } catch (error) {
    log.warn('applyDraftUpsertResult attachment writeback failed', { emailId, reason: error })
    return false
  }
}
