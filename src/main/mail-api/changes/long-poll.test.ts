/*
 * Runs the long poll against a local backend, from the query it sends to the result or error the
 * caller gets. Most tests plan an answer for the poll route with backend.faults, call longPoll and
 * compare the outcome; the first lets the sample mailboxes produce real events instead. The
 * deadline test builds its own longPolls with short limits, since the default ones would take many
 * seconds. The last two tests look at sockets as well, because a request that ends must also give
 * up or reuse its connection.
 */
import { PassThrough } from 'node:stream'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { type Answer, json } from '#local-backend/answers.ts'
import { deviceConfigService } from '#main/foundation/device-identity.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { watchSockets } from '#tests/support/watch-sockets.ts'
import { createTransport } from '../transport/transport.ts'
import { longPolls } from './long-poll.ts'

const POLL = 'GET /api/vu-zodar/poll/mail'

/** Includes both ends of each connection, since the server runs here too. */
const openSockets = (): number =>
  process.getActiveResourcesInfo().filter(name => name === 'TCPSocketWrap').length

test.each(['gmail', 'outlook'] as const)('new mail at %s ends a held request at once', async provider => {
  const { api, mail, backend } = await openMailApi()
  const mailbox = mail.of(provider)
  const { accountId } = mailbox
  const { syncToken } = await api.listEmails({ accountId, folderId: 'inbox', limit: 1 })
  // Starts at the current position, so that mail already in the stream cannot answer the request.
  const lastStreamId = `${mail.position}-0`
  const held = api.longPoll({ lastStreamId })
  // Delivering before the request has arrived would test an ordinary answer, not a held one.
  await backend.requests.waitFor(POLL)
  // The expected list below has exactly one event, and toMatchObject compares list lengths, so
  // this delivery must not show up in the result.
  mail.of('imap').deliver()

  const start = performance.now()
  const { id, threadId } = mailbox.deliver()
  const result = await held
  // Without news the request is held for 25 s.
  expect(performance.now() - start).toBeLessThan(15_000)
  expect(result).toMatchObject({
    kind: 'events',
    events: [{ provider: provider, account: accountId, messageId: id, threadId, changeType: 'added' }],
  })
  // The same message must also be found by the account's own sync, starting from the token taken
  // before the delivery.
  const { added } = await api.fetchChanges({ accountId, historyId: syncToken ?? '' })
  expect(added.map(email => email.id)).toEqual([id])

  // Only "events" and "heartbeat" results have a cursor, so the union is narrowed before reading
  // it.
  const nextStreamId = 'nextStreamId' in result ? result.nextStreamId : null
  const quiet = await api.longPoll({ lastStreamId: nextStreamId, blockMs: 0 })
  expect(quiet).toMatchObject({ kind: 'heartbeat', nextStreamId })
  mail.disconnect(accountId)
  // Mail for a disconnected account must not produce an event, so the next poll is quiet again.
  mailbox.deliver()
  expect(await api.longPoll({ lastStreamId: nextStreamId, blockMs: 0 })).toMatchObject({ kind: 'heartbeat' })
  mail.expireCursors()
  // Uses the position from the start of the test, which was valid until the cursors expired.
  expect(await api.longPoll({ lastStreamId })).toEqual({ kind: 'reset', reason: 'cursor_expired' })
})

test('the request names its position, and the device only if notifications are wanted', async () => {
  const { api, backend } = await openMailApi()
  // A fixed device id makes the query below predictable.
  const deviceId = vi.spyOn(deviceConfigService, 'getDeviceId').mockReturnValue('linux-1')
  // An empty notificationCursor still asks for notifications, since only undefined leaves them
  // out. An empty lastStreamId is sent as 0-0.
  const first = await api.longPoll({ notificationCursor: '', lastStreamId: '', limit: 5 })
  deviceId.mockRestore()
  expect(first).toMatchObject({ notifications: { reset: true, settings: { default_mode: 'all' } } })
  backend.faults.plan(POLL, { answer: json({}) })
  // The 60 seconds go into the query unchanged; only the local deadline is limited to a hold of 30
  // seconds.
  expect(await api.longPoll({ lastStreamId: '7-0', blockMs: 60_000 })).toEqual({
    kind: 'heartbeat',
    nextStreamId: null,
  })
  expect(backend.requests.to(POLL).map(({ query }) => `${query}`)).toEqual([
    'cursor=0-0&timeout_ms=25000&notification_cursor=&notification_device_id=linux-1&limit=5',
    'cursor=7-0&timeout_ms=60000',
  ])
})

/**
 * An event with awkward fields: the numeric stream_id is read as the text "17", the numeric
 * account counts as empty, and the empty folder_id gives way to folderId.
 */
const event = { stream_id: 17, account: 5, thread_id: '', change_type: null, folder_id: '', folderId: 'f' }
const read = { streamId: '17', provider: '', account: '', threadId: '', changeType: 'unknown', folderId: 'f' }

test('recognises every kind of answer', async () => {
  const { api, backend } = await openMailApi()
  // Each row names only the fields that matter to it, as toMatchObject ignores the others.
  const results: readonly [Answer, object][] = [
    [json({ events: [event, null] }), { kind: 'events', events: [read], nextStreamId: '17' }],
    [
      json({ changes: [{ streamId: 'a' }], nextStreamId: 'b' }),
      { events: [{ streamId: 'a' }], nextStreamId: 'b' },
    ],
    [
      json({ events: [{ stream_id: '', streamId: 'a' }] }),
      { kind: 'events', events: [], nextStreamId: null },
    ],
    [
      json({ events: [event], notifications: { version: 1 } }),
      { events: [read], nextStreamId: '17', notifications: undefined },
    ],
    [json({ error: 'cursor_expired' }, 410), { kind: 'reset', reason: 'cursor_expired' }],
    [json({ status: 'stream_reset' }), { kind: 'reset', reason: 'stream_reset' }],
    [json({}, 404), { kind: 'disabled', httpStatus: 404 }],
    [
      { status: 501, body: '<h1>No</h1>' },
      { kind: 'disabled', httpStatus: 501 },
    ],
  ]
  for (const [answer, result] of results) {
    backend.faults.plan(POLL, { answer })
    // The planned answer is passed as the message, so a failure shows which row it belongs to.
    expect(await api.longPoll(), JSON.stringify(answer)).toMatchObject(result)
  }
  const failures: readonly [Answer, object][] = [
    [
      { status: 503, body: 'Later' },
      { code: 'http_5xx', httpStatus: 503, message: 'longPoll HTTP 503' },
    ],
    // A page of the gateway: the stream may be back in a moment.
    [{ status: 404, body: '<h1>No</h1>' }, { code: 'http_5xx' }],
    [json({ error: 'slow_down', message: 'Later' }, 429), { code: 'slow_down', httpStatus: 429 }],
    [json({}, 401), { code: undefined, httpStatus: 401, status: -1 }],
    [json({ status: 4, error: 'odd' }), { code: 'odd', status: 4, httpStatus: undefined }],
    [{ status: 200, body: '<h1>Sign in</h1>' }, { code: 'parse_error' }],
    [json([]), { code: 'parse_error' }],
  ]
  for (const [answer, error] of failures) {
    backend.faults.plan(POLL, { answer })
    await expect(api.longPoll(), JSON.stringify(answer)).rejects.toMatchObject(error)
  }
})

test('only silence ends a request whose answer has begun', async () => {
  const { backend, ...access } = await openMailApi()
  const withLimit = (silenceMs: number) =>
    longPolls({ transport: createTransport(access) }, { graceMs: 0, silenceMs }).longPoll
  // The two bytes of "é" travel as separate pieces, so the text comes out right only if decoding
  // carries over from one piece to the next.
  const pieces = ['{"events": [{"stream_id": "', ...Buffer.from('é'), '"', '}', ']', '}']
  const slowly = async function* () {
    for (const piece of pieces) {
      yield typeof piece === 'number' ? Uint8Array.of(piece) : piece
      await pause(400)
    }
  }
  backend.faults.plan(POLL, { answer: { status: 200, body: slowly() } })
  // Seven pieces with a pause of 400 ms after each take about 2.8 s, longer than the limit of 2000
  // ms, but no single gap reaches it.
  expect(await withLimit(2000)()).toMatchObject({ events: [{ streamId: 'é' }] })

  const longPoll = withLimit(300)
  const timeout = { errorCode: 'ConnectionTimeout', code: 'ETIMEDOUT', message: 'Mail long-poll timed out' }
  const url = `${backend.origins.default}/api/vu-zodar/poll/mail`
  // A refusal that stalls must time out like a good answer, because its body is read to the end
  // too.
  for (const status of [200, 404]) {
    backend.faults.plan(POLL, { answer: json({}, status), silentAfterBytes: 1 })
    await expect(longPoll()).rejects.toMatchObject({ ...timeout, timeout: 300, method: 'GET', url })
  }
  backend.faults.plan(POLL, { delayMs: 5000 })
  // A blockMs of 0 is raised to the minimum hold of 1000 ms, and the grace is 0 here, hence a
  // timeout of 1000.
  await expect(longPoll({ blockMs: 0 })).rejects.toMatchObject({ ...timeout, timeout: 1000 })
})

test('an aborted request ends at once, and frees its connection', async () => {
  const { api, backend } = await openMailApi()
  const { listOpenPorts } = watchSockets()
  const abort = new AbortController()
  const { signal } = abort
  // This body is never ended, so an answer that has begun stays open until the abort.
  const body = new PassThrough()
  body.write('{')
  backend.faults.plan(POLL, { answer: { status: 200, body } })
  const outcomes = [api.longPoll({ signal }), api.longPoll({ signal })]
  await backend.requests.waitFor(POLL, 2)
  abort.abort()
  const aborted = { name: 'AbortError', message: 'Request aborted by caller' }
  for (const outcome of outcomes) await expect(outcome).rejects.toMatchObject(aborted)
  // The signal has already fired, so this call fails before it sends anything. That is why the
  // count at the end stays at two.
  await expect(api.longPoll({ signal })).rejects.toMatchObject(aborted)
  await waitFor('both connections to end', () => body.destroyed && !listOpenPorts().includes(backend.port))
  expect(backend.requests.to(POLL)).toHaveLength(2)
})

test('refused requests leave their connection to the next one', async () => {
  const { api, backend } = await openMailApi()
  const before = openSockets()
  for (const status of [200, 404, 429, 500]) {
    // The body is large enough to matter if left unread. Each status takes another way through the
    // reader: a page, a missing stream, an error with a JSON body and a server error.
    backend.faults.plan(POLL, { answer: json({ message: 'x'.repeat(100_000) }, status) }, 25)
    // The requests run one after another, so a connection that was read to its end is free for the
    // next.
    for (let count = 0; count < 25; count++) await api.longPoll().catch(() => undefined)
  }
  // After 100 requests, one abandoned connection for each would far exceed this limit, even though
  // both ends are counted.
  expect(openSockets() - before).toBeLessThan(10)
})
