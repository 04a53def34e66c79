// Chooses the texts of the campaign's banner. A user who can invite others reads numbers only where they are worth it.

import type { PromotionVariant } from './campaign-snapshot.ts'
import type { CopyStamp } from './campaign-telemetry.ts'

type Banner = Readonly<{
  variant: PromotionVariant
  capReached: boolean
  /** The variant of the texts that is tested with this user. */
  copyVariant: string | null
  /** How many people can be invited: as just counted, and as last known since this banner was opened. */
  rosterCount: number | null
  latchedCount: number | null
  claimableTotalEnabled: boolean
  invitableRemaining: number
}>

const KEYS = 'promotion.august'

/** The least number of people that is named. Fewer would not say much, nor would the credits that they earn. */
export const CLAIMABLE_MIN_INVITABLE = 5

const isWorthNaming = (count: number): boolean => count >= CLAIMABLE_MIN_INVITABLE

export const bannerTexts = (banner: Banner) => {
  const { variant, capReached, rosterCount, invitableRemaining } = banner
  const isInviter = variant === 'inviter'
  const copyVariant = isInviter ? banner.copyVariant : null
  const namesQuota = copyVariant === 'quota_v2'
  const count = rosterCount ?? banner.latchedCount
  const shownCount = count !== null && isWorthNaming(count) ? count : null

  const claimTier = (): 'claimable' | 'claimable_no_count' | null => {
    if (!namesQuota || !banner.claimableTotalEnabled || invitableRemaining <= 0) return null
    if (rosterCount !== null) return shownCount === null ? null : 'claimable'
    return isWorthNaming(invitableRemaining) ? 'claimable_no_count' : null
  }
  const tier = claimTier()

  const title = (): string => {
    if (!isInviter) return capReached ? 'capReached.banner.title' : `banner.${variant}.title`
    if (tier) return tier === 'claimable' ? 'banner.inviter.titleV3' : 'banner.inviter.titleV3NoCount'
    if (!namesQuota) return 'referral.title'
    return shownCount === null ? 'banner.inviter.titleV2NoCount' : 'banner.inviter.titleV2'
  }
  // A free user had no free credits that could be used up.
  const isCapped = capReached && variant !== 'free'
  const subtitle = (): string | null => {
    if (isCapped) return isInviter ? 'capReached.subtitle' : 'capReached.banner.subtitle'
    if (namesQuota) return null
    return isInviter ? 'referral.line1' : `banner.${variant}.subtitle`
  }
  const button = (): string | null => {
    if (variant === 'paid' || (capReached && !isInviter)) return null
    return namesQuota ? 'banner.inviter.ctaV2' : `banner.${variant}.cta`
  }
  const copyStamp = (): CopyStamp => {
    if (copyVariant === null) return {}
    if (!namesQuota) return { copyVariant }
    return { copyVariant, contentState: tier ?? (shownCount === null ? 'no_count' : 'count') }
  }

  const keyOf = (name: string | null) => name && `${KEYS}.${name}`
  return {
    titleKey: `${KEYS}.${title()}`,
    subtitleKey: keyOf(subtitle()),
    buttonKey: keyOf(button()),
    isCapped,
    /** Set if the title names what all people together would earn. */
    claimTier: tier,
    shownCount,
    copyStamp: copyStamp(),
  }
}
