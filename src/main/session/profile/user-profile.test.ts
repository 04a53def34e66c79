/*
 * Tests `UserInfoService` against a local backend: the user's profile, feature gates, credits and
 * the assistant's language. `openService` builds a fresh backend, session and service for each
 * call, and tests then plan answers, delays or failures for single endpoints. Several tests change
 * the signed-in user while a request is under way, to prove that data stays with its owner. Others
 * replace parts of the clock to pass time limits without waiting.
 */
import { expect, test, vi } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { sessions } from '#local-backend/sessions.ts'
import { EnvProvider } from '#main/foundation/env-provider.ts'
import { createLoginEndpoints } from '#main/foundation/login-endpoints.ts'
import { appFacts } from '#platform/process/app-facts.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { heldAnswer } from '#tests/support/auth-world.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import type { Session } from '../auth-context.ts'
import { UserInfoService } from './user-profile.ts'

const USER = 'GET /api/user'

const openService = async (variables: Readonly<Record<string, string>> = {}, isPackaged = false) => {
  const userDataFolder = temporaryFolder()
  // `appFacts` is shared by the whole process, so it is pointed at a new temporary folder for each
  // service.
  appFacts.moveFolders({ userDataFolder, logsFolder: userDataFolder })
  const backend = await startBackend()
  // `isPackaged` is overridden in a copy and does not change the shared facts. Variables given by
  // a test win over `APP_ENV`.
  const launch = { variables: { APP_ENV: 'localhost', ...variables }, facts: { ...appFacts, isPackaged } }
  // Each call opens another session in the backend's store, so two calls give different users
  // different session ids.
  const signIn = (userName: string): Session => ({
    userName,
    email: `${userName}@mail.example`,
    dorovId: userName,
    loginAt: 0,
    gkVedovudSignatureInject: false,
    gkAiInboxScheduleSend: false,
    gkLiveRoom: false,
    sessionId: backend.store.of(sessions).open(),
  })
  // Tests assign `auth.session` to switch users or sign out. The getters read it at each call, so
  // a running service notices the change.
  const auth = {
    session: signIn('mara') as Session | null,
    getSession: () => auth.session,
    getSessionId: () => auth.session?.sessionId ?? null,
  }
  const environment = new EnvProvider(createLoginEndpoints(backend.port), launch)
  const onFirstAnswer = vi.fn()
  const service = new UserInfoService({ auth, environment, launch, onFirstAnswer })
  afterUse(() => service.destroy())
  // Plans the user record for the next request. It has to be called before the service asks.
  const tellUser = (user: object) =>
    backend.faults.plan(USER, { answer: json({ status: 0, data: { dorov: user } }) })
  return { backend, auth, signIn, service, tellUser, onFirstAnswer }
}

/**
 * The gates that can be read without waiting. The first two can just say false when nothing is
 * known, while the third tells 'unknown' from 'disabled'.
 */
const gatesOf = (service: UserInfoService) => [
  service.isSendByDraftRevisionEnabled(),
  service.isCalendarForwardInPlaceEnabled(),
  service.getSendCheckGate(),
]

test('returns who the user is, and asks the backend again after five minutes', async () => {
  const { backend, service } = await openService()
  const info = await service.getUserCenterInfo()
  // `toEqual` also fails on additional fields, so this shows that the session id does not get into
  // the profile.
  expect(info).toEqual({
    email: 'mara@mail.example',
    userName: 'mara',
    dorovId: 'mara',
    membershipTiers: ['Pro', 'Team'],
    isPaidMember: true,
    subscriptionEndTime: expect.any(Number),
    isDogfood: true,
    referralEnabled: true,
    attendeeFreeBusyEnabled: true,
    calendarP1Enabled: true,
    calendarCollabViewEnabled: true,
    calendarCollabShareEnabled: true,
    snoozeGkEnabled: true,
    schedulingCohostV2Enabled: true,
    calendarForwardInPlaceEnabled: true,
    sendByDraftRevisionEnabled: true,
  } satisfies UserCenterInfo)

  // Fakes `Date` alone, so the timers behind real requests keep running. The clock now stands one
  // second before the five minutes are over.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 5 * 60_000 - 1000 })
  afterUse(() => vi.useRealTimers())
  await service.getUserCenterInfo()
  expect(backend.requests.to(USER)).toHaveLength(1)
  // Two seconds more put the first answer past its time, so each call below asks the backend.
  vi.setSystemTime(Date.now() + 2000)
  // An HTTP failure, a rejected session, a refusal in the body and a page of HTML all leave the
  // known answer in use. None of them renews its age: one request before and four here make five.
  for (const answer of [json({}, 500), json({}, 401), json({ status: 1 }), { status: 200, body: '<html>' }]) {
    backend.faults.plan(USER, { answer })
    expect(await service.getUserCenterInfo()).toEqual(info)
  }
  expect(backend.requests.to(USER)).toHaveLength(5)
  backend.faults.plan(USER, { answer: json({}, 500) })
  // Unlike `getUserCenterInfo`, `refresh` does not fall back on the known answer.
  expect(await service.refresh()).toBeNull()
})

test('reports when it first knows a user, however late, and once for each', async () => {
  const { backend, auth, signIn, service, onFirstAnswer } = await openService()
  // The first two requests fail. The counts after the five calls are therefore 0 and 0, then 1 for
  // the first success, still 1 for the same user, and 2 after the change to another.
  backend.faults.plan(USER, { answer: json({}, 500) }, 2)
  const told: number[] = []
  const ask = async () => {
    await service.getUserCenterInfo()
    told.push(onFirstAnswer.mock.calls.length)
  }
  for (let attempt = 0; attempt < 4; attempt += 1) await ask()
  auth.session = signIn('noor')
  await ask()
  expect(told).toEqual([0, 0, 1, 1, 2])
})

const PRO = { personal_plan: 'pro' }
const TEAM = { org_plan: 'team_plus', org_plan_status: 'active' }

// The third entry is the expected end time, and rows without it expect undefined. The first row
// uses `plan` instead of `personal_plan`, so it yields neither a tier nor an end time. The three
// rows after it cover fractions of a second, a date and an unreadable text.
test.each<[user: object, tiers: string[], endTime?: number]>([
  [{ plan: 'pro', personal_membership_ext: { current_period_end: 1_800_000_000 } }, []],
  [
    { personal_plan: 'plus', personal_membership_ext: { current_period_end: 1_800_000_000.5 } },
    ['Plus'],
    1_800_000_000,
  ],
  [
    { ...PRO, personal_membership_ext: { current_period_end: '2027-01-15T08:00:00Z' } },
    ['Pro'],
    1_800_000_000,
  ],
  [{ ...PRO, personal_membership_ext: { current_period_end: 'in 7 days' } }, ['Pro']],
  [{ ...PRO, ...TEAM, org_payment_vendor: 'offline', org_partner_type: '' }, ['Pro', 'Enterprise']],
  [{ ...PRO, ...TEAM, org_payment_vendor: 'offline', org_partner_type: 'API' }, ['Pro', 'Team']],
  [{ org_plan: 'enterprise_40', org_plan_status: 'trialing' }, ['Enterprise']],
  [{ org_plan: 'enterprise', org_plan_status: 'active' }, []],
  [{ ...TEAM, org_plan_status: 'canceled', personal_plan: ['pro'] }, []],
])('%j is a member of %j', async (user, membershipTiers, subscriptionEndTime) => {
  const { service, tellUser } = await openService()
  tellUser(user)
  const info = await service.getUserCenterInfo()
  expect(info).toMatchObject({ membershipTiers, isPaidMember: membershipTiers.length > 0 })
  expect(info?.subscriptionEndTime).toBe(subscriptionEndTime)
})

test('a feature is switched on only by the value true, or by a developer in a run from source', async () => {
  // Three values that look switched on but are not true, and one that is. The cohost gate has to
  // stay off unless the variable forces it.
  const almost = { gk_dogfood: 'true', gk_snooze: 1, gk_scheduling_cohost_v2: 'on', gk_calendar_p1: true }
  // The variable is set in both rounds, so the difference in the result comes from `isPackaged`
  // alone.
  for (const isPackaged of [false, true]) {
    const { service, tellUser } = await openService({ VEDOVUD_SCHEDULING_COHOST_V2: '1' }, isPackaged)
    tellUser(almost)
    expect(await service.getUserCenterInfo()).toMatchObject({
      isDogfood: false,
      snoozeGkEnabled: false,
      calendarP1Enabled: true,
      schedulingCohostV2Enabled: !isPackaged,
    })
  }
})

test('callers that cannot wait get what is known, and never the data of another user', async () => {
  const { backend, auth, signIn, service } = await openService()
  // Kept so that the same session can return after the sign-out, rather than a new one from
  // `signIn`.
  const { session } = auth
  auth.session = null
  // Signed out, the third gate is 'disabled'. Signed in but without an answer it is 'unknown', and
  // the other two are false both times.
  expect(gatesOf(service)).toEqual([false, false, 'disabled'])
  auth.session = session
  expect(gatesOf(service)).toEqual([false, false, 'unknown'])
  await expect(service.isSnoozeEligible()).rejects.toThrow('not told yet')
  // Neither the gates nor `isSnoozeEligible` send a request of their own. Something else has to
  // start it.
  expect(backend.requests.to(USER)).toEqual([])

  // Starts the request without being awaited. `isSnoozeEligible` then waits for that answer
  // instead of rejecting as above.
  service.initialize()
  expect(await service.isSnoozeEligible()).toBe(true)
  expect(gatesOf(service)).toEqual([true, true, 'enabled'])

  // This answer is held back and contradicts the known one, so the checks below show which of the
  // two is in use.
  const late = heldAnswer(json({ status: 0, data: { gk_snooze: false } }))
  backend.faults.plan(USER, { answer: late.answer })
  service.initialize()
  // Makes sure that the second request has reached the backend before the gates are read again.
  // Until its answer comes, the earlier values stay valid.
  await backend.requests.waitFor(USER, 2)
  expect(gatesOf(service)).toEqual([true, true, 'enabled'])
  expect(await service.isSnoozeEligible()).toBe(true)

  auth.session = signIn('otto')
  expect(gatesOf(service)).toEqual([false, false, 'unknown'])
  // Asked as otto while the answer to mara's request is still held. Its release must neither
  // answer this question nor fill otto's gates.
  const isEligible = service.isSnoozeEligible()
  late.release()
  await expect(isEligible).rejects.toThrow('not told yet')
  expect(gatesOf(service)).toEqual([false, false, 'unknown'])
})

test('snooze stays undecided when the backend never answers', async () => {
  const { backend, service } = await openService()
  backend.faults.plan(USER, { delayMs: 60_000 })
  // Fakes just the two timeout functions, and does so before `initialize`, so that the service's
  // waiting runs on the fake clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  afterUse(() => vi.useRealTimers())
  service.initialize()
  const isEligible = service.isSnoozeEligible()
  // The request has to be under way before the clock moves. The 15 seconds end the wait for snooze
  // but are far short of the planned delay of 60.
  await backend.requests.waitFor(USER)
  vi.advanceTimersByTime(15_000)
  await expect(isEligible).rejects.toThrow('not told yet')
})

const AVAILABILITY = 'GET /api/credit_audit/availability'
const BALANCE = 'GET /api/payment/get_credit_balance'
/**
 * Meets both conditions for asking the organisation's endpoint first. Rows that change one of them
 * go to the account balance.
 */
const QUOTA_MEMBER = { org_plan: 'enterprise', org_credit_quota_available: true }
const shared = { org_pool_status: 'shared_pool' }
const exhausted = { org_pool_status: 'exhausted' }
const quota = { org_quota: { limit: 100, used: 40 } }

// The columns are the user, the answers of the two endpoints and the expected fields. A null
// answer becomes an HTTP 503, and a null summary means that neither endpoint told anything. For `{
// limit: 100, used: 40 }` and 12.6 remaining, the result is 13 + 60 = 73. With an exhausted pool
// the 60 are lost and 13 remain.
test.each<[user: object, availability: object | null, balance: object | null, summary: object | null]>([
  [
    {},
    null,
    { balance: 12.6, ...shared },
    { displayState: 'amount', displayAmount: 13, hasOrgQuota: false, orgPoolAvailable: false },
  ],
  [{ ...QUOTA_MEMBER, org_credit_quota_available: 'true' }, null, { balance: 5 }, { displayAmount: 5 }],
  [
    QUOTA_MEMBER,
    { remaining: 12.6, ...quota },
    null,
    {
      displayState: 'amount',
      displayAmount: 73,
      accountCreditBalance: 13,
      hasOrgQuota: true,
      orgAssignedAvailable: 60,
      orgAssignedQuota: 100,
      orgPoolAvailable: false,
      orgPoolExhausted: false,
    },
  ],
  [
    QUOTA_MEMBER,
    { remaining: 12.6, ...quota, ...exhausted },
    null,
    { displayState: 'amount', displayAmount: 13, orgAssignedAvailable: 0, orgPoolExhausted: true },
  ],
  [
    QUOTA_MEMBER,
    { remaining: -3, ...quota, ...exhausted },
    null,
    { displayState: 'unavailable', displayAmount: 0 },
  ],
  [
    QUOTA_MEMBER,
    { remaining: 0, org_quota: { limit: null, quota: '50', available: 0, used: 9 } },
    null,
    { displayState: 'unavailable', orgAssignedQuota: 50, orgAssignedAvailable: 0 },
  ],
  [
    QUOTA_MEMBER,
    { remaining: 0, org_quota: { limit: 0, quota: 50 }, ...shared },
    null,
    { displayState: 'shared_pool', hasOrgQuota: false },
  ],
  [QUOTA_MEMBER, { remaining: 0, org_quota: { limit: 'many' } }, null, { displayState: 'amount' }],
  [
    QUOTA_MEMBER,
    null,
    { balance: 0, ...shared, ...quota },
    { displayState: 'shared_pool', hasOrgQuota: false },
  ],
  [QUOTA_MEMBER, { remaining: '7' }, { balance: 0, ...exhausted }, { displayState: 'unavailable' }],
  [QUOTA_MEMBER, null, null, null],
])('credits of %j with %j and %j', async (user, availability, balance, summary) => {
  const { backend, service, tellUser } = await openService()
  tellUser(user)
  // Both endpoints are planned in each row, so a request to the wrong one shows up as a different
  // summary.
  for (const [endpoint, data] of [
    [AVAILABILITY, availability],
    [BALANCE, balance],
  ] as const)
    backend.faults.plan(endpoint, { answer: data ? json({ status: 0, data }) : json({}, 503) })
  const credits = await service.getCreditSummary()
  if (summary) expect(credits).toMatchObject(summary)
  else expect(credits).toBeNull()
})

test('credits of one user are never shown to the next', async () => {
  const { backend, auth, signIn, service } = await openService()
  const late = heldAnswer(json({ status: 0, data: { remaining: 5 } }))
  backend.faults.plan(AVAILABILITY, { answer: late.answer })
  const credits = service.getCreditSummary()
  // The session changes only after mara's request has arrived, so the 5 credits belong to her but
  // come back while otto is signed in. The result must be null.
  await backend.requests.waitFor(AVAILABILITY)
  auth.session = signIn('otto')
  late.release()
  expect(await credits).toBeNull()
  auth.session = null
  expect(await service.getCreditSummary()).toBeNull()
})

test('the language of the assistant is what the backend says', async () => {
  const { backend, service } = await openService()
  expect(await service.getAgentLanguage()).toEqual({ agentLanguage: 'en-US', source: 'default' })
  const german = { agentLanguage: 'de-DE', source: 'agent_i18n_set', storedAgentLanguage: 'de-DE' }
  expect(await service.setAgentLanguage('de-DE')).toEqual(german)
  // The backend does not take over 'xx' and answers with the language that stays in use. The
  // service returns that one, not the one asked for.
  expect(await service.setAgentLanguage('xx')).toEqual(german)

  const endpoint = 'GET /api/user/agent-language'
  // Here the status is a word instead of 0, and the answer names no source. The state then has no
  // `source` key.
  backend.faults.plan(endpoint, { answer: json({ status: 'success', data: { agent_language: 'fr-FR' } }) })
  expect(await service.getAgentLanguage()).toEqual({ agentLanguage: 'fr-FR' })
  // Success without a language counts as a failure, and the error quotes the start of the body.
  backend.faults.plan(endpoint, { answer: json({ status: 'success', data: { agent_language: '' } }) })
  await expect(service.getAgentLanguage()).rejects.toThrow('Agent language get failed status:success body:{')
  backend.faults.plan('POST /api/user/agent-language', { answer: { status: 503, body: 'Busy' } })
  await expect(service.setAgentLanguage('fr-FR')).rejects.toThrow('Agent language set HTTP 503: Busy')
})
