import type { CreditSummary, UserCenterInfo } from '#shared/types/session.ts'
import { operation, plainOperation } from './table.ts'

export type CampaignVariant = 'free' | 'invitee'

/** The signed-in user's plans and credits, and their pages on the platform, which open in the browser. */
export const userCenterTable = {
  /** Null when nobody is signed in, and while the platform does not tell. */
  getInfo: plainOperation<[], UserCenterInfo | null>(),
  getCredits: plainOperation<[], CreditSummary | null>(),
  openAccountHub: operation<[], true>(),
  /** Rejects when the page did not open. */
  openAccountSettings: plainOperation<[], void>(),
  /** Whether the page opened. */
  openMembership: plainOperation<[campaign: CampaignVariant], boolean>(),
} as const
