import type {
  ReferralHistoryPage,
  ReferralOverview,
  ReferralSendAnswer,
  ReferralSendRequest,
} from '#shared/types/referral.ts'
import { operation } from './table.ts'

/** Invitations to people with whom the user writes. A failure has an `action`: what the screen does next. */
export const referralTable = {
  getOverview: operation<[], ReferralOverview>(),
  /** Invitations that were accepted earlier. The settlement and each page hold the cursor of the next. */
  getHistoryPage: operation<[cursor: string], ReferralHistoryPage>(),
  /** With the same `client_batch_id` it repeats a send, and invites nobody twice. */
  send: operation<[request: ReferralSendRequest], ReferralSendAnswer>(),
} as const
