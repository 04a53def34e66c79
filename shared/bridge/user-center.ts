import type { CreditSummary, UserCenterInfo } from '#shared/types/session.ts'
import { event, operation, plainOperation } from './table.ts'

export type CampaignVariant = 'free' | 'invitee'
export type LegalPage = 'terms' | 'privacy'

/** The signed-in user's plans and credits, and pages of the backend, which open in the browser. */
export const userCenterTable = {
  /** Null when nobody is signed in, and while the backend has not answered. */
  getInfo: plainOperation<[], UserCenterInfo | null>(),
  /**
   * The backend has described the user for the first time: after a start without a network, that can be
   * late.
   */
  onInfoArrived: event(),
  getCredits: plainOperation<[], CreditSummary | null>(),
  openAccountHub: operation<[], true>(),
  /** Rejects when the page did not open. */
  openAccountSettings: plainOperation<[], void>(),
  /** Opens a page of the backend where the user signs in. */
  openLegalPage: operation<[page: LegalPage], true>(),
  /** Returns whether the page opened. */
  openMembership: plainOperation<[campaign: CampaignVariant], boolean>(),
} as const
