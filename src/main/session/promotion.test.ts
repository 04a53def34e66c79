/*
 * Runs the promotion service against a local backend, once with planned answers and once with a
 * shifted clock. The first test plans one answer per request and compares either the status or the
 * caught error with the expected outcome. The second reads the promotion and the referral overview
 * before and after the campaigns start, without waiting for real time to pass.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import { FIRST_LOOK_MS, startCampaigns } from '#local-backend/campaigns/campaigns.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { VedovudAugustPromotionService } from './promotion.ts'
import { ReferralService } from './referral/referral-service.ts'

test('only a complete status of the campaign is passed on, and a refusal says whether to ask again', async () => {
  const opened = await openMailApi()
  const promotion = new VedovudAugustPromotionService(opened)
  const status = await promotion.getStatus()
  expect(Date.parse(status.campaign.ends_at)).toBeGreaterThan(Date.now())

  const campaignWith = (change: object) => json({ ...status, campaign: { ...status.campaign, ...change } })
  const invalid = { code: 'invalid_response', status: 200, retryable: true }
  // The refusals without a body of their own show the fallback: 503 may be asked again, 404 may
  // not. In the last case the backend's own false wins over the 500, which would otherwise count
  // as retryable.
  const cases: [Answer, object][] = [
    [campaignWith({ usage_limit: null }), { campaign: { usage_limit: null } }],
    [campaignWith({ usage_limit: undefined }), invalid],
    [campaignWith({ discount_percent: 50 }), invalid],
    [campaignWith({ pricing_mode: 'half_price' }), invalid],
    [json({ ...status, entitlement: null }), invalid],
    [{ status: 200, body: '<html>' }, invalid],
    [{ status: 200 }, invalid],
    [{ status: 503 }, { code: 'promotion_unavailable', retryable: true }],
    [{ status: 404 }, { message: 'The Vedovud benefit is unavailable.', retryable: false }],
    [json({ error: { code: 'over', retryable: false } }, 500), { code: 'over', retryable: false }],
  ]
  for (const [answer, outcome] of cases) {
    opened.backend.faults.plan('GET /api/vu-zodar/promotions/v1/vedovud-august/status', { answer })
    // The catch turns a rejection into a value, so one matcher serves both the accepted status and
    // the errors.
    expect(await promotion.getStatus().catch(error => error)).toMatchObject(outcome)
  }
  const own = new VedovudAugustPromotionService(opened.asOwnUser())
  await expect(own.getStatus()).rejects.toMatchObject({ status: 403, retryable: false })
})

test('in the sample, the campaigns reach the user a quarter of an hour after the first request', async () => {
  const opened = await openMailApi()
  startCampaigns(opened.backend.store, FIRST_LOOK_MS)
  const read = async () => {
    const { entitlement, revalidate_at: next } = await new VedovudAugustPromotionService(opened).getStatus()
    const { campaign } = await new ReferralService(opened).getOverview()
    return { next: Date.parse(next ?? ''), shown: [entitlement.state, campaign.state] }
  }
  // Only Date is faked, so timers that the requests may depend on still run. The faked clock
  // stands still until setSystemTime, which allows the exact comparison with startsAt below.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const startsAt = Date.now() + FIRST_LOOK_MS
  const { next, shown } = await read()
  expect(shown).toEqual(['none', 'scheduled'])
  expect(next).toBe(startsAt)
  vi.setSystemTime(next)
  expect((await read()).shown).toEqual(['paid', 'active'])
})
