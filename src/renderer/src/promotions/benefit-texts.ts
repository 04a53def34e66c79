// Chooses the texts of the campaign's dialog.

import type { PromotionVariant } from './campaign-snapshot.ts'

type Benefit = Readonly<{
  variant: PromotionVariant
  /** The user's free credits are used up. */
  capReached: boolean
  /** The offer to invite is added to a benefit of the user's own. */
  includesReferral: boolean
  inviterAvailable: boolean
  /** The dialog has the card with the credits that the user can still earn. */
  rewardCard: boolean
}>

const KEYS = 'promotion.august'

/** Longer titles are drawn smaller. */
const MAX_LARGE_TITLE = 45

export const isLongTitle = (title: string): boolean => title.length > MAX_LARGE_TITLE

export const benefitTexts = (benefit: Benefit) => {
  const { variant, includesReferral, rewardCard } = benefit
  // A free user had no free credits that could be used up.
  const isCapped = benefit.capReached && variant !== 'free'
  const isCappedInviter = isCapped && includesReferral && benefit.inviterAvailable
  const isFormerInviter = isCapped && includesReferral && !benefit.inviterAvailable
  const isInviter = variant === 'inviter'

  const titleAndLine = (): readonly [title: string, line: string] => {
    if (isCappedInviter) return ['capReached.inviterTitle', 'capReached.subtitle']
    if (isCapped) return ['capReached.modal.title', 'capReached.modal.body']
    if (isInviter) return ['referral.title', 'referral.line1']
    return [`modal.${variant}.title`, `modal.${variant}.line1`]
  }
  const button = (): string => {
    if (isCappedInviter || rewardCard) return 'banner.inviter.ctaV2'
    if (isFormerInviter) return 'capReached.referralHistoryCta'
    if (isCapped) return 'capReached.modal.cta'
    return `modal.${includesReferral ? 'inviter' : variant}.cta`
  }
  const perk = (): string | null => {
    if (isFormerInviter || (isCapped && rewardCard)) return null
    if (isInviter) return 'referral.friendPerk'
    return includesReferral ? 'modal.inviter.perkTitle' : null
  }
  /** Returns what is followed by the mark that explains the credits of the campaign. */
  const capInfo = (): 'title' | 'line' | null => {
    if (isCapped) return isCappedInviter ? 'line' : null
    if (rewardCard) return 'title'
    return isInviter ? null : 'line'
  }

  const [title, line] = titleAndLine()
  const perkKey = perk()
  return {
    isCapped,
    titleKey: `${KEYS}.${title}`,
    lineKey: `${KEYS}.${line}`,
    perkKey: perkKey && `${KEYS}.${perkKey}`,
    buttonKey: `${KEYS}.${button()}`,
    capInfo: capInfo(),
  }
}
