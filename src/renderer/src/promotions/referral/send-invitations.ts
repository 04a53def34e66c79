// Sends the invitations. A send whose outcome is unknown is repeated with the same id and the same people in the same
// order: the server then knows what it has done already, and nobody gets two invitations.

import { callMain } from '#renderer/core/bridge.ts'
import type { ReferralSendAnswer } from '#shared/types/referral.ts'
import { useAugustCampaignStore } from '../campaign-store.ts'
import type { useInvitationHistory } from './invitation-history.ts'
import { type ReferralFailure, readReferralFailure } from './referral-failure.ts'
import type { useReferralOverview } from './referral-overview.ts'
import type { ReferralContext } from './referral-state.ts'
import { referralTelemetry } from './referral-telemetry.ts'

/**
 * Typed as plain strings so that `includes` accepts whatever word the server sends.
 */
const RELOADING_ACTIONS: readonly string[] = ['refresh_overview', 'reload_overview']

/**
 * A new send goes from `requestSend` through the dialog to `confirmSend`. While `pendingBatchId`
 * is set, `requestSend` goes straight to `sendInvitations` instead.
 */
export const useInvitationSend = (
  context: ReferralContext,
  history: ReturnType<typeof useInvitationHistory>,
  { loadOverview, refreshOverviewAfterAcceptance }: ReturnType<typeof useReferralOverview>,
) => {
  const { state, canSend, selectedCount } = context
  const campaign = useAugustCampaignStore()

  // `result` has to be set before the refresh at the end: without it, the refresh would also reset
  // the history of invited people.
  const takeAcceptedSend = (result: ReferralSendAnswer): void => {
    const { settlement, quota, reward } = result
    state.pendingBatchId = null
    state.result = result
    history.resetSettlementHistory(settlement)
    state.settlementReadyForMore = false
    // The state is only shallowly reactive, so the overview is replaced; a change inside it would
    // not update the page.
    if (state.overview) state.overview = { ...state.overview, settlement, quota }
    campaign.adoptReferralSettlement(settlement, quota)
    referralTelemetry.sendSucceeded({
      acceptedCount: result.accepted_count,
      rewardAmount: reward?.amount ?? 0,
      rewardState: reward?.state ?? 'missing',
    })
    referralTelemetry.settlementViewed({
      state: settlement.state,
      expanded: true,
      acceptedInvites: settlement.accepted_invites,
      remainingInvites: quota.remaining,
    })
    // Not awaited: the send counts as finished at once, and `settlementReadyForMore` stays false
    // until the refresh succeeds.
    void refreshOverviewAfterAcceptance()
  }

  // Either reloads, keeps the batch for a repeat, or gives it up together with the selection.
  const applySendFailure = async ({ code, action, retryable }: ReferralFailure): Promise<void> => {
    referralTelemetry.sendFailed({ selectedCount: selectedCount.value, code, action })
    if (RELOADING_ACTIONS.includes(action)) {
      state.pendingBatchId = null
      await loadOverview()
      // Set after the reload because `loadOverview` clears this key when it starts.
      state.sendErrorKey =
        code === 'roster_stale' ? 'referral.error.rosterChanged' : 'referral.error.unavailable'
    } else if (retryable) {
      // `pendingBatchId` stays, so the next request repeats this batch without asking.
      state.sendErrorKey = 'referral.error.send'
    } else {
      state.pendingBatchId = null
      state.selectedIds = new Set()
      state.sendErrorKey = 'referral.error.unavailable'
    }
  }

  const sendInvitations = async (): Promise<void> => {
    // A pending batch may be sent even when `canSend` is false, as its outcome still has to be
    // found out.
    if (state.sending || (!canSend.value && !state.pendingBatchId)) return
    const batchId = state.pendingBatchId ?? crypto.randomUUID()
    // Stored before the call, so that the id is still known if the answer is an error.
    state.pendingBatchId = batchId
    state.sending = true
    // Kept for comparison with the accepted count: 5 chosen and 3 accepted gets a text of its own.
    state.submittedCount = selectedCount.value
    state.sendErrorKey = null
    referralTelemetry.sendStarted(selectedCount.value)
    // A set is read in insertion order, so an unchanged selection gives the same list again.
    const request = {
      client_batch_id: batchId,
      generation_id: context.rosterGenerationId.value,
      recipient_ids: [...state.selectedIds],
      max_recipients_per_batch: context.maxRecipientsPerBatch.value,
      locale: state.overview?.content.locale ?? '',
    }
    const answer = await callMain(main => main.referral?.send(request))
    if (!answer.success) await applySendFailure(readReferralFailure(answer.error))
    else if (answer.data.state === 'accepted') takeAcceptedSend(answer.data)
    else {
      // The batch id stays here too, and the next request asks about the same batch.
      state.sendErrorKey = 'referral.error.processing'
      referralTelemetry.sendProcessing(answer.data.accepted_count)
    }
    // Comes after the failure handling, so no other send can start while the overview reloads.
    state.sending = false
  }

  return {
    /** Sends the chosen invitations, or repeats the last send. Only a new one asks the user first. */
    requestSend(): void {
      if (state.sending) return
      if (state.pendingBatchId) return void sendInvitations()
      if (!canSend.value) return
      state.confirmOpen = true
      referralTelemetry.confirmOpened(selectedCount.value)
    },
    // `sendInvitations` checks `canSend` again, since the state may have changed while the dialog
    // was open.
    confirmSend(): void {
      state.confirmOpen = false
      void sendInvitations()
    },
    dismissConfirm(): void {
      state.confirmOpen = false
      referralTelemetry.confirmDismissed(selectedCount.value)
    },
  }
}
