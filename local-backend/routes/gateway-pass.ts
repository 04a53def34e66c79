import { randomBytes } from 'node:crypto'
import { json } from '../answers.ts'
import { userRoute } from '../router.ts'

const LIFETIME_SECONDS = 300

/** Issues the pass with which applications other than browsers get through the backend's gateway. */
export default [
  userRoute('POST /api/native-waf/pass', () => {
    const expiresAt = Math.floor(Date.now() / 1000) + LIFETIME_SECONDS
    return json({ status: 0, data: { token: `${expiresAt}-${randomBytes(32).toString('base64url')}` } })
  }),
]
