// The usage events of the credit campaign. "Shown" counts what was drawn, "viewed" what the user has really seen.

import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { createTracker } from '#renderer/core/telemetry/use-tracking.ts'
import { eventsOf, type GivenProperties } from '#shared/telemetry/build-event.ts'
import type { PromotionVariant } from './campaign-snapshot.ts'

/** What the dialog shows beyond its variant. */
export type SurfaceState = Readonly<{ capReached: boolean; includesReferral: boolean; rewardCard: boolean }>

/** Which texts the banner uses, where several are tested. */
export type CopyStamp = Readonly<{ copyVariant?: string; contentState?: string }>

/**
 * These fields go into the event under their own names, so renaming one here also renames the
 * property that is reported.
 */
type StatusFailure = Readonly<{ status: number; code: string; retryable: boolean }>
/**
 * Unlike a failure, a success is copied field by field to snake_case names in `statusSucceeded`. A
 * field added here is not reported until it gets a line there.
 */
type StatusSuccess = Readonly<{
  campaignState: string
  entitlementState: string
  eligibilitySource: string
  usageState: string
  softCapApplies: boolean
  capReached: boolean
  referralAvailable: boolean
  referralCompleted: boolean
}>

/**
 * Stands in when a click is reported without a state. The three flags are then sent as false
 * instead of being absent.
 */
export const DEFAULT_SURFACE_STATE: SurfaceState = {
  capReached: false,
  includesReferral: false,
  rewardCard: false,
}

/**
 * Binds the event builder once, so that all events below are built under the same name.
 */
const event = eventsOf('vedovud_august_promotion')
const INVITE_CARD = { surface: 'invite_card' }

/**
 * Gives the dialog events and the primary click the same three property names. The banner events
 * don't use it, as they report the used-up credits but neither the referral nor the card.
 */
const surfaceProperties = ({ capReached, includesReferral, rewardCard }: SurfaceState): GivenProperties => ({
  cap_reached: capReached,
  includes_referral: includesReferral,
  reward_card: rewardCard,
})

/**
 * Takes the event name first and returns the builder that a tracker wraps, so "shown" and "viewed"
 * share their properties. The three flags are plain booleans in a row, and their order differs
 * from that in `SurfaceState`: swapping two would still compile. For example, `('banner', 'paid',
 * false, false, true)` reports `cap_reached` as true and the other two as false.
 */
const modalEvent =
  (name: string) =>
  (
    source: string,
    variant: PromotionVariant,
    includesReferral = false,
    rewardCard = false,
    capReached = false,
  ) =>
    event(name, {
      source,
      variant,
      ...surfaceProperties({ capReached, includesReferral, rewardCard }),
    })

/**
 * Has the same flags in the same order as `modalEvent`, but no source, so the variant comes first.
 */
const modalDismissed = (
  variant: PromotionVariant,
  includesReferral = false,
  rewardCard = false,
  capReached = false,
) =>
  event('promotion_august_modal_dismissed', {
    variant,
    ...surfaceProperties({ capReached, includesReferral, rewardCard }),
  })

/**
 * Here too the variant comes first. Fields missing from `copy` become undefined properties, so an
 * empty stamp is enough where no texts are tested.
 */
const bannerEvent =
  (name: string) =>
  (variant: PromotionVariant, breathing: boolean, copy: CopyStamp, capReached = false) =>
    event(name, {
      variant,
      breathing,
      cap_reached: capReached,
      copy_variant: copy.copyVariant,
      content_state: copy.contentState,
    })

/**
 * The two "viewed" trackers stand outside the object because its methods wrap them, and take their
 * parameter types from them.
 */
const sendModalViewed = createTracker(modalEvent('promotion_august_modal_viewed'))
const sendBannerViewed = createTracker(bannerEvent('promotion_august_banner_viewed'))

export const promotionTelemetry = {
  statusFailed: createTracker((failure: StatusFailure) => event('promotion_august_status_failed', failure)),
  statusSucceeded: createTracker((status: StatusSuccess) =>
    event('promotion_august_status_succeeded', {
      campaign_state: status.campaignState,
      entitlement_state: status.entitlementState,
      eligibility_source: status.eligibilitySource,
      usage_state: status.usageState,
      soft_cap_applies: status.softCapApplies,
      cap_reached: status.capReached,
      referral_available: status.referralAvailable,
      referral_completed: status.referralCompleted,
    }),
  ),

  modalShown: createTracker(modalEvent('promotion_august_modal_shown')),
  // Sends the event, and also counts a view in the referral funnel if the dialog offers to invite
  // people. A `paid` dialog with `includesReferral` counts, one without it doesn't.
  modalViewed(...view: Parameters<typeof sendModalViewed>): void {
    sendModalViewed(...view)
    // The empty place skips the source, so this pattern must follow the parameter order of
    // `modalEvent`.
    const [, variant, includesReferral] = view
    if (variant === 'inviter' || includesReferral) featureFunnel.view('referral_invite', INVITE_CARD)
  },
  modalDismissed: createTracker(modalDismissed),

  bannerShown: createTracker(bannerEvent('promotion_august_banner_shown')),
  // A banner has no added referral offer, so the variant alone decides whether the funnel counts a
  // view.
  bannerViewed(...view: Parameters<typeof sendBannerViewed>): void {
    sendBannerViewed(...view)
    if (view[0] === 'inviter') featureFunnel.view('referral_invite', INVITE_CARD)
  },
  bannerCtaClicked: createTracker(bannerEvent('promotion_august_banner_cta_clicked')),
  bannerBreatheStarted: createTracker((variant: PromotionVariant) =>
    event('promotion_august_banner_breathe_started', { variant }),
  ),
  bannerDismissed: createTracker((variant: PromotionVariant) =>
    event('promotion_august_banner_dismissed', { variant }),
  ),

  /** "combined" stands for an offer to invite that was added to another variant. */
  primaryClicked: createTracker(
    (
      variant: PromotionVariant | 'combined',
      source: 'modal' | 'banner',
      state: SurfaceState = DEFAULT_SURFACE_STATE,
    ) => event('promotion_august_primary_clicked', { variant, source, ...surfaceProperties(state) }),
  ),
} as const
