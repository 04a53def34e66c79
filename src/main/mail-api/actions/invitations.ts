// Answers meeting invitations in mail, and copies their meetings into a calendar.

import { getLogger } from '#main/foundation/logger.ts'
import { filledText, recordOf, type WireRecord, wireText, wordOf } from '#shared/read-fields.ts'
import type { InviteAnswer, InviteImport, InviteResponse, InviteTarget } from '#shared/types/email.ts'
import type { MailApi } from '../mail-api.ts'
import { unwrapAnswer } from '../transport/envelope.ts'
import { parseCalendarInviteImportTarget } from '../wire/invitation.ts'

/** `fromAccount` is the address of the account. */
type WithSender = Readonly<{ fromAccount?: string | undefined }>

const log = getLogger('main')

export const invitations = ({ transport, direct, resolvers }: MailApi) => ({
  async respondCalendarInvite(answer: InviteAnswer & WithSender): Promise<InviteResponse> {
    const action = 'respondCalendarInvite'
    // `served` wraps the result, so its presence alone tells that the change was made directly.
    // The backend is asked only when nothing comes back; if `_direct` rejects, no request is sent.
    const served = await direct._direct(answer.accountId, action, imap =>
      direct.calendar.respond(imap, answer, resolvers.senderNameOf(answer.accountId)),
    )
    if (served) return served.value

    // For the calendar, `??` keeps an explicit `false` and turns only a missing choice into
    // `true`. For the comment, `||` drops an empty text as well.
    const client = await transport.post(action, '/api/vu-zodar/respond-calendar-invite', {
      ...targetFields(answer),
      response: answer.response,
      add_to_calendar: answer.addToCalendar ?? true,
      comment: answer.comment || undefined,
      scope: answer.scope,
    })
    return parseInviteResponse(unwrapAnswer(client, action))
  },

  /**
   * Copies a meeting into the account's calendar, without guests. For meetings to which the account itself
   * was not invited.
   */
  async importCalendarInvite(target: InviteTarget & WithSender): Promise<InviteImport> {
    const action = 'importCalendarInvite'
    const served = await direct._direct(target.accountId, action, imap =>
      direct.calendar.import(imap, target.emailId),
    )
    if (served) return served.value

    const client = await transport.post(action, '/api/vu-zodar/calendar-invite/import', targetFields(target))
    // Has to come before `unwrapAnswer`: a 409 is an expected outcome, such as
    // `already_on_calendar` for a second import, and is returned with its reason. Other failures
    // are left to `unwrapAnswer`, so a 500 rejects.
    if (client.status === 409) {
      const reason = filledText(recordOf(client.data).reason) ?? 'unknown'
      log.info(`[MailApi] ${action} refused`, { reason })
      return { imported: false, reason }
    }
    const answer = unwrapAnswer(client, action)
    return {
      imported: true,
      eventId: wireText(answer.event_id),
      importTarget: parseCalendarInviteImportTarget(answer.import_target),
    }
  },
})

/**
 * Used by both requests, so an answer and an import name the message alike. An empty `fromAccount`
 * counts as missing.
 */
const targetFields = ({ emailId, platform, fromAccount }: InviteTarget & WithSender) => ({
  email_id: emailId,
  platform,
  from_account: fromAccount || undefined,
})

const parseInviteResponse = (answer: WireRecord): InviteResponse => {
  const fallback = filledText(answer.fallback)
  const appliedScope = wordOf(['single', 'all'], answer.applied_scope)
  // The flag alone is not enough: if the parser gets no target out of the answer, both import
  // fields are left out below.
  const importTarget =
    answer.import_available === true && parseCalendarInviteImportTarget(answer.import_target)
  // A missing `provider_updated` counts as updated; only an explicit `false` does not. The spreads
  // omit absent fields entirely instead of setting them to undefined.
  return {
    message: wireText(answer.message),
    providerUpdated: answer.provider_updated !== false,
    ...(fallback && { fallback }),
    ...(appliedScope && { appliedScope }),
    ...(importTarget && { importAvailable: true, importTarget }),
  }
}
