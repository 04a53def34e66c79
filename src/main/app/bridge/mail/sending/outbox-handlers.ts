// Handles changes and messages that wait in the queue or have failed there.

import { wordOf } from '#shared/read-fields.ts'
import { answerMailCalls, type MailServices, requireText } from '../mail-calls.ts'

export const outboxHandlers = ({ mailService }: MailServices) => {
  const mailbox = mailService.context
  return answerMailCalls(mailService, {
    opsQueueSummary: () => mailService.opsQueueSummary(),
    // The queue service can be absent. The list is then empty, and the changes below answer false,
    // meaning that nothing was done.
    opsListOutbox: () => mailbox.opsService?.listOutbox() ?? [],
    opsRetryDead: (_window, opId) => mailbox.opsService?.retryDead(requireText(opId)) ?? false,
    opsDiscardOp: (_window, opId) => mailbox.opsService?.discardOp(requireText(opId)) ?? false,
    opsDiscardHeldSend: (_window, opId) => mailbox.opsService?.discardHeldSend(requireText(opId)) ?? false,
    async recoverSendAsFailure(_window, opId, asked) {
      // The action must be one of these two words and is checked before the operation id, so an
      // unknown word stops the call before the queue is touched.
      const action = wordOf(['resend_from_primary', 'post_to_group_conversation'], asked)
      if (!action) throw new Error('invalid_args')
      // Boolean turns the undefined of an absent queue service into false.
      return Boolean(await mailbox.opsService?.recoverSendAsFailure(requireText(opId), action))
    },
  })
}
