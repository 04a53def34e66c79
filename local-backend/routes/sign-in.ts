// Signing in through the browser. Every page ends in a link that brings the application a code or a token.

import { randomBytes } from 'node:crypto'
import { type Answer, json } from '../answers.ts'
import { htmlPage } from '../pages.ts'
import { type ReceivedRequest, route } from '../router.ts'
import type { SampleData } from '../sample/sample-data.ts'
import { sessions } from '../sessions.ts'
import { signInGrants } from '../sign-in-grants.ts'
import type { BackendStore } from '../store.ts'

const callbackLink = (values: Readonly<Record<string, string>>): string =>
  `vedovud://auth/callback?${new URLSearchParams(values)}`

const hostOf = ({ headers }: ReceivedRequest): string => new URL(`http://${headers.host}`).hostname

const userName = ({ user }: SampleData) => user

/** Names the page where the user goes on, and opens a session for the way there that belongs to nobody yet. */
const sendToProvider = (provider: string): Answer => {
  const query = new URLSearchParams({ provider, state: randomBytes(16).toString('base64url') })
  const way = randomBytes(24).toString('base64url')
  const answer = json({ status: 0, redirect_url: `/login/continue?${query}` })
  return { ...answer, headers: { ...answer.headers, 'set-cookie': `session_id=${way}; Path=/; HttpOnly` } }
}

/** Like many servers, this one repeats in its refusal what it was sent. */
const exchange = ({ query }: ReceivedRequest, store: BackendStore): Answer => {
  const secret = query.get('token') ?? query.get('code') ?? ''
  if (!store.of(signInGrants).redeem(secret, query.get('code_verifier')))
    return { status: 401, headers: { 'content-type': 'text/plain' }, body: `Not accepted: ${query}` }
  const answer = json({ status: 0 })
  const cookie = `session_id=${store.of(sessions).open()}; Path=/; HttpOnly`
  return { ...answer, headers: { ...answer.headers, 'set-cookie': cookie } }
}

export default [
  route('GET /api/login', () => sendToProvider('azure')),
  route('GET /api/app_login', ({ query }) => sendToProvider(query.get('provider') ?? '')),
  route('GET /api/app_auth', exchange),
  route('GET /api/auth', exchange),

  route('GET /login/continue', ({ query }, store) => {
    const { name } = store.of(userName)
    const code = store.of(signInGrants).issue()
    const address = callbackLink({ ...Object.fromEntries(query), code })
    return htmlPage('Sign in to Viriroro', 'You have an account here.', [
      { text: `Continue as ${name}`, address },
    ])
  }),

  route('GET /login/select', (request, store) => {
    const token = store.of(signInGrants).issue(request.query.get('code_challenge'))
    const links = ['Google', 'Apple', 'Microsoft'].map(text => ({
      text,
      address: callbackLink({ token, provider: text.toLowerCase(), api_host: hostOf(request) }),
    }))
    return htmlPage('Sign in to Viriroro', 'Which account do you want to use?', links)
  }),

  /** Companies have a login endpoint of their own. */
  route('GET /api/saml/check-sso', ({ loginEndpoint }) =>
    json(
      loginEndpoint === 'enterprise'
        ? { sso_required: true, organization_id: 'org-mailmoor' }
        : { sso_required: false },
    ),
  ),
  route('GET /login_sso', (request, store) => {
    const token = store.of(signInGrants).issue(request.query.get('code_challenge'))
    const address = callbackLink({ token, provider: 'sso', api_host: hostOf(request) })
    return htmlPage('Company sign-in', 'Your company knows you.', [
      { text: `Continue as ${request.query.get('email')}`, address },
    ])
  }),
]
