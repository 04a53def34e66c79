/*
 * Runs AiDraftWriteService against a local backend and compares the events it pushes, both for a
 * plain text and for a proposal. `open` builds a service with its event list, and `run` plans the
 * server's behaviour for an endpoint, starts a turn and waits for its last event. Turns of one
 * `open` share that list, so `run` empties it first and must not overlap with another turn. The
 * division of frames is also tested without a server, by feeding bytes straight into a
 * ProposalTurn.
 */
import { PassThrough } from 'node:stream'
import { finished } from 'node:stream/promises'
import { expect, test } from 'vitest'
import type { Fault } from '#local-backend/http/faults.ts'
import { sessions } from '#local-backend/sessions.ts'
import { forceOffline } from '#main/foundation/offline-switch.ts'
import type { AiDraftWriteEvent, AiWriteRequest, ReplySuggestionRequest } from '#shared/types/ai-write.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { AiDraftWriteService } from './draft-write.ts'
import { ProposalTurn } from './proposal-turn.ts'

const TEXT = 'POST /api/gmail/draft'
const PROPOSAL = 'POST /api/gmail/draft/proposal'
const SUGGESTIONS = 'POST /api/vu-zodar/email/reply-suggestions'

const body: AiWriteRequest = {
  user_prompt: 'Thank them',
  user_selection_text: '',
  mode: 'reply',
  language: 'en-US',
  chat_history: [],
  supports_tool_status: true,
  client_capabilities: { operations: ['replace_body'] },
}

const open = async () => {
  const { store, origins, faults, requests } = await startBackend({ messagesPerMailbox: 0 })
  const sessionId = store.of(sessions).open()
  const events: AiDraftWriteEvent[] = []
  const service = new AiDraftWriteService(event => void events.push(event), {
    auth: { getSessionId: () => sessionId },
    environment: { getURL: path => origins.default + path },
  })
  return {
    service,
    events,
    faults,
    requests,
    /** Returns all events of one turn, without its id. */
    async run(variant: 'v2' | undefined, fault: Fault, request: unknown = body) {
      // The list is emptied in place, because the service's callback holds this same array. A new
      // array would never receive an event.
      events.length = 0
      const endpoint = variant ? PROPOSAL : TEXT
      const remove = faults.plan(endpoint, fault)
      // For a text the key `variant` is left out altogether instead of being set to undefined.
      service.start({ reqId: 'r', body: request as AiWriteRequest, ...(variant && { variant }) })
      // A `v2-error` does not end the wait: a failed proposal sends it first and `done` after it,
      // and both belong to the result.
      await waitFor('the end', () => events.some(({ type }) => type === 'done' || type === 'error'))
      // A turn that is refused before any request leaves its plan unused. Removing it keeps it
      // away from the next turn on the same endpoint.
      remove()
      return events.map(({ reqId: _, ...event }) => event)
    },
  }
}

test('a text arrives complete, wherever the network divides its characters', async () => {
  const { run, requests } = await open()
  // In UTF-8 the letters ü and ß take two bytes, the dash three and the emoji four, so pieces of
  // one byte cut through each of them. The line break at the end must also survive unchanged.
  const text = '<p>Grüße – 🙂</p>\r\n'
  const heard = await run(undefined, {
    answer: { status: 200, body: text },
    pieceBytes: 1,
    pieceDelayMs: 2,
  })
  const pieces = heard.flatMap(event => (event.type === 'chunk' ? event.data : []))
  // Several chunks prove that the text is passed on while it arrives, not collected until the end.
  expect(pieces.length).toBeGreaterThan(5)
  expect([pieces.join(''), heard.at(-1)]).toEqual([text, { type: 'done' }])
  const [request] = requests.to(TEXT)
  expect(request?.json()).toEqual(body)
  expect(request?.headers).toMatchObject({
    accept: 'text/html',
    cookie: expect.stringMatching(/session_id=./),
  })
})

// A text must equal the whole message, while a pattern fits a message whose rest may vary. The
// optional last column replaces the request body.
test.each<[name: string, fault: Fault, message: string | RegExp, request?: object]>([
  ['a failing server', { answer: { status: 500 } }, 'HTTP 500 Internal Server Error'],
  ['a refused session', { answer: { status: 401 } }, 'HTTP 401 Unauthorized'],
  ['an answer without a body', { answer: { status: 204 } }, 'Empty response body'],
  ['a lost connection', { drop: 'before-effect' }, /^Network error: POST /],
  [
    'a connection cut in the text',
    { answer: { status: 200, body: 'x'.repeat(9) }, cutAfterBytes: 5 },
    'terminated',
  ],
  ['an incomplete request', {}, 'A request needs user_prompt and chat_history', { user_prompt: 'x' }],
])(
  '%s ends a turn with its reason, and a proposal falls back to a text',
  async (_, fault, reason, request) => {
    const { run } = await open()
    const message = typeof reason === 'string' ? reason : expect.stringMatching(reason)
    // The cut connection can deliver some of its five bytes before it fails, and how they are
    // grouped into chunks does not matter here.
    const withoutChunks = async (variant?: 'v2') =>
      (await run(variant, fault, request)).filter(({ type }) => type !== 'chunk')
    expect(await withoutChunks()).toEqual([{ type: 'error', message }])
    // The same fault gives the same message, but as the pair of events that `ProposalTurn.fail`
    // pushes: the reason with a fallback, then `done`.
    expect(await withoutChunks('v2')).toEqual([
      { type: 'v2-error', message, fallback: 'v1' },
      { type: 'done' },
    ])
  },
)

// Both answers have status 200, so only their content can show that they do not come from the
// assistant.
test.each([
  ['a gateway', '<!DOCTYPE html>\n<title>One moment</title>', 'The server has answered a page'],
  ['an ended session', '{"status":"not_logged_in"}', 'The session has ended'],
])('the answer of %s instead of the assistant is never taken for a text', async (_, answer, message) => {
  const { run } = await open()
  const heard = await run(undefined, { answer: { status: 200, body: answer } })
  expect(heard.at(-1)).toEqual({ type: 'error', message })
})

/**
 * A cut at 0 gives an empty first piece, which the reader has to accept as well.
 */
async function* cutInTwo(bytes: Uint8Array, cut: number) {
  yield bytes.subarray(0, cut)
  yield bytes.subarray(cut)
}

test('each frame of a proposal becomes its event, wherever the network divides it', async () => {
  const { run } = await open()
  const operation = { type: 'replace_body', target_id: 'body', html: '<p>Grüße 🙂</p>' }
  const sent = { base_revision: 'r1', contract_version: 'v', request_id: 'q', summary: 's' }
  const mutation = { ...sent, operations: [operation] }
  // This is a valid proposal, but `set_subject` is not among the previewed types. It therefore
  // gives no event as a preview and an event as a mutation.
  const subject = { ...sent, operations: [operation, { type: 'set_subject', subject: 'x' }] }
  const frame = (name: string, data: unknown) => `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`
  const malformed = { code: 'malformed_proposal', detail: 'base_revision missing' }
  // A case without an event must produce none. In the second case the later event name wins, and
  // data that is not JSON leaves the stage empty. The divided mutation is broken after its first
  // comma, where JSON allows the line break that joins two data lines.
  const cases: [frames: string, event?: object][] = [
    [
      frame('status', { stage: 'reading', tools: ['search', 7] }),
      { type: 'v2-status', stage: 'reading', tools: ['search'] },
    ],
    ['event: error\r\n: note\r\nevent:status\r\ndata:  no JSON\r\n\r\n', { type: 'v2-status', stage: '' }],
    ['data: {"stage":"nameless"}\n\n'],
    [frame('preview', mutation), { type: 'v2-preview', mutation }],
    [frame('preview', subject)],
    [frame('preview', { reset: true }), { type: 'v2-preview', mutation: null }],
    [frame('mutation', {}), { type: 'v2-rejected', rejections: [malformed], fallback: 'v1' }],
    [
      `event: mutation\ndata: ${JSON.stringify(subject).replace(',', ',\ndata: ')}\n\n`,
      { type: 'v2-mutation', mutation: subject },
    ],
    [
      frame('rejected', { rejections: [{ detail: 'd' }], fallback: null }),
      { type: 'v2-rejected', rejections: [{ code: 'malformed_proposal', detail: 'd' }], fallback: 'v1' },
    ],
    [frame('error', { message: 'busy', fallback: '' }), { type: 'v2-error', message: 'busy', fallback: '' }],
    [frame('error', null), { type: 'v2-error', message: 'ai_write_v2_failed', fallback: 'v1' }],
    [frame('news', {})],
    ['event: done\n\n', { type: 'done' }],
  ]
  // All frames form a single stream, so one that left something behind in the reader would spoil
  // the next.
  const stream = cases.map(([frames]) => frames).join('')
  const expected = cases.flatMap(([, event]) => event ?? [])
  expect(await run('v2', { answer: { status: 200, body: stream } })).toEqual(expected)
  const bytes = Buffer.from(stream)
  for (const cut of bytes.keys()) {
    const heard: AiDraftWriteEvent[] = []
    // Every cut needs a new turn, because the reader keeps unfinished input between pieces.
    const turn = new ProposalTurn('r', event => void heard.push(event))
    for await (const sentFrame of turn.read(cutInTwo(bytes, cut))) turn.take(sentFrame)
    expect(heard, `cut at ${cut}`).toEqual(expected.map(event => ({ reqId: 'r', ...event })))
  }

  // The last frame lacks the blank line that completes it, so `done` is never read. The turn ends
  // as incomplete although a valid proposal came before.
  const unfinished = { answer: { status: 200, body: `${frame('mutation', mutation)}event: done\n` } }
  expect(await run('v2', unfinished)).toEqual([
    { type: 'v2-mutation', mutation },
    { type: 'v2-error', message: 'stream_incomplete', fallback: 'v1' },
    { type: 'done' },
  ])
})

test('a proposal is requested only by a window that can apply one', async () => {
  const { run, requests } = await open()
  const refusal = { type: 'v2-error', message: 'client_capabilities_required', fallback: 'v1' }
  expect(await run('v2', {}, { ...body, client_capabilities: { operations: [] } })).toEqual([
    refusal,
    { type: 'done' },
  ])
  // The refusal happens before a stream is started, so the server sees no request.
  expect(requests.to(PROPOSAL)).toEqual([])
})

test('a silent server is awaited until the user stops it, and then there are no more events', async () => {
  const { service, events, faults } = await open()
  // The keys also serve as request ids, which is why `cancel` is called with 'stop'.
  const endings = { stop: () => service.cancel('stop'), 'sign-out': () => service.cancelAll() }
  for (const [reqId, end] of Object.entries(endings)) {
    // This stream is written to but never ended, so the answer stays open until the client closes
    // the connection.
    const answer = new PassThrough()
    answer.write('<p>Dear')
    // The error code is caught at once, so that the early close becomes a value that can be
    // awaited after the cancellation.
    const closed = finished(answer).catch(error => error.code)
    faults.plan(TEXT, { answer: { status: 200, body: answer } })
    service.start({ reqId, body })
    await waitFor('the first words', () => events.some(event => event.reqId === reqId))
    // A second start with an id that is still running must add no event.
    service.start({ reqId, body })
    end()
    expect(await closed).toBe('ERR_STREAM_PREMATURE_CLOSE')
  }
  // One chunk for each id: neither way of stopping adds `done` or `error`.
  expect(events.map(({ type }) => type)).toEqual(['chunk', 'chunk'])
})

test('suggestions are read from every form that the server uses, and a refusal contains none', async () => {
  const { service, faults } = await open()
  const request = { email: { platform: '' }, metadata: { mode: 'reply' } } as ReplySuggestionRequest
  const fetchFrom = (status: number, suggestions: unknown) => {
    const headers = { 'content-type': 'application/json' }
    faults.plan(SUGGESTIONS, { answer: { status, headers, body: JSON.stringify({ suggestions }) } })
    return service.fetchReplySuggestions(request)
  }
  // The blank text is dropped after trimming, the title is trimmed to 'Yes', and 7 and null have
  // no title to read.
  expect(await fetchFrom(200, [' ', { title: ' Yes ' }, 7, null, 'No'])).toEqual({
    suggestions: ['Yes', 'No'],
  })
  // JSON leaves out an undefined field, so this body is `{}`.
  expect(await fetchFrom(500, undefined)).toEqual({ suggestions: [] })
  forceOffline(true)
  afterUse(() => forceOffline(false))
  await expect(service.fetchReplySuggestions(request)).rejects.toMatchObject({ code: 'EOFFLINE' })
})
