// Computes the numbers about the user's invitations, and chooses the texts that fit them.

import type {
  ReferralQuota,
  ReferralSendAnswer,
  ReferralSettlement,
  SettlementPerson,
} from '#shared/types/referral.ts'

export type SettlementView = Readonly<{
  /** The people and the cursor in it are those of the list on the screen. */
  settlement: ReferralSettlement
  quota: ReferralQuota
  latestResult: ReferralSendAnswer | null
  remainingInvitable: number
  /** How many were chosen for the latest send. */
  submittedCount: number
  hideInviteHint: boolean
}>

/** Returns the progress. `percent` is the share of everybody who was invited or still can be. */
export const progressOf = ({ settlement, remainingInvitable }: SettlementView) => {
  const total = settlement.accepted_invites + remainingInvitable
  const percent = total > 0 ? Math.min(100, Math.round((settlement.accepted_invites / total) * 100)) : 0
  return { total, percent }
}

export const titleKeyOf = ({ settlement, latestResult }: SettlementView) => {
  if (latestResult) return 'referral.settlement.latestTitle'
  if (settlement.state === 'never_sent') return 'referral.settlement.neverTitle'
  return settlement.state === 'exhausted'
    ? 'referral.settlement.exhaustedTitle'
    : 'referral.settlement.partialTitle'
}

export const descriptionKeyOf = (view: SettlementView) => {
  const { settlement, latestResult, submittedCount, remainingInvitable, hideInviteHint } = view
  if (latestResult)
    return submittedCount > 0 && latestResult.accepted_count < submittedCount
      ? 'referral.success.accepted'
      : null
  if (settlement.state === 'never_sent') return 'referral.settlement.neverDescription'
  if (settlement.state === 'exhausted') return 'referral.settlement.exhaustedDescription'
  return remainingInvitable <= 0 || hideInviteHint ? null : 'referral.settlement.partialDescription'
}

/** Returns the ids of the people whom the latest send has reached; none when that is true of everybody in the list. */
export const latestPeopleOf = ({ settlement, latestResult }: SettlementView): ReadonlySet<string> => {
  const latestIds = new Set(latestResult?.deliveries.map(delivery => delivery.recipient_id))
  const isLatest = ({ recipient_id: id }: SettlementPerson) => latestIds.has(id)
  return settlement.invited_people.every(isLatest) ? new Set() : latestIds
}
