/*
 * Runs conversation views against a test backend and checks that answers, messages and stops get
 * through when connections die, views close or a request fails. Each test opens its own world and
 * leaves a view in an awkward state, often by freezing, cutting or taking down the relay. It then
 * acts, lets the data flow again and polls for the result. The helpers below cover the shared
 * steps: waiting for the agent's question, reading the last line, and closing one view to resume
 * its project in another.
 */
import { expect, test } from 'vitest'
import { watch } from 'vue'
import { json } from '#local-backend/answers.ts'
import { type OpenConversation, openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'

type World = Awaited<ReturnType<typeof openConversations>>

/**
 * Looks only at the last line, so it succeeds once the words stand at the end of the conversation.
 * An empty conversation just keeps the wait going.
 */
const saysLast = (conversation: OpenConversation, words: string): Promise<unknown> =>
  waitFor(words, () => conversation.lines().at(-1)?.includes(words))

/**
 * Takes the first tool call in the whole conversation, so the question has to be the first call
 * that the agent makes. The id comes from the call's arguments and is what answerQuestion needs.
 */
const untilAsked = async (conversation: OpenConversation): Promise<string> => {
  const { args } = await waitFor(
    'the question',
    () =>
      conversation.canInteract.value && conversation.messages.value.flatMap(({ toolCalls }) => toolCalls)[0],
  )
  return JSON.parse(args).request_id
}

/** Closes the view while no data gets through, and reopens the conversation on a working connection. */
const comeBack = async ({ open, relay }: World, left: OpenConversation, thaw: () => void) => {
  const projectId = left.projectId.value ?? ''
  left.dispose()
  relay.cut()
  const conversation = open()
  // Counted before the project is resumed, so that the wait below notices a connection opened at
  // any time during the resume.
  const known = relay.connections
  await conversation.resumeProject(projectId)
  await waitFor('the next connection', () => relay.connections > known)
  // Thawing earlier could let data through before the new view has a connection of its own, and
  // the test would no longer show that the new one is used.
  thaw()
  return conversation
}

test('an answer reaches the agent although its connection was given up', async () => {
  const { open, relay } = await openConversations()
  const conversation = open()
  conversation.startNew('question')
  const requestId = await untilAsked(conversation)
  const bringBack = relay.takeDown()
  conversation.answerQuestion(requestId, [['Short']])
  // The connection may come back only after the view has reported the loss. Otherwise the answer
  // might arrive without any retry.
  await waitFor('the loss', () => conversation.showConnLost.value)
  bringBack()
  await conversation.retryConnection()
  await saysLast(conversation, 'You answered: Short.')
  expect(conversation.error.value).toBe('')
})

test('an answer and a message reach the agent although their view has closed on a dead connection', async () => {
  const world = await openConversations()
  const asked = world.open()
  asked.startNew('question')
  const requestId = await untilAsked(asked)
  let thaw = world.relay.freeze()
  asked.answerQuestion(requestId, [['Short']])
  const answered = await comeBack(world, asked, thaw)
  await saysLast(answered, 'You answered: Short.')
  // The first turn has to end here, so that the second half tests an ordinary message and not one
  // sent into a running turn.
  await answered.untilIdle()

  thaw = world.relay.freeze()
  answered.send('hello')
  const conversation = await comeBack(world, answered, thaw)
  // Searches all lines, because a reply of the agent may already follow the message.
  await waitFor('the message', () => conversation.lines().includes('user: hello'))
})

test('a stop reaches the agent although the view has only just reconnected', async () => {
  const { agent, open, relay } = await openConversations()
  const left = open()
  left.startNew('question')
  await untilAsked(left)
  const projectId = left.projectId.value ?? ''
  left.dispose()

  const thaw = relay.freeze()
  const conversation = open()
  // The caller states that a turn is running, since the frozen relay cannot tell the view.
  await conversation.resumeProject(projectId, { knownGenerating: true })
  conversation.cancel()
  thaw()
  // Reads what the agent has stored, as the view alone could look stopped while the turn goes on.
  const isStopped = () => agent.projects.messagesOf(projectId).at(-1)?.content === 'The turn was stopped.'
  await waitFor('the agent to stop', isStopped)
})

test('a stop reaches the agent although the view is still loading the history', async () => {
  const { agent, open } = await openConversations()
  const left = open()
  left.startNew('question')
  await untilAsked(left)
  const projectId = left.projectId.value ?? ''
  left.dispose()

  const conversation = open()
  // Deliberately not awaited: the stop on the next line has to come while the history is still
  // loading.
  const opened = conversation.resumeProject(projectId, { knownGenerating: true })
  conversation.cancel()
  expect(conversation.busy.value).toBe(false)
  // A waiting question is sent in the same way, as soon as the conversation accepts one.
  watch(conversation.executionBlocked, () => conversation.send('and now?'), { flush: 'sync', once: true })
  await opened
  expect(conversation.projectId.value).toBe(projectId)
  // The message sent during the load comes back to the caller, and the early stop has not kept the
  // project from opening.
  expect(conversation.returned).toEqual(['and now?'])
  const isStopped = () => agent.projects.messagesOf(projectId).at(-1)?.content === 'The turn was stopped.'
  await waitFor('the agent to stop', isStopped)
})

test('a message whose confirmation was lost with its view is not sent again', async () => {
  const { agent, open, relay } = await openConversations()
  const left = open()
  left.startNew('hello')
  await left.untilIdle()
  const projectId = left.projectId.value ?? ''
  // Counts on the agent's side, where a message sent twice would show up as an extra entry.
  const countStored = () => agent.projects.messagesOf(projectId).filter(({ role }) => role === 'user').length
  agent.conduct.isSilent = true
  left.send('hello')
  // The agent has now stored the second message while it stays silent, so the view closes without
  // having seen a confirmation.
  await waitFor('the second message', () => countStored() === 2)
  left.dispose()
  agent.conduct.isSilent = false

  const conversation = open()
  await conversation.resumeProject(projectId)
  await waitFor('the connection', () => conversation.status.value === 'ready')
  conversation.send('slow')
  // A later message serves as the marker: once three are stored, a repeated "hello" would have had
  // its chance to appear, and the check of the lines below would find three instead of two.
  await waitFor('what comes after it', () => countStored() === 3)
  expect(relay.connections).toBe(2)
  expect(conversation.lines().filter(line => line === 'user: hello')).toHaveLength(2)
})

/**
 * Both cases leave a "hello" waiting behind a frozen relay. One creates its project with that
 * message, the other sends it after a finished turn, and both return once the project id is known.
 */
const earlierMessages: readonly (readonly [string, (world: World) => Promise<OpenConversation>])[] = [
  [
    'the first of its conversation',
    async ({ open, relay }) => {
      relay.freeze()
      const left = open()
      left.startNew('hello')
      await waitFor('the project', () => left.projectId.value)
      return left
    },
  ],
  [
    'a later one',
    async ({ open, relay }) => {
      const left = open()
      left.startNew('steps')
      await left.untilIdle()
      relay.freeze()
      left.send('hello')
      return left
    },
  ],
]

test.each(earlierMessages)(
  'a message that still waits from an earlier view, %s, survives another view without a connection',
  async (_, send) => {
    const world = await openConversations()
    const { agent, main, open, relay } = world
    const left = await send(world)
    const projectId = left.projectId.value ?? ''
    left.dispose()
    const bringBack = relay.takeDown()
    const conversation = open()
    await conversation.resumeProject(projectId)
    await waitFor('the lost connection', () => conversation.error.value)
    conversation.send('echo failed')
    await waitFor('the failure', () => conversation.canRetry.value)

    // Frozen before the relay is brought back, so the retry can start but none of its data
    // arrives. That keeps the message open for the cancel below, which hands its text back.
    const thaw = relay.freeze()
    bringBack()
    // Taken before the retry, so that only a start caused by it ends the wait.
    const starts = main.callsOf('start').length
    conversation.retryFailedSend()
    await waitFor('the next try', () => main.callsOf('start').length > starts)
    expect(conversation.cancel()).toBe('echo failed')
    thaw()
    conversation.send('echo once more')
    const readSaid = () =>
      agent.projects
        .messagesOf(projectId)
        .flatMap(({ role, content }) => (role === 'user' ? [JSON.stringify(content)] : []))
        .join()
    await waitFor('the last message', () => readSaid().includes('echo once more'))
    // Splitting at "hello" gives two pieces only if the word occurs exactly once: one piece would
    // mean a lost message, three a repeated one.
    expect(readSaid().split('hello')).toHaveLength(2)
  },
)

test("an answer that did not reach a team's agent is sent with the next connection", async () => {
  const { backend, open } = await openConversations()
  const dezarudTarget = {
    ownerId: 'ada',
    agentId: 'agent_studio_computer',
    serverId: 'srv_ellison',
    serverSlug: 'ellison-partner',
  }
  const conversation = open({ dezarudTarget: () => dezarudTarget })
  conversation.startNew('question')
  const requestId = await untilAsked(conversation)
  backend.faults.plan('POST /api/digital-employee/vedovud/projects/{project}/agents/{agent}/actions', {
    answer: json({}, 422),
  })
  // The planned 422 rejects this answer. The test never calls answerQuestion again, so the reply
  // at the end shows that the retry itself delivers it.
  conversation.answerQuestion(requestId, [['Short']])
  await waitFor('the failure', () => conversation.error.value !== '' && !conversation.busy.value)
  await conversation.retryConnection()
  await saysLast(conversation, 'You answered: Short.')
})
