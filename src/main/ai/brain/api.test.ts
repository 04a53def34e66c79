/*
 * Checks which HTTP requests the calls of the inbox-brain API send and what they make of the
 * answers. Most of this is written as tables: a case holds a call, the expected exchange with the
 * backend and the outcome. The shared checker plans the answers, makes the call, and compares
 * first the outcome and then the recorded requests. Answers from a gateway, lost connections and
 * time limits need other faults or a false clock, so they have tests of their own.
 */
import { expect, test, vi } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { createEmailBrainApi, type EmailBrainApi } from './api.ts'

/** `content` is the query or the body of the request. */
type Exchange = readonly [asked: Endpoint, content: unknown, answer: Answer]
/**
 * The outcome is the returned value or, after a failure, the outline of the error. A pair of
 * exchanges stands for one call that sends a second request because of the answer to the first.
 */
type Case = readonly [
  ask: (api: EmailBrainApi) => Promise<unknown>,
  exchange: Exchange | readonly [Exchange, Exchange],
  outcome: unknown,
]

const BRAIN = '/api/inbox-brain'
const PERSONA = `${BRAIN}/persona`
const ROWS = `${PERSONA}/structured`
const CATEGORIES = `${ROWS}/classification-categories`
const SKILLS = `${BRAIN}/email-skill`
const TOAST = `${BRAIN}/preferences/silence-learning-toast`

/**
 * The content has no meaning here. Operations that hand on the whole answer must return it
 * unchanged, so the tables name this same object as their outcome.
 */
const record = { status: 'ready', rows: [1] }
const done = json(record)
/**
 * An answer that is not JSON, as a gateway in front of the backend may send it. One test below
 * reuses it with status 200.
 */
const page: Answer = { status: 502, headers: { 'content-type': 'text/html' }, body: '<html>Bad gateway' }
const empty: Answer = { status: 200 }
/**
 * The detail can be a text, a record with code and message, or a list of issues. Without one, the
 * error message ends after the status.
 */
const refused = (status: number, detail?: unknown) => json({ detail }, status)

const openApi = async () => {
  const opened = await openMailApi({ messagesPerMailbox: 1 })
  return { ...opened, brain: createEmailBrainApi(opened) }
}

/**
 * A single exchange starts with the endpoint, which is text, while a pair starts with another
 * array.
 */
const isTwo = (given: Case[1]): given is readonly [Exchange, Exchange] => Array.isArray(given[0])

/** Describes an error by the fields that callers check. */
const outlineOf = (error: unknown) => {
  // A plain Error has neither code nor status. They then stand as undefined in the outline, so the
  // expected lists must name them too.
  const { name, code, status, message } = error as Error & Readonly<{ code?: string; status?: number }>
  return { failed: [name, code, status, message] }
}
const httpError = (status: number, message: string, code = 'HttpStatusError') => ({
  failed: ['VURaziError', code, status, message],
})
const skillsError = (status: number, message: string, code = 'unknown') => ({
  failed: ['SkillsApiError', code, status, message],
})
/**
 * Has no status: 403 and 501 end as the same error, which callers recognise by its code.
 */
const notReady = {
  failed: [
    'EmailBrainAgentNotReadyError',
    'email_brain_agent_not_ready',
    undefined,
    'inbox-brain per-row LLM endpoint is not available yet',
  ],
}

/** Compares every request that arrives, so that an additional one fails the test too. */
const checkCases = async (cases: readonly Case[]) => {
  const { brain, backend, auth } = await openApi()
  for (const [ask, given, outcome] of cases) {
    const exchanges = isTwo(given) ? given : [given]
    // All answers are planned before the call, because a second request follows the first without
    // a pause in which to plan it.
    for (const [asked, , answer] of exchanges) backend.faults.plan(asked, { answer })
    // Empties the backend's own list, so that requests from the setup or from an earlier case are
    // not counted.
    backend.requests.all.length = 0
    // The source text of the arrow function serves as the message and shows which case has failed.
    expect(await ask(brain).catch(outlineOf), String(ask)).toStrictEqual(outcome)
    const requests = backend.requests.all.map(({ method, path, query, body }) => {
      const content = body.length > 0 ? JSON.parse(body.toString()) : Object.fromEntries(query)
      // Keeps an empty body apart from none: "{}" has two bytes and is compared as an empty
      // record, while a request with neither body nor query gives undefined. Query values are
      // text, so a limit of 20 arrives as "20".
      return [`${method} ${path}`, body.length + query.size > 0 ? content : undefined]
    })
    expect(requests, String(ask)).toStrictEqual(exchanges.map(([asked, content]) => [asked, content]))
    const cookies = backend.requests.all.map(({ headers }) => headers.cookie)
    // The set has one member only if all requests carry the same cookie. A request without a
    // cookie would add undefined and fail the test.
    expect(new Set(cookies)).toEqual(new Set([`session_id=${auth.getSessionId()}`]))
  }
}

const row = { sectionId: 'people', itemId: 'p 1' }
const wireRow = { section_id: 'people', item_id: 'p 1' }
/**
 * The empty subject and the count of zero are deliberate: they must be sent and not be left out as
 * missing.
 */
const evidence = {
  occurredAt: '2026-05-04T08:00:00.000Z',
  aiOriginalHtml: '<p>Dear all</p>',
  finalHtml: '<p>Hi</p>',
  mode: 'reply_all',
  subject: '',
  toCount: 2,
  ccCount: 0,
  bccCount: 1,
  firstRecipientName: 'Zoë',
}
const wireEvidence = {
  occurred_at: '2026-05-04T08:00:00.000Z',
  ai_original_html: '<p>Dear all</p>',
  final_html: '<p>Hi</p>',
  mode: 'reply_all',
  subject: '',
  to_count: 2,
  cc_count: 0,
  bcc_count: 1,
  first_recipient_name: 'Zoë',
}
const cron = { type: 'cron', value: '0 9 * * *' }
const wireSchedule = { schedule_config: cron, time_zone_city: 'Europe/Oslo' }
const preview = { condition: 'invoices', actions: ['archive'], days: 30, limit: 5 }

// Ids are escaped within the path: "a/b" becomes "a%2Fb", and "../x" stays one segment as
// "..%2Fx". An empty text for a writing rule or a trigger is sent, while an empty slug or list of
// statuses is left out of the query. A trigger answer without a status counts as "ready". A
// schedule names the first delivery target, or null for an empty list, and has no delivery fields
// when none are given.
test('each operation sends its one request and reads the answer', () =>
  checkCases([
    [api => api.getPersona(), [`GET ${PERSONA}`, undefined, done], record],
    [api => api.postColdStart(), [`POST ${BRAIN}/cold-start`, {}, done], record],
    [api => api.rebuildPersona(), [`POST ${BRAIN}/cold-start/rebuild`, {}, done], record],
    [
      api => api.fixItem({ ...row, prompt: 'Shorter' }),
      [`POST ${ROWS}/row/fix`, { ...wireRow, prompt: 'Shorter' }, done],
      record,
    ],
    [api => api.forgetItem(row), [`POST ${ROWS}/row/forget`, wireRow, done], undefined],
    [
      api => api.addWritingRule({ text: 'No dashes' }),
      [`POST ${ROWS}/how-you-write`, { text: 'No dashes' }, done],
      record,
    ],
    [
      api => api.setWritingRule({ itemId: 'w1', enabled: false }),
      [`PATCH ${ROWS}/how-you-write`, { item_id: 'w1', enabled: false }, done],
      record,
    ],
    [
      api => api.setWritingRule({ itemId: 'w1', text: '' }),
      [`PATCH ${ROWS}/how-you-write`, { item_id: 'w1', text: '' }, done],
      record,
    ],
    [
      api => api.recordAiDraftEdit(evidence),
      [`POST ${PERSONA}/ai-draft-edit-learn`, wireEvidence, done],
      record,
    ],
    [api => api.getCategories(), [`GET ${CATEGORIES}`, undefined, done], record],
    [
      api => api.putCategories([{ name: 'Bills' }]),
      [`PUT ${CATEGORIES}`, { categories: [{ name: 'Bills' }] }, done],
      record,
    ],
    [
      api => api.suggestCategoryViaPrompt({ prompt: 'School' }),
      [`POST ${CATEGORIES}/suggest-via-prompt`, { prompt: 'School' }, done],
      record,
    ],
    [api => api.getSkills(), [`GET ${SKILLS}`, undefined, done], { status: 200, data: record }],
    [api => api.getLibrarySkills(), [`GET ${SKILLS}/library`, undefined, done], record],
    [
      api => api.installLibrarySkill('a/b', 'c d'),
      [`POST ${SKILLS}/library/a%2Fb/c%20d/install`, {}, done],
      record,
    ],
    [api => api.uninstallSkill('tidy?'), ['POST /api/v1/skills/me/tidy%3F/uninstall', {}, done], undefined],
    [api => api.deleteSkill('../x'), [`DELETE ${SKILLS}/..%2Fx`, undefined, done], undefined],
    [
      api => api.setSkillAutoExecute('a', true),
      [
        `POST ${SKILLS}/a/auto-execute`,
        { auto_execute: true },
        json({ trigger_summary_status: 'generating' }),
      ],
      'generating',
    ],
    [
      api => api.setSkillTrigger('a', ''),
      [`POST ${SKILLS}/a/trigger`, { trigger_summary: '' }, empty],
      'ready',
    ],
    [
      api => api.setSkillSchedule('a', cron, 'Europe/Oslo'),
      [`POST ${SKILLS}/a/schedule`, wireSchedule, done],
      record,
    ],
    [
      api => api.setSkillSchedule('a', cron, 'Europe/Oslo', true, ['gmail-1', 'gmail-2']),
      [
        `POST ${SKILLS}/a/schedule`,
        { ...wireSchedule, email_delivery: true, email_delivery_target: 'gmail-1' },
        done,
      ],
      record,
    ],
    [
      api => api.setSkillSchedule('a', cron, 'Europe/Oslo', false, []),
      [
        `POST ${SKILLS}/a/schedule`,
        { ...wireSchedule, email_delivery: false, email_delivery_target: null },
        done,
      ],
      record,
    ],
    [api => api.deleteSkillSchedule('a'), [`DELETE ${SKILLS}/a/schedule`, undefined, done], undefined],
    [
      api => api.commitRule({ own: null }),
      [`POST ${SKILLS}/rules/commit`, { own: null }, done],
      { status: 200, data: record },
    ],
    [
      api => api.getRuleReceipt('r:1'),
      [`GET ${SKILLS}/rules/receipts/r%3A1`, undefined, json(record, 202)],
      { status: 202, data: record },
    ],
    [
      api => api.createInboxRules({ rules: [] }),
      ['POST /api/vu-zodar/inbox-rules/batch-create', { rules: [] }, done],
      { status: 200, data: record },
    ],
    [api => api.previewRule(preview), [`POST ${SKILLS}/preview`, preview, done], record],
    [
      api =>
        api.listRuleActivity({ limit: 20, offset: 0, ruleSlug: 'bills', statuses: ['FAILED', 'SUCCESS'] }),
      [
        `GET ${SKILLS}/activity`,
        { limit: '20', offset: '0', rule_slug: 'bills', statuses: 'FAILED,SUCCESS' },
        done,
      ],
      record,
    ],
    [
      api => api.listRuleActivity({ ruleSlug: '', statuses: [] }),
      [`GET ${SKILLS}/activity`, undefined, done],
      record,
    ],
    [api => api.getLearningToastSilenced(), [`GET ${TOAST}`, undefined, json({ silenced: true })], true],
    [api => api.setLearningToastSilenced(false), [`PUT ${TOAST}`, { silenced: false }, done], undefined],
  ]))

// For requests that need a model, the status decides before the code: 403 with "fix_no_change"
// means not ready, while 400 keeps that code. Only certain refusals lead to a second request: 405
// on a rebuild starts a cold start, and 400 with USE_DELETE_INSTEAD on an uninstall deletes the
// skill; a 500 or 404 there is reported at once. Calls that return a status do not throw, and give
// null for a body that cannot be read. The toast preference becomes null when reading fails, and a
// refused write is ignored.
test('a refusal ends as the failure by which callers know what to do', () =>
  checkCases([
    [
      api => api.getPersona(),
      [`GET ${PERSONA}`, undefined, page],
      httpError(502, 'persona GET failed: HTTP 502'),
    ],
    [
      api => api.getCategories(),
      [`GET ${CATEGORIES}`, undefined, json({ categories: [] }, 500)],
      httpError(500, 'classification-categories GET failed: HTTP 500'),
    ],
    [
      api => api.addWritingRule({ text: '' }),
      [`POST ${ROWS}/how-you-write`, { text: '' }, refused(422, [{ msg: 'too short' }, {}])],
      httpError(422, 'how-you-write POST failed: HTTP 422 — too short', 'validation_error'),
    ],
    [
      api => api.fixItem({ ...row, prompt: '' }),
      [
        `POST ${ROWS}/row/fix`,
        { ...wireRow, prompt: '' },
        refused(400, { code: 'fix_no_change', message: 'Same' }),
      ],
      httpError(400, 'row/fix POST failed: HTTP 400 — Same', 'fix_no_change'),
    ],
    [
      api => api.fixItem({ ...row, prompt: '' }),
      [`POST ${ROWS}/row/fix`, { ...wireRow, prompt: '' }, refused(403, { code: 'fix_no_change' })],
      notReady,
    ],
    [
      api => api.suggestCategoryViaPrompt({ prompt: 'x' }),
      [`POST ${CATEGORIES}/suggest-via-prompt`, { prompt: 'x' }, refused(501)],
      notReady,
    ],
    [
      api => api.suggestCategoryViaPrompt({ prompt: 'x' }),
      [`POST ${CATEGORIES}/suggest-via-prompt`, { prompt: 'x' }, refused(400, { code: 'x' })],
      {
        failed: [
          'Error',
          undefined,
          undefined,
          'classification-categories/suggest-via-prompt failed: HTTP 400',
        ],
      },
    ],
    [
      api => api.rebuildPersona(),
      [
        [`POST ${BRAIN}/cold-start/rebuild`, {}, refused(405)],
        [`POST ${BRAIN}/cold-start`, {}, refused(500, 'Busy')],
      ],
      httpError(500, 'cold-start POST failed: HTTP 500 — Busy'),
    ],
    [
      api => api.rebuildPersona(),
      [`POST ${BRAIN}/cold-start/rebuild`, {}, refused(500)],
      httpError(500, 'cold-start/rebuild POST failed: HTTP 500'),
    ],
    [
      api => api.getLibrarySkills(),
      [`GET ${SKILLS}/library`, undefined, json(null, 503)],
      skillsError(503, 'email-skill library failed (http 503)'),
    ],
    [
      api => api.setSkillTrigger('a', 'x'),
      [
        `POST ${SKILLS}/a/trigger`,
        { trigger_summary: 'x' },
        refused(409, { code: 'ENABLE_LIMIT', message: 'Full' }),
      ],
      skillsError(409, 'Full', 'enable_limit'),
    ],
    [
      api => api.uninstallSkill('own'),
      [
        ['POST /api/v1/skills/me/own/uninstall', {}, refused(400, 'USE_DELETE_INSTEAD: It is yours')],
        [`DELETE ${SKILLS}/own`, undefined, refused(404)],
      ],
      skillsError(404, 'email-skill delete failed (http 404)'),
    ],
    [
      api => api.uninstallSkill('own'),
      ['POST /api/v1/skills/me/own/uninstall', {}, refused(404)],
      skillsError(404, 'uninstall own failed (http 404)'),
    ],
    [api => api.getSkills(), [`GET ${SKILLS}`, undefined, json(record, 401)], { status: 401, data: record }],
    [api => api.commitRule({}), [`POST ${SKILLS}/rules/commit`, {}, page], { status: 502, data: null }],
    [api => api.getLearningToastSilenced(), [`GET ${TOAST}`, undefined, page], null],
    [api => api.getLearningToastSilenced(), [`GET ${TOAST}`, undefined, json({ silenced: 'yes' })], null],
    [
      api => api.setLearningToastSilenced(true),
      [`PUT ${TOAST}`, { silenced: true }, refused(500)],
      undefined,
    ],
  ]))

// Three answers with two operations make six cases. A list counts as no record even when it
// contains one.
test('a success without a record returns an empty one, or null for callers that check the status', () =>
  checkCases(
    [empty, json(null), json([record])].flatMap((answer): Case[] => [
      [api => api.getPersona(), [`GET ${PERSONA}`, undefined, answer], {}],
      [
        api => api.getRuleReceipt('r'),
        [`GET ${SKILLS}/rules/receipts/r`, undefined, answer],
        { status: 200, data: null },
      ],
    ]),
  ))

test("a gateway's page does not count as success: nothing was deleted", async () => {
  // With its own status 502 this page would be an ordinary refusal. With 200, only the body shows
  // that the backend has not answered.
  const answer = { ...page, status: 200 }
  const cases: [Endpoint, ask: Case[0]][] = [
    [`POST ${ROWS}/row/forget`, api => api.forgetItem(row)],
    [`DELETE ${SKILLS}/own`, api => api.deleteSkill('own')],
    ['POST /api/v1/skills/me/own/uninstall', api => api.uninstallSkill('own')],
  ]
  const { brain, backend } = await openApi()
  for (const [asked, ask] of cases) {
    backend.faults.plan(asked, { answer })
    await expect(ask(brain), asked).rejects.toMatchObject({ code: 'ENETWORK' })
  }
})

test('a lost connection is reported to the caller, and only makes the toast preference unknown', async () => {
  const { brain, backend } = await openApi()
  // The rebuild is passed without a wrapper, so it must work when it is called apart from its
  // object.
  const cases: [Endpoint, () => Promise<unknown>][] = [
    [`POST ${BRAIN}/cold-start/rebuild`, brain.rebuildPersona],
    [`POST ${SKILLS}/rules/commit`, () => brain.commitRule({})],
    [`PUT ${TOAST}`, () => brain.setLearningToastSilenced(true)],
  ]
  for (const [asked, ask] of cases) {
    // Two losses are planned, so that a second attempt at the same request would fail as well.
    backend.faults.plan(asked, { drop: 'before-effect' }, 2)
    expect(await ask().catch(outlineOf)).toMatchObject({
      failed: ['VURaziError', 'ENETWORK', undefined, expect.any(String)],
    })
  }
  // A lost rebuild must not lead to a cold start, since without an answer the caller cannot know
  // what the server has done. Only a refusal such as 405 allows the other request.
  expect(backend.requests.to(`POST ${BRAIN}/cold-start`)).toEqual([])
  backend.faults.plan(`GET ${TOAST}`, { drop: 'before-effect' }, 2)
  expect(await brain.getLearningToastSilenced()).toBeNull()
})

test('requests that may wait for a model have a longer time limit', async () => {
  const { brain, backend } = await openApi()
  const cases: [Endpoint, timeoutMs: number, () => Promise<unknown>][] = [
    [`POST ${BRAIN}/cold-start`, 15_000, brain.postColdStart],
    [`POST ${SKILLS}/preview`, 20_000, () => brain.previewRule(preview)],
    [`POST ${SKILLS}/a/auto-execute`, 60_000, () => brain.setSkillAutoExecute('a', true)],
    [`POST ${SKILLS}/a/trigger`, 60_000, () => brain.setSkillTrigger('a', '')],
    [`POST ${SKILLS}/a/schedule`, 60_000, () => brain.setSkillSchedule('a', cron, '')],
    [`POST ${SKILLS}/rules/commit`, 60_000, () => brain.commitRule({})],
    ['POST /api/vu-zodar/inbox-rules/batch-create', 60_000, () => brain.createInboxRules({})],
  ]
  // Only these two timers are replaced, and only after the backend is open, so the rest of the
  // exchange with it runs in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  afterUse(() => void vi.useRealTimers())
  for (const [asked, timeoutMs, ask] of cases) {
    // This promise never settles, so nothing but the time limit can end the request.
    backend.faults.plan(asked, { heldUntil: new Promise(() => {}) })
    // The handler is attached at once, so the rejection is never unhandled and the error can be
    // examined as a value.
    const outcome = ask().catch((error: unknown) => error)
    // The clock may move only once the request is on its way. A timer set after the jump would not
    // fire, and the wait for the outcome would not end.
    await backend.requests.waitFor(asked)
    // One minute is the longest limit in the table, so it is enough for each case. Shorter limits
    // run out during the same jump, which is why the timeout in the error, and not the time
    // passed, shows which limit was used.
    vi.advanceTimersByTime(60_000)
    expect(await outcome, asked).toMatchObject({ code: 'ETIMEDOUT', timeout: timeoutMs })
  }
})
