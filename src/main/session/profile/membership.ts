/*
 * Turns the backend's untyped user record into a `Membership`: tiers, feature gates, the end of
 * the paid period and two flags about credits. `readMembership` puts the result together from
 * small readers that each look at a few fields. They keep no state and send no requests. Values of
 * an unexpected type or content are treated as absent instead of raising an error.
 */
import { isRecord, textOf } from '#shared/outside-values.ts'
import type { FeatureGate, MembershipTier, UserCenterInfo } from '#shared/types/session.ts'
import type { AuthCollaborators, Session } from '../auth-context.ts'

/** What the backend says about a user beyond the sign-in. */
export type Membership = Readonly<{
  /**
   * The fields of `Session` are excluded, because the sign-in supplies them and not this record.
   */
  profile: Omit<UserCenterInfo, keyof Session>
  /** This field and the next decide where the user's credits come from. */
  orgCreditQuotaAvailable: boolean
  isTeamOrEnterpriseOrg: boolean
}>

type OutsideRecord = Readonly<Record<string, unknown>>

/**
 * Maps each gate to its field in the user record. The `Record` type makes the compiler demand an
 * entry for a newly added `FeatureGate`.
 */
const GATES: Readonly<Record<FeatureGate, string>> = {
  isDogfood: 'gk_dogfood',
  referralEnabled: 'gk_vedovud_referral_demo',
  attendeeFreeBusyEnabled: 'gk_attendee_free_busy',
  calendarCollabViewEnabled: 'gk_calendar_collab_view',
  calendarCollabShareEnabled: 'gk_calendar_collab_share',
  schedulingCohostV2Enabled: 'gk_scheduling_cohost_v2',
  snoozeGkEnabled: 'gk_snooze',
  calendarP1Enabled: 'gk_calendar_p1',
  calendarForwardInPlaceEnabled: 'gk_calendar_forward_in_place',
  sendByDraftRevisionEnabled: 'gk_ai_inbox_send_by_draft_revision',
}

const LIVE_ORG_STATUSES = ['active', 'trialing']

export const readMembership = (user: OutsideRecord, launch: AuthCollaborators['launch']): Membership => {
  const ownTier = ownTierOf(user)
  const orgTier = orgTierOf(user)
  // The personal tier comes first and the organisation's second. A user can have both, such as
  // `['Pro', 'Team']`, or none, which means not paid.
  const membershipTiers = [ownTier, orgTier].filter(tier => tier !== undefined)
  // The date belongs to the personal plan, so it is ignored for someone who has just a tier
  // through an organisation.
  const subscriptionEndTime = ownTier && endTimeOf(user)
  // `isTeamOrEnterpriseOrg` goes by the plan alone. The plan `enterprise` therefore sets it,
  // although `orgTierOf` gives no tier for that plan.
  return {
    profile: {
      ...readGates(user, launch),
      membershipTiers,
      isPaidMember: membershipTiers.length > 0,
      ...(subscriptionEndTime !== undefined && { subscriptionEndTime }),
    },
    orgCreditQuotaAvailable: user.org_credit_quota_available === true,
    isTeamOrEnterpriseOrg: ['team_plus', 'enterprise', 'enterprise_40'].includes(textOf(user.org_plan)),
  }
}

/** Only the value true switches a feature on. */
const readGates = (user: OutsideRecord, { variables, facts }: AuthCollaborators['launch']) => {
  const gates = Object.fromEntries(
    Object.entries(GATES).map(([gate, key]) => [gate, user[key] === true]),
  ) as Record<FeatureGate, boolean>
  // The variable '1' can switch this gate on in a run from source, whatever the backend says. It
  // cannot switch it off, and a packaged application ignores it.
  const isForced = !facts.isPackaged && variables.VEDOVUD_SCHEDULING_COHOST_V2 === '1'
  return isForced ? { ...gates, schedulingCohostV2Enabled: true } : gates
}

const ownTierOf = ({ personal_plan: plan }: OutsideRecord): MembershipTier | undefined => {
  // Strict comparison without conversion: a list like `['pro']` is no plan.
  if (plan === 'plus') return 'Plus'
  return plan === 'pro' ? 'Pro' : undefined
}

const orgTierOf = (user: OutsideRecord): MembershipTier | undefined => {
  const plan = textOf(user.org_plan)
  // Checked before the plan, so a cancelled subscription gives no tier whatever plan is still
  // recorded.
  if (!LIVE_ORG_STATUSES.includes(textOf(user.org_plan_status))) return undefined
  if (plan === 'enterprise_40') return 'Enterprise'
  if (plan !== 'team_plus') return undefined
  // Enterprises that pay by invoice have the plan of a team.
  const isInvoiced = textOf(user.org_payment_vendor).toUpperCase() === 'OFFLINE'
  // With the vendor `offline`, an empty partner type gives 'Enterprise' and the partner type `API`
  // gives 'Team'. Both comparisons ignore case.
  return isInvoiced && textOf(user.org_partner_type).toLowerCase() !== 'api' ? 'Enterprise' : 'Team'
}

/** The end of the paid period, which is sent as a date or in seconds. */
const endTimeOf = ({ personal_membership_ext: extension }: OutsideRecord): number | undefined => {
  const end = isRecord(extension) ? extension.current_period_end : undefined
  // Requires a date at the start, so a phrase like 'in 7 days' never reaches `Date.parse`. It then
  // stays a text and is dropped by the type check below.
  const isDate = typeof end === 'string' && /^\d{4}-\d\d-\d\d/.test(end)
  // `Date.parse` returns milliseconds: '2027-01-15T08:00:00Z' becomes 1,800,000,000 seconds. An
  // impossible date gives NaN, which the next line rejects.
  const seconds = isDate ? Date.parse(end) / 1000 : end
  return typeof seconds === 'number' && Number.isFinite(seconds) ? Math.floor(seconds) : undefined
}
