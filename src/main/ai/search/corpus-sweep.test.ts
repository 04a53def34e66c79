/*
 * Checks the search by meaning with a fake judge, and the functions that divide the mail and merge
 * the hits. The helper builds a service with parts of two messages and a clock that stands at 0,
 * and records each request, so the tests can tell a fresh search from a cached one by the number
 * of requests. The last three tests call the pure functions directly, without a service.
 */
import { expect, test } from 'vitest'
import type { CorpusRow } from '#shared/types/mail-search.ts'
import type { SweepFindings } from '#shared/types/semantic-search.ts'
import { type SweepScope, sweepScopeKey, ZaraCorpusSweep } from './corpus-sweep.ts'
import type { JudgeRequest } from './judge-request.ts'
import { mergeSweepHits, shardCorpus } from './sweep-hits.ts'

const rowOf = (id: string, date = '2026-01-01'): CorpusRow => ({
  ...{ id, date, accountId: 'a', threadId: null, conversationId: null, subject: id, from: '', snippet: '' },
  ...{ unread: false, isDraft: false, hasAttachments: false, senderPhotoUrl: null },
})
/**
 * Each letter becomes one message with that letter as its id and subject, so `AbcDE` is five
 * messages of which the fake judge finds three.
 */
const rows = (ids: string) => ids.split('').map(id => rowOf(id))

type Options = Partial<ConstructorParameters<typeof ZaraCorpusSweep>[0]>

/** The service of this sweep finds every message whose subject is a capital letter. */
const openSweep = (options: Options = {}) => {
  const requests: JudgeRequest[] = []
  const clock = { now: 0 }
  const service = new ZaraCorpusSweep({
    auth: { getSessionId: () => null },
    environment: { getURL: path => path },
    shardSize: 2,
    now: () => clock.now,
    // Answers are keyed by `ref`, the name a message has within its request. Unrelated messages
    // get an answer too, and so count as judged.
    async fetchAnswers(request) {
      requests.push(request)
      const answers = request.state.emails.map(({ ref, subject }) => [
        `rel_${ref}`,
        { choice: /[A-Z]/.test(subject) ? 'exact' : 'unrelated' },
      ])
      return { model: 'm', answers: Object.fromEntries(answers), usage: { input_tokens: 7 } }
    },
    ...options,
  })
  return { service, requests, clock }
}
const idsOf = ({ hits }: SweepFindings) => hits.map(({ id }) => id).join('')

test('every part of the mail is judged, and each answer returns all results so far', async () => {
  // With a single worker the parts are answered in order, which makes the list of batches
  // predictable.
  const { service, requests } = openSweep({ concurrency: 1 })
  const batches: string[] = []
  const findings = await service.sweep({
    query: ' larch ',
    rows: rows('AbcDE'),
    excludeIds: new Set(['D']),
    onProgress: batch => void batches.push(`${idsOf(batch)} ${batch.meta.judged}`),
  })
  // The parts are `Ab`, `cD` and `E`. D is found in the second but excluded, so that call repeats
  // A with four messages judged.
  expect(batches).toEqual(['A 2', 'A 4', 'AE 5'])
  expect(findings.meta).toEqual({
    ...{ applied: true, shards: 3, shardsFailed: 0, judged: 5, hits: 2, model: 'm', elapsedMs: 0 },
    inputTokens: 21,
  })
  expect(requests.map(({ state, questions }) => [state.query, Object.keys(questions).length])).toEqual([
    ['larch', 2],
    ['larch', 2],
    ['larch', 1],
  ])

  const again = { query: 'LARCH', rows: rows('AbcDE'), onProgress: () => expect.unreachable() }
  // The query differs only in case, so the stored hits A and E are used. The exclusions of this
  // call are applied to them, which leaves E, and no progress is reported.
  const repeated = await service.sweep({ ...again, excludeIds: new Set(['A']) })
  expect([idsOf(repeated), repeated.meta.reason, requests.length]).toEqual(['E', 'cache', 3])
  await service.sweep({ query: 'larch', rows: rows('A'), scopeKey: 'elsewhere' })
  expect(requests).toHaveLength(4)
})

test('a repeated search omits mail that was deleted since, and shows the rest in its current state', async () => {
  const { service, requests } = openSweep()
  await service.sweep({ query: 'larch', rows: rows('AB') })
  // A is missing from the current rows and so is dropped, while B takes its `unread` from the new
  // row. Both letters fitted in one request, and no second one is sent.
  const { hits } = await service.sweep({ query: 'larch', rows: [{ ...rowOf('B'), unread: true }] })
  expect([hits.map(({ id, unread }) => [id, unread]), requests.length]).toEqual([[['B', true]], 1])
})

// The counts are parts and failed parts. A deadline of -1 has passed before the first request, so
// no part is recorded as failed, yet the reason is `all_shards_failed` because nothing was
// answered. A null payload is an answer without judgements, not a failure.
test.each<[query: string, ids: string, options: Options, reason: string, counts: string]>([
  [' ', 'A', {}, 'empty_query', '0 0'],
  ['larch', '', {}, 'empty_corpus', '0 0'],
  ['larch', 'abc', {}, 'no_hits', '2 0'],
  ['larch', 'ABC', { deadlineMs: -1 }, 'all_shards_failed', '2 0'],
  ['larch', 'ABC', { fetchAnswers: () => Promise.reject(new Error('HTTP 500')) }, 'all_shards_failed', '2 2'],
  ['larch', 'ABC', { fetchAnswers: async () => null }, 'no_hits', '2 0'],
])(
  'a search for "%s" in "%s" that finds nothing says why (%#)',
  async (query, ids, options, reason, counts) => {
    const { service } = openSweep(options)
    // A stored result would come back with the reason `cache` in the second round.
    for (const _ of ['first', 'again, for nothing of this is kept']) {
      const { hits, meta } = await service.sweep({ query, rows: ids ? rows(ids) : [] })
      expect([hits, meta.reason, `${meta.shards} ${meta.shardsFailed}`]).toEqual([[], reason, counts])
    }
  },
)

test('a sign-out ends the search: nothing more is sent, reported or stored', async () => {
  const answer = Promise.withResolvers<unknown>()
  const requests: JudgeRequest[] = []
  const { service } = openSweep({
    concurrency: 2,
    fetchAnswers(request) {
      requests.push(request)
      return answer.promise
    },
  })
  const sweep = { query: 'larch', rows: rows('ABCDEFGH'), onProgress: () => expect.unreachable() }
  // Both workers send their first request before `sweep` returns its promise, so two are under way
  // when the cache is cleared.
  const running = service.sweep(sweep)
  service.clearCache()
  answer.resolve({ answers: { rel_0: { choice: 'exact' } } })
  // The answers arrive after the sign-out and are discarded, and the other two of the four parts
  // are never requested.
  expect([idsOf(await running), requests.length]).toEqual(['', 2])
  const { meta } = await service.sweep({ ...sweep, onProgress: () => undefined })
  // Four new requests make six: the stopped search stored nothing. There is no reason, because
  // this search asks afresh and finds hits.
  expect([meta.reason, requests.length]).toEqual([undefined, 6])
})

test('mail is divided into parts, and the oldest is left out after the last one', () => {
  const sizesOf = (...limits: number[]) =>
    shardCorpus(rows('abcdefghij'), ...limits).map(each => each.rows.length)
  // A size of 2.5 is cut to 2, and two parts hold only the first four of ten messages. A size of 0
  // is raised to 1.
  expect([sizesOf(4), sizesOf(2.5, 2), sizesOf(0)]).toEqual([[4, 4, 2], [2, 2], Array(10).fill(1)])
})

test('the likeliest results come first, each once, and older ones first among equals', () => {
  const hitOf = (id: string, keepProbability: number, date: string) =>
    ({ ...rowOf(id, date), relevance: 'exact', keepProbability, confidence: 1 }) as const
  const hits = [hitOf('a', 0.6, '3'), hitOf('b', 0.8, '2'), hitOf('a', 0.9, '3'), hitOf('c', 0.8, '1')]
  const order = (...limits: [ReadonlySet<string>?, number?]) =>
    idsOf({ hits: mergeSweepHits(hits, ...limits) } as SweepFindings)
  // `a` occurs with 0.6 and 0.9 and keeps the higher value, so it leads. `b` and `c` tie at 0.8,
  // and `c` has the earlier date.
  expect([order(), order(new Set(['a'])), order(undefined, 1), order(undefined, 0)]).toEqual([
    'acb',
    'cb',
    'a',
    '',
  ])
})

test('searches in other parts of the mail are distinguished, and those within an hour are not', () => {
  const scopes: SweepScope[] = [
    {},
    { accountId: 'a' },
    { accountId: 'a', folderId: 'f' },
    { filters: { hasAttachment: true } },
    { filters: { unread: true } },
    { filters: { sinceMs: 7_200_000 } },
    { filters: { fromMe: true } },
    { filters: { platform: 'gmail' } },
    { filters: { fromSender: 'x' } },
    { filters: { participant: 'x' } },
  ]
  expect(new Set(scopes.map(sweepScopeKey)).size).toBe(scopes.length)
  // Both times fall in the third hour: 7,200,000 / 3,600,000 is 2, and 10,799,999 gives 2.99, cut
  // to 2. One millisecond more would give another key, so it is the clock hour that counts, not
  // the distance between two times.
  expect(sweepScopeKey({ filters: { sinceMs: 7_200_000 } })).toBe(
    sweepScopeKey({ filters: { sinceMs: 10_799_999 } }),
  )
})
