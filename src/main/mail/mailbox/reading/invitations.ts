// Sends the user's answer to an invitation, or imports its event. Both requests go to the server at once: without its
// calendar they mean nothing.

import { accountEmailFromAccountId, canonicalPlatform } from '#shared/mail/account-ids.ts'
import { isSameMailbox } from '#shared/mail/addresses.ts'
import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import type {
  CalendarInvitation,
  EmailRow,
  InviteAnswer,
  InviteImport,
  InviteResponse,
  InviteTarget,
} from '#shared/types/email.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { getAccountEmail } from '../accounts/lookups.ts'
import { captureAccountCacheLease, type MailboxLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { formatRefreshFailure, shortenEmailId } from './cached-messages.ts'
import { findPresentInvitation } from './present-meeting.ts'

/**
 * Keeps the user's answer in a message that was requested before it was given. The server's older copy would take it
 * back.
 */
export const keepLaterAnswer = <Email extends Pick<EmailRow, 'id' | 'calendarInvitation'>>(
  { invitationAnswers }: Pick<MailboxContext, 'invitationAnswers'>,
  askedAt: number,
  email: Email,
): Email => {
  // The tie goes to the answer: one given at 1000 replaces the invitation of a request asked at
  // 900 or 1000. A request asked at 1001 keeps what the server sent, because it began after the
  // answer was recorded.
  const given = invitationAnswers.get(email.id)
  return given && given.at >= askedAt ? { ...email, calendarInvitation: given.calendarInvitation } : email
}

/**
 * Redirects the answer to the message whose invitation is shown, asks the server, then stores the
 * answer and tells the windows. A request that fails rejects before anything is stored or pushed.
 */
export const respondCalendarInvite = async (
  mailbox: MailboxContext,
  given: InviteAnswer,
): Promise<InviteResponse> => {
  // From here on the answer carries the redirected id. The id that was given is needed once more,
  // for the push that names the message the window knows.
  const answer = { ...given, emailId: await findPresentInvitation(mailbox, given.emailId) }
  const { accountId, emailId, platform, response, scope } = answer
  // Captured before the request is awaited, so that `recordAnswer` can tell whether the account's
  // cache has ended meanwhile.
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  const accountEmail = getAccountEmail(mailbox, accountId)
  const outcome =
    mailbox.fakesInvitationAnswers && isClientTempEmailId(emailId)
      ? fakeResponse(mailbox, answer)
      : await mailbox.api.respondCalendarInvite({ ...answer, fromAccount: accountEmail ?? undefined })
  const { providerUpdated, fallback = 'unknown', appliedScope } = outcome
  if (!providerUpdated)
    mailbox.log.info(
      'respondCalendarInvite provider_calendar_not_updated',
      { emailId: shortenEmailId(emailId) },
      `response:${response} fallback:${fallback} scope:${scope ?? 'none'} applied_scope:${appliedScope ?? 'none'}`,
    )

  // The server has the answer by now, so a local write that fails is logged and the outcome still
  // reaches the caller.
  await recordAnswer(mailbox, answer, outcome, isCurrent).catch(error =>
    mailbox.log.warn('respondCalendarInvite cache_patch_failed', formatRefreshFailure(emailId, error)),
  )
  mailbox.sendToRenderers('mail', 'onEmailDetailUpdated', { emailId: given.emailId, accountId })
  const provider = canonicalPlatform(platform)
  // Read after `recordAnswer`, which fills this map. Without an entry the event goes out with no
  // `icalUid`.
  const icalUid = mailbox.invitationAnswers.get(emailId)?.calendarInvitation.uid
  if (providerUpdated && (provider === 'gmail' || provider === 'outlook'))
    mailbox.sendToRenderers('calendar', 'onEventsChanged', {
      action: 'rsvp',
      platform: provider === 'outlook' ? 'outlook' : 'google',
      accountEmail,
      ...(icalUid && { icalUid }),
    })
  return outcome
}

/** Puts a meeting into the calendar that the provider has not put there by itself. */
export const importCalendarInvite = async (
  mailbox: MailboxContext,
  target: InviteTarget,
): Promise<InviteImport> => {
  const accountEmail = getAccountEmail(mailbox, target.accountId)
  // The uid comes from the message that was asked for, while the request below names the one that
  // stands in for it.
  const icalUid = (await mailbox.storage?.getEmail(target.emailId))?.calendarInvitation?.uid
  const outcome = await mailbox.api.importCalendarInvite({
    ...target,
    emailId: await findPresentInvitation(mailbox, target.emailId),
    fromAccount: accountEmail ?? undefined,
  })
  const reason = outcome.imported ? 'none' : outcome.reason
  mailbox.log.info('importCalendarInvite done', {
    emailId: shortenEmailId(target.emailId),
    imported: outcome.imported,
    reason,
  })
  if (outcome.imported) {
    // Without an import target, the event names "google", no calendar, and the account's own
    // address. An empty owner also falls back to that address.
    const { platform = 'google', calendarId, accountEmail: owner } = outcome.importTarget ?? {}
    mailbox.sendToRenderers('calendar', 'onEventsChanged', {
      action: 'import',
      platform,
      ...(calendarId && { calendarId }),
      accountEmail: owner || accountEmail,
      ...(icalUid && { icalUid }),
    })
  }
  return outcome
}

/**
 * Answers like a full success, so that the caller goes on to store and announce it. A scope of
 * "single" comes back as the applied scope, and `recordAnswer` then changes one occurrence alone.
 */
const fakeResponse = (
  { log }: MailboxContext,
  { emailId, response, scope }: InviteAnswer,
): InviteResponse => {
  log.warn('respondCalendarInvite dev_fake_rsvp', {
    emailId: shortenEmailId(emailId),
    response,
    scope: scope ?? 'none',
  })
  return {
    message: 'dev-fake',
    providerUpdated: true,
    fallback: 'provider',
    ...(scope && { appliedScope: scope }),
  }
}

/**
 * Stores the answer. Changes the invitation alone, because flags and folders of the message may change while it is
 * answered.
 */
const recordAnswer = async (
  { storage, accounts, invitationAnswers }: MailboxContext,
  { accountId, emailId, response }: InviteAnswer,
  { appliedScope }: InviteResponse,
  isCurrent: MailboxLease,
): Promise<void> => {
  if (!storage) return
  assertLease(isCurrent)
  const invitation = (await storage.getEmail(emailId))?.calendarInvitation
  if (!invitation) return
  // Checked again, because the lease can end while the message is being read.
  assertLease(isCurrent)
  const viewer = accounts.get(accountId)?.email || accountEmailFromAccountId(accountId)
  // An answer for a single date leaves the answer to the series and the attendee list as they are.
  // Any other answer sets both, and clears the status of the occurrence, which would otherwise
  // outlive it.
  const calendarInvitation: CalendarInvitation =
    appliedScope === 'single'
      ? { ...invitation, occurrenceResponseStatus: response }
      : {
          ...invitation,
          userResponseStatus: response,
          occurrenceResponseStatus: null,
          attendees: invitation.attendees.map(attendee =>
            isSameMailbox(attendee.email, viewer) ? { ...attendee, status: response } : attendee,
          ),
        }
  // Set before the write is awaited, so that a read which ends during the write already finds the
  // answer. It also stays when the write fails.
  invitationAnswers.set(emailId, { at: Date.now(), calendarInvitation })
  await storage.patchEmail(emailId, { calendarInvitation })
}
