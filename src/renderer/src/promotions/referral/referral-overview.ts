// Reads whom the user can invite, what may still be sent, and what earlier invitations have earned.

import { onScopeDispose } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import type { ReferralOverview } from '#shared/types/referral.ts'
import type { useInvitationHistory } from './invitation-history.ts'
import { readReferralFailure } from './referral-failure.ts'
import type { ReferralContext } from './referral-state.ts'
import { referralTelemetry } from './referral-telemetry.ts'

export const useReferralOverview = (
  context: ReferralContext,
  history: ReturnType<typeof useInvitationHistory>,
) => {
  const { state } = context
  /** The number of the latest request. Only its answer counts, and none once the page is closed. */
  let latestQuestion = 0
  let isOpen = true
  onScopeDispose(() => {
    isOpen = false
  })
  const ask = async () => {
    const question = ++latestQuestion
    const answer = await callMain(main => main.referral?.getOverview())
    return isOpen && question === latestQuestion ? answer : null
  }

  const applyOverview = (overview: ReferralOverview, { resetFlow }: Readonly<{ resetFlow: boolean }>) => {
    state.overview = overview
    if (resetFlow || !state.result) history.resetSettlementHistory(overview.settlement)
    const { max_selected: most, default_selected: isPreselected } = overview.selection
    const count = isPreselected ? Math.min(most, overview.quota.remaining) : 0
    state.selectedIds = new Set(
      context.selectableRecipients.value.slice(0, count).map(recipient => recipient.recipient_id),
    )
    if (!resetFlow) return
    state.result = null
    state.pendingBatchId = null
    state.confirmOpen = false
    state.settlementReadyForMore = false
    state.submittedCount = 0
  }

  const reportOverview = ({ access, roster, selection, quota, settlement }: ReferralOverview): void => {
    const rows = context.rows.value
    const countRows = (isCounted: (row: (typeof rows)[number]) => unknown) => rows.filter(isCounted).length
    referralTelemetry.overviewSucceeded({
      canInvite: access.can_invite,
      blockingReason: access.blocking_reasons[0] ?? 'none',
      blockingReasonCount: access.blocking_reasons.length,
      rosterState: roster.state,
      recipientCount: roster.total,
      defaultSelected: selection.default_selected,
      defaultSelectedCount: context.selectedCount.value,
      senderResolvedCount: countRows(row => row.senderAddress),
      salutationResolvedCount: countRows(row => row.recipient.salutation?.trim()),
      recipientLocaleCount: countRows(row => row.recipient.locale?.trim()),
      recipientLocaleDivergentCount: countRows(row => row.invitationLanguage),
      quotaUsed: quota.used,
      quotaRemaining: quota.remaining,
    })
    referralTelemetry.settlementViewed({
      state: settlement.state,
      expanded: quota.remaining === 0,
      acceptedInvites: settlement.accepted_invites,
      remainingInvites: quota.remaining,
    })
  }

  return {
    async loadOverview(): Promise<void> {
      if (!isOpen) return
      state.loading = true
      state.loadErrorKey = null
      state.sendErrorKey = null
      referralTelemetry.overviewStarted()
      const answer = await ask()
      if (!answer) return
      state.loading = false
      if (answer.success) {
        applyOverview(answer.data, { resetFlow: true })
        reportOverview(answer.data)
        return
      }
      state.overview = null
      // Without the list of people the send cannot be repeated as it was, and it would keep the page from closing.
      state.pendingBatchId = null
      state.loadErrorKey = 'referral.error.load'
      referralTelemetry.overviewFailed(readReferralFailure(answer.error))
    },

    /**
     * Reads the overview again after a send. Replaces a load that still runs: its answer may be older than the send.
     */
    async refreshOverviewAfterAcceptance(): Promise<void> {
      if (!isOpen) return
      state.loading = false
      const answer = await ask()
      if (!answer?.success) return
      applyOverview(answer.data, { resetFlow: false })
      state.settlementReadyForMore = answer.data.access.can_invite
    },
  }
}
