import type { CreditSummary, UserCenterInfo } from '#shared/types/session.ts'
import { event, operation, plainOperation } from './table.ts'

export type CampaignVariant = 'free' | 'invitee'
export type LegalPage = 'terms' | 'privacy'

/** The signed-in user's plans and credits, and pages of the backend, which open in the browser. */
export const userCenterTable = {
  /** Null when nobody is signed in, and while the backend does not tell. */
  getInfo: plainOperation<[], UserCenterInfo | null>(),
  /** The backend has told about the user for the first time: after a start without a network, that can be late. */
  onInfoArrived: event(),
  getCredits: plainOperation<[], CreditSummary | null>(),
  openAccountHub: operation<[], true>(),
  /** Rejects when the page did not open. */
  openAccountSettings: plainOperation<[], void>(),
  /** Of the backend where the user signs in. */
  openLegalPage: operation<[page: LegalPage], true>(),
  /** Whether the page opened. */
  openMembership: plainOperation<[campaign: CampaignVariant], boolean>(),
} as const
