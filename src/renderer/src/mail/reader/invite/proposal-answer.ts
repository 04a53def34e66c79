// Moves the user's own meeting to the time that a guest has proposed.

import { computed, ref } from 'vue'
import { useI18n } from 'vue-i18n'
import { callMain } from '#renderer/core/bridge.ts'
import { localizedFailure } from '#renderer/core/failure-text.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { accountEmailFromAccountId, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { telemetryCode } from '#shared/telemetry/values.ts'
import type { CalendarInvitation, InviteTarget } from '#shared/types/email.ts'
import { useAccountsStore } from '../../store/accounts.ts'
import { canAcceptProposal } from './invite-rules.ts'
import { useLateNews } from './late-news.ts'

/**
 * Both arguments are getters, so each use reads the message that is shown at that moment.
 */
export const useProposalAnswer = (target: () => InviteTarget, invitation: () => CalendarInvitation) => {
  const { t } = useI18n()
  const { track } = useTracking()
  const roster = useAccountsStore()
  const prepareLateNews = useLateNews(() => invitation().summary)

  const acceptingProposal = ref(false)
  const proposalAccepted = ref(false)
  const proposalAcceptError = ref('')
  // Goes false once the proposal is accepted. After a failure it stays as it was, so the user can
  // try again.
  const isOffered = computed(
    () => canAcceptProposal(invitation(), target().platform) && !proposalAccepted.value,
  )

  const acceptProposal = async (): Promise<void> => {
    const { eventId, startTime, endTime } = invitation()
    // `isOffered` also vouches for the dates: an unreadable one fails the comparison in
    // `canAcceptProposal`, and `toISOString` below would throw on it. The last check stops a
    // second click during the request.
    if (!isOffered.value || !eventId || acceptingProposal.value) return
    acceptingProposal.value = true
    proposalAcceptError.value = ''
    // Must come before the request, because it remembers the user and the meeting's title as they
    // are now.
    const tellIfClosed = prepareLateNews()
    const startedAt = performance.now()
    const { accountId } = target()
    const use = { surface: 'mail_card', provider: providerKindFromAccountId(accountId) }
    track('calendar_proposal_accept_started', use)

    // The platform can be fixed, since `isOffered` holds for Outlook alone. `toISOString` writes
    // UTC, which matches the zone given.
    const change = {
      eventId,
      platform: 'outlook',
      accountEmail: accountEmailFromAccountId(accountId),
      startTime: new Date(startTime).toISOString(),
      endTime: new Date(endTime).toISOString(),
      // Outlook reads the clock of both times in this zone.
      timezone: 'UTC',
    }
    // Kept to compare after the awaits. If the user has changed by then, the event must not be
    // merged into the other user's calendar.
    const { userId } = roster
    const result = await callMain(main => main.calendar?.updateEvent(change))
    acceptingProposal.value = false
    proposalAccepted.value = result.success
    if (result.success) {
      const duration_ms = Math.round(performance.now() - startedAt)
      track('calendar_proposal_accept_succeeded', { ...use, duration_ms })
      // The calendar behind the mail would show the old time until it reads its events again.
      const { useCalendar } = await import('#renderer/calendar/store/use-calendar.ts')
      if (roster.userId === userId) useCalendar().mergeMutationEvent(result.data.event)
      return
    }
    const { error } = result
    // The code is preferred to the message, and `unknown` stands in when neither yields a value
    // for telemetry.
    const reason = telemetryCode(error.code ?? error.message) ?? 'unknown'
    proposalAcceptError.value = localizedFailure(
      error,
      t('mail.invite.proposalAcceptFailed'),
      '[Invite] acceptProposal',
      reason,
    )
    // Does nothing while the card is open, where `proposalAcceptError` holds the text.
    tellIfClosed('mail.invite.proposalAcceptFailed')
    track('calendar_proposal_accept_failed', { ...use, reason })
  }

  return { isOffered, acceptingProposal, proposalAccepted, proposalAcceptError, acceptProposal }
}
