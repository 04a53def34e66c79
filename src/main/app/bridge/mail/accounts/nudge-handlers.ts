// Handles two small nudges: that an account looks empty, and that the user's IMAP account could be connected.

import { ackMailboxHint, peekMailboxHint } from '#main/mail/mailbox/accounts/hints/mailbox-hints.ts'
import { answerMailCalls, type MailServices, requireText } from '../mail-calls.ts'

export const nudgeHandlers = ({ mailService }: MailServices) => {
  const mailbox = mailService.context
  /** Without a user the id is empty, for which the ledger stores nothing. */
  const userId = () => mailbox.userId ?? ''
  return answerMailCalls(mailService, {
    peekMailboxHint: () => peekMailboxHint(mailbox),
    ackMailboxHint: (_window, deliveryId) => ackMailboxHint(mailbox, deliveryId),

    getImapAwarenessEntry: (_window, profile) =>
      mailbox.config.getImapAwarenessEntry(userId(), requireText(profile)) ?? null,
    recordImapAwarenessShown: (_window, profile) =>
      mailbox.config.recordImapAwarenessShown(userId(), requireText(profile), mailbox.now()) ?? null,
    recordImapAwarenessVerdict: (_window, profile, verdict) =>
      mailbox.config.recordImapAwarenessVerdict(userId(), requireText(profile), verdict),
  })
}
