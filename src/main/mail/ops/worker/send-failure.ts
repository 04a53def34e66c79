/*
 * Builds the record of a sent or failed message from its queued row. A failure starts from the
 * same fields as a success, then adds the rejection's error and the recovery choices, which merge
 * the rejection with the stored compose fields.
 */
import { textOf } from '#shared/outside-values.ts'
import { filledText, recordOf, wordOf } from '#shared/read-fields.ts'
import type { QueuedOp, SendFailure, SendRecovery, SendSuccess } from '#shared/types/op-queue.ts'
import type { RejectResult } from '../dispatch/dispatch-result.ts'
import { composeFieldsOf } from '../op-payload.ts'

export const describeSend = (op: QueuedOp): SendSuccess => ({
  opId: op.id,
  emailId: op.emailId,
  subject: textOf(composeFieldsOf(op).subject),
})

export const describeSendFailure = (op: QueuedOp, result: RejectResult): SendFailure => ({
  ...describeSend(op),
  errorClass: result.errorClass,
  message: result.message,
  code: result.code,
  ...extractSendRecovery(op, result),
})

/**
 * What the user can do about a failed send. What the server has said about the sender counts more than what the
 * composer knew.
 */
export const extractSendRecovery = (op: QueuedOp, result?: RejectResult): SendRecovery => {
  const compose = composeFieldsOf(op)
  const fromIdentitySource =
    result?.fromIdentitySource ?? wordOf(['primary', 'alias', 'group', 'shared'], compose.fromIdentitySource)
  // An unauthorized 'alias' leaves this false, and with it the three flags that close the returned
  // object.
  const isRefusedAsGroup = result?.code === 'unauthorized_from_identity' && fromIdentitySource === 'group'
  // Without a thread there is no conversation to post into, so a new message gets neither group
  // flag.
  const isRefusedGroupReply = isRefusedAsGroup && Boolean(compose.groupId && compose.threadId)
  // Files marked as left out do not count: a reply whose only file is marked can still go to the
  // group.
  const hasAttachments =
    Array.isArray(compose.attachments) && compose.attachments.some(file => !recordOf(file).isLeftOutOfPost)
  // The last two flags split on `hasAttachments`, so they are never both true.
  return {
    fromIdentitySource,
    groupKind: result?.groupKind ?? wordOf(['unified', 'other'], compose.groupKind) ?? null,
    attemptedFromAddress: result?.attemptedFromAddress ?? filledText(compose.fromAddress) ?? null,
    recommendedClientAction: result?.recommendedClientAction ?? null,
    retryable: result?.retryable,
    unresolvedRecipients: result?.unresolvedRecipients,
    canResendFromOwnAddress: isRefusedAsGroup && Boolean(compose.accountEmail),
    canPostToGroupConversation: isRefusedGroupReply && !hasAttachments,
    attachmentsUnsupportedForGroupReply: isRefusedGroupReply && hasAttachments,
  }
}
