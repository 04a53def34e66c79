// The usage events of the page on which the user invites people. None holds a name or an address.

import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { GivenProperties } from '#shared/telemetry/build-event.ts'

/**
 * The part of a failure that is reported. A whole `ReferralFailure` fits as well, but `retryable`
 * is not passed on.
 */
type Failure = Readonly<{ code: string; action: string }>

/**
 * The given properties are spread last, so one named `domain` or `event_version` would replace the
 * common value.
 */
const report = (name: string, properties: GivenProperties = {}): void =>
  track(name, { domain: 'referral', event_version: 1, ...properties })

/**
 * Every event that takes an object copies its properties one by one into snake case names. A new
 * field in an argument is therefore not reported until it is added to the matching `report` call.
 */
export const referralTelemetry = {
  workspaceOpened: () => report('referral_workspace_opened'),
  workspaceClosed: (selectedCount: number) =>
    report('referral_workspace_closed', { selected_count: selectedCount }),

  // May be followed by neither success nor failure: an answer that arrives after the page has
  // closed, or after a newer request, is dropped. The refresh after a send reports none of the
  // three.
  overviewStarted: () => report('referral_overview_started'),
  overviewSucceeded: (
    overview: Readonly<{
      canInvite: boolean
      /**
       * The first reason only, or "none"; the count beside it tells whether there were more.
       */
      blockingReason: string
      blockingReasonCount: number
      rosterState: string
      /**
       * The total that the roster states, not a count of the rows.
       */
      recipientCount: number
      defaultSelected: boolean
      /**
       * Read after the overview has been applied, so it is the real preselection: with at most 2
       * allowed, 5 invitations left and 10 selectable people it is 2.
       */
      defaultSelectedCount: number
      senderResolvedCount: number
      /**
       * A salutation of nothing but spaces counts as missing, and so does such a locale below.
       */
      salutationResolvedCount: number
      recipientLocaleCount: number
      recipientLocaleDivergentCount: number
      quotaUsed: number
      quotaRemaining: number
    }>,
  ) =>
    report('referral_overview_succeeded', {
      can_invite: overview.canInvite,
      blocking_reason: overview.blockingReason,
      blocking_reason_count: overview.blockingReasonCount,
      roster_state: overview.rosterState,
      recipient_count: overview.recipientCount,
      default_selected: overview.defaultSelected,
      default_selected_count: overview.defaultSelectedCount,
      sender_resolved_count: overview.senderResolvedCount,
      salutation_resolved_count: overview.salutationResolvedCount,
      recipient_locale_count: overview.recipientLocaleCount,
      recipient_locale_divergent_count: overview.recipientLocaleDivergentCount,
      quota_used: overview.quotaUsed,
      quota_remaining: overview.quotaRemaining,
    }),
  overviewFailed: ({ code, action }: Failure) => report('referral_overview_failed', { code, action }),

  selectionChanged: (
    change: Readonly<{
      action: 'select' | 'deselect' | 'select_all' | 'clear_all'
      selectedCount: number
      selectableCount: number
    }>,
  ) =>
    report('referral_selection_changed', {
      action: change.action,
      selected_count: change.selectedCount,
      selectable_count: change.selectableCount,
    }),

  // A repeated send skips the dialog, so it has a start event without this one.
  confirmOpened: (selectedCount: number) =>
    report('referral_confirm_opened', { recipient_count: selectedCount }),
  confirmDismissed: (selectedCount: number) =>
    report('referral_confirm_dismissed', { recipient_count: selectedCount }),

  sendStarted: (selectedCount: number) => report('referral_send_started', { recipient_count: selectedCount }),
  // `recipient_count` is the number accepted here, but the number chosen in the events for start
  // and failure. The two can differ for one send.
  sendSucceeded: (sent: Readonly<{ acceptedCount: number; rewardAmount: number; rewardState: string }>) =>
    report('referral_send_succeeded', {
      recipient_count: sent.acceptedCount,
      reward_amount: sent.rewardAmount,
      reward_state: sent.rewardState,
    }),
  sendProcessing: (acceptedCount: number) =>
    report('referral_send_processing', { recipient_count: acceptedCount }),
  // The caller has to report before it handles the failure, since that can empty or replace the
  // selection.
  sendFailed: ({ selectedCount, code, action }: Failure & Readonly<{ selectedCount: number }>) =>
    report('referral_send_failed', { recipient_count: selectedCount, code, action }),

  // Reported after a full load, where `expanded` means that no invitations remain, and after an
  // accepted send, where it is true.
  settlementViewed: (
    view: Readonly<{ state: string; expanded: boolean; acceptedInvites: number; remainingInvites: number }>,
  ) =>
    report('referral_settlement_viewed', {
      state: view.state,
      expanded: view.expanded,
      accepted_invites: view.acceptedInvites,
      remaining_invites: view.remainingInvites,
    }),
  settlementContinued: (remainingInvites: number) =>
    report('referral_settlement_continue_clicked', { remaining_invites: remainingInvites }),

  historyPageStarted: (loadedCount: number) =>
    report('referral_history_page_started', { loaded_count: loadedCount }),
  historyPageSucceeded: (
    page: Readonly<{ loadedCount: number; receivedCount: number; totalVisible: number; hasMore: boolean }>,
  ) =>
    report('referral_history_page_succeeded', {
      loaded_count: page.loadedCount,
      received_count: page.receivedCount,
      total_visible: page.totalVisible,
      has_more: page.hasMore,
    }),
  // Takes the count and the failure in one object, as `sendFailed` does.
  historyPageFailed: ({ loadedCount, code, action }: Failure & Readonly<{ loadedCount: number }>) =>
    report('referral_history_page_failed', { loaded_count: loadedCount, code, action }),
} as const
