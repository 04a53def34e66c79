/*
 * Answers requests about referrals and about the status of a promotion. Each handler calls one
 * service method and turns its result into a reply with `ok`, or its rejection with the failure
 * function of that service.
 */
import type { VedovudAugustPromotionService } from '#main/session/promotion.ts'
import type { ReferralService } from '#main/session/referral/referral-service.ts'
import { ok } from './envelope.ts'
import type { HandlersOf } from './registrar.ts'
import { promotionFail, referralFail } from './service-failures.ts'

export type CampaignServices = Readonly<{
  referral: ReferralService
  promotion: VedovudAugustPromotionService
}>

export const referralHandlers = ({ referral }: CampaignServices) =>
  ({
    // With both functions given to one `then`, the second handles only a rejection of the service
    // call, not an error thrown by `ok`.
    getOverview: () => referral.getOverview().then(ok, referralFail),
    getHistoryPage: (_window, cursor) => referral.getHistoryPage(cursor).then(ok, referralFail),
    send: (_window, request) => referral.send(request).then(ok, referralFail),
  }) satisfies HandlersOf<'referral'>

export const promotionHandlers = ({ promotion }: CampaignServices) =>
  ({
    getVedovudAugustStatus: () => promotion.getStatus().then(ok, promotionFail),
  }) satisfies HandlersOf<'promotion'>
