// The state of the sample user's campaigns.

import type { UserStore } from '../store/user-store.ts'
import { daysFromStart } from './campaign-answers.ts'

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
})

/**
 * Starts both campaigns. None runs by itself: the application would open its dialog over what a test or a
 * picture is about.
 */
export const startCampaigns = (store: UserStore): void => {
  const { credit, referral } = store.of(campaigns)
  credit.state = 'active'
  referral.state = 'active'
}
