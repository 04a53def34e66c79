// Answers invitations in Gmail and Outlook mail, and copies their meetings into the calendar.

import { z } from 'zod'
import { type Answer, json, ok, refusal } from '../../answers.ts'
import type { Calendar } from '../../calendar/calendar.ts'
import { openCalendar } from '../../calendar/calendar-route.ts'
import { assertProviderAdmits } from '../../mail/accounts.ts'
import { messageGone } from '../../mail/asked-mailbox.ts'
import { InviteResponse, replySubject } from '../../mail/invitation-answers.ts'
import type { Mailbox } from '../../mail/mailbox.ts'
import { mailboxes } from '../../mail/mailboxes.ts'
import { notConnected } from '../../mail/missing-account.ts'
import { deliverSent, isReachedAt } from '../../mail/sending/delivery.ts'
import { userRoute } from '../../router.ts'
import type { SampleAttachment, SampleInvitation, SampleMessage } from '../../sample/records.ts'
import type { UserStore } from '../../store/user-store.ts'

const OfInvitation = z.object({
  email_id: z.string(),
  platform: z.string(),
  from_account: z.string().optional(),
})
const InviteAnswer = OfInvitation.extend({
  response: InviteResponse,
  comment: z.string().optional(),
  scope: z.enum(['single', 'all']).optional(),
})

const WORDS = { ACCEPTED: 'accepted', TENTATIVE: 'tentative', DECLINED: 'declined' } as const

type Invited = Readonly<{ mailbox: Mailbox; message: SampleMessage; invitation: SampleInvitation }>

/**
 * Leads from the ids in a request to the mailbox, the message and its invitation. Each missing
 * piece ends in its own refusal, so the callback can rely on all three.
 */
const withInvitation = (
  store: UserStore,
  { email_id: emailId, platform, from_account: address }: z.infer<typeof OfInvitation>,
  answer: (invited: Invited) => Answer | Promise<Answer>,
): Answer | Promise<Answer> => {
  // Without an address, or with an empty one, the first mailbox of the platform is taken. A
  // message in a second account of that platform is then not found, so clients with several
  // accounts need to send from_account.
  const mailbox = store
    .of(mailboxes)
    .all.find(({ provider, owner }) => provider === platform && (!address || owner.address === address))
  if (!mailbox) return notConnected()
  // The result is not used, so this can stop the request only by throwing. It comes before the
  // message lookup.
  assertProviderAdmits(store, mailbox.accountId)
  const message = mailbox.find(emailId)
  if (!message) return messageGone()
  if (!message.invitation) return refusal(400, 'invalid_request', 'The message has no calendar invitation')
  return answer({ mailbox, message, invitation: message.invitation })
}

/**
 * Whether the mailbox is a guest of the meeting. Only then does the provider add the meeting to the calendar
 * by itself.
 */
const isGuest = ({ mailbox, message, invitation: { record } }: Invited): boolean => {
  // The attendees of the meeting record take precedence, and the recipients of the message count
  // only when there is no record. Somebody who received a forwarded invitation is therefore no
  // guest, although the message was addressed to them.
  const guests = record?.attendees.map(({ email }) => email) ?? message.to.map(({ address }) => address)
  return guests.some(address => isReachedAt(mailbox, address))
}

/** Whether the meeting is in the calendar, also through another invitation or as a copy. */
const isInCalendar = (invited: Invited, calendar: Calendar): boolean =>
  isGuest(invited) || calendar.findInCalendar(invited.mailbox, invited.invitation) !== undefined

/**
 * Returns the reason against a copy, or undefined when one can be made. The provider is checked
 * first, so an Outlook meeting that is in the calendar still gets 'unsupported_provider'.
 */
const importRefusalOf = (invited: Invited, calendar: Calendar): string | undefined => {
  if (invited.mailbox.provider !== 'gmail') return 'unsupported_provider'
  return isInCalendar(invited, calendar) ? 'already_on_calendar' : undefined
}

/**
 * The platform can be fixed here because both callers first make sure that importRefusalOf has no
 * objection, which leaves only Gmail mailboxes.
 */
const importTargetOf = ({ mailbox }: Invited) => ({
  platform: 'google',
  account_email: mailbox.owner.address,
})

const fileReply = (
  { mailbox, message, invitation }: Invited,
  asked: z.infer<typeof InviteAnswer>,
  files: readonly SampleAttachment[],
): SampleMessage => {
  const subject = replySubject(asked.response, invitation.summary)
  // The reply goes to the organiser, because somebody else may have forwarded the invitation.
  const organizer = invitation.record?.organizer
  // The reply is filed as read in the sent folder of the answering mailbox. Without a comment, the
  // subject also serves as its text.
  return mailbox.deliver({
    previous: message,
    language: message.language,
    from: mailbox.owner,
    to: [organizer ? { name: organizer.name ?? '', address: organizer.email } : message.from],
    cc: [],
    subject,
    paragraphs: [asked.comment ?? subject],
    attachments: files,
    folderIds: [mailbox.folderId('sent')],
    unread: false,
  })
}

export default [
  userRoute('POST /api/vu-zodar/respond-calendar-invite', (request, store) => {
    const asked = request.readBody(InviteAnswer)
    return withInvitation(store, asked, async invited => {
      const { mailbox, message, invitation } = invited
      const { response, comment } = asked
      // An answer to a single occurrence applies to that occurrence unless the client says
      // otherwise. For other meetings the scope stays undefined, which the calendar is told as
      // 'all'.
      const scope = asked.scope ?? (invitation.isOccurrence ? 'single' : undefined)
      // An answer for the whole series clears the one for the occurrence. After DECLINED for one
      // occurrence, ACCEPTED for all would otherwise leave the old refusal beside the new answer.
      mailbox.updateInvitation(
        message.id,
        scope === 'single' ? { occurrenceResponse: response } : { response, occurrenceResponse: undefined },
      )
      const calendar = await openCalendar(store)
      // This has to come before the reply is filed, because it returns the files that are attached
      // to it.
      const reply = calendar.answerByMail(mailbox, invitation, WORDS[response], {
        scope: scope ?? 'all',
        comment,
      })
      deliverSent(store, fileReply(invited, asked, reply), { isAutomatic: true })
      // A copy is offered only for a meeting that the user may attend and that could be imported
      // now. The import route checks the second condition again.
      const offersImport = asked.response !== 'DECLINED' && !importRefusalOf(invited, calendar)
      return ok({
        message: 'Response sent',
        // Providers record the answer in their calendar, but only for a meeting that is in it.
        ...(!isInCalendar(invited, calendar) && { provider_updated: false, fallback: 'ics_email' }),
        applied_scope: scope,
        ...(offersImport && { import_available: true, import_target: importTargetOf(invited) }),
      })
    })
  }),

  userRoute('POST /api/vu-zodar/calendar-invite/import', (request, store) =>
    withInvitation(store, request.readBody(OfInvitation), async invited => {
      const { mailbox, message, invitation } = invited
      const calendar = await openCalendar(store)
      const reason = importRefusalOf(invited, calendar)
      // An earlier offer does not bind: the meeting may have reached the calendar since, and this
      // check keeps it from being copied twice.
      if (reason) return json({ status: 1, error: 'not_importable', reason }, 409)
      const copyEventId = calendar.importMeeting(mailbox, message, invitation)
      // The id exists only after the import. Storing it with the invitation ties the message to
      // its copy.
      mailbox.updateInvitation(message.id, { copyEventId })
      return ok({ event_id: copyEventId, import_target: importTargetOf(invited) })
    }),
  ),
]
