/*
 * Checks what a window sends about a calendar invitation and passes it to the mailbox functions
 * that answer or import it. Both calls read the target with readTarget inside answerMail, so an
 * invalid request becomes a failed result. reportIfWindowClosed wraps that result, so that a
 * failure is still reported after the window has gone.
 */
import { importCalendarInvite, respondCalendarInvite } from '#main/mail/mailbox/reading/invitations.ts'
import { filledText, wordOf } from '#shared/read-fields.ts'
import type { InviteTarget } from '#shared/types/email.ts'
import type { HandlersOf } from '../../registrar.ts'
import { reportIfWindowClosed } from '../late-failure.ts'
import { answerMail, type MailServices, requireText } from '../mail-calls.ts'

export const invitationHandlers = ({ mailService }: MailServices) =>
  ({
    respondCalendarInvite: (window, answer) =>
      reportIfWindowClosed(mailService, 'mail.invite.responseFailed', {
        window,
        message: answer,
        answer: answerMail(mailService, 'respondCalendarInvite', () => {
          // A response outside these three words is refused, while an unknown scope is not refused
          // here.
          const response = wordOf(['ACCEPTED', 'TENTATIVE', 'DECLINED'], answer?.response)
          if (!response) throw new Error('invalid_args')
          // The answer is known to exist by now, because a response was read from it. Only an
          // explicit false keeps the event off the calendar.
          return respondCalendarInvite(mailService.context, {
            ...readTarget(answer),
            response,
            addToCalendar: answer.addToCalendar !== false,
            comment: filledText(answer.comment),
            scope: wordOf(['single', 'all'], answer.scope),
          })
        }),
      }),
    importCalendarInvite: (window, target) =>
      reportIfWindowClosed(mailService, 'mail.invite.importFailed', {
        window,
        message: target,
        answer: answerMail(mailService, 'importCalendarInvite', () =>
          importCalendarInvite(mailService.context, readTarget(target)),
        ),
      }),
  }) satisfies Partial<HandlersOf<'mail'>>

const readTarget = (target: InviteTarget | undefined): InviteTarget => ({
  accountId: requireText(target?.accountId),
  emailId: requireText(target?.emailId),
  platform: requireText(target?.platform),
})
