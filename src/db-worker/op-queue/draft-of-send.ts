// Hides the draft of a message that waits in the queue or is being sent: from a list it could be sent once
// more, or edited. Draft and queue change in one step. If the application ended in between, nothing would
// send the draft, and no list would show it.

import type { EnqueueInput, QueuedOp } from '#shared/types/op-queue.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { draftStates } from '../mail-store/messages/draft-states.ts'

/** Hides the draft, except for a post in a group's conversation, which leaves the draft where it is. */
export const hideDraftOfSend = (store: StoreContext, { emailId, opType, apply }: EnqueueInput): void => {
  if (opType === 'send' && emailId && apply.composeData.deliveryMode !== 'outlook_group_reply')
    draftStates(store).markEmailSending(emailId, new Date(store.now()).toISOString())
}

export const showDraftOfSend = (store: StoreContext, { emailId }: QueuedOp): void => {
  if (emailId) draftStates(store).clearEmailSending(emailId)
}
