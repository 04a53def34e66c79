import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { htmlDocument } from '#local-backend/http/html-page.ts'
import { openAuthWorld } from '#tests/support/auth-world.ts'
import { normalizeAllowedDomains } from './allowed-domains.ts'
import { ssoRejection } from './company-check.ts'
import { parseLoginRequest } from './sign-in-requests.ts'

test('a request of the sign-in screen is read, or refused if it is invalid', () => {
  const requests = [
    undefined,
    'google',
    { email: 'a@b.example', other: 1 },
    { provider: 'sso', email: 'a@b.example' },
    { provider: 'apple', email: 7 },
    42,
    ['google'],
    'netscape',
    { provider: null, email: 'a@b.example' },
  ]
  expect(requests.map(parseLoginRequest)).toEqual([
    {},
    { provider: 'google' },
    { email: 'a@b.example' },
    { provider: 'sso', email: 'a@b.example' },
    { provider: 'apple' },
    ...Array(4).fill(undefined),
  ])
})

test('a company that cannot sign in here gets the reason', () => {
  const answers = [
    { host_not_authorized: 1, requires_org_selection: true },
    { requires_org_selection: true, sso_required: true },
    {},
    { sso_required: true, region_login_url: 'https://eu.example' },
    { sso_required: true },
  ]
  expect(answers.map(answer => ssoRejection(answer)?.error)).toEqual([
    'sso_host_not_authorized',
    'sso_org_selection_required',
    'sso_not_configured',
    'sso_not_configured',
    undefined,
  ])
})

test('domains from outside are normalised', () => {
  expect(normalizeAllowedDomains(' Mail.Example,localhost,mail.example,a_b.example')).toBe('mail.example')
  expect(normalizeAllowedDomains(['b.example', 7, 'a.example\n', 'x&y.example'])).toBe('b.example,a.example')
  expect([[], '', undefined, { a: 1 }].map(normalizeAllowedDomains)).toEqual(Array(4).fill(undefined))
})

test('the backend decides how the sign-in begins, and its last answer is used without a network', async () => {
  const { start, backend } = await openAuthWorld()
  const { auth, pages } = start()
  backend.faults.plan('GET /api/is_login', { answer: json({}, 500) })
  expect(await auth.getLoginEntryMode()).toBe('legacy')
  expect(await auth.getLoginEntryMode()).toBe('select')
  backend.faults.plan('GET /api/is_login', { drop: 'before-effect' }, 2)
  expect(await auth.getLoginEntryMode()).toBe('select')
  backend.faults.plan('GET /api/is_login', { answer: htmlDocument('Hotel', 'Welcome', '') })
  expect(await auth.getLoginEntryMode()).toBe('select')
  expect(backend.requests.all.every(({ headers }) => headers.cookie === undefined)).toBe(true)

  const picked = auth.login({})
  const single = auth.login({ provider: 'google' })
  expect(await picked).toEqual({ success: false })
  expect(new URL(pages[0] ?? '').pathname).toBe('/login/select')
  await backend.requests.waitFor('GET /api/app_login')
  auth.cancelLogin()
  await single
  backend.faults.plan('GET /api/is_login', { answer: json({ data: { gk_vedovud_login_select: 'true' } }) })
  expect(await auth.getLoginEntryMode()).toBe('legacy')
  expect(await start({ APP_LOGIN_ENDPOINT: 'enterprise' }).auth.getLoginEntryMode()).toBe('sso')
})
