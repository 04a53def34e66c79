/*
 * Exercises the send check service against a local backend that each test starts for itself, with
 * faults planned per endpoint. A helper opens a signed-in service and lets the test control its
 * session, its waits and the server's answers. Tests of concurrent steps are ordered by promises
 * instead of time: hold a request, wait until the server has it, switch the user or cancel, then
 * release. Request counts prove what was sent, repeated or held back.
 */
import { expect, test } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { sessions } from '#local-backend/sessions.ts'
import { DEFAULT_SEND_CHECK_MODEL as MODEL } from '#shared/send-check/constants.ts'
import type { SendCheckSimulationEvaluation, SendCheckSimulationRun } from '#shared/send-check/simulation.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import {
  customRule,
  drawing,
  message,
  question,
  settings,
} from '#tests/support/send-check/example-records.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { watchSockets } from '#tests/support/watch-sockets.ts'
import { type Delay, delay } from './review.ts'
import { SendCheckService } from './service.ts'

/**
 * Method and path together are the key for planning faults and for counting requests.
 */
const REVIEW = 'POST /api/vu-zodar/send-check'
const RULES = 'PUT /api/vu-zodar/send-check/rules'
const DAY_MS = 86_400_000
const busy = { status: 503, headers: { 'retry-after': '10' } }

/**
 * By default the real `delay` is used; tests that reach a retry pass their own wait to finish
 * quickly or to stop inside it.
 */
const openSendCheck = async ({ wait = delay }: { wait?: Delay } = {}) => {
  const backend = await startBackend({ messagesPerMailbox: 150 })
  const signIn = (store = backend.store) => store.of(sessions).open()
  // Changes during a test. The service reads it through `getSessionId`, so a new value acts as a
  // change of user under a running service.
  let sessionId: string | null = signIn()
  const service = new SendCheckService({
    auth: { getSessionId: () => sessionId },
    environment: { getURL: path => backend.origins.default + path },
    wait,
  })
  return {
    backend,
    service,
    review: (id = 'review') => service.review(id, message, MODEL),
    fail: (answer: Answer, times = 1) => backend.faults.plan(REVIEW, { answer }, times),
    /** Holds requests until the returned function is called. */
    hold(endpoint: typeof REVIEW | typeof RULES = REVIEW) {
      const { promise, resolve } = Promise.withResolvers<void>()
      // Four is the number of requests that may run at once, so one hold can cover a full
      // register.
      backend.faults.plan(endpoint, { heldUntil: promise }, 4)
      return resolve
    },
    /** Resolves when the server has got this number of reviews. */
    waitForReviews: (count: number) => backend.requests.waitFor(REVIEW, count),
    countRequests: () => backend.requests.to(REVIEW).length,
    // The next user gets a new session in the same store as the first, so the service has to
    // notice the changed session id. The own user is in another store, where the send check is
    // refused.
    switchTo(next: 'nobody' | 'next user' | 'own user') {
      if (next === 'nobody') sessionId = null
      else sessionId = signIn(next === 'own user' ? backend.users.own : backend.store)
    },
  }
}

test('a busy server is asked once more, after a short wait', async () => {
  const waits: number[] = []
  // Records each wait and resolves at once, so the test checks the durations without spending
  // them.
  const { fail, review, countRequests } = await openSendCheck({ wait: async ms => void waits.push(ms) })
  fail(busy)
  expect(await review()).toMatchObject({
    model: 'Scripted sample, no model',
    findings: [{ category: 'attachment' }],
  })
  // One busy answer and one repeat make two requests.
  expect(countRequests()).toBe(2)

  fail({ status: 500 })
  // The first attempt gets the 500 and the repeat gets the 429. The error must describe the last
  // answer, and there is no third attempt, so the count rises from 2 to 4.
  fail({ status: 429 })
  const requestId = expect.stringMatching(/./)
  await expect(review()).rejects.toMatchObject({ reason: 'rateLimited', status: 429, requestId })
  expect(countRequests()).toBe(4)
  // The busy answer asks for 10 seconds but leads to a wait of 3000 ms. The 500 names no time and
  // leads to 600 ms.
  expect(waits).toEqual([3000, 600])

  fail({ status: 403 })
  await expect(review()).rejects.toMatchObject({ reason: 'notEnabled', message: 'send_check_not_enabled' })
  // A refusal is not repeated: the count rises by one only, from 4 to 5.
  expect(countRequests()).toBe(5)
})

test('nothing is sent for the next user, and no answer arrives from the previous one', async () => {
  // The first promise tells the test that the service has begun its wait before the repeat, the
  // second ends that wait. Between them the user changes, exactly where a repeat could go out
  // under the wrong session.
  const waiting = Promise.withResolvers<void>()
  const signedOut = Promise.withResolvers<void>()
  const { fail, review, countRequests, waitForReviews, switchTo, hold, service } = await openSendCheck({
    wait: () => {
      waiting.resolve()
      return signedOut.promise
    },
  })
  fail(busy)
  const first = review()
  await waiting.promise
  switchTo('next user')
  signedOut.resolve()
  await expect(first).rejects.toThrow('send_check_cancelled')
  // Only the first attempt was sent; the repeat was dropped after the switch.
  expect(countRequests()).toBe(1)

  const release = hold()
  const second = review()
  // The count covers the whole test, so 2 means that the second review has arrived. Signing out
  // earlier could stop it before it was sent, and then no late answer would be tested.
  await waitForReviews(2)
  switchTo('nobody')
  release()
  await expect(second).rejects.toThrow('send_check_cancelled')
  // Without a session both calls fail before sending, so the count below stays at 2. A review
  // reports this with a reason, the rules with a plain message.
  await expect(review()).rejects.toMatchObject({ reason: 'authentication' })
  await expect(service.getRules()).rejects.toThrow('not_authenticated')
  expect(countRequests()).toBe(2)
})

test('the result of a save is returned only to the user who has started it', async () => {
  const { backend, service, hold, switchTo } = await openSendCheck()
  const { revision } = await service.getRules()
  const release = hold(RULES)
  const save = service.saveRules({ ...settings, revision })
  await backend.requests.waitFor(RULES)
  // The save is already at the server, so it may take effect; what must not happen is that the
  // next user sees its result.
  switchTo('next user')
  release()
  await expect(save).rejects.toThrow('send_check_cancelled')
})

test('a save that was lost is not repeated after a sign-out', async () => {
  const { backend, service, switchTo } = await openSendCheck()
  const { revision } = await service.getRules()
  const signedOut = Promise.withResolvers<void>()
  // The request is held until the sign-out and then dropped, so the loss is noticed when nobody is
  // signed in.
  backend.faults.plan(RULES, { heldUntil: signedOut.promise, drop: 'before-effect' })
  // The expectation is attached before the failure can happen. Awaiting the save only later would
  // leave its rejection without a handler for a while.
  const outcome = expect(service.saveRules({ ...settings, revision })).rejects.toThrow()
  await backend.requests.waitFor(RULES)
  switchTo('nobody')
  signedOut.resolve()
  await outcome
  expect(backend.requests.to(RULES)).toHaveLength(1)
})

test('four requests run at once, and a cancelled one releases its connection, its wait and its id', async () => {
  const waiting = Promise.withResolvers<void>()
  const { fail, review, countRequests, waitForReviews, service, hold } = await openSendCheck({
    wait(_ms, signal) {
      waiting.resolve()
      // Only the cancellation ends this wait.
      return delay(DAY_MS, signal)
    },
  })
  const { listOpenPorts } = watchSockets()
  const release = hold()
  // Turning each rejection into its message gives every review a handler at once, and lets
  // `Promise.all` below wait for cancelled and finished ones alike.
  const reviews = ['a', 'b', 'c', 'd'].map(id => review(id).catch(error => error.message))
  await waitForReviews(4)
  // Taken while all four requests are held open, as the number that the cancellation has to bring
  // down.
  const connections = listOpenPorts().length
  // The id is new and valid, so the rejection comes from the limit of four. The simulation is
  // refused too, because it shares the register with the reviews.
  await expect(review('e')).rejects.toThrow('invalid_send_check_request')
  await expect(service.simulation('e', { operation: 'prepare', locale: 'en' })).rejects.toThrow(
    'invalid_simulation',
  )
  service.cancel('a')
  expect(await reviews[0]).toBe('send_check_cancelled')
  await waitFor('the connection to close', () => listOpenPorts().length < connections)

  // The four holds are used up by the first four reviews, so this fault answers the next one. That
  // one can start because the cancellation has freed both a place and the id.
  fail(busy)
  const again = review('a')
  for (const id of ['', 'x'.repeat(101), 'a', 'b'])
    await expect(review(id)).rejects.toThrow('invalid_send_check_request')
  // Makes sure that the cancellation hits the wait of a day and not the request before it.
  await waiting.promise
  service.cancel('a')
  await expect(again).rejects.toThrow('send_check_cancelled')
  // Four held requests and one busy answer; the cancelled wait sends no repeat.
  expect(countRequests()).toBe(5)
  release()
  await Promise.all(reviews)
  // All requests have ended and the id is free again, so only the unknown model can cause this
  // rejection.
  await expect(service.review('a', message, 'another')).rejects.toThrow('invalid_send_check_request')
})

test('a damaged answer never counts as a clean message', async () => {
  const { backend, fail, review } = await openSendCheck({ wait: async () => {} })
  // A well-formed result without findings. Sent with status 500 or 413 it must still fail, because
  // the status decides before the body.
  const clean = { findings: [], model: 'any', durationMs: 1 }
  const invalid = { message: 'invalid_send_check_result' }
  const reminder = { kind: 'reminder', category: 'sender', severity: 'warning' }
  const cases: readonly (readonly [Answer, object])[] = [
    [{ status: 200, body: '<html>Bad gateway</html>' }, invalid],
    [{ status: 200 }, invalid],
    [json(null), invalid],
    [json([]), invalid],
    [json({ ...clean, findings: Array(42).fill(reminder) }), invalid],
    [
      { status: 502, body: '<html>Bad gateway</html>' },
      { reason: 'unknown', status: 502 },
    ],
    [json(clean, 500), { reason: 'unknown', status: 500 }],
    [json(clean, 413), { reason: 'capacity', status: 413 }],
  ]
  for (const [answer, failure] of cases) {
    // Planned twice, because some failures are asked again and the repeat must get the same
    // answer. Ending the plan keeps a leftover from reaching the next case.
    const stop = fail(answer, 2)
    await expect(review()).rejects.toMatchObject(failure)
    stop()
  }
  backend.faults.plan(REVIEW, { drop: 'before-effect' })
  await expect(review()).rejects.toMatchObject({ reason: 'network' })
})

test('rules are stored unless somebody else has changed them', async () => {
  const { backend, service } = await openSendCheck()
  const { revision } = await service.getRules()
  const saved = await service.saveRules({ ...settings, revision })
  expect(saved.rules.find(({ id }) => id === 'attachment')).toMatchObject({ enabled: false })
  expect(await service.getRules()).toEqual(saved)
  // Reuses the revision from before the first save, which is out of date by now, so the server
  // reports a conflict.
  const other = { ...settings, revision, customRules: [] }
  await expect(service.saveRules(other)).rejects.toMatchObject({ code: 'send_check_rules_changed' })
  await expect(service.saveRules({ ...settings, revision: '00' })).rejects.toThrow('invalid_send_check_rules')
  // The first save and the conflicting one. The malformed revision was refused before anything was
  // sent.
  expect(backend.requests.to(RULES)).toHaveLength(2)

  backend.faults.plan(RULES, { answer: { status: 422 } })
  await expect(service.saveRules(settings)).rejects.toMatchObject({ code: 'send_check_rules_invalid' })
  backend.faults.plan('GET /api/vu-zodar/send-check/rules', { answer: { status: 500 } })
  await expect(service.getRules()).rejects.toMatchObject({ code: 'send_check_rules_unavailable' })
})

test('a rule can be tested on one message', async () => {
  const { backend, service } = await openSendCheck()
  const { threadUpdate: _, ...draft } = message
  const ask = (instructions: string) =>
    service.previewRule('preview', { question: { ...question, instructions }, draft })
  expect(await ask('Does it say "drawing"?')).toMatchObject({ matched: true })
  expect(await ask('Does it say "photo"?')).toMatchObject({ matched: false })
  // Blank instructions fail in the parser, hence the code for invalid rules and not one of the
  // preview codes.
  await expect(ask(' ')).rejects.toThrow('invalid_send_check_rules')
  for (const [status, code] of [
    [413, 'send_check_preview_too_large'],
    [500, 'send_check_preview_failed'],
  ] as const) {
    backend.faults.plan('POST /api/vu-zodar/send-check/rules/preview', { answer: { status } })
    await expect(ask('Late?')).rejects.toThrow(code)
  }
})

test('a simulation reads the sent mail page by page, and stores its results', async () => {
  const { backend, service } = await openSendCheck()
  const [mailbox] = backend.store.of(mailboxes).all
  // The text promises attachments but the message has none, which is what the attachment rule
  // looks for.
  mailbox?.deliver({
    subject: 'Plans',
    paragraphs: ['The plans are attached.'],
    folderIds: [mailbox.folderId('sent')],
    attachments: [],
  })
  // A missing or null cursor is left out of the request, which asks for the first page.
  const prepare = async (cursor?: string | null) =>
    (await service.simulation('run', {
      operation: 'prepare',
      locale: 'en-US',
      limit: 3,
      ...(cursor && { cursor }),
    })) as SendCheckSimulationRun

  const first = await prepare()
  const second = await prepare(first.nextCursor)
  // Two pages of three with six different ids: the second page repeats nothing from the first.
  expect(new Set([...first.items, ...second.items].map(({ id }) => id)).size).toBe(6)

  const { runId, items, baselineSettings } = first
  const itemId = items[0]?.id ?? ''
  const evaluate = async (rules: typeof settings) =>
    (await service.simulation('run', {
      operation: 'evaluate',
      runId,
      itemId,
      settings: rules,
    })) as SendCheckSimulationEvaluation
  const before = await evaluate(baselineSettings)
  const after = await evaluate({ ...settings, customRules: [customRule] })
  // The baseline settings report the missing attachment. The example settings have that rule
  // switched off, and their custom rule does not match, so the same message yields nothing.
  expect([before, after].map(({ findings }) => findings.map(({ category }) => category))).toEqual([
    ['attachment'],
    [],
  ])

  // Names the snapshot of the first evaluation, which ties the judgement to the settings that
  // produced it.
  const verdict = { verdict: 'expected', note: '', snapshotId: before.snapshotId } as const
  const judged = await service.simulation('run', { operation: 'feedback', runId, itemId, ...verdict })
  expect(judged).toEqual({ saved: true })
  // Results are kept by snapshot, so both evaluations of the one message survive, while feedback
  // is kept by message.
  expect(await service.simulation('run', { operation: 'read', runId })).toEqual({
    ...first,
    results: { [before.snapshotId]: before, [after.snapshotId]: after },
    feedback: { [itemId]: verdict },
  })

  // Well formed but unknown to the server, so the request is sent and its 404 becomes the expired
  // message.
  const unknown = { operation: 'read', runId: '0'.repeat(32) } as const
  await expect(service.simulation('run', unknown)).rejects.toThrow('simulation_expired')
  // The number 1 is truthy but not `true`, so it must not count as a confirmation.
  backend.faults.plan('POST /api/vu-zodar/send-check/simulation/feedback', { answer: json({ saved: 1 }) })
  await expect(
    service.simulation('run', { operation: 'feedback', runId, itemId, ...verdict }),
  ).rejects.toThrow('simulation_failed')
})

test('the sample mail gets scripted findings that are marked as such, and real mail never does', async () => {
  const { service, switchTo } = await openSendCheck()
  // Starts from a body that raises no finding, so whatever is found comes from the given change.
  const review = async (change: Partial<typeof message>) => {
    const { findings } = await service.review('r', { ...message, body: 'Hello', ...change }, MODEL)
    // Requires some text after the prefix, so a finding with the marking alone would fail.
    for (const { detail } of findings) expect(detail).toMatch(/^Scripted sample, no model: ./)
    return findings.map(({ category }) => category)
  }
  const facts = { inlineImageCount: 1, invalidLinkCount: 1, missingInlineImageCount: 1 }
  expect(await review({})).toEqual([])
  expect(await review({ body: 'See attached.', attachments: [drawing] })).toEqual([])
  // A subject of one space counts as missing.
  expect(await review({ subject: ' ', body: '' })).toEqual(['subject_missing', 'empty_body'])
  // An empty text is not reported in this draft, which has quoted text below it.
  expect(await review({ mode: 'draft', body: '', quotedBody: 'When?\nAt noon' })).toEqual([])
  expect(await review({ body: 'Dear [name],\nas soon as possible' })).toEqual(['placeholder', 'custom'])
  // The text is empty here too, but with an inline image counted in the facts no `empty_body` is
  // expected.
  expect(await review({ body: '', bodyFacts: { ...facts, internalLinkHosts: ['nas.local'] } })).toEqual([
    'missing_inline_image',
    'invalid_link',
    'internal_link',
  ])

  switchTo('own user')
  await expect(review({})).rejects.toMatchObject({ reason: 'notEnabled' })
  // Neither the rules nor the simulation have a code for a refusal, so both report their general
  // failure.
  await expect(service.getRules()).rejects.toThrow('send_check_rules_unavailable')
  await expect(service.simulation('s', { operation: 'prepare', locale: 'en' })).rejects.toThrow(
    'simulation_failed',
  )
})
