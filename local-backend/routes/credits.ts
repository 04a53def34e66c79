import { ok } from '../answers.ts'
import { userRoute } from '../router.ts'

const BALANCE = 1250

/**
 * The sample user has credits of their own, a quota from their organisation and a share in its pool. Others
 * have none.
 */
export default [
  userRoute('GET /api/credit_audit/availability', (_, { sample }) => {
    if (!sample) return ok({ data: { remaining: 0 } })
    return ok({
      data: { remaining: BALANCE, org_pool_status: 'shared_pool', org_quota: { limit: 2000, used: 640 } },
    })
  }),
  userRoute('GET /api/payment/get_credit_balance', (_, { sample }) =>
    ok({ data: sample ? { balance: BALANCE, org_pool_status: 'shared_pool' } : { balance: 0 } }),
  ),
]
