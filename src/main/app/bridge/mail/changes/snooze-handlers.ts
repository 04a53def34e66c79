// Handles snoozing, and unsubscribing from newsletters.

import { _requireOps } from '#main/mail/mailbox/require-ops.ts'
import {
  acknowledgeSnooze,
  listResurfaced,
  snoozeThread,
  unsnoozeThread,
} from '#main/mail/mailbox/snooze/snooze.ts'
import { listSnoozedEmails, listSnoozedThreads } from '#main/mail/mailbox/snooze/snoozed-folder.ts'
import type { SnoozeAccount, SnoozeTarget } from '#shared/types/snooze.ts'
import type { HandlersOf } from '../../registrar.ts'
import { reportIfWindowClosed } from '../late-failure.ts'
import { answerMail, answerMailCalls, type MailServices, requireAccount, requireText } from '../mail-calls.ts'

export const snoozeHandlers = ({ emailApi, mailService }: MailServices) => {
  const mailbox = mailService.context
  // Builds a new object from the two checked fields, so nothing else that the window sent gets
  // through. readThread starts with it, which also covers a missing thread, as the account ID is
  // read with `?.`.
  const readAccount = (account: SnoozeAccount): SnoozeAccount => ({
    accountId: requireAccount(mailService, account?.accountId).accountId,
    platform: requireText(account.platform),
  })
  const readThread = (thread: SnoozeTarget): SnoozeTarget => ({
    ...readAccount(thread),
    threadId: requireText(thread.threadId),
  })

  return {
    ...answerMailCalls(mailService, {
      snoozeThread: (_window, snooze) =>
        snoozeThread(mailbox, { ...readThread(snooze), snoozedUntil: requireText(snooze.snoozedUntil) }),
      unsnoozeThread: (_window, thread) =>
        unsnoozeThread(mailbox, { ...readThread(thread), isUndo: thread.isUndo === true }),
      // A cursor or limit that is empty or 0 is left out altogether and not passed as undefined.
      // `force` counts only if it is exactly true.
      listSnoozed(_window, query) {
        const { cursor, limit, force } = query
        return listSnoozedThreads(mailbox, {
          ...readAccount(query),
          ...(cursor && { cursor }),
          ...(limit && { limit }),
          force: force === true,
        })
      },
      listSnoozedEmails: (_window, account) => listSnoozedEmails(mailbox, readAccount(account)),
      listResurfaced: (_window, query) => listResurfaced(mailbox, requireText(query?.accountId)),
      snoozeAcknowledge: (_window, thread) => acknowledgeSnooze(mailbox, readThread(thread)),
    }),

    // Stands apart from the group above because its failure may come after the window has closed,
    // and reporting that takes the window and the message. The input is checked inside the
    // callback, so a refusal becomes part of the answer.
    unsubscribe: (window, message) =>
      reportIfWindowClosed(mailService, 'mail.toast.unsubscribeFailed', {
        window,
        message,
        answer: answerMail(mailService, 'unsubscribe', () =>
          emailApi.unsubscribe({
            // An IMAP message may have moved since its window was opened.
            emailId: _requireOps(mailbox).movedIds.resolve(requireText(message?.emailId)),
            ...requireAccount(mailService, message.accountId),
          }),
        ),
        // An answer of 'open_in_browser' succeeds as a call, but the unsubscribing is not done
        // yet, so it must not count as done.
        isDone: ({ methodUsed }) => methodUsed !== 'open_in_browser',
      }),
  } satisfies Partial<HandlersOf<'mail'>>
}
