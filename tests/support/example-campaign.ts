/*
 * Builds complete promotion and referral answers from a few flat fields, so that a test names only
 * what matters to it. Fields that the builders do not take out by name go into `campaign`, where
 * they replace the defaults; the others fill the remaining parts, partly as derived numbers.
 */
import type { AugustPromotionStatus } from '#shared/types/promotion.ts'
import type { ReferralOverview } from '#shared/types/referral.ts'

/**
 * Campaign and entitlement both have a `state`. Here `state` means that of the campaign, and
 * `entitlement` carries the other one.
 */
type Benefit = Partial<
  AugustPromotionStatus['campaign'] & Omit<AugustPromotionStatus['entitlement'], 'state'>
> &
  Readonly<{ entitlement?: string; revalidate_at?: string }>

/** Creates the status of an active campaign without a limit, for a free user. */
export const exampleStatus = ({
  entitlement = 'free',
  usage_state,
  sources,
  revalidate_at,
  ...campaign
}: Benefit = {}): AugustPromotionStatus => ({
  status: 0,
  api_version: 1,
  campaign: {
    campaign_id: 'august',
    state: 'active',
    ends_at: '2126-09-01T00:00:00Z',
    pricing_mode: 'unlimited_100_percent_off',
    discount_percent: 100,
    usage_limit: null,
    ...campaign,
  },
  entitlement: { state: entitlement, usage_state, sources },
  revalidate_at,
})

type Invitations = Partial<ReferralOverview['campaign']> &
  Readonly<{
    /**
     * Three would give 300 earned credits and, with the default 8 remaining, a limit of 11. Zero
     * also turns the settlement into `never_sent`.
     */
    accepted?: number
    remaining?: number
    /**
     * Sets the total, the eligible total and the most that can be selected, while the list of
     * recipients stays empty.
     */
    people?: number
    canInvite?: boolean
    rosterState?: string
    copyVariant?: string
  }>

/** Creates an overview with two of ten invitations accepted, and five people to invite. */
export const exampleOverview = ({
  accepted = 2,
  remaining = 8,
  people = 5,
  canInvite = true,
  rosterState = 'ready',
  copyVariant,
  ...campaign
}: Invitations = {}): ReferralOverview => ({
  status: 0,
  api_version: 1,
  campaign: {
    referral_campaign_id: 'referral',
    state: 'active',
    ends_at: '2126-09-08T00:00:00Z',
    reward_credits_per_invite: 100,
    ...campaign,
  },
  content: { locale: 'en', template_version: '1', copy_variant: copyVariant },
  access: { can_invite: canInvite, blocking_reasons: [] },
  selection: { max_selected: people, default_selected: true },
  roster: {
    generation_id: 'first',
    state: rosterState,
    total: people,
    eligible_total: people,
    ranking_strategy: 'balanced_correspondence_v1',
    recipients: [],
  },
  quota: { scope: 'inviter_lifetime', limit: accepted + remaining, used: accepted, remaining },
  settlement: {
    state: accepted === 0 ? 'never_sent' : 'partial',
    accepted_invites: accepted,
    earned_credits: accepted * 100,
    invited_people: [],
  },
})
