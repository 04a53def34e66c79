// Everything that the user can do on the page for invitations. It starts afresh each time the page opens.

import { watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { uiLocale } from '#renderer/core/i18n/i18n.ts'
import type { ReferralRecipient } from '#shared/types/referral.ts'
import { useInvitationHistory } from './invitation-history.ts'
import { useReferralOverview } from './referral-overview.ts'
import { createReferralContext } from './referral-state.ts'
import { referralTelemetry } from './referral-telemetry.ts'
import { useInvitationSend } from './send-invitations.ts'

/**
 * Joins three parts that work on one shared `context`: the overview, the history and the sending.
 * Call it inside an effect scope, because its watchers end with that scope.
 */
export const useReferral = (close: () => void) => {
  const history = useInvitationHistory()
  const context = createReferralContext(history)
  const { state, selectableRecipients, selectedCount, allSelected } = context
  const overview = useReferralOverview(context, history)

  const select = (
    ids: Iterable<string>,
    action: Parameters<typeof referralTelemetry.selectionChanged>[0]['action'],
  ): void => {
    state.selectedIds = new Set(ids)
    // Comes after the new set is in place, so that the event counts the changed selection.
    referralTelemetry.selectionChanged({
      action,
      selectedCount: selectedCount.value,
      selectableCount: selectableRecipients.value.length,
    })
  }
  // A pending batch belongs to the people it was first sent for, and a shown result to those just
  // invited, so neither may see the selection change.
  const isSelectionFixed = (): boolean =>
    state.sending || state.pendingBatchId !== null || state.result !== null

  referralTelemetry.workspaceOpened()
  void overview.loadOverview()
  // A send that waits to be repeated must stay as it was: with another id it would invite the same people twice.
  watch(uiLocale, () => {
    if (!state.result && !state.pendingBatchId) void overview.loadOverview()
  })
  // Loads again only if the last load has failed; a page that is already filled is left alone.
  whenServersAnswerAgain(() => state.loadErrorKey && void overview.loadOverview())

  return {
    ...context,
    ...useInvitationSend(context, history, overview),
    history: history.state,
    loadOlderInvitations: history.loadOlderInvitations,
    loadOverview: overview.loadOverview,

    toggleRecipient({ recipient_id: id, selectable }: ReferralRecipient): void {
      if (!selectable || isSelectionFixed()) return
      const { selectedIds } = state
      // Someone who is taken out and chosen again goes to the end: r0, r1 becomes r1, r0. The
      // sends follow this order.
      if (selectedIds.has(id)) select(selectedIds.difference(new Set([id])), 'deselect')
      else select([...selectedIds, id], 'select')
    },
    toggleAll(): void {
      if (isSelectionFixed()) return
      if (allSelected.value) select([], 'clear_all')
      else
        select(
          selectableRecipients.value.map(recipient => recipient.recipient_id),
          'select_all',
        )
    },

    /** Goes back from the result of a send to choosing people. */
    continueInviting(): void {
      // Does nothing until the overview loaded after the send is there and still allows
      // invitations. The result stays visible until then.
      const { overview: latest } = state
      if (!state.settlementReadyForMore || !latest?.access.can_invite) return
      referralTelemetry.settlementContinued(latest.quota.remaining)
      state.result = null
      state.settlementReadyForMore = false
      state.submittedCount = 0
    },
    closeWorkspace(): void {
      // Stays open while a send is running or waits to be repeated, so that the user can still
      // finish it here.
      if (state.sending || state.pendingBatchId) return
      referralTelemetry.workspaceClosed(selectedCount.value)
      close()
    },
  }
}
