// Schedules messages that the server sends later, and cancels them. They pass the queue by, whose retries are for what
// is due now.

import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { MOST_LISTED_SENDS } from '#main/mail-api/sending/scheduled-sends.ts'
import { bareAddressOf } from '#shared/mail/addresses.ts'
import { IMAP_MESSAGE_REF_PREFIX } from '#shared/mail/message-ids.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { ComposeAttachmentRef, ComposeEmailData } from '#shared/types/compose.ts'
import type { CancelScheduledResult, ScheduledEmail, ScheduleResult } from '#shared/types/scheduled-email.ts'
import { mayHaveArrived } from '../../ops/dispatch/classify-error.ts'
import { isSameText } from '../../ops/sending/draft-letters.ts'
import type { DraftTurn } from '../../ops/sending/draft-turns.ts'
import { updateMessageIds } from '../../ops/sending/present-ids.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { getAccountEmail } from '../accounts/lookups.ts'
import { _runOnDraftChain } from '../drafts/draft-requests.ts'
import { removeCachedDraft } from '../drafts/draft-rows.ts'
import { _deleteDraftViaOpsCore, upsertDraft } from '../drafts/draft-writes.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _requireOps } from '../require-ops.ts'
import { _prepareDirectDispatch, _requeueDroppedSave } from './dropped-save.ts'
import { dropStoredCancel, storeCancel } from './unsettled-cancels.ts'

/** Schedules a message. After every failure its draft is still there. */
export const scheduleSend = async (
  mailbox: MailboxContext,
  given: ComposeEmailData,
): Promise<ScheduleResult> => {
  const { accountId } = given
  const lease = captureAccountCacheLease(mailbox, accountId)
  const queue = _requireOps(mailbox)
  const schedule = async (turn: DraftTurn | null): Promise<ScheduleResult> => {
    const { emailId, draftId } = await _prepareDirectDispatch(mailbox, queue, removeSchedule(given), turn)
    turn?.letUploadsPass()
    assertLease(lease)
    const presentDraftId = draftId || (given.draftId && queue.resolveEmailId(given.draftId))
    const data = { ...updateMessageIds(queue, given), emailId, draftId: presentDraftId }
    const scheduled = await requestSchedule(mailbox, data).catch(async error => {
      if (lease()) await _requeueDroppedSave(mailbox, removeSchedule(data), turn)
      throw error
    })
    // A failure here is only logged: the user would schedule the message a second time.
    if (emailId && lease())
      await endDraft(mailbox, accountId, emailId, turn).catch(error =>
        mailbox.log.warn('scheduleSend draft removal failed', { emailId, reason: error }),
      )
    return scheduled
  }
  return _runOnDraftChain(mailbox, given.emailId, schedule, { kind: 'write', data: removeSchedule(given) })
}

/**
 * Ends the draft of a scheduled message. An IMAP server keeps the draft that another program has put there, and if that
 * was sent too, the message would arrive twice.
 */
const endDraft = async (
  mailbox: MailboxContext,
  accountId: string,
  emailId: string,
  turn: DraftTurn | null,
): Promise<void> => {
  await _requireOps(mailbox).removeFailedSends(emailId, accountId)
  await removeCachedDraft(mailbox, emailId, accountId)
  if (emailId.startsWith(IMAP_MESSAGE_REF_PREFIX))
    await _deleteDraftViaOpsCore(mailbox, { accountId, emailId, isReplaced: true }, turn)
}

export const listScheduled = async (
  mailbox: MailboxContext,
  accountId: string,
): Promise<readonly ScheduledEmail[]> => {
  const { accounts, api, unsettledCancels } = mailbox
  const account = accounts.get(accountId)
  if (!account) throw new Error(`listScheduled: unknown account_id ${accountId}`)
  const query = { accountId, accountEmail: account.email, provider: account.platform }
  const waiting = await api.listScheduledEmails(query)
  // Such a send was cancelled after all, or has left. The answer to another cancel tells which, and brings the text
  // again.
  for (const [actionId, cancel] of [...unsettledCancels])
    if (cancel.accountId === accountId && !waiting.some(email => email.scheduledActionId === actionId))
      await cancelScheduled(mailbox, accountId, actionId, cancel.listed)
  return waiting
}

/** Cancels a scheduled send. `listed` is used when the answer lacks the message. Never fails. */
export const cancelScheduled = async (
  mailbox: MailboxContext,
  accountId: string,
  actionId: string,
  listed?: ScheduledEmail | null,
): Promise<CancelScheduledResult> => {
  const { unsettledCancels, userId } = mailbox
  const result = await cancelIntoDrafts(mailbox, accountId, actionId, listed)
  if (!mayLackDraft(result)) {
    unsettledCancels.delete(actionId)
    await dropStoredCancel(mailbox, userId, actionId)
  } else if (listed) unsettledCancels.set(actionId, { accountId, listed })
  return result
}

/**
 * Whether the text may still be in no draft. That holds after an error too, because only the answer may have been lost.
 */
const mayLackDraft = (result: CancelScheduledResult): boolean => {
  if (result.outcome === 'cancelled') return result.retreatFailed === true
  return result.outcome === 'error' || (result.outcome === 'sendFailed' && !result.isInDrafts)
}

/**
 * Cancels a send and makes a draft of it. The server keeps none of a cancelled or failed send. The draft is made only
 * after the answer: a message that still leaves would stay in Drafts too.
 */
const cancelIntoDrafts = async (
  mailbox: MailboxContext,
  accountId: string,
  actionId: string,
  listed: ScheduledEmail | null | undefined,
): Promise<CancelScheduledResult> => {
  const { api, log, retreatedScheduledActionIds: retreatedIds } = mailbox
  const lease = captureAccountCacheLease(mailbox, accountId)
  const wasCancelledElsewhere = listed ? await isCancelledElsewhere(mailbox, accountId, actionId) : false
  if (listed && lease()) await storeCancel(mailbox, actionId, { accountId, listed })
  const result = await api.cancelScheduledSend(actionId)
  if (result.outcome !== 'cancelled' && result.outcome !== 'sendFailed') return result
  const isCancelled = result.outcome === 'cancelled'
  // A draft that was made here means a second click, which can come between the first request and its answer.
  if (isCancelled && wasCancelledElsewhere && !retreatedIds.has(actionId))
    return { outcome: 'alreadyCancelled' }
  const retreated: CancelScheduledResult = isCancelled ? result : { ...result, isInDrafts: true }
  const left: CancelScheduledResult = isCancelled ? { ...result, retreatFailed: true } : result
  if (!lease()) return left
  if (retreatedIds.has(actionId)) {
    log.info('cancelScheduled retreat_skipped reason:already_retreated', { actionId })
    return retreated
  }

  retreatedIds.add(actionId)
  try {
    const email = (isCancelled && result.email) || listed
    if (await _retreatScheduledToDrafts(mailbox, accountId, actionId, email)) return retreated
  } catch (error) {
    log.warn('cancelScheduled retreat_enqueue_failed', { actionId, reason: error })
  }
  retreatedIds.delete(actionId)
  return left
}

/**
 * Whether another device has cancelled the send. That one has made the draft, and the server answers each further
 * cancel like the first.
 */
const isCancelledElsewhere = async (
  mailbox: MailboxContext,
  accountId: string,
  actionId: string,
): Promise<boolean> => {
  const { unsettledCancels, retreatedScheduledActionIds: retreatedIds } = mailbox
  if (unsettledCancels.has(actionId) || retreatedIds.has(actionId)) return false
  const waiting = await listScheduled(mailbox, accountId).catch(() => null)
  // A full list may lack those that leave last.
  if (!waiting || waiting.length >= MOST_LISTED_SENDS) return false
  return !waiting.some(email => email.scheduledActionId === actionId)
}

const requestSchedule = async (mailbox: MailboxContext, data: ComposeEmailData): Promise<ScheduleResult> => {
  const isAhead = Date.parse(data.scheduledTime ?? '') > mailbox.now()
  if (!isAhead) throw new Error('That send time has already passed — pick a later time.')
  try {
    return await mailbox.api.scheduleEmail(data)
  } catch (error) {
    // Only the answer may have been lost, and a user who then sends the message at once would send it twice.
    const waiting = await listScheduled(mailbox, data.accountId).catch(() => null)
    if (!waiting && mayHaveArrived(error))
      throw new MailApiError({ message: messageOf(error), code: 'schedule_outcome_unknown', cause: error })
    const scheduled = waiting?.find(email => !email.hasError && isSameSend(email, data))
    if (!scheduled) throw error
    const { scheduledActionId, scheduledAt, platform } = scheduled
    return { scheduledActionId, scheduledAt, platform: platform ?? '' }
  }
}

/**
 * Whether these are the same message. Two answers in one conversation are often put off until the same morning, so the
 * text counts as well.
 */
const isSameSend = (email: ScheduledEmail, data: ComposeEmailData): boolean => {
  const describe = ({ to, cc = [], bcc = [], subject }: ScheduledEmail | ComposeEmailData) =>
    JSON.stringify([subject, ...[to, cc, bcc].map(row => row.map(bareAddressOf))])
  const written = email.contentType === 'html' ? { htmlBody: email.body } : { textBody: email.body }
  return (
    Date.parse(email.scheduledAt) === Date.parse(data.scheduledTime ?? '') &&
    describe(email) === describe(data) &&
    isSameText(written, data)
  )
}

const removeSchedule = ({ scheduledTime, clientSendId, ...draft }: ComposeEmailData): ComposeEmailData =>
  draft

const _retreatScheduledToDrafts = async (
  mailbox: MailboxContext,
  accountId: string,
  actionId: string,
  email: ScheduledEmail | null | undefined,
): Promise<boolean> => {
  const { log } = mailbox
  const accountEmail = email?.accountEmail || getAccountEmail(mailbox, accountId)
  if (!email || !accountEmail) {
    const reason = email ? 'no_account_email' : 'no_payload'
    log.warn('cancelScheduled retreat_skipped', { reason, actionId })
    return false
  }
  const attachments = email.attachments.flatMap(file => keepFile(file, email) ?? [])
  const dropped = email.attachments.length - attachments.length
  if (dropped > 0)
    log.warn('cancelScheduled retreat_dropped_attachments', {
      actionId,
      dropped,
      reason: 'no_storage_url',
      kept: attachments.length,
    })
  await upsertDraft(mailbox, { accountId, accountEmail, ...draftContentOf(email), attachments })
  log.info('cancelScheduled retreated_to_drafts', { actionId, accountId })
  return true
}

/**
 * Returns null for a file of the former draft, which is gone with it. The original of a forward or reply still has its
 * own files.
 */
const keepFile = (
  file: ComposeAttachmentRef,
  { forwardFromMessageId, replyToMessageId }: ScheduledEmail,
): ComposeAttachmentRef | null => {
  if (file.storageUrl) return file
  const { originMessageId } = file
  const isOfOriginal = originMessageId && [forwardFromMessageId, replyToMessageId].includes(originMessageId)
  return isOfOriginal ? { ...file, id: null } : null
}

/** Leaves out the conversation of a new message: it was that of its draft, and is gone with it. */
const draftContentOf = (email: ScheduledEmail) => {
  const { fromAddress, to, cc, bcc, subject, body, contentType, threadId, conversationId } = email
  const { replyToMessageId, inReplyTo, references, forwardFromMessageId, isReplyAll } = email
  return {
    fromAddress: fromAddress ?? undefined,
    to,
    cc,
    bcc,
    subject,
    body,
    contentType,
    ...((replyToMessageId || forwardFromMessageId) && { threadId, conversationId }),
    replyToMessageId,
    inReplyTo,
    references,
    forwardFromMessageId,
    isReplyAll,
  }
}
