// Ends IMAP sends whose answer was lost when Sent shows that they have arrived. Some providers file the copy there
// themselves, and this device may still have been filing one when the application ended.

import { ownMessageIdOf } from '#main/mail-api/sending/compose-body.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { parseRecipientRefusal } from '#shared/mail/refused-recipients.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import { composeDataOf } from '../op-payload.ts'
import type { OpsContext, OpsRun } from '../ops-context.ts'
import { callListener, tryOrWarn } from '../queue-log.ts'
import { describeSend } from '../worker/send-failure.ts'
import { findInSent } from './sent-elsewhere.ts'

/** The last error of a send that is not looked for again. */
const NOT_IN_SENT = 'Delivery may have completed, and Sent holds no copy.'

/** Called when the account can be reached. Never fails. */
export const settleUncertainSends = async (context: OpsContext, accountId: string): Promise<void> => {
  const { run, summary, log } = context
  if (!run || !isImapAccountId(accountId) || summary.current.dead === 0) return
  await tryOrWarn(
    error => log.warn('uncertain sends not looked up', { accountId, reason: error }),
    async () => {
      for (const op of await run.opQueueStorage.listOutbox(accountId))
        if (isUncertain(op)) await lookForCopy(context, run, op)
    },
  )
}

const isUncertain = ({ opType, status, lastError, lastErrorCode }: QueuedOp): boolean =>
  opType === 'send' &&
  status === 'dead' &&
  lastErrorCode === 'send_outcome_unknown' &&
  lastError !== NOT_IN_SENT &&
  // Some recipients have the message, and the draft is for the others.
  !parseRecipientRefusal(lastError)

const lookForCopy = async (context: OpsContext, run: OpsRun, op: QueuedOp): Promise<void> => {
  const { api, cache, opQueueStorage } = run
  const { id: opId, accountId, emailId } = op
  const accountEmail = cache?.resolveAccountEmail(accountId)
  const data = composeDataOf(op)
  // A send that has just failed is still giving its text back.
  if (!api || !cache || !accountEmail || !data || !emailId || (await cache.isHiddenDraft(emailId))) return
  const messageId = ownMessageIdOf(data)
  const hasLeft =
    (messageId && api.hasUnfiledCopy(accountId, messageId)) ||
    (await findInSent({ api, cache, op, accountEmail }, data, messageId))
  if (!hasLeft) return opQueueStorage.updateSendError(opId, NOT_IN_SENT)
  let isEnded = false
  // The copy comes with the update of Sent that follows.
  await cache.completeSendSuccess({ ...data, emailId }, { messageId: '', platform: 'imap' }, async () => {
    // Meanwhile the user may have written in the draft, sent it again, or thrown it away.
    if ((await opQueueStorage.getById(opId))?.status !== 'dead') return false
    // Another program may have put the draft on the server.
    await api.deleteDraft({ accountId, accountEmail, messageId: emailId })
    isEnded = await opQueueStorage.remove(opId)
    return isEnded
  })
  if (!isEnded) return
  context.log.info('Send found in Sent', { opId })
  context.summary.noteChange()
  callListener(context.log, 'onDrainSuccess', () =>
    run.onDrainSuccess?.({ accountId, groups: [], sendSuccesses: [describeSend(op)] }),
  )
}
