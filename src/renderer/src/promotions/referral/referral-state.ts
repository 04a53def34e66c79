// The state of the page on which the user invites people, and what follows from it. It ends with the page.

import { computed, shallowReactive } from 'vue'
import { uiLocale } from '#renderer/core/i18n/i18n.ts'
import {
  REFERRAL_MAX_RECIPIENTS_PER_BATCH,
  type ReferralOverview,
  type ReferralSendAnswer,
} from '#shared/types/referral.ts'
import type { useInvitationHistory } from './invitation-history.ts'
import { createRecipientRows, filterRecipients } from './recipient-rows.ts'

type ReferralState = {
  overview: ReferralOverview | null
  loading: boolean
  sending: boolean
  loadErrorKey: 'referral.error.load' | null
  sendErrorKey: `referral.error.${'processing' | 'rosterChanged' | 'send' | 'unavailable'}` | null
  query: string
  /** The chosen people in the order in which they were chosen: a repeated send names them in the same one. */
  selectedIds: ReadonlySet<string>
  /** The id of a send that has to be repeated. Nothing else can be done until then. */
  pendingBatchId: string | null
  /** The latest send that was accepted, as long as the page shows what it has earned. */
  result: ReferralSendAnswer | null
  confirmOpen: boolean
  /** Whether it is known after a send who can still be invited. */
  settlementReadyForMore: boolean
  submittedCount: number
}

export type ReferralContext = ReturnType<typeof createReferralContext>

export const createReferralContext = (history: ReturnType<typeof useInvitationHistory>) => {
  const state = shallowReactive<ReferralState>({
    overview: null,
    loading: true,
    sending: false,
    loadErrorKey: null,
    sendErrorKey: null,
    query: '',
    selectedIds: new Set(),
    pendingBatchId: null,
    result: null,
    confirmOpen: false,
    settlementReadyForMore: false,
    submittedCount: 0,
  })

  const rows = computed(() => (state.overview ? createRecipientRows(state.overview, uiLocale()) : []))
  const selectableRecipients = computed(() =>
    rows.value.flatMap(({ recipient }) => (recipient.selectable ? recipient : [])),
  )
  const selectedCount = computed(() => state.selectedIds.size)
  const allSelected = computed(
    () =>
      selectableRecipients.value.length > 0 &&
      selectableRecipients.value.every(({ recipient_id: id }) => state.selectedIds.has(id)),
  )

  const rosterGenerationId = computed(() => state.overview?.roster.generation_id.trim() ?? '')
  const lifetimeQuota = computed(() => state.overview?.quota ?? null)
  const settlement = computed(() => state.result?.settlement ?? state.overview?.settlement ?? null)
  const settlementExpanded = computed(() => state.result !== null || lifetimeQuota.value?.remaining === 0)
  const settlementResident = computed(
    () => !settlementExpanded.value && (state.overview?.settlement.accepted_invites ?? 0) > 0,
  )
  const remainingInvitableCount = computed(() => {
    const invitedIds = new Set(state.result?.deliveries.map(delivery => delivery.recipient_id))
    return selectableRecipients.value.filter(({ recipient_id: id }) => !invitedIds.has(id)).length
  })

  return {
    state,
    rows,
    filteredRecipients: computed(() => filterRecipients(rows.value, state.query)),
    selectableRecipients,
    selectedRecipients: computed(() =>
      rows.value.flatMap(({ recipient }) => (state.selectedIds.has(recipient.recipient_id) ? recipient : [])),
    ),
    selectedCount,
    allSelected,
    someSelected: computed(() => selectedCount.value > 0 && !allSelected.value),

    rosterGenerationId,
    maxRecipientsPerBatch: computed(
      () =>
        Math.min(state.overview?.selection.max_selected ?? 0, REFERRAL_MAX_RECIPIENTS_PER_BATCH) ||
        REFERRAL_MAX_RECIPIENTS_PER_BATCH,
    ),
    canSend: computed(
      () =>
        !state.sending &&
        !state.result &&
        state.overview?.access.can_invite === true &&
        rosterGenerationId.value !== '' &&
        selectedCount.value > 0 &&
        selectedCount.value <= (lifetimeQuota.value?.remaining ?? 0),
    ),

    lifetimeQuota,
    settlementExpanded,
    settlementResident,
    settlementForDisplay: computed(
      () =>
        settlement.value && {
          ...settlement.value,
          invited_people: history.state.people,
          invited_people_next_cursor: history.state.nextCursor,
        },
    ),
    remainingInvitableCount,
    rosterCompletion: computed(
      () =>
        settlementResident.value &&
        remainingInvitableCount.value === 0 &&
        state.overview?.roster.state !== 'preparing',
    ),
  }
}
