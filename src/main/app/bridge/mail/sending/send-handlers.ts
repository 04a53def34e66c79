// Sends messages, now or later.

import { cancelScheduled, listScheduled, scheduleSend } from '#main/mail/mailbox/sending/scheduled-send.ts'
import { sendEmail } from '#main/mail/mailbox/sending/send.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { answerMailCalls, type MailServices, requireAccount, requireText } from '../mail-calls.ts'

export const sendHandlers = ({ mailService }: MailServices) => {
  const mailbox = mailService.context
  // Shared by sending now and sending later, so both apply the same checks. An empty recipient
  // list or an empty body passes here, since only the types are tested. The checked account fields
  // override those in the message.
  const readMessage = (message: ComposeEmailData): ComposeEmailData => {
    if (!Array.isArray(message?.to) || typeof message.body !== 'string') throw new Error('invalid_args')
    return { ...message, ...requireAccount(mailService, message.accountId) }
  }
  return answerMailCalls(mailService, {
    send: (_window, message) =>
      sendEmail(mailbox, readMessage(message), {
        undoDelayMs: mailbox.config.getUndoSendDelaySeconds() * 1000,
      }),
    scheduleSend: (_window, message) => scheduleSend(mailbox, readMessage(message)),
    listScheduled: (_window, query) => listScheduled(mailbox, requireText(query?.accountId)),
    cancelScheduled(_window, request) {
      // The account is needed to keep the cancelled message as a draft.
      const { accountId } = requireAccount(mailService, request?.accountId)
      // The email is handed on as the page sent it, while both ids are checked first.
      return cancelScheduled(mailbox, accountId, requireText(request.scheduledActionId), request.email)
    },
  })
}
