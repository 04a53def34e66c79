import { randomBytes } from 'node:crypto'
import { json } from '../answers.ts'
import { route } from '../routes.ts'
import { sessions } from '../sessions.ts'

const LIFETIME_SECONDS = 300

/** The pass with which an application that is no browser gets through the platform's gateway. */
export default [
  route('POST /api/native-waf/pass', (request, store) => {
    if (!store.of(sessions).userOf(request)) return json({ detail: 'Not signed in' }, 401)
    const expiresAt = Math.floor(Date.now() / 1000) + LIFETIME_SECONDS
    return json({ status: 0, data: { token: `${expiresAt}-${randomBytes(32).toString('base64url')}` } })
  }),
]
