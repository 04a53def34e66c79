// What waits in the queue or has failed there, and the user's ways out.

import { wordOf } from '#shared/read-fields.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerMail, type MailServices, requireText } from './mail-calls.ts'

/**
 * The mailbox can be without an `opsService`. The outbox is then an empty list, and retrying,
 * discarding or recovering answers false, which is a success for the window and not an error.
 */
export const outboxHandlers = ({ mailService }: MailServices) => {
  const mailbox = mailService.context
  return {
    opsQueueSummary: () => answerMail(mailService, 'opsQueueSummary', () => mailService.opsQueueSummary()),
    opsListOutbox: () =>
      answerMail(mailService, 'opsListOutbox', () => mailbox.opsService?.listOutbox() ?? []),
    // Without an `opsService` the optional call skips its arguments too, so `requireText` does not
    // run and even an empty id gives false.
    opsRetryDead: (_window, opId) =>
      answerMail(
        mailService,
        'opsRetryDead',
        () => mailbox.opsService?.retryDead(requireText(opId)) ?? false,
      ),
    opsDiscardOp: (_window, opId) =>
      answerMail(
        mailService,
        'opsDiscardOp',
        () => mailbox.opsService?.discardOp(requireText(opId)) ?? false,
      ),
    opsDiscardHeldSend: (_window, opId) =>
      answerMail(
        mailService,
        'opsDiscardHeldSend',
        () => mailbox.opsService?.discardHeldSend(requireText(opId)) ?? false,
      ),
    recoverSendAsFailure: (_window, opId, asked) =>
      answerMail(mailService, 'recoverSendAsFailure', async () => {
        // This check comes before the service is touched, so an unknown action is refused even
        // without an `opsService`.
        const action = wordOf(['resend_from_primary', 'post_to_group_conversation'], asked)
        if (!action) throw new Error('invalid_args')
        // The await must come before `Boolean`, because a promise itself would count as true.
        return Boolean(await mailbox.opsService?.recoverSendAsFailure(requireText(opId), action))
      }),
  } satisfies Partial<HandlersOf<'mail'>>
}
