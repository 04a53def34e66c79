// While a message waits in the queue or is on its way, its draft shows in no list: it could be sent there once more, or
// written in. It is hidden, and shown again, in one step with the row of its message. If the application ended in between,
// nothing would send the draft, and no list would show it.

import type { EnqueueInput, QueuedOp } from '#shared/types/op-queue.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { draftStates } from '../mail-store/messages/draft-states.ts'

/** A post in a group's conversation leaves the draft where it is. */
export const hideDraftOfSend = (store: StoreContext, { emailId, opType, apply }: EnqueueInput): void => {
  if (opType === 'send' && emailId && apply.composeData.deliveryMode !== 'outlook_group_reply')
    draftStates(store).markEmailSending(emailId, new Date(store.now()).toISOString())
}

export const showDraftOfSend = (store: StoreContext, { emailId }: QueuedOp): void => {
  if (emailId) draftStates(store).clearEmailSending(emailId)
}
