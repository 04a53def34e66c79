/*
 * Tests searching by meaning against a scripted backend: a search that is sorted by a judgement of
 * its candidates, and a sweep that goes through the stored mail in small parts and pushes batches
 * to the window. Each test builds its world with openSearch, whose session, setting and user
 * answer can be changed while requests are under way. Planned faults on one endpoint delay or
 * damage the answers, and the recorded requests show what was sent.
 */
import { expect, onTestFinished, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { sessions } from '#local-backend/sessions.ts'
import { ZaraCorpusSweep } from '#main/ai/search/corpus-sweep.ts'
import { ZaraSearchJudge } from '#main/ai/search/judge.ts'
import { postJudgeRequest } from '#main/ai/search/judge-request.ts'
import { configureZaraSemanticSearchGate } from '#main/ai/search/search-gate.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { SweepBatch } from '#shared/types/semantic-search.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { filedEmail, openWithoutStream } from '#tests/support/mailbox/listed-mail.ts'
import { createMailbox } from '#tests/support/mailbox/open-mailbox.ts'
import { semanticSearchHandlers } from './semantic-search-handlers.ts'

const ENDPOINT = 'POST /api/inbox-brain/zara'
/**
 * A fixed time, so that the expected dates can be calculated.
 */
const NOON = Date.UTC(2026, 0, 1, 12)

/** Opens a mailbox with one message for each subject, the newest first, and a window that searches it. */
const openSearch = async (subjects: readonly string[], sweepTimeoutMs = 60_000) => {
  const world = await createMailbox({ messagesPerMailbox: 0 })
  world.service.markSessionRestoreComplete()
  await openWithoutStream(world)
  // Both values are read through functions by the gate, so a test can change them after the setup.
  let isEnabled = true
  let userAnswer = Promise.resolve(true)
  configureZaraSemanticSearchGate({ readSetting: () => isEnabled, isDogfood: () => userAnswer })
  // The gate is configured globally and not for each mailbox, so it is switched off again for the
  // tests that follow.
  onTestFinished(() =>
    configureZaraSemanticSearchGate({ readSetting: () => false, isDogfood: async () => false }),
  )

  // The judge, the sweep and the requests share this variable through access. Changing it signs
  // all of them out or in at the same moment.
  let sessionId: string | null = world.auth.getSessionId()
  const access = { auth: { getSessionId: () => sessionId }, environment: world.environment }
  const zaraSearchJudge = new ZaraSearchJudge(access)
  // One message for each request and two requests at a time, so the tests can count the parts
  // exactly.
  const zaraCorpusSweep = new ZaraCorpusSweep({
    ...access,
    shardSize: 1,
    concurrency: 2,
    // The time limit can be shortened, so that a request that is never answered fails soon.
    fetchAnswers: request => postJudgeRequest(access, request, sweepTimeoutMs),
  })
  const services = {
    ...access,
    emailApi: world.api,
    mailService: world.service,
    zaraSearchJudge,
    zaraCorpusSweep,
  }
  const handlers = semanticSearchHandlers(services)

  // The subject is also the id. Each message is a minute older than the one before it, and all
  // have 'larch' in the snippet, so that query finds every one of them in the cache.
  const fill = (names: readonly string[]) => {
    const folder = { accountId: world.mail.of('gmail').accountId, folderId: 'INBOX' }
    const emails = names.map((subject, index) =>
      filedEmail(folder, subject, NOON - index * 60_000, { subject, snippet: 'larch' }),
    )
    return world.stores().storage.setEmails(emails)
  }
  await fill(subjects)

  // Each window collects its own batches, which shows where a sweep has sent them.
  const openWindow = () => {
    const batches: SweepBatch[] = []
    const window: PlatformWindow = {
      ...createTestWindow().window,
      push: (_channel, batch) => void batches.push(batch as SweepBatch),
    }
    return { window, batches }
  }
  const { window, batches } = openWindow()
  return {
    ...world,
    openWindow,
    batches,
    fill,
    asked: () => world.backend.requests.to(ENDPOINT),
    switchOff: () => {
      isEnabled = false
    },
    /** Keeps it unknown whether this user may search by meaning, until the returned function is called. */
    holdUserAnswer() {
      // Only questions asked after this call wait. A search that already has its answer goes on.
      const { promise, resolve } = Promise.withResolvers<boolean>()
      userAnswer = promise
      return () => resolve(true)
    },
    async search(request: unknown) {
      const result = await handlers.searchSemantic(window, request as never)
      // Throws on a failure, so that the tests can read the data directly. The sweep below returns
      // its result as it is, and a refusal has to be read from it.
      if (!result.success) throw new Error(result.error.message)
      return { ...result.data, order: result.data.emails.map(({ id }) => id).join(' ') }
    },
    sweep: (request: unknown) => handlers.searchSweep(window, request as never),
    /** Signs out as the application does: the session ends first, and the caches are emptied at the same moment. */
    signOut(): void {
      sessionId = null
      zaraSearchJudge.clearCache()
      zaraCorpusSweep.clearCache()
    },
    signIn(id: string): void {
      sessionId = id
    },
  }
}

test('a search is sorted by meaning, and keeps its usual order if there is no judgement', async () => {
  const { search, asked, backend, switchOff } = await openSearch(['Site visit', 'Larch'])
  // 'Site visit' is newer and would come first by date, so 'Larch' in front proves the sorting.
  // The next date is still that of the oldest message on the page, 11:59, although this message is
  // now at the top.
  const judged = await search({ query: 'larch', limit: 2 })
  expect(judged).toMatchObject({ order: 'Larch Site visit', hasMore: true, prunedIds: [] })
  expect(judged).toMatchObject({
    nextBeforeDate: new Date(NOON - 60_000).toISOString(),
    semantic: { applied: true, model: 'scripted', judged: 2, dropped: 0 },
  })
  // Spaces and capitals make no difference to the stored judgement, so no second request is made.
  expect((await search({ query: ' LARCH ' })).order).toBe('Larch Site visit')
  expect(asked()).toHaveLength(1)

  const verdict = { answers: { rel_1: { choice: 'exact' } } }
  const html = { status: 502, headers: { 'content-type': 'text/html' }, body: '<h1>Bad gateway</h1>' }
  // Even a usable verdict counts as unavailable if its status is 500. A successful status with an
  // empty body, null or a list gives no answers.
  for (const [answer, reason] of [
    [html, 'unavailable'],
    [json(verdict, 500), 'unavailable'],
    [{ status: 200 }, 'no_answers'],
    [json(null), 'no_answers'],
    [json([verdict]), 'no_answers'],
  ] as const) {
    // The query is the same in every round, and each round gets its own reason. A failed judgement
    // is therefore not kept for the next search.
    backend.faults.plan(ENDPOINT, { answer })
    const { order, semantic } = await search({ query: 'larc' })
    expect([order, semantic.applied, semantic.reason]).toEqual(['Site visit Larch', false, reason])
  }
  // From here on no search may cost a request, whether it lacks a query, finds no candidates or is
  // switched off.
  const paid = asked().length
  expect((await search({ query: ' ', filters: { participant: 'ben@mail.test' } })).semantic.reason).toBe(
    'no_candidates',
  )
  expect((await search({ query: 'nothing' })).semantic.reason).toBe('no_candidates')
  switchOff()
  expect((await search({ query: 'larch' })).semantic.reason).toBe('not_enabled')
  expect(asked()).toHaveLength(paid)
})

test('without a network, a search shows the results on the device at once', async () => {
  const { search, sweep, asked, backend, service } = await openSearch(['Site visit', 'Larch'])
  // A request that was sent in spite of this would never be answered, and the test would not end.
  backend.faults.plan(ENDPOINT, { heldUntil: new Promise(() => undefined) }, 3)
  // Tells the mailbox that the device is offline, which both calls must notice before they send
  // anything.
  service.context.opsService?.reportNavigator(false)
  expect(await search({ query: 'larch' })).toMatchObject({
    order: 'Site visit Larch',
    semantic: { applied: false, reason: 'unavailable' },
  })
  // Until this returns, the panel does not say that nothing was found.
  expect(await sweep({ query: 'oak' })).toMatchObject({ data: { hits: [], meta: { reason: 'unavailable' } } })
  expect(asked()).toEqual([])
})

test('only the candidates that the window wants judged are sent', async () => {
  const { search, asked } = await openSearch(['a', 'b', 'c'])
  // A limit of 0 is raised to 1, so one message is still judged.
  expect((await search({ query: 'larch', candidateLimit: 0 })).verdicts).toHaveLength(1)
  // Another query, so that the judgement of the first search does not answer this one. The third
  // message is not sent but keeps its place in the result.
  expect((await search({ query: 'larc', candidateLimit: 2 })).order).toBe('a b c')
  expect(asked().map(({ body }) => JSON.parse(body.toString()).state.emails.length)).toEqual([1, 2])
})

test('a sweep reports its results only to its own window, even if parts of it fail', async () => {
  const { sweep, batches, backend, openWindow, asked, switchOff } = await openSearch(
    ['Timber', 'Oak', 'Wood', 'Larch'],
    2000,
  )
  const other = openWindow()
  // The two requests that start first are hit: one gets a 503, and the other is held until the
  // limit of 2000 ms ends it. The remaining two are answered.
  backend.faults.plan(ENDPOINT, { answer: json({}, 503) })
  backend.faults.plan(ENDPOINT, { heldUntil: new Promise(() => undefined) })
  const result = await sweep({ query: 'lumber', excludeIds: ['Larch'], reqId: 'mine' })
  if (!result.success) throw new Error(result.error.message)
  const { hits, meta } = result.data
  expect(hits.map(({ id }) => id)).toEqual(['Wood'])
  // Four messages make four parts. The excluded message still has its part, but is missing from
  // the hits.
  expect(meta).toMatchObject({ applied: true, shards: 4, shardsFailed: 2, judged: 2 })
  // Each finished part sends a batch with all hits found so far. The failed first part gives 0,
  // 'Wood' raises it to 1, and the last two parts add nothing.
  expect(batches.map(batch => [batch.reqId, batch.hits.length])).toEqual(
    [0, 1, 1, 1].map(found => ['mine', found]),
  )
  expect(other.batches).toEqual([])

  switchOff()
  const paid = asked().length
  const reasonOf = async (query: string) => {
    const answer = await sweep({ query })
    return answer.success && answer.data.meta.reason
  }
  // The empty query is noticed before the setting, so it has its own reason even when the search
  // is switched off. Neither call sends a request.
  expect([await reasonOf(' '), await reasonOf('lumber'), asked().length]).toEqual([
    'empty_query',
    'not_enabled',
    paid,
  ])
})

// Two calls wait for the backend and two wait at the gate when the session ends. All four have to
// fail, although their answers arrive while the next user is signed in.
test('after a sign-out no mail of the user is sent, shown or kept under the next session', async () => {
  const world = await openSearch(['Secret larch', 'Secret wood', 'Secret timber', 'Secret lumber'])
  const answered = Promise.withResolvers<void>()
  // Three requests are held: one of the search and two of the sweep, which sends two at a time.
  world.backend.faults.plan(ENDPOINT, { heldUntil: answered.promise }, 3)
  const searching = world.search({ query: 'larch' })
  await world.backend.requests.waitFor(ENDPOINT)
  const sweeping = world.sweep({ query: 'larch', reqId: 'old' })
  // The gate must not be held before these requests are out, or they would never be sent.
  await world.backend.requests.waitFor(ENDPOINT, 3)
  const releaseUserAnswer = world.holdUserAnswer()
  const unsent = [world.search({ query: 'wood' }), world.sweep({ query: 'wood' })] as const
  // Waits for one read of the storage, which gives the two new calls time to start before the
  // sign-out.
  await world.stores().storage.countStoredEmails()
  // Collects the outcomes before the sign-out, so that a rejected search is already being handled
  // when it fails.
  const outcomes = Promise.allSettled([searching, sweeping, ...unsent])

  world.signOut()
  const next = world.backend.users.add({ name: 'Noor', email: 'noor@mail.test' }, { messagesPerMailbox: 0 })
  const nextSession = next.of(sessions).open()
  // The new session begins before the held answers are released. A check that only asks whether
  // someone is signed in would let them through.
  world.signIn(nextSession)
  answered.resolve()
  releaseUserAnswer()
  // A search throws through its helper and is rejected, while a sweep resolves with a failed
  // result. This is why two kinds of outcome are expected.
  const ended = expect.objectContaining({ reason: new Error('session_ended') })
  const refused = expect.objectContaining({ value: expect.objectContaining({ success: false }) })
  expect(await outcomes).toEqual([ended, refused, ended, refused])
  expect(world.batches).toEqual([])

  await world.service.close()
  await world.open('noor')
  await world.fill(['Larch of Noor', 'Wood of Noor'])
  // The same query as before the sign-out. Two judged messages show that it was judged anew for
  // this mailbox.
  expect((await world.search({ query: 'larch' })).semantic).toMatchObject({ applied: true, judged: 2 })
  const found = await world.sweep({ query: 'larch', reqId: 'new' })
  expect(found.success && found.data.hits.map(({ id }) => id).toSorted()).toEqual([
    'Larch of Noor',
    'Wood of Noor',
  ])
  // The cookie tells which session sent a request. One search and two sweep parts of one message
  // each make three.
  const ofNext = world.asked().filter(({ headers }) => headers.cookie?.includes(nextSession))
  expect(ofNext).toHaveLength(3)
  expect(ofNext.map(({ body }) => body.toString()).join()).not.toContain('Secret')
  // The batches are checked as well, since they reach the window by another way than the results.
  expect(JSON.stringify(world.batches)).not.toContain('Secret')
})
