import type {
  ReferralHistoryPage,
  ReferralOverview,
  ReferralSendAnswer,
  ReferralSendRequest,
} from '#shared/types/referral.ts'
import { operation } from './table.ts'

/**
 * Invitations to people with whom the user exchanges mail. A failure has an `action`: what the screen does
 * next.
 */
export const referralTable = {
  getOverview: operation<[], ReferralOverview>(),
  /**
   * Returns invitations that were accepted earlier. `getOverview` and each page hold the cursor of the next
   * page.
   */
  getHistoryPage: operation<[cursor: string], ReferralHistoryPage>(),
  /** Repeats a send with the same `client_batch_id` without inviting anybody twice. */
  send: operation<[request: ReferralSendRequest], ReferralSendAnswer>(),
} as const
