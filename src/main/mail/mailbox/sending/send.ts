// Puts a message from the composer into the queue, and ends its draft once a server has taken it.

import type { SendResult } from '#main/mail-api/sending/send.ts'
import { isOutlookAccountId } from '#shared/mail/account-ids.ts'
import type { ComposeEmailData, QueuedSend } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { DraftTurn } from '../../ops/sending/draft-turns.ts'
import { updateMessageIds } from '../../ops/sending/present-ids.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { getAccountPlatform } from '../accounts/lookups.ts'
import { leaseStorage } from '../cache-bridge/leased-storage.ts'
import { _runOnDraftChain } from '../drafts/draft-requests.ts'
import { emitDraftsFolder, removeCachedDraft } from '../drafts/draft-rows.ts'
import { captureAccountCacheLease, type MailboxLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _requireOps } from '../require-ops.ts'
import { _emitOutboxFolder } from '../window-events.ts'
import { _prepareDirectDispatch, _requeueDroppedSave } from './dropped-save.ts'
import { _adoptDirectSend } from './send-confirmation.ts'
import { startSentFolderUpdate, writeLocalSentRow } from './sent-row.ts'

type SendOptions = Readonly<{ undoDelayMs?: number }>

/** Resolves as soon as the queue has the message. The queue's pushes tell what becomes of it. */
export const sendEmail = async (
  mailbox: MailboxContext,
  data: ComposeEmailData,
  { undoDelayMs = 0 }: SendOptions = {},
): Promise<QueuedSend> => {
  const queue = _requireOps(mailbox)
  const { accountId } = data
  const lease = captureAccountCacheLease(mailbox, accountId)
  const holdMs = Number.isFinite(undoDelayMs) ? Math.floor(undoDelayMs) : 0
  // This runs after the upload of an earlier save, which can take longer than the hold.
  const enqueue = async (turn: DraftTurn | null): Promise<QueuedSend> => {
    // The queue and the window compare this with the system's time.
    const undoUntil = holdMs > 0 ? Date.now() + holdMs : undefined
    const options = undoUntil ? { initialNextRetryAt: undoUntil } : {}
    const opId = await queue.queueSend(data, options, turn).catch(async error => {
      // The queue has dropped the draft's saves by then, and the composer counts them as done.
      if (lease()) await _requeueDroppedSave(mailbox, data, turn)
      throw error
    })
    if (undoUntil) mailbox.log.info('sendEmail held_for_undo', { opId, accountId, delayMs: holdMs })
    const platform = getAccountPlatform(mailbox, accountId) ?? ''
    return { messageId: '', platform, queued: true, opId, ...(undoUntil && { undoUntil }) }
  }
  return _runOnDraftChain(mailbox, data.emailId, enqueue, { kind: 'write', data })
}

/**
 * Prepares a send that passes the queue by. Returns the present ids of all that it names, and makes sure that no save
 * brings its draft back.
 */
export const prepareDirectSend = (
  mailbox: MailboxContext,
  data: ComposeEmailData,
): Promise<ComposeEmailData> =>
  _runOnDraftChain(mailbox, data.emailId, async turn => {
    const queue = _requireOps(mailbox)
    const { emailId, draftId } = await _prepareDirectDispatch(mailbox, queue, data, turn)
    return { ...updateMessageIds(queue, data), ...(emailId && { emailId }), ...(draftId && { draftId }) }
  })

/**
 * Ends the draft of a message that has left. The Sent row replaces it. Outlook has only accepted the message, so its
 * draft waits for the Sent copy.
 */
export const completeSendSuccess = async (
  mailbox: MailboxContext,
  data: ComposeEmailData,
  result: SendResult,
): Promise<void> => {
  const lease = captureAccountCacheLease(mailbox, data.accountId)
  const isLeftToServer =
    isOutlookAccountId(data.accountId) && (await followOutlookSend(mailbox, data, result, lease))
  if (!isLeftToServer) {
    if (data.emailId) await removeCachedDraft(mailbox, data.emailId, data.accountId)
    assertLease(lease)
    await writeLocalSentRow(mailbox, data, result)
  }
  if (lease()) startSentFolderUpdate(mailbox, data.accountId)
}

/** Whether the Sent copy of an Outlook draft can be recognised, by one of these ids. */
const isKnownToServer = ({ draftId, messageId }: EmailRow): boolean => Boolean(draftId || messageId)

const followOutlookSend = async (
  mailbox: MailboxContext,
  data: ComposeEmailData,
  { messageId }: SendResult,
  lease: MailboxLease,
): Promise<boolean> => {
  if (data.emailId && (await awaitSentCopy(mailbox, data.emailId, data.accountId))) return true
  return messageId !== '' && lease() && _adoptDirectSend(mailbox, data, messageId)
}

const awaitSentCopy = async (
  mailbox: MailboxContext,
  emailId: string,
  accountId: string,
): Promise<boolean> => {
  const storage = leaseStorage(mailbox, accountId)
  if (!storage) return false
  // The snapshot of a save that the send has dropped would keep out a Sent copy with the draft's id.
  await storage().clearPendingDraft(emailId)
  const draft = await storage().getEmail(emailId)
  if (draft?.draftState !== 'sending' || !isKnownToServer(draft)) return false
  // The wait for the copy begins now, however long the queue has taken.
  await storage().renewEmailSending(emailId, new Date(mailbox.now()).toISOString())
  emitDraftsFolder(mailbox, accountId)
  _emitOutboxFolder(mailbox, accountId)
  return true
}
