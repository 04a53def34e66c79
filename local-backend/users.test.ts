/*
 * Checks which requests reach the user of "Your own mail", by looking for that user's id in the
 * backend's answers. Most tests open a session or issue a code directly in a store and then send
 * it over HTTP. The sign-in tests take their secret from a link on a page instead, and the last
 * test reads the stores without a request. Every test starts a backend itself, because sessions
 * are ended and codes used up along the way.
 */
import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { get, type IncomingMessage } from 'node:http'
import { text } from 'node:stream/consumers'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { createCalendarApiService } from '#main/calendar/api/calendar-api.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { linkOnPage } from '#tests/support/sign-in-page.ts'
import { allAccounts } from './mail/accounts.ts'
import { mailboxes } from './mail/mailboxes.ts'
import { offeredAddresses } from './oauth/consents.ts'
import { sessions } from './sessions.ts'
import { signInGrants } from './sign-in-grants.ts'

/**
 * Passed to process.setuid below, so it must differ from the uid that runs the backend.
 */
const NOBODY = 65534

/**
 * Throws where there is no own user, as on any platform but Linux, so that the tests fail there
 * instead of checking nothing.
 */
const openOwnUser = async () => {
  const backend = await startBackend()
  const { own } = backend.users
  if (!own) throw new Error('No own user on this system')
  const cookie = `theme=dark; session_id=${own.of(sessions).open()}`
  /** Uses `node:http` because `fetch` cannot send another Host header. */
  const askForUser = async (headers: Readonly<Record<string, string>>) => {
    const request = get({ host: '127.0.0.1', port: backend.port, path: '/api/user', headers, agent: false })
    const [response] = (await once(request, 'response')) as [IncomingMessage]
    return { status: response.statusCode, body: await text(response) }
  }
  return { backend, own, cookie, askForUser, origin: backend.origins.default }
}

test('only a valid session and a request to this backend’s own address reach "Your own mail"', async () => {
  const { backend, own, cookie, askForUser, origin } = await openOwnUser()
  const { port } = backend
  // A second session of the same user. Signing out ends this one, while the session in `cookie`
  // must stay open for the cases that expect to reach the user.
  const ended = `session_id=${own.of(sessions).open()}`
  await fetch(`${origin}/api/logout`, { method: 'POST', headers: { cookie: ended } })
  const cases = [
    ['their session', { cookie }, 200, true],
    ['by the name localhost', { cookie, host: `localhost:${port}` }, 200, true],
    ['from a page of the backend', { cookie, origin }, 200, true],
    ['no cookie', {}, 200, false],
    ['an invented cookie', { cookie: `session_id=${own.user.id}.invented` }, 200, false],
    ['a foreign Host', { cookie, host: `rebound.example:${port}` }, 403, false],
    ['a Host with another port', { cookie, host: '127.0.0.1:80' }, 403, false],
    ['a foreign Origin', { cookie, origin: 'https://elsewhere.example' }, 403, false],
    ['another local Origin', { cookie, origin: 'http://127.0.0.1:80' }, 403, false],
    ['a sandboxed page', { cookie, origin: 'null' }, 403, false],
    ['the sample user’s session', { cookie: `session_id=${backend.store.of(sessions).open()}` }, 200, false],
    ['a session after sign-out', { cookie: ended }, 200, false],
  ] as const
  // Without a valid session the status is still 200, but the user's id is absent. A foreign Host
  // or Origin gets 403 although the cookie is valid.
  for (const [name, headers, status, isReached] of cases) {
    const answer = await askForUser(headers)
    expect([name, answer.status, answer.body.includes(own.user.id)]).toEqual([name, status, isReached])
  }
})

// Only root can start a process as another system user.
test.runIf(process.geteuid?.() === 0)('another system user gets the sample user only', async () => {
  const { own, cookie, origin } = await openOwnUser()
  const askAs = async (uid: number) => {
    // The uid changes before the first request, so the sockets belong to that system user. Each
    // call issues a new code, because a code is accepted once.
    const script = `
      process.setuid(${uid})
      for (const path of ['/api/user', '/login/select', '/api/auth?code=${own.of(signInGrants).issue()}'])
        console.log(await (await fetch('${origin}' + path, { headers: { cookie: '${cookie}' } })).text())`
    const { stdout } = await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', script])
    return [own.user.id, `>${own.user.name}<`, 'Not accepted', 'sample mail'].map(part =>
      stdout.includes(part),
    )
  }
  expect(await askAs(0)).toEqual([true, true, false, true])
  // The cookie is the same and the code is fresh, so the uid alone makes the difference: id and
  // name disappear and the code is refused.
  expect(await askAs(NOBODY)).toEqual([false, false, true, true])
})

test('"Your own mail" and an added user begin empty and are not internal users', async () => {
  const { backend, own, askForUser } = await openOwnUser()
  for (const store of [own, backend.users.add({ name: 'Ann Lee', email: 'ann@firm.example' })]) {
    const { body } = await askForUser({ cookie: `session_id=${store.of(sessions).open()}` })
    expect(JSON.parse(body).data.dorov).toMatchObject(store.user)
    expect(body).not.toMatch(/gk_dogfood|org_plan/)
    expect(store.of(mailboxes).all).toEqual([])
  }
})

test('"Your own mail" is told that there are no subscriptions and booking pages', async () => {
  const { own, origin } = await openOwnUser()
  // Points the calendar client at this backend. An empty list of sources is a normal answer, while
  // the other two calls must reject.
  const api = createCalendarApiService({
    auth: { getSessionId: () => own.of(sessions).open() },
    environment: { getURL: path => origin + path },
  })
  expect(await api.listCalendarSources()).toEqual([])
  await expect(api.discoverCalendarSource('https://sports.example/games.ics')).rejects.toThrow(
    'Subscriptions are not available',
  )
  await expect(api.listSchedulingEventTypes()).rejects.toMatchObject({ code: 'scheduling_api_unavailable' })
})

/**
 * The S256 challenge of PKCE: the SHA-256 hash of the verifier in base64url. The verifier is the
 * word "verifier" itself, so "other" cannot match.
 */
const CHALLENGE = createHash('sha256').update('verifier').digest('base64url')
const SELECT = `/login/select?code_challenge=${CHALLENGE}`

// Each row names the page to open, the query to send and the expected status. The secret from the
// page's link replaces the percent sign. A token needs the verifier of its challenge, a code needs
// none.
test.for([
  ['a token with its verifier', SELECT, 'token=%&code_verifier=verifier', 200],
  ['a code', '/login/continue', 'code=%', 200],
  ['a token with another verifier', SELECT, 'token=%&code_verifier=other', 401],
  ['a token without its verifier', SELECT, 'token=%', 401],
  ['a token shown as a code', SELECT, 'code=%', 401],
  ['a code shown as a token', '/login/continue', 'token=%&code_verifier=verifier', 401],
  ['a token issued without a challenge', '/login/select', 'token=%&code_verifier=verifier', 401],
  ['the same without a verifier', '/login_sso', 'token=%', 401],
] as const)('signing in with %s', async ([, page, query, status]) => {
  const { own, askForUser, origin } = await openOwnUser()
  const { searchParams } = new URL(await linkOnPage(origin + page, 'Your own mail'))
  const secret = searchParams.get('token') ?? searchParams.get('code') ?? ''
  const exchange = () => fetch(`${origin}/api/auth?${query.replace('%', secret)}`)
  const answer = await exchange()
  expect(answer.status).toBe(status)
  // Without a Set-Cookie header the cookie is empty, and the user must stay out of reach.
  const { body } = await askForUser({ cookie: answer.headers.get('set-cookie') ?? '' })
  expect(body.includes(own.user.id)).toBe(status === 200)
  // An accepted secret is used up, so the same query now gets 401. A refused query stays refused.
  expect((await exchange()).status).toBe(401)
})

test('a user without a mailbox is offered the sample ones', async () => {
  const backend = await startBackend()
  // The store gets sample data and then loses each known account, which leaves no accounts but
  // still addresses to offer.
  const store = backend.users.addWithoutMailbox({ name: 'Ann', email: 'ann@example.org' })
  expect(allAccounts(store)).toEqual([])
  expect(offeredAddresses(store, 'google')).toContain(backend.store.of(mailboxes).of('gmail').owner.address)
})
