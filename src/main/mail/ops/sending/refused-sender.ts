// Sends a message in another way when the server has refused its sender.

import { trackingService } from '#main/foundation/tracking/service.ts'
import { isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { copyFromDraft, isStoredOnDraftOnly } from '#shared/mail/draft-files.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { SendAsRecoveryAction } from '#shared/types/op-queue.ts'
import { _logEnqueueResult } from '../actions/action-log.ts'
import { composeDataOf } from '../op-payload.ts'
import type { OpsContext, OpsRun } from '../ops-context.ts'
import { callListener } from '../queue-log.ts'
import { cancelQueuedDraftUpserts } from './queued-drafts.ts'
import { hideDraft, queueSend } from './send.ts'

/** Returns the id of the send that replaces the refused one, or null when there is no other way. */
export const recoverSendAsFailure = async (
  context: OpsContext,
  opId: string,
  action: SendAsRecoveryAction,
): Promise<string | null> => {
  const { run } = context
  // The failed send stays until its replacement is stored, and a second click would find it there.
  if (!run || run.recoveringSendIds.has(opId)) return null
  run.recoveringSendIds.add(opId)
  try {
    return await replaceRefusedSend(context, run, opId, action)
  } finally {
    run.recoveringSendIds.delete(opId)
  }
}

const replaceRefusedSend = async (
  context: OpsContext,
  run: OpsRun,
  opId: string,
  action: SendAsRecoveryAction,
): Promise<string | null> => {
  const op = await run.opQueueStorage.getById(opId)
  const isRefusedSender =
    op?.opType === 'send' && op.status === 'dead' && op.lastErrorCode === 'unauthorized_from_identity'
  const data = isRefusedSender && composeDataOf(op)
  if (!data) return null
  const replacementId =
    action === 'resend_from_primary'
      ? await resendFromPrimary(context, run, data)
      : await postToGroupConversation(context, data)
  if (!replacementId) return null
  await run.opQueueStorage.remove(opId)
  context.summary.noteChange()
  callListener(context.log, 'track mail_send_as_recovery_queued', () =>
    trackingService.track('mail_send_as_recovery_queued', { action, provider: 'outlook' }),
  )
  return replacementId
}

/**
 * Sends the message from the account's own address. The server's draft still has the refused sender, so the new message
 * does not continue it. The draft is deleted: at once, or after the send when it holds the only copy of a file.
 */
const resendFromPrimary = async (
  context: OpsContext,
  run: OpsRun,
  data: ComposeEmailData,
): Promise<string> => {
  const { fromAddress, clientSendId, emailId, draftId, draftRevision, originalMessageId, ...message } = data
  const replacedDraft = data.attachments?.some(isStoredOnDraftOnly) && emailId ? { emailId, draftId } : null
  const cleanupId = replacedDraft ? null : await queueDraftCleanup(context, run, data)
  const attachments = data.attachments?.map(file => copyFromDraft(file, emailId))
  try {
    const opId = await queueSend(context, {
      ...message,
      attachments,
      fromIdentitySource: 'primary',
      groupKind: null,
      learnedOutcome: null,
      deliveryMode: 'mailbox',
      ...(replacedDraft && { replacedDraft }),
    })
    if (replacedDraft) await hideDraft(context, run, { ...data, ...replacedDraft })
    return opId
  } catch (error) {
    if (cleanupId) await run.opQueueStorage.remove(cleanupId)
    throw error
  }
}

const queueDraftCleanup = async (
  context: OpsContext,
  { opQueueStorage }: OpsRun,
  { accountId, accountEmail, emailId, draftId }: ComposeEmailData,
): Promise<string | null> => {
  if (!emailId) return null
  await cancelQueuedDraftUpserts(context, emailId, accountId)
  const opType = 'delete-server-draft'
  const apply = { draftId: draftId ?? null }
  const result = await opQueueStorage.enqueue({ accountId, emailId, opType, apply, accountEmail })
  _logEnqueueResult(context, opType, accountId, emailId, result)
  return result.opId
}

const postToGroupConversation = async (
  context: OpsContext,
  data: ComposeEmailData,
): Promise<string | null> => {
  const { fromAddress, clientSendId, ...message } = data
  const hasFiles = data.attachments?.some(({ isLeftOutOfPost }) => !isLeftOutOfPost)
  if (!isOutlookAccountId(data.accountId) || !data.groupId || !data.threadId || hasFiles) return null
  return queueSend(context, { ...message, deliveryMode: 'outlook_group_reply' })
}
