/*
 * Answers how the August campaign stands for the user. A store whose sample flag is not set gets a
 * 403; otherwise the figures of campaignsNow are translated into the fields of the answer. A usage
 * limit of null is reported as unlimited, any other as a soft cap. The entitlement none gives no
 * sources, invitee gives invitation, and any other gives membership.
 */
import { campaignAnswer, campaignRefusal } from '../campaigns/campaign-answers.ts'
import { campaignsNow } from '../campaigns/campaigns.ts'
import { userRoute } from '../router.ts'

export default [
  userRoute('GET /api/vu-zodar/promotions/v1/vedovud-august/status', (_, store) => {
    if (!store.sample)
      return campaignRefusal(403, 'promotion_unavailable', 'A local backend runs no campaign')
    const { credit, revalidateAt } = campaignsNow(store)
    const { state, endsAt, entitlement, usage, usageLimit } = credit
    return campaignAnswer({
      campaign: {
        campaign_id: 'vedovud-august',
        contract_revision: 1,
        state,
        ends_at: endsAt,
        pricing_mode: usageLimit === null ? 'unlimited_100_percent_off' : 'soft_cap_100_percent_off',
        discount_percent: 100,
        usage_limit: usageLimit,
      },
      entitlement: {
        state: entitlement,
        usage_state: usage,
        sources: entitlement === 'none' ? [] : [entitlement === 'invitee' ? 'invitation' : 'membership'],
      },
      revalidate_at: new Date(revalidateAt).toISOString(),
    })
  }),
]
