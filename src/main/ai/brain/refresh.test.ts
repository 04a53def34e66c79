/*
 * Checks refreshes from the request to what a window hears and what stays stored, against a local
 * backend with planned answers. Starting a brain again on the same backend stands for a restart of
 * the app, so a persona stored by one must be readable by the next. The last test calls
 * `readPersona` directly, without a backend, and feeds it values of the wrong type.
 */
import { expect, test } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import { openBrain } from '#tests/support/open-brain.ts'
import { readPersona } from './persona-answer.ts'

const PERSONA = 'GET /api/inbox-brain/persona'

test('the timer and a window share one request, whose answer is shown again without a network', async () => {
  const { backend, start } = await openBrain({ refreshIntervalMs: 5 })
  // The answer is held back, so the timer's request is surely still running when the window asks
  // for a refresh.
  const answered = Promise.withResolvers<void>()
  backend.faults.plan(PERSONA, { heldUntil: answered.promise })
  const first = start()
  await backend.requests.waitFor(PERSONA)
  await first.refresh('open')
  expect(backend.requests.to(PERSONA)).toHaveLength(1)
  // Signing out from within 'updated' hits the moment between storing the persona and the final
  // 'refreshState'. That last event must then be missing, which leaves two events in all.
  first.events.once('updated', first.stop)
  answered.resolve()
  await expect.poll(() => first.heard.length).toBe(2)
  expect(first.heard).toEqual([
    ['refreshState', { refreshing: true, source: 'timer', error: null }],
    ['updated'],
  ])
  // The persona was stored, but the cache is closed after the stop and shows nothing.
  expect((await first.getCached()).persona).toBeNull()

  const other = await openBrain()
  const yesterday = other.start()
  await yesterday.refresh('open')
  const { persona, fetchedAt } = await yesterday.getCached()
  expect(persona).toMatchObject({ status: 'ready', profile: { meta: { ownerName: 'Mara Ellison' } } })
  yesterday.stop()
  other.backend.faults.plan(PERSONA, { drop: 'before-effect' }, 2)
  const today = other.start()
  await today.refresh('timer')
  expect(today.heard.at(-1)).toMatchObject([
    'refreshState',
    { refreshing: false, source: 'timer', error: expect.any(String) },
  ])
  // Only the start and the end of the refresh are heard. There is no 'updated', because a failure
  // leaves a stored persona alone, along with its `fetchedAt`.
  expect(today.heard).toHaveLength(2)
  expect(await today.getCached()).toEqual({ persona, fetchedAt, rebuild: null })
  // Another user on the same device must not see this persona.
  expect((await other.start('ben').getCached()).persona).toBeNull()
})

test('without a stored persona, the persona itself contains the error; otherwise only the refresh does', async () => {
  // `error` is expected in the stored persona, `shownError` in the 'refreshState' of a second
  // failure. For 401 and 403 the persona has no message, so the refresh falls back to 'refresh
  // failed'.
  const cases: readonly [Answer, status: string, error: string | null, shownError: string][] = [
    [json({}, 401), 'not_logged_in', null, 'refresh failed'],
    [json({}, 403), 'forbidden', null, 'refresh failed'],
    [
      json({ detail: 'busy' }, 503),
      'http_error',
      'persona GET failed: HTTP 503 — busy',
      'persona GET failed: HTTP 503 — busy',
    ],
    [
      { status: 200, headers: { 'content-type': 'text/html' }, body: '<html>One moment' },
      'http_error',
      'GET /api/inbox-brain/persona answered no JSON object',
      'GET /api/inbox-brain/persona answered no JSON object',
    ],
  ]
  const { backend, start } = await openBrain()
  for (const [answer, status, error, shownError] of cases) {
    // Each case gets its own user id, so it begins without a stored persona.
    const brain = start(`${status} ${error}`)
    backend.faults.plan(PERSONA, { answer })
    await brain.refresh('open')
    const failed = await brain.getCached()
    expect(failed.persona).toMatchObject({ status, error, bodyMd: '', profile: null })
    // The first failure is stored as the persona and shown that way, so the refresh itself reports
    // no error.
    expect(brain.heard.slice(1)).toEqual([
      ['updated'],
      ['refreshState', { refreshing: false, source: 'open', error: null }],
    ])
    // The same failure again now meets a stored persona, though that is itself only a failed one.
    // It is kept unchanged, and the error appears in 'refreshState' instead.
    backend.faults.plan(PERSONA, { answer })
    await brain.refresh('open')
    expect(brain.heard.at(-1)).toMatchObject(['refreshState', { error: shownError }])
    expect(await brain.getCached()).toEqual(failed)
  }
})

test('a persona is read from its envelope, and values of the wrong type become their defaults', () => {
  const profile = { meta: { ownerName: 'Ada', emailsAnalyzed: 1, factsLearned: 2 }, sections: [] }
  const empty = readPersona({})
  expect(empty).toEqual({
    status: 'unknown',
    bodyMd: '',
    updatedAt: null,
    error: null,
    profile: null,
    recentActivity: null,
    draftEditLearn: null,
  })
  // The record under `data` wins over the outer status. In the next case `data` is an array, so
  // the outer fields are read.
  expect(readPersona({ data: { status: 'ready', profile }, status: 'failed' })).toMatchObject({
    status: 'ready',
    profile,
  })
  expect(readPersona({ data: [], status: 'failed', body_md: '# Ada' })).toMatchObject({
    status: 'failed',
    bodyMd: '# Ada',
  })
  // Leaves out `factsLearned`, so that `meta` lacks one of its required fields.
  const { factsLearned, ...meta } = profile.meta
  // Every field here is unusable, also the status 'new', so the result must equal that of an empty
  // answer.
  for (const odd of [{ ...profile, meta }, { ...profile, sections: {} }, [], 'x'])
    expect(readPersona({ status: 'new', profile: odd, body_md: 7, updated_at: 7, error: {} })).toEqual(empty)

  // Of the three entries the first has an empty time and the second is no record. Only the third
  // remains, with defaults for its odd fields.
  const activity = { entries: [{ at: '' }, 7, { at: 'now', account: 7, changed_dimensions: ['a', 1] }] }
  expect(readPersona({ recent_activity: activity }).recentActivity).toEqual({
    entries: [
      {
        at: 'now',
        account: '',
        summaryMd: '',
        changedDimensions: ['a'],
        addedEvidenceCount: 0,
        agentVersion: null,
      },
    ],
    lastRefreshAt: null,
    errors: 0,
  })
  const verdictOf = (verdict: unknown) => readPersona({ draft_edit_learn: verdict }).draftEditLearn
  expect(verdictOf({ learned: 'yes' })).toBeNull()
  expect(verdictOf({ learned: true, section_updates_applied: 2.9, what_changed: ['', 'a'] })).toEqual({
    learned: true,
    sectionUpdatesApplied: 2,
    summaryMd: null,
    whatChanged: ['a'],
    skipReason: null,
  })
  expect(verdictOf({ learned: false, section_updates_applied: -1 })?.sectionUpdatesApplied).toBe(0)
})
