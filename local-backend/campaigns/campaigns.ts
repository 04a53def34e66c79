// The state of the sample user's campaigns.

import type { UserStore } from '../store/user-store.ts'
import { daysFromStart } from './campaign-answers.ts'

/** Leaves somebody who tries Vedovud the time to look at the inbox first. */
export const FIRST_LOOK_MS = 15 * 60_000
const REVALIDATE_MS = 3_600_000

type CampaignState = 'scheduled' | 'active' | 'ended'

export type Campaigns = {
  credit: {
    state: CampaignState
    endsAt: string
    entitlement: 'free' | 'paid' | 'invitee' | 'none'
    usage: 'below_cap' | 'cap_reached'
    /** How many credits the user can spend for free. Null means without a limit. */
    usageLimit: number | null
  }
  referral: { state: CampaignState; endsAt: string }
  /** How long the campaigns wait after the application has first asked, which it does right after the sign-in. */
  delayMs: number
  firstAskedAt?: number
}

export const campaigns = (): Campaigns => ({
  credit: {
    state: 'scheduled',
    endsAt: daysFromStart(21),
    entitlement: 'paid',
    usage: 'below_cap',
    usageLimit: 5_000,
  },
  referral: { state: 'scheduled', endsAt: daysFromStart(21) },
  delayMs: 0,
})

/**
 * Starts both campaigns. None runs by itself: the application would open its dialog over what a test or a
 * picture is about.
 */
export const startCampaigns = (store: UserStore, delayMs = 0): void => {
  const state = store.of(campaigns)
  state.credit.state = 'active'
  state.referral.state = 'active'
  state.delayMs = delayMs
}

/** Returns what the user sees of the campaigns, and when the application should ask again. */
export const campaignsNow = (store: UserStore) => {
  const state = store.of(campaigns)
  const { credit, referral, delayMs } = state
  const now = Date.now()
  state.firstAskedAt ??= now
  const startsAt = state.firstAskedAt + delayMs
  if (now >= startsAt) return { credit, referral, revalidateAt: now + REVALIDATE_MS }
  // The application opens its dialog as soon as the user has a part in a campaign.
  return {
    credit: { ...credit, entitlement: 'none' },
    referral: { ...referral, state: 'scheduled' },
    revalidateAt: startsAt,
  } as const
}
