// The hint that a mailbox looks empty, and the nudge that the user's IMAP mailbox could be connected.

import { ackMailboxHint, peekMailboxHint } from '#main/mail/mailbox/accounts/hints/mailbox-hints.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerMail, type MailServices, requireText } from './mail-calls.ts'

export const nudgeHandlers = ({ mailService }: MailServices) => {
  const mailbox = mailService.context
  /** The ledger holds nothing for the empty id, and takes nothing. */
  const userId = () => mailbox.userId ?? ''
  return {
    peekMailboxHint: () => answerMail(mailService, 'peekMailboxHint', () => peekMailboxHint(mailbox)),
    ackMailboxHint: (_window, deliveryId) =>
      answerMail(mailService, 'ackMailboxHint', () => ackMailboxHint(mailbox, deliveryId)),

    getImapAwarenessEntry: (_window, profile) =>
      answerMail(
        mailService,
        'getImapAwarenessEntry',
        () => mailbox.config.getImapAwarenessEntry(userId(), requireText(profile)) ?? null,
      ),
    recordImapAwarenessShown: (_window, profile) =>
      answerMail(
        mailService,
        'recordImapAwarenessShown',
        () => mailbox.config.recordImapAwarenessShown(userId(), requireText(profile), mailbox.now()) ?? null,
      ),
    recordImapAwarenessVerdict: (_window, profile, verdict) =>
      answerMail(mailService, 'recordImapAwarenessVerdict', () =>
        mailbox.config.recordImapAwarenessVerdict(userId(), requireText(profile), verdict),
      ),
  } satisfies Partial<HandlersOf<'mail'>>
}
