import { json } from '../answers.ts'
import { userRoute } from '../sessions.ts'

const BALANCE = 1250

/** The user has credits of their own and a quota of the organisation, which also keeps a pool for everybody. */
export default [
  userRoute('GET /api/credit_audit/availability', () =>
    json({
      status: 0,
      data: { remaining: BALANCE, org_pool_status: 'shared_pool', org_quota: { limit: 2000, used: 640 } },
    }),
  ),
  userRoute('GET /api/payment/get_credit_balance', () =>
    json({ status: 0, data: { balance: BALANCE, org_pool_status: 'shared_pool' } }),
  ),
]
