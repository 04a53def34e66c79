/*
 * Runs QevSession against a local backend with a scripted agent, through a relay that can cut,
 * freeze or delay the line. openProject builds this chain and returns a function that starts a
 * further session on the same project and collects its frames and states. The tests break the line
 * at a chosen moment, then compare what the owner was told with what the agent received. One test
 * uses a bare WebSocket server instead, which lets it fix the exact order of the frames.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { beforeEach, expect, test, vi } from 'vitest'
import { WebSocketServer } from 'ws'
import type { ClientFrame } from '#local-backend/agent/client-frames.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { sessions } from '#local-backend/sessions.ts'
import { setTracker } from '#main/foundation/tracking/facade.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { foldAnswers, type RawAgentSocket } from '#tests/support/agent/raw-agent-socket.ts'
import { captureLog } from '#tests/support/captured-log.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { openRelay } from '#tests/support/relay.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { watchSockets } from '#tests/support/watch-sockets.ts'
import type { ConnectionTimings } from './connection.ts'
import type { QevFrame } from './frame.ts'
import { QevSession } from './session.ts'

type TranscriptEvents = RawAgentSocket['events']

/**
 * Refilled for each test with pairs of event name and reason. Events with other names are left
 * out, so a test can compare the whole list.
 */
let attachEvents: unknown[]

beforeEach(() => {
  attachEvents = []
  setTracker({
    track: (name, properties) => {
      if (name.startsWith('agent_attach')) attachEvents.push([name, properties?.reason])
    },
  })
  afterUse(() => setTracker(undefined))
})

/**
 * One backoff step is enough for a whole outage, because ReconnectLadder falls back to the last
 * entry: attempt 1 reads index 0 and attempt 10 finds nothing at index 9, yet both get 5 ms.
 */
const QUICK = { retryMinimumMs: 1, retryFallbackMs: 1, reconnectBackoffMs: [5] }

/** Opens a project of the scripted agent, with a connection that can be cut. */
const openProject = async () => {
  const backend = await startBackend({ messagesPerMailbox: 0 })
  const relay = await openRelay(backend)
  const agent = backend.store.of(scriptedAgent)
  const { id: projectId } = agent.projects.create({ type: 'vedovud_agent', name: 'Test', sessionState: {} })
  // Holds the frames that reached the agent, not those that a session tried to send. It is shared
  // by all sessions of the project, so counts in a test add up across them.
  const sent: ClientFrame[] = []
  agent.conduct.onFrame = frame => void sent.push(frame)
  agent.conduct.retryAfterMs = 1
  const sessionId = backend.store.of(sessions).open()

  // Each call makes an independent session with its own frames and states, as if another window or
  // device had opened the project. Nothing connects until attach is called.
  const open = (timings: Partial<ConnectionTimings> = {}, getSessionId = (): string | null => sessionId) => {
    const frames: QevFrame[] = []
    const states: string[] = []
    const session = new QevSession({
      auth: { getSessionId },
      environment: { httpDomain: relay.origin },
      clientId: 'client',
      onFrame: frame => void frames.push(frame),
      onState: state => void states.push(state),
      timings: { ...QUICK, ...timings },
    })
    afterUse(() => session.close())
    // Computed anew on each call, because frames keeps growing while a test waits.
    const events = () =>
      frames.flatMap(frame =>
        frame.type === 'message' ? [frame.payload] : [],
      ) as unknown as TranscriptEvents
    return {
      session,
      frames,
      states,
      attach: () => session.connectAndAttach({ projectId, intent: 'user_action' }),
      answers: () => foldAnswers([{ events: events() }]),
      /** Returns the id of the question that the agent waits for. */
      awaitedId: () =>
        waitFor('a question', () => {
          // Finds the first tool call of the conversation, so it suits a test with one question or
          // permission request. Until the call arrives the result is undefined and the wait goes
          // on.
          const call = events().find(event => event.tool_call)?.tool_call
          return call && (JSON.parse(call.function.arguments).request_id as string)
        }),
      // Finds the first end since the session was opened. For a later turn a test has to match the
      // askId itself, or this returns the earlier end at once.
      ended: () => waitFor('the end', () => frames.find(frame => frame.type === 'qev.ask.ended')),
      // Counts from the start of the session, not from the call. A second outage therefore needs
      // times = 2, as the first 'recovering' is still in the list.
      reached: (state: string, times = 1) =>
        waitFor(`the state ${state}`, () => states.filter(one => one === state).length >= times),
    }
  }
  const sentOf = <Type extends ClientFrame['type']>(type: Type) =>
    sent.filter((frame): frame is Extract<ClientFrame, { type: Type }> => frame.type === type)
  // The answers as the agent stored them, to compare with those put together from the frames that
  // the session passed on.
  const keptAnswers = () =>
    agent.projects
      .messagesOf(projectId)
      .flatMap(({ role, content }) => (role === 'assistant' ? [content] : []))
  return { relay, agent, projectId, sessionId, open, sentOf, keptAnswers }
}

test('an answer continues where the connection was lost', async () => {
  const { open, sentOf, keptAnswers } = await openProject()
  const conversation = open()
  await conversation.attach()
  conversation.session.ask({ prompt: 'lost connection' })
  await conversation.ended()
  expect(conversation.answers()).toEqual(keptAnswers())
  // The pattern has no end anchor, since more states follow when the turn ends. No 'asking' comes
  // after the reconnect, because the prompt was already confirmed and is not waiting.
  expect(conversation.states.join(' ')).toMatch(
    /^connecting attached ready asking recovering connecting attached ready/,
  )

  const [first, second] = sentOf('sys.attach').map(({ payload }) => payload)
  // A new session has no cursor until a sys.cursor frame brings one. The reconnect then sends the
  // latest cursor with the same tab_id, so the sandbox can go on from there.
  expect(first).not.toHaveProperty('resume_cursor')
  expect(second).toMatchObject({ tab_id: first?.tab_id, intent: 'passive_resume' })
  expect(Number(second?.resume_cursor)).toBeGreaterThan(0)
})

test('a turn ends when its connection cannot be restored', async () => {
  const { open, relay, agent } = await openProject()
  const conversation = open()
  await conversation.attach()
  agent.conduct.isLifelike = true
  const askId = conversation.session.ask({ prompt: 'slow' })
  relay.takeDown()
  await conversation.reached('error')
  expect(await conversation.ended()).toMatchObject({ askId, reason: 'reconnect_exhausted' })
  // One connection for the attach and ten for the attempts that MAX_RECONNECT_ATTEMPTS allows.
  expect(relay.connections).toBe(11)
  // The session reports 'error' once and does not close by itself. Closing is left to the owner.
  expect(conversation.states.filter(state => state === 'error' || state === 'closed')).toEqual(['error'])
})

test('a connection on which nothing arrives is closed, and a slow one is not', async () => {
  const { open, relay, agent } = await openProject()
  const longestSilenceMs = 1000
  const conversation = open({ longestSilenceMs })
  await conversation.attach()
  const frozenAt = performance.now()
  const thaw = relay.freeze()
  await conversation.reached('recovering')
  // The lower bound shows that one silent period of 1000 ms is not enough to give up the line:
  // more than 1500 ms must pass.
  expect(performance.now() - frozenAt).toBeGreaterThan(1.5 * longestSilenceMs)
  thaw()
  await conversation.reached('ready', 3)

  // This frame alone takes longer than both waits.
  agent.scenes.push({ name: 'large', play: async ({ setField }) => setField('map', 'x'.repeat(3_000_000)) })
  relay.delayMs = 60
  const askedAt = performance.now()
  conversation.session.ask({ prompt: 'large' })
  await conversation.ended()
  // Proves that the frame really was slow, taking over 2000 ms. Without this check the next one
  // could pass merely because the frame came quickly.
  expect(performance.now() - askedAt).toBeGreaterThan(2 * longestSilenceMs)
  // The single 'recovering' is the one from the freeze, so the slow frame did not cost the
  // connection.
  expect(conversation.states.filter(state => state === 'recovering')).toHaveLength(1)
})

test('an answer or a stop during a reconnect reaches the agent once', async () => {
  const { open, relay, agent, sentOf } = await openProject()
  const conversation = open()
  const { session } = conversation
  await conversation.attach()
  session.ask({ prompt: 'question' })
  const questionId = await conversation.awaitedId()
  let bringBack = relay.interrupt()
  await conversation.reached('recovering')
  // The answer is kept until it is confirmed and goes out after the reconnect. An injection is not
  // kept: inject returns false while the connection is not ready, and the caller has to try again.
  session.answerQuestion(questionId, [['Short']])
  expect(session.inject({ injectId: 'i', prompt: 'Also' })).toBe(false)
  bringBack()
  await conversation.ended()
  expect(conversation.answers().at(-1)).toContain('You answered: Short.')
  expect(sentOf('qev.answer_question')).toHaveLength(1)

  agent.conduct.isLifelike = true
  const askId = session.ask({ prompt: 'slow' })
  await waitFor('the ask', () => sentOf('qev.ask').length === 2)
  bringBack = relay.interrupt()
  // Waiting for 'recovering' would return at once here, because the first outage has already put
  // it in the list.
  await waitFor('the cut', () => conversation.states.at(-1) !== 'asking')
  // Both calls file the stop under the same subject, made from the askId, so the agent must see
  // one qev.abort and not two.
  session.abort()
  session.abort()
  bringBack()
  // The first turn has ended too, so the end is matched by askId.
  await waitFor('the end', () =>
    conversation.frames.some(frame => frame.type === 'qev.ask.ended' && frame.askId === askId),
  )
  expect(sentOf('qev.abort').map(({ payload }) => payload.ask_id)).toEqual([askId])
})

test('an answer or a stop on a dead connection reaches the agent after the reconnect', async () => {
  const { open, relay, agent, sentOf } = await openProject()
  const answering = open({ longestSilenceMs: 1000 })
  await answering.attach()
  answering.session.ask({ prompt: 'question' })
  const questionId = await answering.awaitedId()
  let thaw = relay.freeze()
  // The session still takes the connection for a working one here. Only the silence limit reveals
  // that it is dead, and the answer must outlive it.
  answering.session.answerQuestion(questionId, [['Short']])
  await answering.reached('recovering')
  // Everything that was being sent is lost with the connection.
  relay.cut()
  thaw()
  await answering.ended()
  expect(answering.answers().at(-1)).toContain('You answered: Short.')
  // Left open, this session could connect again during the next freeze and raise
  // relay.connections, which is used below to recognise the other session's new connection.
  answering.session.close()

  agent.conduct.isLifelike = true
  const stopping = open({ longestStopMs: 100 })
  await stopping.attach()
  stopping.session.ask({ prompt: 'slow' })
  // The count is 2 because the frames of the first session's prompt are in the same list.
  await waitFor('the ask', () => sentOf('qev.ask').length === 2)
  thaw = relay.freeze()
  // Copies the number before the stop. If the stop is not confirmed in time, abortAndClose renews
  // the connection, and the count rises above this value.
  const { connections } = relay
  const closed = stopping.session.abortAndClose('cancel')
  await waitFor('another connection', () => relay.connections > connections)
  relay.cut()
  thaw()
  await closed
  await waitFor('the stop', () => sentOf('qev.abort').length === 1)
  // The second session must not bring the first one's answer along again.
  expect(sentOf('qev.answer_question')).toHaveLength(1)
})

test('a prompt on a dead connection reaches the agent later, and one that had arrived is not repeated', async () => {
  const { open, relay, agent, sentOf } = await openProject()
  const conversation = open({ longestSilenceMs: 1000 })
  const { session } = conversation
  await conversation.attach()
  const thaw = relay.freeze()
  const askId = session.ask({ prompt: 'hello' })
  await conversation.reached('recovering')
  relay.cut()
  thaw()
  expect(await conversation.ended()).toMatchObject({ askId, reason: 'completed' })
  // The first copy was lost on the frozen line, so the one that the agent received is the repeat
  // sent after the reconnect.
  expect(sentOf('qev.ask')).toHaveLength(1)

  // The agent receives this prompt, but the session gets no confirmation before the cut and still
  // holds it as unconfirmed. Messages replayed after the reconnect confirm it, which keeps it from
  // being sent again.
  agent.conduct.isSilent = true
  const secondId = session.ask({ prompt: 'hello' })
  await waitFor('the ask', () => sentOf('qev.ask').length === 2)
  relay.cut()
  agent.conduct.isSilent = false
  await waitFor('the end', () =>
    conversation.frames.some(frame => frame.type === 'qev.ask.ended' && frame.askId === secondId),
  )
  await conversation.reached('ready', 6)
  // Serves as a marker. Frames on one connection arrive in order, so a prompt repeated at the
  // reconnect would be in the list before this injection. inject sends only when the session is
  // ready, hence the wait above.
  session.inject({ injectId: 'i', prompt: 'Also' })
  await waitFor('what came after it', () => sentOf('qev.inject').length === 1)
  expect(sentOf('qev.ask')).toHaveLength(2)
})

test('a turn that was lost with its sandbox ends, and one that only lost its connection goes on', async () => {
  const { open, relay, agent, projectId } = await openProject()
  agent.scenes.push({ name: 'held', play: ({ waitForAddition }) => waitForAddition(60_000) })
  const { attach, session, frames, reached } = open({ longestDoubtMs: 1 })
  // Acknowledgements of injections are also of type qev.ack, and are told apart by their injectId.
  const begun = () =>
    frames.flatMap(frame => (frame.type === 'qev.ack' && frame.injectId === undefined ? [frame.askId] : []))
  const endings = () => frames.flatMap(frame => (frame.type === 'qev.ask.ended' ? [frame.reason] : []))
  await attach()
  // The first round only cuts the line, the second takes the sandbox away. cut is bound because it
  // is called later without its object.
  for (const [index, loseLine] of [relay.cut.bind(relay), () => agent.loseSandbox(projectId)].entries()) {
    const askId = session.ask({ prompt: 'held' })
    // The turn must have begun before the line is lost. Otherwise the prompt would still be
    // waiting and would simply be sent again, and no running turn would be tested.
    await waitFor('its begin', () => begun().includes(askId))
    loseLine()
    await reached('recovering', index + 1)
    // inject returns false until the session is ready again, so this repeats it until one gets
    // through. That addition lets the held scene finish, which gives 'completed'.
    if (index === 0) await waitFor('the line', () => session.inject({ injectId: 'i', prompt: 'More' }))
    await waitFor('the end', () => endings().length > index)
  }
  // In the second round the new sandbox never mentions the turn. When longestDoubtMs has passed,
  // the session itself reports the end as 'sandbox_failed'.
  expect(endings()).toEqual(['completed', 'sandbox_failed'])
})

test('a turn of which only the end arrives after a reconnect is not reported as lost later', async () => {
  const sandbox = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  afterUse(() => sandbox.close())
  afterUse(() => vi.useRealTimers())
  await once(sandbox, 'listening')
  let askId: string | undefined
  sandbox.on('connection', socket => {
    const say = (type: string, payload = {}) => socket.send(JSON.stringify({ type, payload }))
    socket.on('message', data => {
      const { type, payload } = JSON.parse(String(data))
      if (type === 'sys.attach') {
        // On the second attach the timers are replaced before sys.ready goes out, so the timer
        // that the session starts on that frame is a fake one. Timers started earlier are real and
        // must still be cancellable, which shouldClearNativeTimers allows.
        if (askId) vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldClearNativeTimers: true })
        say('sys.ready')
        // The end is the only frame about the turn on this connection. It has to stop the timer
        // that waits for a sign of the turn, as no message does so first.
        if (askId) say('qev.ask.ended', { ask_id: askId })
      }
      if (type !== 'qev.ask') return
      askId = payload.ask_id
      // The acknowledgement confirms the prompt before the socket closes, so the session does not
      // send it again after the reconnect.
      say('qev.ack', { ask_id: askId })
      socket.close()
    })
  })
  const frames: QevFrame[] = []
  const ended = Promise.withResolvers<void>()
  const session = new QevSession({
    auth: { getSessionId: () => 'anna' },
    environment: { httpDomain: `http://127.0.0.1:${(sandbox.address() as AddressInfo).port}` },
    clientId: 'client',
    onFrame: frame => {
      frames.push(frame)
      if (frame.type === 'qev.ask.ended') ended.resolve()
    },
    timings: QUICK,
  })
  afterUse(() => session.close())
  await session.connectAndAttach({ projectId: 'p' })
  session.ask({ prompt: 'hello' })
  await ended.promise
  // Moves the clock on by an hour. A timer left over from sys.ready would fire now and report
  // 'turn lost' as a sys.error.
  vi.advanceTimersByTime(3_600_000)
  expect(frames.filter(({ type }) => type === 'sys.error')).toEqual([])
})

test('a prompt on a dead connection is not mistaken for a turn that another device has started', async () => {
  const { open, relay, agent } = await openProject()
  const [here, elsewhere] = [open(), open()]
  await Promise.all([here.attach(), elsewhere.attach()])
  agent.scenes.push({ name: 'held', play: ({ waitForAddition }) => waitForAddition(10_000) })
  elsewhere.session.ask({ prompt: 'held' })
  // This session sees the acknowledgement of a turn that it did not start.
  await waitFor('its begin', () => here.frames.some(({ type }) => type === 'qev.ack'))
  relay.cut()
  const askId = here.session.ask({ prompt: 'hello' })
  // After the reconnect the sandbox first confirms the running turn, with the other askId. Taken
  // for the receipt of the waiting prompt, it would replace this askId, and the refusal that
  // follows would not be linked to the user's prompt.
  const refusal = { type: 'qev.ack', accepted: false, askId }
  await expect.poll(() => here.frames).toContainEqual(expect.objectContaining(refusal))
})

test('a prompt that crosses the end of the previous turn does not end with it', async () => {
  const { open, relay, agent } = await openProject()
  const { session, ...conversation } = open()
  await conversation.attach()
  const isOver = Promise.withResolvers<void>()
  agent.scenes.push({ name: 'held', play: () => isOver.promise })
  session.ask({ prompt: 'held' })
  await waitFor('the receipt', () => conversation.frames.some(({ type }) => type === 'qev.ack'))
  // The delay keeps the end of the held turn on its way while the next prompt is sent.
  relay.delayMs = 50
  isOver.resolve()
  const askId = session.ask({ prompt: 'hello' })
  await conversation.ended()
  // One end is expected, that of the second prompt. The first turn's end arrives while the new
  // prompt is unconfirmed, and the session drops it instead of clearing the active askId.
  expect(conversation.frames.filter(({ type }) => type === 'qev.ask.ended')).toMatchObject([{ askId }])
})

test('an answer whose confirmation was lost is sent again, and its refusal is not reported', async () => {
  const { open, relay, agent, sentOf } = await openProject()
  const { session, ...conversation } = open()
  await conversation.attach()
  agent.scenes.push({
    name: 'busy',
    async play({ askPermission, waitForAddition }) {
      await askPermission('archive', [])
      // Keeps the turn running after the permission is given, so that the repeated answer arrives
      // during the same turn. The injection below ends it.
      await waitForAddition(30_000)
    },
  })
  session.ask({ prompt: 'busy' })
  const requestId = await conversation.awaitedId()
  // The agent gets the answer but its confirmation does not reach the session, which therefore
  // sends the answer again on the next connection.
  agent.conduct.isSilent = true
  session.answerPermission(requestId, 'once')
  await waitFor('the answer', () => sentOf('qev.answer_permission').length === 1)
  agent.conduct.isSilent = false
  relay.cut()
  await waitFor('it again', () => sentOf('qev.answer_permission').length === 2)
  session.inject({ injectId: 'i', prompt: 'Go on' })
  await conversation.ended()
  // The agent has already used the first answer and refuses the second. The session passes on a
  // refusal only if the answer was sent once.
  expect(conversation.frames.filter(({ type }) => type === 'qev.ack')).not.toContainEqual(
    expect.objectContaining({ accepted: false }),
  )
})

test('an owner that leaves during a reconnect gets no more events, and the agent still stops', async () => {
  const leave = async () => {
    const { open, relay, agent, sentOf } = await openProject()
    agent.conduct.isLifelike = true
    const conversation = open()
    await conversation.attach()
    conversation.session.ask({ prompt: 'slow' })
    await waitFor('the ask', () => sentOf('qev.ask').length === 1)
    const bringBack = relay.interrupt()
    await conversation.reached('recovering')
    const heard = conversation.frames.length
    // Not awaited, because it settles only after the stop has been dealt with, and the line is
    // still down. It is returned inside an object, since an async function that returned the
    // promise itself would wait for it.
    const closed = conversation.session.abortAndClose('cancel')
    return { ...conversation, open, sentOf, heard, bringBack, closed }
  }
  const left = await leave()
  left.bringBack()
  await left.closed
  await left.reached('closed')
  // No frame is passed on after the owner left, though the session connected again to deliver the
  // stop. The 'closed' state does still arrive.
  expect(left.frames).toHaveLength(left.heard)
  await waitFor('the stop', () => left.sentOf('qev.abort').length === 1)

  const signedOut = await leave()
  // Closing outright overrides the pending stop: the promise of abortAndClose resolves and nothing
  // more is sent.
  signedOut.session.close('cancel_all')
  await signedOut.closed
  signedOut.bringBack()
  await signedOut.open().attach()
  // One attach is from the session that was closed and one from the new session, so the closed one
  // did not come back.
  expect(signedOut.sentOf('sys.attach')).toHaveLength(2)
  expect(signedOut.sentOf('qev.abort')).toEqual([])
})

test('a sandbox that is still starting or moving is awaited without a message to the user', async () => {
  const { open, agent, projectId, sentOf } = await openProject()
  agent.conduct.bootingRefusals = 5
  const conversation = open()
  await conversation.attach()
  // Five refusals and the attempt that succeeds make six attaches. Each keeps the user's intent,
  // and together they count as one tracked success.
  expect(sentOf('sys.attach').map(({ payload }) => payload.intent)).toEqual(Array(6).fill('user_action'))
  expect(attachEvents).toEqual([['agent_attach_succeeded', undefined]])

  agent.find(projectId)?.drain()
  await conversation.reached('ready', 3)
  expect(conversation.frames.filter(({ type }) => type === 'sys.error')).toEqual([])
  expect(conversation.states).not.toContain('error')
})

test('an attempt that hangs is followed by others', async () => {
  const { open, relay } = await openProject()
  const conversation = open({ attachTimeoutMs: 1000 })
  await conversation.attach()
  // Frozen before the cut, so the next connection attempt hangs instead of failing at once.
  const thaw = relay.freeze()
  relay.cut()
  // The first 'recovering' comes from the cut, the second from the attempt that ran into
  // attachTimeoutMs.
  await conversation.reached('recovering', 2)
  thaw()
  await conversation.reached('ready', 3)
  // Each attempt uses one step of the ladder, and the session does not end.
  expect(conversation.states.join(' ')).not.toMatch(/recovering recovering|closed/)
})

test('messages that the agent has not received are kept for the next connection when an attach times out', async () => {
  const { open, relay } = await openProject()
  const { session, attach } = open({ attachTimeoutMs: 100 })
  const undelivered = { answers: [['question', { frame: '{}', timesSent: 1 }]] } as const
  session.resend(undelivered)
  relay.freeze()
  await expect(attach()).rejects.toMatchObject({ reason: 'timeout' })
  // timesSent is still 1, as the waiting frames are sent only when the sandbox reports ready,
  // which never happened here.
  expect(session.readUndelivered()).toEqual(undelivered)
})

test('a goodbye ends the turn and the session', async () => {
  const { open, relay } = await openProject()
  const conversation = open()
  await conversation.attach()
  const askId = conversation.session.ask({ prompt: 'goodbye' })
  await conversation.reached('closed')
  expect(await conversation.ended()).toMatchObject({ askId, reason: 'server_closed' })
  // After a goodbye the loss of the connection is expected, so no reconnect is tried.
  expect(relay.connections).toBe(1)
})

test('a failed attach reports its reason', async () => {
  const { open, relay, sessionId } = await openProject()
  const reasonOf = (attached: Promise<void>) =>
    attached.then(
      () => 'attached',
      error => error.reason,
    )
  expect(await reasonOf(open({}, () => 'invented').attach())).toBe('auth')
  // Gives the right id on the first call, another on the second and null after that, as if the
  // user had changed during the attach.
  const changing = [sessionId, 'other']
  expect(await reasonOf(open({}, () => changing.shift() ?? null).attach())).toBe('auth')
  // Without a project or an init the call is refused before a connection is tried.
  expect(await reasonOf(open().session.connectAndAttach({}))).toBe('unknown')

  const { session, attach } = open()
  const attached = attach()
  session.close()
  expect(await reasonOf(attached)).toBe('closed')
  relay.takeDown()
  expect(await reasonOf(open().attach())).toBe('network')
  const failed = (reason: string) => ['agent_attach_failed', reason]
  // Three of the five failures are tracked. The call without a target and the attach that the
  // owner closed leave no event.
  expect(attachEvents).toEqual([failed('auth'), failed('auth'), failed('network')])
})

test("a closed session leaves no connection, and the log does not contain the user's session", async () => {
  // Starts before the project is opened, so the log of every attach is included in the check at
  // the end.
  const readLog = captureLog()
  const { open, relay, agent, sessionId, sentOf } = await openProject()
  agent.conduct.isLifelike = true
  const sockets = watchSockets()
  const [connected, reconnecting, other] = [open(), open(), open()]
  for (const { attach } of [connected, reconnecting]) await attach()
  connected.session.ask({ prompt: 'slow' })
  const bringBack = relay.interrupt()
  await connected.reached('recovering')
  await reconnecting.reached('recovering')
  reconnecting.session.close('cancel_all')
  bringBack()
  await connected.reached('ready', 3)
  connected.session.close('cancel_all')
  await connected.reached('closed')
  await waitFor('the last socket', () => sockets.listOpenPorts().length === 0)

  // This takes longer than the closed session would need to connect again.
  await other.attach()
  relay.cut()
  await other.reached('ready', 3)
  // Two attaches each for the sessions that connected again, and one for the session that was
  // closed during its reconnect.
  expect(sentOf('sys.attach')).toHaveLength(5)
  expect(await readLog()).not.toContain(sessionId)
})
