// The web pages for signing in. Each ends with a link that gives the application a code or a token.

import { type Answer, json, ok } from '../answers.ts'
import { htmlPage } from '../http/html-page.ts'
import { randomText } from '../http/random-text.ts'
import { type RouteRequest, route } from '../router.ts'
import { sessions } from '../sessions.ts'
import { type GrantTerms, type ShownGrant, signInGrants } from '../sign-in-grants.ts'
import type { UserStore } from '../store/user-store.ts'
import type { Caller } from '../users.ts'

const INTRODUCTION = 'This is a local backend on your own computer. It needs no account: choose who you are.'

const withSession = (answer: Answer, sessionId: string): Answer => ({
  ...answer,
  headers: { ...answer.headers, 'set-cookie': `session_id=${sessionId}; Path=/; HttpOnly` },
})

/**
 * Answers with the page on which the sign-in continues, and with a session cookie that belongs to nobody yet.
 */
const sendToProvider = (provider: string): Answer => {
  const query = new URLSearchParams({ provider, state: randomText() })
  return withSession(ok({ redirect_url: `/login/continue?${query}` }), randomText())
}

/**
 * The browser stays on the page after a link to the application, so this script asks whether the sign-in has
 * worked.
 */
const outcomeScript = (pageId: string): string => `
  addEventListener('click', async () => {
    while (!(await (await fetch('/login/outcome/${pageId}')).json()).signed_in)
      await new Promise(resolve => setTimeout(resolve, 500))
    document.querySelector('main').innerHTML = '<h1>You are signed in</h1><p>You can close this tab.</p>'
  }, { once: true })`

const choiceText = ({ user, sample }: UserStore): string =>
  sample ? `${user.name} (sample mail, begins anew at each start)` : user.name

/** A page with a link for each user. The link gives the application `values` and a code or token. */
const choicePage = (caller: Caller, terms: GrantTerms, values: Readonly<Record<string, string>>): Answer => {
  const pageId = randomText()
  const links = caller.reachableUsers().map(store => {
    const query = new URLSearchParams({
      ...values,
      [terms.kind]: store.of(signInGrants).issue(terms, pageId),
    })
    return { text: choiceText(store), address: `vedovud://auth/callback?${query}` }
  })
  return htmlPage('Sign in to Viriroro', INTRODUCTION, links, outcomeScript(pageId))
}

const tokenPage = ({ query, headers }: RouteRequest, caller: Caller, provider: string): Answer => {
  const terms = { kind: 'token', challenge: query.get('code_challenge') } as const
  return choicePage(caller, terms, { provider, api_host: new URL(`http://${headers.host}`).hostname })
}

const shownGrant = (query: URLSearchParams): ShownGrant => {
  const token = query.get('token')
  if (token === null) return { kind: 'code', secret: query.get('code') ?? '' }
  return { kind: 'token', secret: token, verifier: query.get('code_verifier') }
}

/** Exchanges a code or token for a session. A refusal repeats what was sent, as many servers do. */
const exchange = ({ query }: RouteRequest, caller: Caller): Answer => {
  const store = caller.reachableUsers().find(user => user.of(signInGrants).redeem(shownGrant(query)))
  if (store) return withSession(ok(), store.of(sessions).open())
  return { status: 401, headers: { 'content-type': 'text/plain' }, body: `Not accepted: ${query}` }
}

export default [
  route('GET /api/login', () => sendToProvider('azure')),
  route('GET /api/app_login', ({ query }) => sendToProvider(query.get('provider') ?? '')),
  route('GET /api/app_auth', exchange),
  route('GET /api/auth', exchange),

  route('GET /login/continue', ({ query }, caller) =>
    choicePage(caller, { kind: 'code' }, Object.fromEntries(query)),
  ),
  route('GET /login/select', (request, caller) => tokenPage(request, caller, 'google')),
  route('GET /login/outcome/{pageId}', ({ parameters }, { reachableUsers }) =>
    ok({ signed_in: reachableUsers().some(store => store.of(signInGrants).hasSucceeded(parameters.pageId)) }),
  ),

  /** Tells whether an address signs in through its company. Companies have a login endpoint of their own. */
  route('GET /api/saml/check-sso', ({ loginEndpoint }) =>
    json(
      loginEndpoint === 'enterprise'
        ? { sso_required: true, organization_id: 'org-mailmoor' }
        : { sso_required: false },
    ),
  ),
  route('GET /login_sso', (request, caller) => tokenPage(request, caller, 'sso')),
]
