/*
 * Runs the mail translation service against a local backend and checks the events that it pushes.
 * The helper opens a session and collects the events in one array, which the tests read directly
 * or as short strings. A test first plans how the backend answers the route and then starts a run,
 * since the request leaves with the start. Runs share one service and mostly one id, so the tests
 * also show when an id is free again.
 */
import { PassThrough } from 'node:stream'
import { finished } from 'node:stream/promises'
import { expect, test } from 'vitest'
import type { Answer } from '#local-backend/answers.ts'
import { sessions } from '#local-backend/sessions.ts'
import type { MailTranslateEvent } from '#shared/types/mail-translate.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { MailTranslationService } from './mail-translation.ts'

const ROUTE = 'POST /api/translate/batch'

const openService = async () => {
  const { store, origins, faults, requests } = await startBackend({ messagesPerMailbox: 10 })
  const sessionId = store.of(sessions).open()
  const events: MailTranslateEvent[] = []
  // Does nothing until `nextNode` replaces it, so node events that no test waits for need no
  // special case.
  let hearNode = (): void => undefined
  const service = new MailTranslationService(
    event => {
      events.push(event)
      if (event.type === 'node') hearNode()
    },
    { auth: { getSessionId: () => sessionId }, environment: { getURL: path => origins.default + path } },
  )
  const start = (reqId: string, texts: readonly string[]) =>
    service.start({
      reqId,
      nodes: texts.map((text, index) => ({ node_id: `n-${index}`, text })),
      targetLanguage: 'German',
      emailContext: '',
      emailId: 'e',
      accountId: 'a',
    })
  return {
    service,
    events,
    faults,
    requests,
    start,
    // Resolves at the next node event, not at one that has already arrived. Calling it just after
    // `start` is early enough, because only the first progress event is pushed synchronously.
    nextNode: () =>
      new Promise<void>(resolve => {
        hearNode = resolve
      }),
    /** Returns all events of one translation in a short form. */
    async translate(texts: readonly string[]) {
      // Empties the array in place, because the service's callback holds the same one. With the
      // `done` of an earlier run still in it, the wait below would end at once.
      events.length = 0
      start('run', texts)
      await waitFor('the run to end', () => events.some(({ type }) => type === 'done' || type === 'error'))
      return events.map(summarize)
    },
  }
}

const summarize = (event: MailTranslateEvent): string => {
  switch (event.type) {
    case 'progress':
      return `${event.percent}% ${event.current}/${event.total} ${event.completedBatches}/${event.batches}`
    case 'node':
      // Absent fields are dropped, so a success without an error reads `n-0 success x`.
      return [event.nodeId, event.status, event.translatedText, event.error].filter(Boolean).join(' ')
    case 'done':
      return `done ${event.failedCount}`
    case 'error':
      return event.message
  }
}

const frames = (...objects: readonly unknown[]): Answer => ({
  status: 200,
  body: objects.map(object => `data: ${JSON.stringify(object)}\n\n`).join(''),
})

test('2,000 pieces of text arrive through a stream that is divided inside characters and line breaks', async () => {
  const { translate, events, faults, requests } = await openService()
  // Seven bytes do not line up with the characters: `ü` takes two bytes in UTF-8 and the cup four.
  // A reader that decoded each piece by itself would damage them.
  faults.plan(ROUTE, { pieceBytes: 7 })
  const texts = Array.from({ length: 2000 }, (_, index) => `Grüße 🍵\n„${index}“ `)
  await translate(texts)

  const translated = events.flatMap(event => (event.type === 'node' ? [event.translatedText] : []))
  expect(translated).toEqual(texts.map(text => `[sample] ${text}`))
  const percents = events.flatMap(event => (event.type === 'progress' ? [event.percent] : []))
  // A sorted copy equals the original only if the percentage never falls.
  expect(percents).toEqual(percents.toSorted((one, other) => one - other))
  expect([percents.at(0), percents.at(-1)]).toEqual([0, 100])
  expect(events.filter(({ type }) => type === 'done' || type === 'error')).toEqual([
    { reqId: 'run', type: 'done', failedCount: 0 },
  ])
  expect(events.at(-1)?.type).toBe('done')
  const body = requests.to(ROUTE)[0]?.json()
  // The helper passes an empty `emailContext`, which the service leaves out of the body instead of
  // sending it as an empty field.
  expect(Object.keys(Object(body))).toEqual(['nodes', 'target_language'])
})

const node = (index: number, status = 'success', fields = {}) => ({
  node_id: `n-${index}`,
  status,
  translated_text: 'x',
  ...fields,
})
/**
 * Pushed by `run.begin()` before the request, so it precedes even an HTTP error. The number of
 * batches is null until a frame names it.
 */
const START = '0% 0/4 0/null'

// Each row gives the answer and the events after `START`, for four texts. With 5 of 10 batches
// complete, 2 of 4 texts count as done. A text is counted once: the second frame for `n-0` adds no
// progress but takes back its failure, so only `n-1`, whose status is unknown, remains failed. An
// `error` status is not final while the stream goes on, as a later `complete` overrides it. Frames
// with broken JSON, null or an array are skipped, and two `data:` lines form one object.
test.each<[name: string, answer: Answer, events: readonly string[]]>([
  [
    'batches run ahead of the texts',
    frames({ status: 'translating', batches: 10, completed_batches: 5 }, { status: 'complete' }),
    ['50% 2/4 5/10', '100% 4/4 10/10', 'done 0'],
  ],
  [
    'a text that succeeds in the end has not failed',
    frames(node(0, 'error', { error: 'busy' }), node(0), node(1, 'unheard of'), { status: 'partial' }),
    [
      'n-0 error x busy',
      '25% 1/4 0/null',
      'n-0 success x',
      'n-1 error x',
      '50% 2/4 0/null',
      '100% 4/4 0/null',
      'done 1',
    ],
  ],
  ['the count of the server wins', frames({ status: 'partial', failed: 3 }), ['100% 4/4 0/null', 'done 3']],
  [
    'every text failed',
    frames({ status: 'error', failed: 4 }),
    ['Translation failed for all nodes failed:4'],
  ],
  [
    'a success after that',
    frames({ status: 'error' }, { status: 'complete' }),
    ['100% 4/4 0/null', 'done 0'],
  ],
  [
    'it ends too early',
    frames(node(0)),
    ['n-0 success x', '25% 1/4 0/null', 'Translation stream ended unexpectedly'],
  ],
  [
    'a last frame without its blank line, after some that say nothing',
    {
      status: 200,
      body: 'data: {"status"\n\ndata: null\n\ndata: []\n\nevent: x\n\ndata: {"status":\ndata: "complete"}',
    },
    ['100% 4/4 0/null', 'done 0'],
  ],
  ['an empty answer', { status: 200, body: '' }, ['Translation stream ended unexpectedly']],
  ['no answer', { status: 204 }, ['Empty response body']],
  ['an error page', { status: 502, body: '<html>' }, ['HTTP 502 Bad Gateway']],
  [
    'an error status over a good answer',
    { ...frames({ status: 'complete' }), status: 500 },
    ['HTTP 500 Internal Server Error'],
  ],
])('describes the outcome: %s', async (_, answer, expected) => {
  const { translate, faults } = await openService()
  faults.plan(ROUTE, { answer })
  expect(await translate(['a', 'b', 'c', 'd'])).toEqual([START, ...expected])
})

test('a lost connection ends the run with an error, and its id can be used again', async () => {
  const { translate, faults } = await openService()
  // The plan covers one request, so the second run below gets a whole answer. `terminated` is the
  // message of Node's `fetch` when a body breaks off.
  faults.plan(ROUTE, { cutAfterBytes: 90 })
  expect((await translate(['a'])).at(-1)).toBe('terminated')
  expect((await translate(['a'])).at(-1)).toBe('done 0')
})

test('after a cancel there are no more events, and the id starts a new run, which a sign-out stops', async () => {
  const { service, events, faults, start, nextNode } = await openService()
  // Neither body is ever ended, so a run can stop only by being cancelled. Each holds a second
  // node frame, which must not be reported after the cancel.
  const bodies = [new PassThrough(), new PassThrough()] as const
  for (const body of bodies) {
    body.write('data: {"node_id":"one","status":"success"}\n\ndata: {"node_id":"two","status":"success"}\n\n')
    faults.plan(ROUTE, { answer: { status: 200, body } })
  }
  // `finished` rejects when a stream is destroyed before its end. Both codes below therefore show
  // that cancelling closes the connection, and does not merely silence the events.
  const closed = bodies.map(body => finished(body).catch(error => error.code))
  start('run', ['a', 'b'])
  await nextNode()
  service.cancel('run')
  start('run', ['a', 'b'])
  // If this start were accepted, a third `0%` event with a total of 1 would appear in the list.
  start('run', ['ignored, because it runs already'])
  await nextNode()
  service.cancelAll()
  expect(await Promise.all(closed)).toEqual(['ERR_STREAM_PREMATURE_CLOSE', 'ERR_STREAM_PREMATURE_CLOSE'])
  // One of two texts gives 50%. The same three events twice mean that the second run counts from
  // zero and inherits nothing from the first.
  const untilCancel = ['0% 0/2 0/null', 'one success', '50% 1/2 0/null']
  expect(events.map(summarize)).toEqual([...untilCancel, ...untilCancel])
})
