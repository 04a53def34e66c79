// The people who were invited, the latest first. The overview and each send bring the newest ones, and older pages
// follow on request.

import { shallowReactive } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import type { ReferralSettlement, SettlementPerson } from '#shared/types/referral.ts'
import { readReferralFailure } from './referral-failure.ts'
import { referralTelemetry } from './referral-telemetry.ts'

export const useInvitationHistory = () => {
  // Vue tracks just the assignment of these four fields, not changes inside the list. The list is
  // therefore replaced by a new array and not pushed to.
  const state = shallowReactive({
    people: [] as readonly SettlementPerson[],
    nextCursor: null as string | null,
    isLoading: false,
    hasFailed: false,
  })
  /** Counts the lists. An older page belongs to the list for which it was requested. */
  let epoch = 0

  // Starts a new list. Raising `epoch` makes the answer to a pending request stale, and since that
  // request will then no longer clear `isLoading`, it is cleared here.
  const resetSettlementHistory = (settlement: ReferralSettlement): void => {
    epoch++
    state.people = settlement.invited_people
    state.nextCursor = settlement.invited_people_next_cursor ?? null
    state.isLoading = false
    state.hasFailed = false
  }

  // Does nothing without a cursor or while a page is loading. After a failure the people and the
  // cursor stay, so another call asks for the same page again.
  const loadOlderInvitations = async (): Promise<void> => {
    const cursor = state.nextCursor
    if (!cursor || state.isLoading) return
    const ownEpoch = epoch
    const loadedCount = state.people.length
    state.isLoading = true
    state.hasFailed = false
    referralTelemetry.historyPageStarted(loadedCount)
    const answer = await callMain(main => main.referral?.getHistoryPage(cursor))
    // Must come before any change of the state: `isLoading` may by now belong to a request for the
    // newer list.
    if (ownEpoch !== epoch) return

    state.isLoading = false
    if (!answer.success) {
      state.hasFailed = true
      referralTelemetry.historyPageFailed({ loadedCount, ...readReferralFailure(answer.error) })
      return
    }
    const { items, next_cursor: nextCursor } = answer.data
    // Pages can overlap. With a and b shown, a page of b and c adds c alone: two received, three
    // visible.
    const shownIds = new Set(state.people.map(person => person.recipient_id))
    state.people = [...state.people, ...items.filter(person => !shownIds.has(person.recipient_id))]
    state.nextCursor = nextCursor
    referralTelemetry.historyPageSucceeded({
      loadedCount,
      receivedCount: items.length,
      totalVisible: state.people.length,
      hasMore: nextCursor !== null,
    })
  }

  return { state, resetSettlementHistory, loadOlderInvitations }
}
