/*
 * Drives DezarudMailSession against a scripted local backend and checks both what the session
 * reports and what the backend receives. openConversation sets up one backend, one project and a
 * fast clock; its open() then builds a session on that project, and a second call stands for
 * reopening the conversation. Frames and states go into one list, heard, as short words, so their
 * relative order can be compared, while message contents are kept apart in messages. Faults and
 * held answers are planned on the backend before the action whose request they should hit.
 */
import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { json } from '#local-backend/answers.ts'
import { teamAgents } from '#local-backend/team-chat/team-agents.ts'
import { teamChat } from '#local-backend/team-chat/team-chat.ts'
import { type Clock, systemClock } from '#main/foundation/clock.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openTeamChat } from '#tests/support/open-team-chat.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import type { QevFrame } from '../sandbox/frame.ts'
import { DezarudMailSession } from './mail-session.ts'

const AGENT = 'GET /api/digital-employee/agents/{id}'
const SEND = 'POST /api/digital-employee/messages/send'
const WORKSPACE = '/api/digital-employee/vedovud/projects/{project}/agents/{agent}'
/**
 * Without "as const" a template literal has the type string, not the exact route text.
 */
const SNAPSHOT = `GET ${WORKSPACE}` as const
const THREAD = `POST ${WORKSPACE}/thread` as const
const ACTION = `POST ${WORKSPACE}/actions` as const

const target = {
  ownerId: 'ada',
  agentId: 'agent_studio_computer',
  serverId: 'srv_ellison',
  serverSlug: 'ellison-partner',
}
/**
 * The session's idle wait of 5000 ms takes 100 ms here, and its busy wait of 750 ms takes 15 ms.
 */
const SPEED = 50

/** Opens a conversation with an agent of the user's team. The session's time runs fifty times as fast. */
const openConversation = async () => {
  const { backend, start } = await openTeamChat()
  const { projects } = backend.store.of(scriptedAgent)
  const { id: projectId } = projects.create({ type: 'vedovud_agent', name: 'Lunch', sessionState: {} })
  const dezarudService = start()
  const delays: number[] = []
  const clock: Clock = {
    ...systemClock,
    startTimer(delayMs, fire) {
      // The wait is recorded before it is divided, so tests compare with the session's own 750 and
      // 5000.
      delays.push(delayMs)
      return systemClock.startTimer(delayMs / SPEED, fire)
    },
  }
  return {
    backend,
    projectId,
    /** The waits between two reads. */
    delays,
    agents: backend.store.of(teamAgents),
    // Each call has its own heard and messages, but delays, backend and project are shared by all
    // sessions of the test.
    open() {
      const heard: string[] = []
      const messages: unknown[] = []
      const session = new DezarudMailSession({
        dezarudService,
        target,
        clock,
        onFrame(frame) {
          const words = describe(frame)
          if (words) heard.push(words)
          // Only a message that describe has no words for gets here, so a message_start is found
          // in heard and not in messages.
          if (frame.type === 'message' && !words) messages.push(frame.payload.message)
        },
        onState: state => void heard.push(state),
      })
      // A test may also close the session itself, because a second close only sets the flag,
      // raises the generation and cancels the timer again.
      afterUse(() => session.close())
      return {
        session,
        heard,
        messages,
        attach: () => session.connectAndAttach({ projectId }),
        // Searches everything heard so far, so words from an earlier step match at once. Tests
        // empty heard first when they wait for a repeated word such as 'ready'.
        until: (words: string) => waitFor(words, () => heard.includes(words)),
      }
    },
  }
}

/** Describes a frame in short. Messages are checked separately. */
const describe = (frame: QevFrame): string | undefined => {
  if (frame.type === 'qev.ack') return `ack ${frame.injectId ?? frame.askId}`
  if (frame.type === 'qev.ask.ended') return `ended ${frame.reason}`
  if (frame.type === 'sys.error') return `${frame.fatal ? 'fatal ' : ''}error ${frame.code}`
  if (frame.type !== 'message') return frame.type
  // Returning undefined is what makes onFrame store the message.
  return frame.messageType === 'message_start' ? `start ${frame.payload.client_message_id}` : undefined
}

test('an agent of the team takes a prompt, asks, and goes on with the answer', async () => {
  const { backend, open, delays, agents } = await openConversation()
  const { session, heard, attach, until, messages } = open()
  await attach()
  // splice(0) also empties the list, so that until('ready') below waits for the end of the turn
  // and not for this first 'ready'.
  expect(heard.splice(0)).toEqual(['connecting', 'ready', 'sys.ready'])

  delays.length = 0
  const begin = Promise.withResolvers<void>()
  // Keeps the work in the 'queued' phase until begin is resolved, so that this state can be
  // observed.
  agents.startHeldUntil = begin.promise
  // One answer in between fails, and the next is a gateway's page.
  backend.faults.plan(SNAPSHOT, { answer: json({}, 503) })
  backend.faults.plan(SNAPSHOT, { answer: { status: 200, body: '<html>' } })
  const askId = session.ask({ prompt: 'question', clientMessageId: 'message-1' })
  await until('queued')
  // A busy snapshot is followed by a wait of 750 ms and a read that fails for a temporary reason
  // by one of 5000 ms. The 5000 therefore shows that the failed reads were survived, and the
  // unchanged ask id that the turn goes on.
  expect([session.activeAskId, delays.includes(5000)]).toEqual([askId, true])
  begin.resolve()
  type Asking = { tool_calls?: { function: { arguments: string } }[] }
  const call = await waitFor('the question', () =>
    messages.map(message => (message as Asking).tool_calls?.[0]).find(Boolean),
  )
  // The user's answer and its first repetition fail too.
  backend.faults.plan(ACTION, { answer: json({}, 503) })
  backend.faults.plan(ACTION, { answer: { status: 200, body: '<html>' } })
  // The first post fails and marks the answer as lost. A later successful read repeats it, that
  // post fails too, and the third one arrives.
  session.answerQuestion(JSON.parse(call.function.arguments).request_id, [['Short']])
  await until('ready')
  // The first 'asking' comes from ask() itself, before anything is sent, and the second from the
  // snapshot after the queue. Work that continues after the answer reports no third one, because
  // an unchanged state is not repeated.
  expect(heard).toEqual([
    'asking',
    `ack ${askId}`,
    'queued',
    'start message-1',
    'asking',
    'ended completed',
    'ready',
  ])
  expect(messages.at(-1)).toMatchObject({ content: expect.stringContaining('Short') })

  // Between two turns there are fewer reads, and nothing is reported twice.
  delays.length = 0
  await waitFor('two more reads', () => delays.length >= 2)
  // The 7 is the length of the list above, so the idle reads have added nothing.
  expect([session.activeAskId, new Set(delays), heard.length]).toEqual([undefined, new Set([5000]), 7])
  expect(new Set(messages.map(message => JSON.stringify(message))).size).toBe(messages.length)
  // With no work to follow, a read names the last completed work, and the backend can answer that
  // nothing has changed.
  expect(backend.requests.to(SNAPSHOT).at(-1)?.query.get('unchanged_inbox_id')).toContain('inbox_')
})

test('a prompt that follows another one is the one that is followed', async () => {
  const { backend, open, delays } = await openConversation()
  const { session, heard, attach, until } = open()
  await attach()
  const posted = Promise.withResolvers<void>()
  backend.faults.plan(SEND, { heldUntil: posted.promise })
  const first = session.ask({ prompt: 'question' })
  // The second prompt has to come while the first is being posted. The first then finds that its
  // generation has passed and is set aside without an ack.
  await backend.requests.waitFor(SEND)
  const second = session.ask({ prompt: 'anything' })
  posted.resolve()
  await until(`ack ${second}`)
  await until('ended completed')
  delays.length = 0
  // Gives a late ack of the first prompt time to show up before its absence is checked.
  await waitFor('two more reads', () => delays.length >= 2)
  expect(heard).not.toContain(`ack ${first}`)
})

test('prompts in quick succession all reach the agent, in order, even if the conversation is closed', async () => {
  const { backend, open, projectId } = await openConversation()
  const { session, attach } = open()
  await attach()
  // The first prompt takes longest to arrive.
  backend.faults.plan(SEND, { delayMs: 200 })
  for (const prompt of ['one', 'two', 'three']) session.ask({ prompt })
  await backend.requests.waitFor(SEND)
  // Closing raises the generation but does not empty the queue. A waiting prompt is skipped only
  // after a failure of the session or a stop, so 'two' and 'three' are still posted.
  session.close()
  const { posts } = backend.store.of(teamChat).channel(`thread_${projectId}_${target.agentId}`)
  // Counts only posts with a muid, of which each prompt has to leave exactly one.
  const texts = () => posts.flatMap(({ muid, text }) => (muid ? [text] : []))
  await waitFor('three messages', () => texts().length === 3)
  expect(texts()).toEqual(['one', 'two', 'three'])
})

test('a prompt whose answer is lost still starts its turn, and only once', async () => {
  const { backend, open, projectId } = await openConversation()
  const { session, heard, attach, until } = open()
  await attach()
  // The backend posts the message but its answer is lost, so a second post would show that a
  // repetition was taken for a new prompt.
  backend.faults.plan(SEND, { drop: 'after-effect' })
  session.ask({ prompt: 'anything', clientMessageId: 'message-1' })
  await until('ended completed')
  expect(heard).toContain('start message-1')
  const { posts } = backend.store.of(teamChat).channel(`thread_${projectId}_${target.agentId}`)
  expect(posts.filter(({ muid }) => muid)).toHaveLength(1)
})

test('prompts that were being sent when the application was killed reach the agent, and only once', async () => {
  const { backend, open, projectId } = await openConversation()
  const killed = open()
  await killed.attach()
  // One lost answer is recovered from, as in the test above. After two the session reports
  // 'error', and what it could not confirm stays undelivered.
  backend.faults.plan(SEND, { drop: 'after-effect' }, 2)
  killed.session.ask({ prompt: 'one' })
  killed.session.ask({ prompt: 'two' })
  await killed.until('error')
  // The round trip through JSON shows that the undelivered prompts survive being stored as text.
  const stored = JSON.parse(JSON.stringify(killed.session.readUndelivered()))

  const { session, attach } = open()
  // Has to come before attach, because resend only remembers the prompts and connectAndAttach
  // sends them as its last step.
  session.resend(stored)
  await attach()
  // readUndelivered leaves out the prompts field when none remain.
  await waitFor('the agent to have both', () => !session.readUndelivered().prompts)
  const { posts } = backend.store.of(teamChat).channel(`thread_${projectId}_${target.agentId}`)
  expect(posts.flatMap(({ muid, text }) => (muid ? [text] : []))).toEqual(['one', 'two'])
})

test('earlier work is followed to its end after a newer prompt, and stopped together with it', async () => {
  const { backend, open, agents, projectId } = await openConversation()
  const { session, heard, attach, until, messages } = open()
  await attach()
  const askQuestion = async (clientMessageId: string) => {
    // Otherwise the search below could find the request id of an earlier question.
    messages.length = 0
    session.ask({ prompt: 'question', clientMessageId })
    // The arguments are JSON inside JSON, so the quotes around the id are escaped. \W+ skips them:
    // request_id\":\"abc-1 gives abc-1.
    const call = await waitFor('the question', () => /request_id\W+([\w-]+)/.exec(JSON.stringify(messages)))
    return { requestId: call[1] ?? '', id: agents.find(projectId, target.agentId)?.id }
  }
  const { requestId, id } = await askQuestion('message-1')
  session.ask({ prompt: 'anything', clientMessageId: 'message-2' })
  // When the newer prompt is done, the session takes up the overtaken work again and acknowledges
  // it under an id made from that work.
  await until(`ack return-${id}`)
  expect(heard).toContain('ended completed')
  // The answer goes to the work whose last snapshot contains this request id, and not simply to
  // the newest.
  session.answerQuestion(requestId, [['Short']])
  await waitFor('the answer', () => JSON.stringify(messages).includes('You answered: Short.'))
  await waitFor('the end', () => session.activeAskId === undefined)
  // Following message-1 a second time must not announce its start again.
  expect(heard.filter(words => words.startsWith('start'))).toEqual(['start message-1', 'start message-2'])

  const overtaken = await askQuestion('message-3')
  const latest = await askQuestion('message-4')
  await session.abortAndClose()
  const actions = backend.requests.to(ACTION).map(request => request.json() as Record<string, string>)
  const stopped = actions.filter(({ action }) => action === 'stop').map(({ inbox_id: taskId }) => taskId)
  // The stops are sent together, so they are compared without regard to order.
  expect(new Set(stopped)).toEqual(new Set([overtaken.id, latest.id]))
})

test('a stop before the prompt is sent posts nothing, and one while it is being sent stops the new run', async () => {
  const { backend, open } = await openConversation()
  const { session, heard, attach, until } = open()
  await attach()
  const [online, posted] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  // The online check precedes the post, so holding it leaves time to stop a prompt that has not
  // been sent.
  backend.faults.plan(AGENT, { heldUntil: online.promise })
  session.ask({ prompt: 'slow' })
  await backend.requests.waitFor(AGENT)
  session.abort()
  online.resolve()
  await until('ended aborted')
  expect([backend.requests.to(SEND), session.activeAskId]).toEqual([[], undefined])
  // The second wait for 'ended aborted' would otherwise be met by the first one.
  heard.length = 0

  backend.faults.plan(SEND, { heldUntil: posted.promise })
  session.ask({ prompt: 'question' })
  await backend.requests.waitFor(SEND)
  // The work has no id yet, so the stop is only noted on the prompt and sent as soon as the post
  // returns one.
  session.abort()
  posted.resolve()
  await until('ended aborted')
  const { body } = await backend.requests.waitFor(ACTION)
  expect(JSON.parse(String(body))).toMatchObject({ action: 'stop' })
  await until('ready')
})

test('cancelling and leaving while the prompt is being sent still stops the agent, without further events', async () => {
  const { backend, open, agents, projectId } = await openConversation()
  const { session, heard, attach } = open()
  await attach()
  const posted = Promise.withResolvers<void>()
  backend.faults.plan(SEND, { heldUntil: posted.promise })
  session.ask({ prompt: 'question' })
  await backend.requests.waitFor(SEND)
  heard.length = 0
  const stopped = session.abortAndClose()
  posted.resolve()
  // Resolves only after the prompt has arrived and its stop has been sent, although the session is
  // already closed and reports nothing more.
  await stopped
  const isBusy = () => agents.find(projectId, target.agentId)?.isBusy
  expect([backend.requests.to(ACTION).length, isBusy(), heard]).toEqual([1, false, []])
  expect(() => session.ask({ prompt: 'more' })).toThrow('Vedovud conversation is closed')
})

test('a stop whose request is lost still reaches the agent', async () => {
  const { backend, open, agents, projectId } = await openConversation()
  const { session, attach, until } = open()
  await attach()
  // After the ack the session knows the id of the work, so the stop is addressed to it directly.
  await until(`ack ${session.ask({ prompt: 'question' })}`)
  backend.faults.plan(ACTION, { drop: 'before-effect' })
  await session.abortAndClose()
  await waitFor('the agent to stop', () => agents.find(projectId, target.agentId)?.isBusy === false)
})

test('a conversation that is opened again joins the run, and reports if the last one has failed', async () => {
  const { open, agents, projectId } = await openConversation()
  const first = open()
  await first.attach()
  first.session.ask({ prompt: 'permission' })
  const { id } = await waitFor('the work', () => {
    const task = agents.find(projectId, target.agentId)
    return task && Object.entries(task.snapshot).flat().includes('working') && task
  })
  // A plain close does not stop the agent, which leaves a run for the next session to join.
  first.session.close()

  const second = open()
  await second.attach()
  const resumed = `resume-${id}`
  // The read during attach finds the run and reports 'asking'. The 'ready' that follows would hide
  // this, so the state is reported once more at the end.
  expect(second.heard).toEqual(['connecting', `ack ${resumed}`, 'asking', 'ready', 'sys.ready', 'asking'])
  expect(second.session.activeAskId).toBe(resumed)
  second.session.abort()
  await second.until('ended aborted')

  second.heard.length = 0
  second.session.ask({ prompt: 'failure' })
  await second.until('error')
  const failed = 'error vedovud_agent_execution_failed'
  expect(second.heard.slice(-3)).toEqual([`fatal ${failed}`, 'ended failed', 'error'])
  const third = open()
  await third.attach()
  // Without a running ask the earlier failure is reported after 'sys.ready' and is not fatal, so
  // the conversation stays usable.
  expect(third.heard).toEqual(['connecting', 'ready', 'sys.ready', failed])
})

// Each row has the end of the test's name, the expected code, and the change that causes the
// error. The code is undefined where the error has only a message.
test.each<[string, string | undefined, (opened: Awaited<ReturnType<typeof openConversation>>) => void]>([
  ['is away', 'vedovud_agent_offline', ({ agents }) => void agents.statuses.set(target.agentId, 'offline')],
  ['is not ready', undefined, ({ agents }) => void agents.statuses.set(target.agentId, 'updating')],
  [
    'needs a newer program',
    'vedovud_local_update_required',
    ({ backend }) =>
      void backend.faults.plan(SNAPSHOT, {
        answer: json({ detail: 'vedovud_local_update_required' }, 409),
      }),
  ],
  [
    'does not take the message',
    undefined,
    ({ backend }) => void backend.faults.plan(SEND, { answer: json({ comet_message_id: '1' }) }),
  ],
  [
    'works on something else',
    undefined,
    ({ backend }) => void backend.faults.plan(SNAPSHOT, { answer: json({ inbox_id: 'another' }) }),
  ],
])('a turn ends with an error when the agent %s', async (_, code, spoil) => {
  const opened = await openConversation()
  const { session, heard, attach, until } = opened.open()
  await attach()
  // Applied after attach, so that the turn meets the problem and not the opening of the
  // conversation.
  spoil(opened)
  session.ask({ prompt: 'question' })
  await until('error')
  // A missing code is written out by describe, as 'fatal error undefined'.
  expect(heard.slice(-2)).toEqual([`fatal error ${code}`, 'error'])
})

test('if the server has no threads, the agent is followed only while it works', async () => {
  const { backend, open, delays } = await openConversation()
  backend.faults.plan(THREAD, { answer: json({}, 404) })
  const { session, attach, until } = open()
  await attach()
  session.ask({ prompt: 'anything' })
  await until('ended completed')
  // A wait of 5000 would mean that the session kept reading after the run had ended.
  expect(delays.filter(delay => delay !== 750)).toEqual([])

  const online = Promise.withResolvers<void>()
  // The first prompt has already made such requests, so the wait below has to count from here.
  const { length } = backend.requests.to(AGENT)
  backend.faults.plan(AGENT, { heldUntil: online.promise })
  session.ask({ prompt: 'question' })
  await backend.requests.waitFor(AGENT, length + 1)
  session.abort()
  online.resolve()
  await until('ended aborted')
  expect(backend.requests.to(ACTION)).toEqual([])

  // With a thread this answer would lead to another read, as in the first test. Without one it
  // ends the turn.
  backend.faults.plan(SNAPSHOT, { answer: json({}, 503) })
  session.ask({ prompt: 'question' })
  await until('error')
})
