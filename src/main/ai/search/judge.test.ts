/*
 * Checks the judge, the parsers of its answers and the new order of the results, without a network
 * or a real clock. `openJudge` replaces the service with a function and records each request, so
 * the tests can tell a stored answer from a requested one by counting. The tests of the parsers
 * call them directly with hand-made answers. The last table writes whole pages as short texts and
 * compares the resulting order and the removed ids.
 */
import { expect, test } from 'vitest'
import { ZaraSearchJudge } from './judge.ts'
import { parseJudgeAnswers, parseRelevanceAnswer, parseRuleMatchAnswers } from './judge-answer.ts'
import type { JudgeRequest } from './judge-request.ts'
import { applyZaraRerank } from './rerank.ts'

const MINUTE_MS = 60_000
/**
 * The id is repeated in the subject, and the empty preview keeps the requests small.
 */
const emailOf = (id: string) => ({ id, subject: `About ${id}`, from: 'Ben <ben@mail.test>', snippet: '' })
/**
 * Answers only position 0, which is enough because `ask` sends a single message by default.
 */
const EXACT = { answers: { rel_0: { choice: 'exact' } } }

/** Opens a judge whose service always returns `answer`. */
const openJudge = (answer: () => unknown = () => EXACT) => {
  // Filled by the replaced `fetchAnswers`, so its length is the number of requests that the cache
  // did not spare.
  const requests: JudgeRequest[] = []
  // An object, so that a test can move the time on after the judge was made.
  const clock = { now: 0 }
  const judge = new ZaraSearchJudge({
    auth: { getSessionId: () => null },
    environment: { getURL: path => path },
    now: () => clock.now,
    async fetchAnswers(request) {
      requests.push(request)
      // Called anew for each request, so a test can change the answer between two searches or
      // return a promise that is still open.
      return answer()
    },
  })
  const ask = async (query: string, ids = ['a']) => (await judge.judge(query, ids.map(emailOf))).reason
  return { judge, requests, clock, ask }
}

test('the service gets the first 40 messages, and only a short text of each', async () => {
  const { judge, requests } = openJudge()
  // The emoji takes two UTF-16 units. After the leading blank is removed, the subject has 161
  // units, and a cut at 160 would split the emoji. It is therefore left out whole, and 159 letters
  // remain.
  const long = { ...emailOf('long'), subject: ` ${'x'.repeat(159)}😀`, from: null, snippet: 'y'.repeat(300) }
  const others = Array.from({ length: 49 }, (_, index) => emailOf(String(index)))
  await judge.judge(`  ${'q'.repeat(300)}`, [long, ...others])
  const [request] = requests
  expect(request?.state.query).toBe('q'.repeat(240))
  expect(request?.state.emails).toHaveLength(40)
  expect(request?.state.emails[0]).toEqual({
    ref: 0,
    subject: 'x'.repeat(159),
    from: '',
    preview: 'y'.repeat(240),
  })
  // The question about the intent comes first, and those about the messages follow in their order.
  expect(Object.keys(request?.questions ?? {}).slice(0, 2)).toEqual(['intent', 'rel_0'])
  // Counting starts at 0, so 39 is the last of the 40 messages.
  expect(request?.questions.rel_39?.instructions).toContain('`emails[39]`')
})

test('the same search is sent once in five minutes, and an unusable answer is requested again', async () => {
  let answer: unknown = { answers: { rel_0: { choice: 'perhaps' } } }
  const { ask, requests, clock } = openJudge(() => answer)
  // Neither call reaches the service, which the 0 confirms.
  expect([await ask(' '), await ask('larch', []), requests.length]).toEqual([
    'empty_query',
    'no_candidates',
    0,
  ])
  // Each answer has a different unusable shape. If one were stored, the next round would report
  // `cache` instead of `no_answers`.
  for (const bad of [answer, null, [], undefined, { answers: [] }, '<html>']) {
    answer = bad
    expect(await ask('larch'), JSON.stringify(bad)).toBe('no_answers')
  }
  answer = EXACT
  // The requests for the unusable answers are counted here, so that only later ones are compared
  // below.
  const paid = requests.length
  // The second spelling finds the stored answer, because blanks and case are not part of the key.
  expect([await ask('larch'), await ask('  LARCH ')]).toEqual(['ok', 'cache'])
  // Exactly five minutes after storing, the answer is already too old. The difference of 2 is the
  // first usable request and this one.
  clock.now = 5 * MINUTE_MS
  expect([await ask('larch'), requests.length - paid]).toEqual(['ok', 2])

  // The clock stands still, so "larch" can only disappear because 50 newer queries have pushed it
  // out.
  for (let index = 0; index < 50; index++) await ask(`other ${index}`)
  expect(await ask('larch')).toBe('ok')
})

test('answers that were requested for one user are not stored for the next', async () => {
  // Keeps the answer open, so that the cache can be cleared while the request is under way.
  const answer = Promise.withResolvers<unknown>()
  const { judge, ask, requests } = openJudge(() => answer.promise)
  // Not awaited: the judge runs up to its request at once and has noted the state of the cache
  // before `clearCache` is called.
  const asked = ask('larch')
  judge.clearCache()
  answer.resolve(EXACT)
  await asked
  // The first `ok` shows that the late answer was not stored, and `cache` that storing works again
  // afterwards.
  expect([await ask('larch'), await ask('larch')]).toEqual(['ok', 'cache'])
  judge.clearCache()
  // The three requests are the one held open, the one after the first clearing and the one after
  // the second.
  expect([await ask('larch'), requests.length]).toEqual(['ok', 3])
})

// The rows cover a limited confidence, a single probability, a sum above 1, an unreadable
// probability and two answers without a verdict. An omitted confidence in a row means that no
// verdict is expected.
test.each<[answer: unknown, keepProbability: number | undefined, confidence?: number]>([
  [{ choice: ' EXACT ', confidence: 2 }, 0.95, 1],
  [{ choice: 'related', probabilities: { related: 0.4 } }, 0.4, 0],
  [{ choice: 'exact', probabilities: { exact: 0.7, related: 0.6 }, confidence: 0.5 }, 1, 0.5],
  [{ choice: 'unrelated', probabilities: { exact: 'much' } }, 0.05, 0],
  [{ choice: 'maybe' }, undefined],
  [null, undefined],
])('the answer %j means %s', (answer, keepProbability, confidence) => {
  const verdict = parseRelevanceAnswer(answer)
  expect([verdict?.keepProbability, verdict?.confidence]).toEqual([keepProbability, confidence])
})

test('a verdict belongs to the message at its position, and an intent alone is a valid answer', () => {
  const answers = { intent: { choice: 'Document', confidence: 0.7 }, rel_1: { choice: 'exact' } }
  expect(parseJudgeAnswers({ model: 'm', answers }, ['a', 'b'])).toMatchObject({
    ...{ model: 'm', intent: 'document', intentConfidence: 0.7 },
    verdicts: [{ emailId: 'b', relevance: 'exact' }],
  })
  // Without verdicts there is nothing to sort by, so the page stays as it was even though the
  // intent is known.
  const intentOnly = parseJudgeAnswers({ answers: { intent: answers.intent } }, ['a'])
  expect(intentOnly?.verdicts).toEqual([])
  expect(applyZaraRerank([emailOf('a')], intentOnly)).toMatchObject({ applied: false, dropped: 0 })
})

test('a rule matches everything that the service does not call unrelated', async () => {
  // Message a has a high probability but is called unrelated, so it must not appear. Message b has
  // no probabilities and gets the fallback of 0.6.
  const answers = {
    match_0: { choice: 'unrelated', probabilities: { exact: 0.9 } },
    match_1: { choice: 'related' },
    match_2: { choice: 'exact', probabilities: { exact: 0.8 } },
  }
  const matches = [
    { emailId: 'b', score: 0.6 },
    { emailId: 'c', score: 0.8 },
  ]
  expect(parseRuleMatchAnswers({ answers }, ['a', 'b', 'c'])?.matches).toEqual(matches)
  const { judge, requests } = openJudge(() => ({ answers }))
  const options = { context: ' for the studio ' }
  // Both rounds report `ok` and the count below is 2, because answers about rules are not cached.
  for (const reason of ['ok', 'ok'])
    expect(await judge.judgeRuleMatch('invoices', ['a', 'b', 'c'].map(emailOf), options)).toMatchObject({
      reason,
      outcome: { matches },
    })
  expect([requests.length, requests[0]?.state.context]).toEqual([2, 'for the studio'])
})

/**
 * In `page`, `a:u.9` is message "a", which is unrelated with a confidence of 0.9; `b:0.6` is kept with this
 * probability; "c" has no verdict.
 */
test.each<[what: string, page: string, order: string, pruned?: string]>([
  ['the likeliest first, and what was not judged in the middle', 'a:0.2 b c:0.9 d:0.5', 'c b d a'],
  ['a document with a file before one without', 'a:0.62 file:0.6', 'file a'],
  ['at most 0.3 of the page goes, the surest first', 'a:u.8 b:u.95 c:u.9 d e f g', 'd e f g a', 'b c'],
  ['of a small page nothing goes', 'a:u1 b:u1 c:u1', 'a b c'],
  ['nor what is not sure enough', 'a:u.79 b c d', 'b c d a'],
])('%s', (_, page, order, pruned = '') => {
  // A part without a colon has no second element, which stands for a message without a verdict.
  const parts = page.split(' ').map(part => part.split(':') as [id: string, verdict?: string])
  const verdicts = parts.flatMap(([emailId, verdict]) => {
    if (!verdict) return []
    const isUnrelated = verdict.startsWith('u')
    const confidence = Number(verdict.replace('u', ''))
    // 0.1 lies below the highest probability at which a message may be removed, so in these rows
    // only the confidence and the share of the page decide.
    const keepProbability = isUnrelated ? 0.1 : Number(verdict)
    return [
      { emailId, relevance: isUnrelated ? 'unrelated' : 'related', keepProbability, confidence } as const,
    ]
  })
  const emails = parts.map(([id]) => ({ id, hasAttachments: id === 'file' }))
  // The intent is `document` in each row, so a file gets its bonus: 0.6 and 0.05 make 0.65, which
  // beats 0.62.
  const outcome = { model: null, intent: 'document', intentConfidence: 1, verdicts } as const
  // Of seven messages, 0.3 is 2.1, so two may go: b and c are surer than a, which stays and comes
  // last. Of three messages it is 0.9, so none may go.
  const result = applyZaraRerank(emails, outcome)
  expect([result.emails.map(({ id }) => id).join(' '), result.prunedIds.join(' ')]).toEqual([order, pruned])
  expect([result.applied, result.dropped]).toEqual([true, result.prunedIds.length])
})
