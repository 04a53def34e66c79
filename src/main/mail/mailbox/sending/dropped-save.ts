// Queues a draft's save again that was dropped. A send that passes the queue by first drops the saves that still wait,
// but the composer counts them as saved, so they come back when the send is refused.

import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { OpsService } from '../../ops/ops-service.ts'
import type { DraftTurn } from '../../ops/sending/draft-turns.ts'
import type { DirectDispatch } from '../../ops/sending/send.ts'
import { _runOnDraftChain } from '../drafts/draft-requests.ts'
import { presentEmailId } from '../drafts/present-email-id.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/** Never fails. Leaves a draft alone that has been saved again since. */
export const requeueDroppedSave = (mailbox: MailboxContext, data: ComposeEmailData): Promise<void> =>
  _runOnDraftChain(mailbox, data.emailId, turn => _requeueDroppedSave(mailbox, data, turn))

/** Drops the saves. Fails when the server has to be asked for the draft's id and cannot be reached. */
export const _prepareDirectDispatch = async (
  mailbox: MailboxContext,
  queue: OpsService,
  data: ComposeEmailData,
  turn: DraftTurn | null,
): Promise<DirectDispatch> => {
  try {
    const dispatch = await queue.prepareDirectDispatch(data.emailId, data.accountId, turn)
    if (dispatch.emailId) await replaceFailedSave(mailbox, dispatch.emailId, data.accountId)
    return dispatch
  } catch (error) {
    await _requeueDroppedSave(mailbox, data, turn)
    throw error
  }
}

/**
 * Takes the failure off an unsaved text. What leaves now is newer than those words, which need no draft of their own
 * when the server's one goes with it.
 */
const replaceFailedSave = async (
  { storage }: MailboxContext,
  emailId: string,
  accountId: string,
): Promise<void> => {
  const unsaved = await storage?.getPendingDraft(emailId)
  if (unsaved?.failedAt) await storage?.setPendingDraft(emailId, accountId, unsaved.payload)
}

/** Must be called within the turn of the draft that the caller holds. */
export const _requeueDroppedSave = async (
  mailbox: MailboxContext,
  data: ComposeEmailData,
  turn: DraftTurn | null,
): Promise<void> => {
  const { storage, opsService, log } = mailbox
  const emailId = data.emailId && presentEmailId(mailbox, data.emailId)
  try {
    if (!emailId || !(await storage?.hasPendingDraft(emailId))) return
    if (!(await storage?.hasQueuedDraftUpsert(emailId))) await opsService?.queueDraftUpsert(data, turn)
  } catch (error) {
    log.warn('draft requeue failed', { emailId, reason: error })
  }
}
