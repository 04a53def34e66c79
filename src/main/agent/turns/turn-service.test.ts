/*
 * Runs whole conversations through NativeAgentService against a scripted backend, a clock that the
 * test moves, and sessions whose agent side the test plays. openAgent gathers what the windows are
 * sent as short texts, and a PlayedSession writes down the calls it gets in told; most
 * expectations compare these two records. A prompt for an ordinary agent waits until the test
 * resolves attached, and frames and states come in through events. Because heard() empties its
 * list, calling it just before a step discards what came earlier.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { json } from '#local-backend/answers.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import type { AgentEvent } from '#shared/types/agent-event.ts'
import { manualClock } from '#tests/support/manual-clock.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import type {
  AgentAsk,
  AgentInjection,
  AgentSession,
  AgentSessionEvents,
  Undelivered,
} from '../agent-session.ts'
import { QevError } from '../sandbox/qev-error.ts'
import { encodeAsk } from '../sandbox/write-frames.ts'
import { type AgentCollaborators, NativeAgentService } from './turn-service.ts'
import { UndeliveredMessagesFile } from './undelivered-messages.ts'

const CREATE = 'POST /api/project/create'
const MINUTE_MS = 60_000

/** A session whose other side is played by the test. */
class PlayedSession implements AgentSession {
  /**
   * Keeps the calls in order, so that at(-1) shows the last thing the session was asked to do,
   * such as 'close teardown'.
   */
  readonly told: string[] = []
  /**
   * While this promise is open the turn counts as attaching, so a test can act before the agent is
   * ready, or reject it to make the connection fail.
   */
  readonly attached = Promise.withResolvers<void>()
  /**
   * Returned by abortAndClose. The next turn of the same conversation holds back its prompt until
   * this is resolved or the time limit passes.
   */
  readonly stopped = Promise.withResolvers<void>()
  readonly events: Required<AgentSessionEvents>
  /**
   * LiveTurns reads this to learn whether the agent is busy. A test sets it to 'other' to play
   * work that this view did not ask for.
   */
  activeAskId: string | undefined
  /**
   * With no ask and no prompts in here, a prompt counts as received as soon as ask() was called.
   * Tests fill it to play a connection that broke before the agent confirmed.
   */
  undelivered: Undelivered = { answers: [] }

  constructor(events: AgentSessionEvents) {
    this.events = events as Required<AgentSessionEvents>
  }

  connectAndAttach({ intent }: Readonly<{ intent: string }>): Promise<void> {
    this.told.push(`attach ${intent}`)
    return this.attached.promise
  }
  ask({ prompt }: AgentAsk): string {
    this.told.push(`ask ${prompt}`)
    this.activeAskId = 'ask'
    return 'ask'
  }
  inject({ prompt }: AgentInjection): boolean {
    // push returns the new length, so this records the injection and returns true in one step.
    return this.told.push(`inject ${prompt}`) > 0
  }
  answerQuestion = (id: string, answers: unknown) => void this.told.push(`${id} ${JSON.stringify(answers)}`)
  answerPermission = (id: string, reply: string) => void this.told.push(`${id} ${reply}`)
  abort = () => void this.told.push('abort')
  deckWatch = () => true
  close = (reason?: string) => void this.told.push(`close ${reason}`)
  abortAndClose(reason: string): Promise<void> {
    this.told.push(`abort and close ${reason}`)
    return this.stopped.promise
  }

  readUndelivered = () => this.undelivered
  /**
   * Keeps what it was given, so that closing this session hands the same things on to the next
   * one. An ask among them leaves no entry in told. LiveTurns calls this before attaching, which
   * is why answers and prompts stand ahead of 'attach'.
   */
  resend(undelivered: Undelivered): void {
    this.undelivered = undelivered
    for (const [id] of undelivered.answers) this.told.push(`answer ${id}`)
    for (const [id] of undelivered.prompts ?? []) this.told.push(`prompt ${id}`)
  }

  endAsk(): void {
    // Cleared before the frame goes out, because the handler may send a waiting prompt during that
    // call, and ask() then sets the id again.
    this.activeAskId = undefined
    this.events.onFrame({ type: 'qev.ask.ended', askId: 'ask' })
  }
  /**
   * Plays a piece of live output. It has no client_message_id, so it is not taken for the echo of
   * a prompt.
   */
  say(delta: string): void {
    const payload = { delta }
    this.events.onFrame({ type: 'message', messageType: 'message_field_delta', payload, replay: false })
  }
}

const openAgent = async (more: Partial<AgentCollaborators> = {}) => {
  const { auth, backend, environment } = await openMailApi({ messagesPerMailbox: 1 })
  const clock = manualClock()
  const sessions: PlayedSession[] = []
  const pushed: string[] = []
  // Events become texts such as 'r project', other calls their name and values. A list of a and b
  // gives 'onGenerating a,b', and an empty list leaves 'onGenerating ' with a space at the end.
  const sendToAllWindows: SendToAllWindows = (_namespace, name, payload) => {
    if (name === 'onEvent') pushed.push(describeEvent(payload as AgentEvent))
    else pushed.push(`${name} ${Object.values(payload as object)}`)
  }
  const agent = new NativeAgentService({
    auth,
    environment: { ...environment, httpDomain: backend.origins.default },
    sendToAllWindows,
    // Sessions are kept in the order of their creation, so sessions[1] belongs to the second
    // conversation opened. The target of a team is ignored here.
    createSession(events) {
      const session = new PlayedSession(events)
      sessions.push(session)
      return session
    },
    prewarm: { arm() {}, claim: async () => undefined, abort() {} },
    clock,
    ...more,
  })
  return {
    agent,
    backend,
    clock,
    sessions,
    projects: backend.store.of(scriptedAgent).projects,
    /** Returns what the windows got since the last call. */
    heard: () => pushed.splice(0),
    /** Opens a conversation in which the agent works. */
    async open(reqId: string, projectId = reqId): Promise<PlayedSession> {
      agent.start({ reqId, projectId, prompt: 'Go' })
      // A new session has one entry, its attach, while those opened earlier by this helper also
      // have their prompt. The helper therefore has to be awaited before it is called again, or it
      // could pick the wrong session.
      const session = await waitFor('the session', () => sessions.find(({ told }) => told.length === 1))
      session.attached.resolve()
      await waitFor('the prompt to be sent', () => session.told.includes('ask Go'))
      return session
    },
  }
}

const readStoredProjects = async (folder: string): Promise<readonly string[]> => {
  // A separate instance reads the folder, so the result is what was really written and not what
  // the service holds in memory.
  const file = new UndeliveredMessagesFile(folder)
  file.openForUser('ada')
  return [...((await file.read()) ?? [])].map(([projectId]) => projectId)
}

/**
 * Puts the state, the delta or the error key in place of the kind, since for these events the kind
 * alone would not tell two cases apart.
 */
const describeEvent = (event: AgentEvent): string => {
  const { reqId, kind } = event
  if (kind === 'status') return `${reqId} ${event.state}`
  if (kind === 'message') return `${reqId} says ${event.payload.delta}`
  return kind === 'error' ? `${reqId} ${event.errorKey}` : `${reqId} ${kind}`
}

test('the first prompt names a new conversation, and is sent when the agent is ready', async () => {
  const { agent, heard, projects, sessions } = await openAgent()
  // The spaces and the line break shrink to single spaces in the title, and the cut after 40
  // characters falls inside 'dentist'. The agent still gets the prompt exactly as written here.
  const prompt = `  Plan my week,\n and leave room for the dentist\u{1f9b7}\n\n[anchors: message_id=1]`
  const createSessionState = { email_attachment: { message_id: '1' } }
  agent.start({ reqId: 'r', prompt, createSessionState, useModel: 'large' })
  // The id is already in use, so this call has no effect. The last expectation of the test finds
  // one session and one project.
  agent.start({ reqId: 'r', prompt: 'again' })
  const session = await waitFor('the session', () => sessions[0])
  const [project] = projects.all()
  expect(project).toMatchObject({
    name: 'Plan my week, and leave room for the den',
    sessionState: { ...createSessionState, messages: [], use_model: 'large' },
  })
  // The agent is not ready yet, so the window knows the project but nothing counts as generating.
  // The intent is user_action because the view has a message of its own.
  expect([heard(), session.told]).toEqual([['r project'], ['attach user_action']])

  session.attached.resolve()
  await waitFor('the prompt to be sent', () => session.told.includes(`ask ${prompt}`))
  expect(heard()).toEqual([`onGenerating ${project?.id}`])
  expect([sessions.length, projects.all().length]).toEqual([1, 1])
})

test.each(['cancel', 'detach'] as const)('%s while the conversation is created cancels it', async end => {
  const { agent, backend, heard, projects, sessions } = await openAgent()
  const held = Promise.withResolvers<void>()
  // Holds back the answer of the backend, so that the view ends while the project is still being
  // created.
  backend.faults.plan(CREATE, { heldUntil: held.promise })
  agent.start({ reqId: 'r', prompt: 'Go' })
  await backend.requests.waitFor(CREATE)
  agent[end]('r')
  // The id can be used again, and the late answer does not end the new conversation.
  agent.resume({ reqId: 'r', projectId: 'p' })
  held.resolve()
  // The backend creates the project all the same. The window hears of one project only, the one
  // from resume, and no session is opened for the late answer.
  await waitFor('the project', () => projects.all().length === 1)
  agent.send({ reqId: 'r', prompt: 'More' })
  expect([heard(), sessions.map(({ told }) => told)]).toEqual([
    ['r project', 'onGenerating p'],
    [['attach passive_resume', 'ask More']],
  ])
})

test('a conversation goes on when its view closes, and its end is reported', async () => {
  const { agent, heard, sessions } = await openAgent()
  agent.start({ reqId: 'r', projectId: 'p', prompt: 'Go' })
  const session = await waitFor('the session', () => sessions[0])
  // The prompt has not been sent at this point. It counts as undelivered, which keeps the turn
  // open without a view.
  agent.detach('r')
  session.attached.resolve()
  await waitFor('the prompt to be sent', () => session.told.includes('ask Go'))
  heard()
  // Transcript events are dropped while no window shows the conversation, so this text must be
  // absent below.
  session.say('unheard')
  // Without a view the end of the work also closes the turn, but the windows still hear that the
  // conversation has ended.
  session.endAsk()
  expect(heard()).toEqual(['r ask-ended', 'onConversationEnded p', 'onGenerating '])
  expect(session.told.at(-1)).toBe('close teardown')
})

test('when the page is gone, only a conversation in which the agent works stays open', async () => {
  const { agent, open } = await openAgent()
  // The awaits in this array run one after the other, as open() requires.
  const [idle, working] = [await open('idle'), await open('working')]
  // An ended ask makes the turn idle, so detaching closes it at once instead of keeping it for
  // later.
  idle.endAsk()
  agent.detachAll()
  expect([idle, working].map(({ told }) => told.at(-1))).toEqual(['close teardown', 'ask Go'])
})

test('of the conversations without a view, the latest five go on for half an hour', async () => {
  const { agent, clock, open } = await openAgent()
  const ids = ['a', 'b', 'c', 'd', 'e', 'f', 'g']
  // Each step waits for the list so far before it opens the next conversation. Opening them at the
  // same time would confuse open().
  const sessions = await ids.reduce(
    async (opened, id) => [...(await opened), await open(id)],
    Promise.resolve<PlayedSession[]>([]),
  )
  const stillOpen = () =>
    ids.filter((_, index) => !sessions[index]?.told.some(word => word.startsWith('close')))
  // Detached from g to a, so g and f are the oldest. The sixth detach closes g and the seventh
  // closes f, which leaves a to e.
  for (const id of ids.toReversed()) agent.detach(id)
  expect(stillOpen()).toEqual(['a', 'b', 'c', 'd', 'e'])
  // The clock stood still during the detaching, so the five timers run out together: nothing
  // closes one millisecond before the half hour, and everything does at it.
  await clock.advance(30 * MINUTE_MS - 1)
  expect(stillOpen()).toHaveLength(5)
  await clock.advance(1)
  expect(stillOpen()).toEqual([])
})

test('a second view takes the conversation over, which counts as generating all the time', async () => {
  const { agent, clock, heard, open, sessions } = await openAgent()
  const first = await open('one', 'p')
  heard()
  agent.resume({ reqId: 'two', projectId: 'p' })
  // No 'onGenerating ' stands between the two events, because the new turn counts as generating
  // before the old one is closed.
  expect(heard()).toEqual(['one done', 'two project'])
  expect(first.told.at(-1)).toBe('close teardown')

  const second = sessions[1] as PlayedSession
  second.activeAskId = 'ask'
  // The ack shows that the agent is still at work and cancels the waiting period of ten seconds.
  // Moving the clock by a minute therefore reports no change.
  second.events.onFrame({ type: 'qev.ack', accepted: true, askId: 'ask' })
  await clock.advance(MINUTE_MS)
  expect(heard()).toEqual(['two ack'])

  agent.detach('two')
  agent.resume({ reqId: 'three', projectId: 'p' })
  // The view of 'two' was already gone, so no 'two done' is sent this time.
  expect(heard()).toEqual(['three project'])
  // No ack has come for 'three', so the ten seconds run out and the conversation no longer counts
  // as generating.
  await clock.advance(10_000)
  expect(heard()).toEqual(['onGenerating '])
})

test('a first prompt that waits for the agent is not lost when the user returns and leaves again', async () => {
  const { agent, sessions } = await openAgent()
  agent.start({ reqId: 'one', projectId: 'p', prompt: 'Go' })
  await waitFor('the session', () => sessions[0])
  agent.detach('one')
  agent.resume({ reqId: 'two', projectId: 'p' })
  // This view shows no message of its own, and the waiting prompt came from the earlier one.
  // Cancelling therefore only detaches the view, and 'Go' is still sent once the agent is ready.
  agent.cancel('two')
  for (const { attached } of sessions) attached.resolve()
  await waitFor('the prompt to be sent', () => sessions[1]?.told.includes('ask Go'))
  expect(sessions.map(({ told }) => told)).toEqual([
    ['attach user_action', 'close teardown'],
    ['attach passive_resume', 'ask Go'],
  ])
})

test('a prompt that the agent refuses while no view is open is returned to the next view', async () => {
  const { agent, heard, open, sessions } = await openAgent()
  const session = await open('one', 'p')
  const lost = await open('four', 'q')
  agent.detach('one')
  // With no view to return it to, the refused prompt stays with the turn, and closing the turn
  // passes it on to the next one.
  session.events.onFrame({ type: 'qev.ack', accepted: false, rejectedCode: 'no_credits' })
  session.events.onState('error')
  heard()
  agent.resume({ reqId: 'two', projectId: 'p' })
  expect(heard()).toContain('two unsent')
  // What a turn leaves behind is taken once, so the prompt is not returned a second time.
  agent.resume({ reqId: 'three', projectId: 'p' })
  expect(heard()).not.toContain('three unsent')

  // A prompt whose answer was lost with the connection is kept too.
  const parts = [{ type: 'text', text: 'Go' }] as const
  const frame = { frame: encodeAsk({ askId: 'ask', parts }), timesSent: 1 }
  // Says that the prompt went out once without a confirmation, so the closing turn leaves it for
  // the next connection.
  lost.undelivered = { answers: [], ask: { id: 'ask', frame, resumeCursor: undefined } }
  agent.detach('four')
  lost.events.onState('error')
  agent.resume({ reqId: 'five', projectId: 'q' })
  // The refusal meets a prompt that came from the closed view. The new view does not know it, so
  // it has to be given back.
  sessions.at(-1)?.events.onFrame({ type: 'qev.ack', accepted: false })
  expect(heard()).toContain('five unsent')

  // A view itself offers to send its own messages again.
  agent.resume({ reqId: 'six', projectId: 'q' })
  agent.send({ reqId: 'six', prompt: 'More' })
  sessions.at(-1)?.events.onFrame({ type: 'qev.ack', accepted: false })
  expect(heard()).not.toContain('six unsent')

  // The next view has its own message, which waits.
  agent.send({ reqId: 'six', prompt: 'At last' })
  agent.detach('six')
  agent.start({ reqId: 'seven', projectId: 'q', prompt: 'More' })
  // The refusal concerns 'At last', which was sent from the closed view. 'More' has not been sent
  // yet and keeps waiting.
  sessions.at(-1)?.events.onFrame({ type: 'qev.ack', accepted: false })
  expect(heard()).toContain('seven unsent')
})

test('a first prompt waits until the agent has finished its current work', async () => {
  const { agent, heard, sessions } = await openAgent()
  agent.start({ reqId: 'one', projectId: 'p', prompt: 'Go' })
  const session = await waitFor('the session', () => sessions[0])
  // The agent is busy with something else when the connection opens, and would refuse a prompt
  // now.
  session.activeAskId = 'other'
  session.attached.resolve()
  // Lets the pending promise callbacks run, so that a missing 'ask Go' means the prompt was held
  // back and not merely that it is late.
  await nextTurn()
  expect(session.told).toEqual(['attach user_action'])
  heard()
  // The waiting prompt goes out in place of the ask-ended event, so the window sees no pause in
  // the work.
  session.endAsk()
  expect([session.told.at(-1), heard()]).toEqual(['ask Go', ['onGenerating p']])
})

test("a stop in another view ends the agent's work, and keeps the prompt that waits for that", async () => {
  const folder = temporaryFolder()
  const { agent, sessions } = await openAgent({ undeliveredMessages: new UndeliveredMessagesFile(folder) })
  await agent.startForUser('ada')
  agent.start({ reqId: 'one', projectId: 'p', prompt: 'Go' })
  await waitFor('the session', () => sessions[0])
  agent.resume({ reqId: 'two', projectId: 'p' })
  const session = sessions[1] as PlayedSession
  // The agent does work that this view shows, while the prompt of the earlier view waits for it.
  // This is the case in which cancel really stops the agent although the undelivered message is
  // not the view's own.
  session.activeAskId = 'other'
  agent.cancel('two')
  expect(session.told.at(-1)).toBe('abort and close cancel')
  // The file is written in the background, so the test polls until the kept prompt is there.
  await expect.poll(() => readStoredProjects(folder)).toEqual(['p'])
  // Without this, the prompt of the next view would wait for the stop, and the clock of the test
  // does not move on its own.
  session.stopped.resolve()
  agent.resume({ reqId: 'three', projectId: 'p' })
  sessions[2]?.attached.resolve()
  await waitFor('the prompt to be sent', () => sessions[2]?.told.includes('ask Go'))

  // The agent may not have received anything yet.
  agent.start({ reqId: 'four', projectId: 'q', prompt: 'Go' })
  agent.resume({ reqId: 'five', projectId: 'q' })
  const deaf = sessions.at(-1) as PlayedSession
  deaf.activeAskId = 'ask'
  const frame = { frame: encodeAsk({ askId: 'ask', parts: [] }), timesSent: 1 }
  // An ask is active but perhaps never arrived, so it does not count as work that can be stopped.
  // The cancel below only detaches, and told keeps its single entry.
  deaf.undelivered = { answers: [], ask: { id: 'ask', frame, resumeCursor: undefined } }
  agent.cancel('five')
  expect(deaf.told).toEqual(['attach passive_resume'])
})

test('a first prompt that another view takes over is sent once, together with what the user writes there', async () => {
  const { agent, heard, sessions } = await openAgent()
  const prompt = { projectId: 'p', prompt: 'Go', clientMessageId: 'go' }
  agent.start({ reqId: 'one', ...prompt })
  await waitFor('the session', () => sessions[0])
  agent.resume({ reqId: 'two', projectId: 'p' })
  heard()
  // The view took over a waiting prompt. It hears 'asking' before 'ready', so that it holds back a
  // prompt of its own.
  sessions[1]?.events.onState('ready')
  // The view must not send another prompt now.
  expect(heard()).toEqual(['two asking', 'two ready'])
  agent.start({ reqId: 'three', ...prompt, prompt: 'More', clientMessageId: 'more' })
  sessions[2]?.attached.resolve()
  // The waiting prompts go out as a single message, the older first, joined by an empty line.
  await waitFor('the prompts to be sent', () => sessions[2]?.told.includes('ask Go\n\nMore'))
  // The view offers to send its own message again, but does not know the other one.
  sessions[2]?.events.onFrame({ type: 'qev.ack', accepted: false })
  expect(heard()).toContain('three unsent')

  agent.start({ reqId: 'four', ...prompt })
  agent.resume({ reqId: 'five', projectId: 'p' })
  const payload = { message_id: '1', role: 'user', client_message_id: 'go' }
  // The repeated conversation contains the id 'go', which proves that the agent has the prompt
  // after all. It is dropped before the attach completes and is not sent.
  sessions[4]?.events.onFrame({ type: 'message', messageType: 'message_start', payload, replay: true })
  sessions[4]?.attached.resolve()
  await nextTurn()
  expect(sessions[4]?.told).toEqual(['attach passive_resume'])
})

test('a prompt that was combined with that of an earlier view is not repeated when the agent has received both', async () => {
  const { agent, sessions } = await openAgent()
  agent.start({ reqId: 'one', projectId: 'p', prompt: 'Go', clientMessageId: 'go' })
  await waitFor('the session', () => sessions[0])
  agent.resume({ reqId: 'two', projectId: 'p' })
  agent.start({ reqId: 'three', projectId: 'p', prompt: 'More', clientMessageId: 'more' })
  const third = sessions.at(-1) as PlayedSession
  third.attached.resolve()
  await waitFor('both prompts to be sent', () => third.told.includes('ask Go\n\nMore'))
  // The connection breaks before the agent has confirmed them.
  const parts = [{ type: 'text', text: 'Go\n\nMore' }] as const
  const frame = { frame: encodeAsk({ askId: 'ask', parts, clientMessageId: 'more' }), timesSent: 1 }
  // The joined message carries the id of its last part, 'more', and is still unconfirmed.
  third.undelivered = { answers: [], ask: { id: 'ask', frame, resumeCursor: undefined } }
  // The view is open and offers 'More' again itself, so only 'Go' is kept, together with a note
  // that it was sent under the id 'more'.
  third.events.onState('error')

  agent.resume({ reqId: 'four', projectId: 'p' })
  const fourth = sessions.at(-1) as PlayedSession
  const payload = { message_id: '1', role: 'user', client_message_id: 'more' }
  // The echo names 'more' and not 'go'. The kept note still links it to 'Go', which would
  // otherwise reach the agent twice.
  fourth.events.onFrame({ type: 'message', messageType: 'message_start', payload, replay: true })
  fourth.attached.resolve()
  await nextTurn()
  expect(fourth.told).toEqual(['attach passive_resume'])
})

/**
 * Spread into start and resume to let a team's agent run the conversation. Such an agent takes
 * several messages, so they are not held back until its current work ends.
 */
const TEAM = {
  projectId: 'p',
  dezarudTarget: {
    ownerId: 'ada',
    agentId: 'agent_studio_computer',
    serverId: 'srv_ellison',
    serverSlug: 'ellison-partner',
  },
}

test("a team's agent gets the message of a closed view before later ones", async () => {
  const { agent, sessions } = await openAgent()
  const mayStart = Promise.withResolvers<void>()
  const opened = agent.openAfter(() => mayStart.promise, { reqId: 'one', prompt: 'Go', ...TEAM })
  // The view closes before a session exists. The conversation is still opened for its message, as
  // the single attach below shows.
  agent.detach('one')
  mayStart.resolve()
  await opened
  expect(sessions.map(({ told }) => told)).toEqual([['attach user_action']])

  agent.start({ reqId: 'two', prompt: 'More', ...TEAM })
  const session = sessions[1] as PlayedSession
  // The view is told that the agent is ready, and sends what was written meanwhile.
  session.events.onState('ready')
  // Written before the attach completes. Sending it first releases the waiting 'More', so the
  // order in which the user wrote is kept.
  agent.send({ reqId: 'two', prompt: 'At last' })
  session.attached.resolve()
  await nextTurn()
  // The first entry is left out because it comes from resend, which hands the session the message
  // of the closed view before the attach.
  expect(session.told.slice(1)).toEqual(['attach user_action', 'ask More', 'ask At last'])
})

test("messages of earlier views that wait for a team's agent are kept when the next message fails", async () => {
  const { agent, heard, sessions } = await openAgent()
  const say = async (reqId: string, prompt: string) => {
    // The count before the start is the index of the session that the start creates.
    const { length } = sessions
    agent.start({ reqId, prompt, clientMessageId: prompt, ...TEAM })
    return await waitFor('the session', () => sessions[length])
  }
  const posted = await say('one', 'posted')
  posted.attached.resolve()
  await waitFor('the prompt to be sent', () => posted.told.includes('ask posted'))
  // The message was sent but not confirmed, so it has to pass through both later turns.
  posted.undelivered = { answers: [], prompts: [['posted', { prompt: 'posted', clientMessageId: 'posted' }]] }
  agent.detach('one')
  await say('two', 'waiting')
  agent.detach('two')
  const failing = await say('three', 'offered again')
  // The view of 'three' is still open and offers its own message again. Only the two messages from
  // the closed views are kept for the next connection.
  failing.attached.reject(new QevError('network', 'offline'))
  await waitFor('the failure', () => heard().includes('three done'))

  agent.resume({ reqId: 'four', ...TEAM })
  expect(sessions.at(-1)?.told).toEqual(['prompt posted', 'prompt waiting', 'attach passive_resume'])
})

test('a first prompt whose agent was unavailable is sent when the conversation is opened again', async () => {
  const { agent, heard, sessions } = await openAgent()
  agent.start({ reqId: 'one', projectId: 'p', prompt: 'Go' })
  const fail = async (reqId: string, session: PlayedSession | undefined) => {
    session?.attached.reject(new QevError('network', 'offline'))
    // Each try empties the list of events, so an event is seen by exactly one of them.
    await waitFor('the failure', () => heard().includes(`${reqId} done`))
  }
  const first = await waitFor('the session', () => sessions[0])
  agent.detach('one')
  await fail('one', first)
  agent.resume({ reqId: 'two', projectId: 'p' })
  // The second view does not show the prompt either, so it is kept again after this failure too.
  await fail('two', sessions[1])
  agent.resume({ reqId: 'three', projectId: 'p' })
  sessions[2]?.attached.resolve()
  await waitFor('the prompt to be sent', () => sessions[2]?.told.includes('ask Go'))
})

test('messages that the agent has not received are kept after a quit and a kill, sent once, and only for their user', async () => {
  const folder = temporaryFolder()
  // A new service on the same folder stands for a restart of the application. Nothing but the
  // stored file connects one start with the next.
  const startApplication = async (userId = 'ada') => {
    const world = await openAgent({ undeliveredMessages: new UndeliveredMessagesFile(folder) })
    await world.agent.startForUser(userId)
    const resume = async (projectId: string, target = {}) => {
      // The projectId comes last because TEAM brings one of its own, which would otherwise win.
      world.agent.resume({ reqId: projectId, ...target, projectId })
      const session = world.sessions.at(-1) as PlayedSession
      session.attached.resolve()
      await nextTurn()
      return session.told
    }
    return { ...world, resume }
  }

  // This application is not closed at any point, so what it leaves must have been stored while it
  // ran.
  const killed = await startApplication()
  // A write that has failed is repeated.
  const obstacle = join(folder, 'agent-unheard')
  // Writing fails as long as this file exists. The armed delay of 5000 ms below is the next
  // attempt, which succeeds once the file is removed.
  writeFileSync(obstacle, '')
  killed.agent.start({ reqId: 'q', prompt: 'More', clientMessageId: 'more', ...TEAM, projectId: 'q' })
  const answered = await waitFor('the session', () => killed.sessions[0])
  // An answer to a question that the agent has not confirmed. It has to survive the restart next
  // to the prompt.
  answered.undelivered = { answers: [['tone', { frame: '{}', timesSent: 1 }]] }
  killed.agent.start({ reqId: 'r', projectId: 'p', prompt: 'Go' })
  await expect.poll(killed.clock.armedDelays).toContain(5000)
  rmSync(obstacle)
  await killed.clock.advance(5000)
  await expect.poll(() => readStoredProjects(folder)).toEqual(['q', 'p'])

  const other = await startApplication('bob')
  // Another user gets nothing from the stored messages, and closing this application leaves those
  // of ada in place.
  expect(await other.resume('p')).toEqual(['attach passive_resume'])
  await other.agent.cancelAll()
  const quit = await startApplication()
  expect(await quit.resume('p')).toEqual(['attach passive_resume', 'ask Go'])
  // The quit stores that 'Go' has reached the agent, so the next start does not send it again. The
  // entry for q stays, because that conversation was not opened here.
  await quit.agent.cancelAll()
  const next = await startApplication()
  expect(await next.resume('p')).toEqual(['attach passive_resume'])
  expect(await next.resume('q', TEAM)).toEqual(['answer tone', 'prompt more', 'attach passive_resume'])
})

test('messages that an earlier version has stored reach the agent once, or are returned to the user', async () => {
  const openWith = async (words: object) => {
    const file = new UndeliveredMessagesFile(temporaryFolder())
    file.openForUser('ada')
    // The cast lets the test write a shape that the current type does not allow.
    await file.write(new Map([['p', words]]) as never)
    const world = await openAgent({ undeliveredMessages: file })
    // Not awaited yet, so that the first view opens while the file is still being read.
    const started = world.agent.startForUser('ada')
    // A view that opens before the file was read misses nothing.
    world.agent.resume({ reqId: 'early', projectId: 'p' })
    await started
    world.agent.detach('early')
    world.agent.resume({ reqId: 'r', projectId: 'p' })
    return { ...world, session: world.sessions[1] as PlayedSession }
  }
  const prompts = [['more', { prompt: 'More', clientMessageId: 'more' }]]
  // The unconfirmed prompts come before the first ask, which gives 'More' and then 'Go' in one
  // message.
  const waiting = await openWith({ firstAsk: { prompt: 'Go' }, unheard: { answers: [], prompts } })
  waiting.session.attached.resolve()
  await waitFor('the prompts to be sent', () => waiting.session.told.includes('ask More\n\nGo'))

  // The stored note says that 'Go' was sent under the id 'more', so the echo of 'more' below
  // settles it although its own id is 'go'.
  const heard = await openWith({ firstAsk: { prompt: 'Go', clientMessageId: 'go' }, sentWith: 'more' })
  const payload = { message_id: '1', role: 'user', client_message_id: 'more' }
  heard.session.events.onFrame({ type: 'message', messageType: 'message_start', payload, replay: true })
  heard.session.attached.resolve()
  await nextTurn()
  expect(heard.session.told).toEqual(['attach passive_resume'])

  const frame = { frame: encodeAsk({ askId: 'ask', parts: [{ type: 'text', text: 'Go' }] }), timesSent: 1 }
  // Here the prompt exists only as an encoded frame, without a message beside it. A refusal must
  // still return it to the user.
  const refused = await openWith({ unheard: { answers: [], ask: { id: 'ask', frame } } })
  refused.session.events.onFrame({ type: 'qev.ack', accepted: false })
  expect(refused.heard()).toContain('r unsent')
})

test('a prompt after a stop waits until the agent has stopped', async () => {
  const { agent, open, sessions } = await openAgent()
  const first = await open('one', 'p')
  // The stop remains pending until the test resolves stopped, and the next prompt must not
  // overtake it.
  agent.cancel('one')
  agent.start({ reqId: 'two', projectId: 'p', prompt: 'Go on' })
  const second = sessions[1] as PlayedSession
  second.attached.resolve()
  await nextTurn()
  // The new connection is ready, but its prompt is held back. The clock does not move, so the time
  // limit cannot release it.
  expect([first.told.at(-1), second.told]).toEqual(['abort and close cancel', ['attach user_action']])
  first.stopped.resolve()
  await nextTurn()
  expect(second.told).toEqual(['attach user_action', 'ask Go on'])
})

test.each<[string, (session: PlayedSession) => void, string[]]>([
  [
    'the agent says goodbye',
    session => {
      session.endAsk()
      // The end of the ask has already reported the end of the conversation, so closing does not
      // report it again. In the next case the error state has to do that itself.
      session.events.onState('closed')
    },
    ['r ask-ended', 'onConversationEnded p', 'onGenerating ', 'r closed', 'r done'],
  ],
  [
    'the connection is given up',
    session => session.events.onState('error'),
    ['r error', 'onConversationEnded p', 'onGenerating ', 'r done'],
  ],
])('when %s, the window is told that it is over', async (_, end, expected) => {
  const { agent, heard, open } = await openAgent()
  const session = await open('r', 'p')
  heard()
  end(session)
  expect(heard()).toEqual(expected)
  // The turn is gone, so the session gets no further call after its close.
  agent.send({ reqId: 'r', prompt: 'Into a closed connection' })
  expect(session.told.at(-1)).toBe('close teardown')
})

test.each(['start', 'resume'] as const)(
  'a failed %s is reported once, whether the connection has reported it or not',
  async begin => {
    const { agent, heard, sessions } = await openAgent()
    for (const [index, reqId] of ['bye', 'refused', 'cancelled'].entries()) {
      agent[begin]({ reqId, projectId: reqId, prompt: 'Go' })
      const session = sessions[index] as PlayedSession
      // The handlers of this rejection run later, so the frames and states below arrive first, as
      // if the connection had reported before the attach failed.
      session.attached.reject(new QevError('server', 'x'))
      // A close during the attach does not end the turn by itself. The failed attach does, and
      // adds the reason.
      if (reqId === 'bye') session.events.onState('closed')
      if (reqId === 'refused') {
        session.events.onFrame({ type: 'sys.error', code: 'vedovud_agent_offline' })
        // The connection has now reported the failure and ended the turn, so the rejected attach
        // adds nothing more.
        session.events.onState('error')
      }
      // The user ended this one, so no error and no 'done' follow its project event.
      if (reqId === 'cancelled') agent.cancel(reqId)
      await session.attached.promise.catch(() => {})
    }
    await waitFor('the last failure', () => sessions[0]?.told.includes('close teardown'))
    expect(heard()).toEqual([
      'bye project',
      'bye closed',
      'bye agent.chat.error.server',
      'bye done',
      'refused project',
      'refused agent.chat.error.selectedAgentOffline',
      'refused error',
      'onConversationEnded refused',
      'refused done',
      'cancelled project',
    ])
  },
)

test('a prewarmed project is used, renamed and released, unless the conversation has more to store', async () => {
  const taken: string[] = []
  const { agent, projects, sessions } = await openAgent({
    prewarm: {
      arm() {},
      // Plays a lease on a prepared project. commit records the moment at which the service gives
      // the lease up.
      claim: async () => ({ projectId: 'warm', commit: () => taken.push('committed') }),
      abort() {},
    },
    renameProject: async (id, title) => taken.push(`${id} is ${title}`),
  })
  // A blank prompt gives the default title, and a time zone alone does not stop the prepared
  // project from being used.
  agent.start({ reqId: 'r', prompt: ' \n', createSessionState: { user_timezone: 'UTC' } })
  const session = await waitFor('the session', () => sessions[0])
  // The project is renamed at once, but the lease is held until the agent is attached.
  expect(taken).toEqual(['warm is Vedovud Agent Chat'])
  session.attached.resolve()
  await waitFor('the lease to end', () => taken.includes('committed'))
  expect(projects.all()).toEqual([])

  // An attachment has to be stored with the project, so a new one is created although a prepared
  // one is on offer.
  agent.start({ reqId: 's', prompt: 'Go', createSessionState: { skill_attachment: {} } })
  await waitFor('the second session', () => sessions[1])
  expect(projects.all()).toHaveLength(1)
})

test('a sign-out ends everything at once', async () => {
  const { agent, backend, heard, open, sessions } = await openAgent()
  const held = Promise.withResolvers<void>()
  backend.faults.plan(CREATE, { heldUntil: held.promise })
  agent.start({ reqId: 'starting', prompt: 'Go' })
  for (const reqId of ['one', 'two']) await open(reqId)
  heard()
  // Not awaited, because the sessions have to be closed and the windows told before the call
  // returns.
  void agent.cancelAll()
  held.resolve()
  // Two conversations end, but one report is sent, since the turns are removed together before the
  // list is compared.
  expect(heard()).toEqual(['onGenerating '])
  expect(sessions.map(({ told }) => told.at(-1))).toEqual(['close cancel_all', 'close cancel_all'])
})

test('a refusal in the envelope is a failure, and a task that has already ended is not', async () => {
  const { agent, backend } = await openAgent()
  const rating = { messageId: 'm', projectId: 'p', rating: 1 } as const
  const RATE = 'POST /api/submit_agent_result_rating'
  await agent.submitRating(rating, 'u1')
  // The rating names no project type, so the default is sent.
  expect(backend.requests.to(RATE)[0]?.json()).toMatchObject({ project_type: 'vedovud_agent', user_id: 'u1' })
  backend.faults.plan(RATE, { answer: json({ status: 3, message: 'Too late.' }) })
  await expect(agent.submitRating(rating, undefined)).rejects.toMatchObject({ serverMessage: 'Too late.' })
  backend.faults.plan(RATE, { answer: json({}, 500) })
  await expect(agent.submitRating(rating, undefined)).rejects.toThrow('http status:500')

  const ABORT = 'GET /api/agent/ask_abort_subagent'
  // Planned answers are used in order. In this one qev is present but says nothing, which
  // outweighs the outer true and gives false.
  backend.faults.plan(ABORT, { answer: json({ status: 0, qev: {}, aborted: true }) })
  backend.faults.plan(ABORT, { answer: json({ status: 0, aborted: true }) })
  const abort = () => agent.abortSubagent({ projectId: 'p', callId: 'c' })
  // The third call has no planned answer and gets the reply of the scripted agent, which also
  // counts as already ended.
  expect([await abort(), await abort(), await abort()]).toEqual([false, true, false])
})
