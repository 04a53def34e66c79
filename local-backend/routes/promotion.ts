import { campaignAnswer, campaignRefusal, daysFromStart } from '../campaigns/campaign-answers.ts'
import { userRoute } from '../router.ts'

const REVALIDATE_MS = 3_600_000

export default [
  userRoute('GET /api/vu-zodar/promotions/v1/vedovud-august/status', (_, { sample }) => {
    if (!sample) return campaignRefusal(403, 'promotion_unavailable', 'A local backend runs no campaign')
    return campaignAnswer({
      campaign: {
        campaign_id: 'vedovud-august',
        state: 'active',
        ends_at: daysFromStart(21),
        pricing_mode: 'soft_cap_100_percent_off',
        discount_percent: 100,
        usage_limit: 5_000,
      },
      entitlement: { state: 'active', usage_state: 'below_cap' },
      revalidate_at: new Date(Date.now() + REVALIDATE_MS).toISOString(),
    })
  }),
]
