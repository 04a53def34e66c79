/*
 * Connects the windows' referral and promotion calls to their services and wraps each outcome, so
 * that a failed service call becomes an answer instead of a rejection. The referral calls share a
 * helper that also ties an answer to the session that asked for it.
 */
import type { AuthService } from '#main/session/auth-service.ts'
import { holdSession } from '#main/session/hold-session.ts'
import type { VedovudAugustPromotionService } from '#main/session/promotion.ts'
import type { ReferralService } from '#main/session/referral/referral-service.ts'
import { ok } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'
import { promotionFail, referralFail } from '../service-failures.ts'

export type CampaignServices = Readonly<{
  auth: Pick<AuthService, 'getSessionId'>
  referral: ReferralService
  promotion: VedovudAugustPromotionService
}>

export const referralHandlers = ({ auth, referral }: CampaignServices) => {
  // The session is noted before the work starts and compared after it ends. If the user has
  // changed in between, the result is dropped and the window gets a failure, so one user's
  // referral data is not shown to the next.
  const answerUser = async <Answer>(work: () => Promise<Answer>) => {
    try {
      // This stands inside the try block, so that an error thrown here also becomes a failure
      // answer.
      const requireSameSession = holdSession(auth)
      const answer = await work()
      requireSameSession()
      return ok(answer)
    } catch (error) {
      return referralFail(error)
    }
  }
  return {
    getOverview: () => answerUser(() => referral.getOverview()),
    getHistoryPage: (_window, cursor) => answerUser(() => referral.getHistoryPage(cursor)),
    send: (_window, request) => answerUser(() => referral.send(request)),
  } satisfies HandlersOf<'referral'>
}

export const promotionHandlers = ({ promotion }: CampaignServices) =>
  ({
    // The second argument handles a rejection of the status request, so both outcomes resolve to
    // an answer.
    getVedovudAugustStatus: () => promotion.getStatus().then(ok, promotionFail),
  }) satisfies HandlersOf<'promotion'>
