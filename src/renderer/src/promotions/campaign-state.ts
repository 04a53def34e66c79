// Derives the state of the campaign from the backend's answers, or from the snapshot where there are none yet.

import { filledText, finiteNumber, idText, stringsIn, wordOf } from '#shared/read-fields.ts'
import type { AugustPromotionStatus } from '#shared/types/promotion.ts'
import type { ReferralOverview } from '#shared/types/referral.ts'
import type { CampaignSnapshot, PromotionVariant } from './campaign-snapshot.ts'

export type CampaignFacts = Readonly<{
  status: AugustPromotionStatus | null
  referralOverview: ReferralOverview | null
  snapshot: CampaignSnapshot | null
  /** People were invited since the overview came, so it counts too many who can still be invited. */
  rosterStale: boolean
}>

/** Accepted invitations, and people who can still be invited. */
type InvitationProgress = Readonly<{ accepted: number; invitableRemaining: number }>

/** The reward until it is known. It is only shown when there is an overview or a snapshot. */
const USUAL_REWARD = 100

const ACTIVE = 'active'

export const deriveCampaign = (facts: CampaignFacts) => {
  const { status, referralOverview: overview, snapshot } = facts
  const benefitVariant = benefitVariantOf(status)
  const isInviter = hasInviterFace(overview)
  const liveVariant: PromotionVariant | null = isInviter ? 'inviter' : benefitVariant
  // A snapshot that a newer answer replaces has been removed by now.
  const variant = liveVariant ?? snapshot?.variant ?? null

  const liveReward = liveRewardOf(overview)
  const rewardPerInvite = liveReward ?? snapshot?.rewardPerInvite ?? USUAL_REWARD
  const inviterAvailable = isInviter && overview?.access.can_invite === true
  const inviterRosterCount = rosterCountOf(facts)
  const invitationProgress = progressOf(facts, inviterRosterCount)
  const claimableReferralCredits =
    invitationProgress && invitationProgress.invitableRemaining * rewardPerInvite
  const claimableTotalEnabled = liveReward !== null

  const liveCapReached = status?.entitlement.usage_state === 'cap_reached'
  const capReached = status ? liveCapReached : snapshot?.capReached === true
  const benefitEndsAt = status?.campaign.ends_at ?? ''
  const endsAt = liveVariant ? liveEndOf(facts, liveVariant) : (snapshot?.endsAt ?? '')

  const inviterCompleted = overview
    ? isInviter && overview.quota.remaining === 0
    : snapshot?.inviterCompleted === true

  return {
    liveVariant,
    variant,
    /** A user who has a benefit and can invite others sees the benefit, with the offer to invite added. */
    modalVariant: benefitVariant ?? variant,
    /** A user who has invited everybody sees how that went, once the free credits are used up. */
    modalIncludesReferral: benefitVariant !== null && isInviter && (!inviterCompleted || liveCapReached),
    modalRewardCardActive: claimableTotalEnabled && inviterAvailable && Boolean(claimableReferralCredits),
    modalEndsAt: benefitVariant ? benefitEndsAt : endsAt,
    entryVisible: variant !== null,
    endsAt,

    liveCapReached,
    capReached,
    softCapApplies: status ? status.campaign.pricing_mode === 'soft_cap_100_percent_off' : capReached,
    /** The limit of free credits. */
    usageLimit: status ? status.campaign.usage_limit : (snapshot?.usageLimit ?? null),
    eligibilitySources: stringsIn(status?.entitlement.sources),
    contractRevision: idText(status?.campaign.contract_revision) || campaignIdOf(facts),

    rewardPerInvite,
    inviterAvailable,
    inviterCompleted,
    inviterNeverSent: overview?.settlement.state === 'never_sent',
    /** The variant of the banner's texts that is tested with this user. */
    inviterCopyVariant: filledText(overview?.content.copy_variant) ?? null,
    inviterRosterCount,
    invitationProgress,
    claimableReferralCredits,
    claimableTotalEnabled,
  } as const
}

type Answered = Readonly<{ status: boolean; overview: boolean }>

/** Returns the snapshot to keep after a refresh. Only the answer that a snapshot came from can remove it. */
export const renewSnapshot = (facts: CampaignFacts, answered: Answered): CampaignSnapshot | null => {
  const { referralOverview: overview, snapshot } = facts
  const { liveVariant, liveCapReached, usageLimit, inviterCompleted } = deriveCampaign(facts)
  const campaignId = campaignIdOf(facts)
  if (!liveVariant || !campaignId) {
    const isOvertaken = snapshot?.variant === 'inviter' ? answered.overview : answered.status
    return isOvertaken ? null : snapshot
  }
  const rosterCount = liveVariant === 'inviter' ? rosterCountOf(facts) : null
  return {
    campaignId,
    variant: liveVariant,
    endsAt: liveEndOf(facts, liveVariant),
    capReached: answered.status ? liveCapReached : snapshot?.capReached === true,
    usageLimit: usageLimit ?? undefined,
    rewardPerInvite: liveRewardOf(overview) ?? undefined,
    inviterCompleted,
    ...(rosterCount !== null && {
      acceptedInvites: overview?.settlement.accepted_invites,
      invitableRemaining: rosterCount,
    }),
  }
}

const MIN_RETRY_MS = 60_000
const MAX_RETRY_MS = 60 * MIN_RETRY_MS
/** The longest timer, a day. A browser's timer of more than 24 days would run out at once. */
const MAX_TIMER_MS = 86_400_000

/**
 * Returns when to refresh, or null when nothing will change by itself. `failures` counts how often the status could not
 * be read since it last could.
 */
export const delayUntilRefresh = (
  { status, referralOverview: overview }: CampaignFacts,
  failures: number,
  now: number,
): number | null => {
  const retryMs = Math.min(MAX_RETRY_MS, MIN_RETRY_MS * 2 ** Math.max(0, failures - 1))
  const delays = [
    ...(status?.campaign.state === ACTIVE ? [status.revalidate_at, status.campaign.ends_at] : []),
    ...(overview?.campaign.state === ACTIVE ? [overview.campaign.ends_at] : []),
  ]
    .map(deadline => Date.parse(deadline ?? '') - now)
    .filter(delayMs => !Number.isNaN(delayMs))
    .map(delayMs => (delayMs > 0 ? delayMs : retryMs))
  if (!status) delays.push(retryMs)
  return delays.length > 0 ? Math.min(MAX_TIMER_MS, ...delays) : null
}

const benefitVariantOf = (status: AugustPromotionStatus | null): PromotionVariant | null =>
  (status?.campaign.state === ACTIVE &&
    wordOf(['free', 'paid', 'invitee'] as const, status.entitlement.state)) ||
  null

const hasInviterFace = (overview: ReferralOverview | null): boolean =>
  overview?.campaign.state === ACTIVE &&
  (overview.access.can_invite || overview.settlement.accepted_invites > 0)

const campaignIdOf = ({ status, referralOverview }: CampaignFacts): string =>
  status?.campaign.campaign_id || referralOverview?.campaign.referral_campaign_id || ''

const liveEndOf = ({ status, referralOverview }: CampaignFacts, variant: PromotionVariant): string =>
  (variant === 'inviter' ? referralOverview : status)?.campaign.ends_at ?? ''

const liveRewardOf = (overview: ReferralOverview | null): number | null => {
  const reward = finiteNumber(overview?.campaign.reward_credits_per_invite)
  return reward !== undefined && reward > 0 ? reward : null
}

const rosterCountOf = ({ referralOverview: overview, rosterStale }: CampaignFacts): number | null =>
  overview?.roster.state === 'ready' && !rosterStale ? overview.roster.total : null

const progressOf = (
  { referralOverview: overview, snapshot }: CampaignFacts,
  rosterCount: number | null,
): InvitationProgress | null => {
  if (overview && rosterCount !== null)
    return { accepted: overview.settlement.accepted_invites, invitableRemaining: rosterCount }
  const { acceptedInvites: accepted, invitableRemaining } = snapshot ?? {}
  return accepted === undefined || invitableRemaining === undefined ? null : { accepted, invitableRemaining }
}
