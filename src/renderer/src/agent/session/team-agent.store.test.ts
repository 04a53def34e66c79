/*
 * Runs whole conversations with a team's agent against the local backend and compares the lines
 * that a user would see. A conversation opened with `target` goes to the team's agent, and one
 * opened without it serves as the user's own agent or as a second view. The tests first cover
 * ordinary turns, files and questions, then two views of one conversation, stopped turns whose
 * history arrives late or not at all, and an agent that is offline. Answers arrive asynchronously,
 * so each test waits for a visible state before it goes on.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { teamAgents } from '#local-backend/team-chat/team-agents.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'

/**
 * The request that reads the history. The tests for stopped turns count it or make it fail.
 */
const HISTORY = 'GET /api/project'
const target = {
  ownerId: 'ada',
  agentId: 'agent_studio_computer',
  serverId: 'srv_ellison',
  serverSlug: 'ellison-partner',
}

test("a conversation with a team's agent looks like one with the user's own agent", async () => {
  const { open } = await openConversations()
  const [sandbox, team] = [open(), open({ dezarudTarget: () => target })]
  // One after the other, so each turn has ended before its lines are compared.
  for (const conversation of [sandbox, team]) {
    conversation.startNew('steps')
    await conversation.untilIdle()
  }
  const steps = sandbox.lines()
  expect(team.lines()).toEqual(steps)
  // The length guards against a comparison of two nearly empty conversations, which would also be
  // equal.
  expect([steps.length > 3, sandbox.error.value, team.error.value]).toEqual([true, '', ''])

  team.send('anything')
  await team.untilIdle()
  // The lines of the first turn must still be there, unchanged, before the new message and its
  // answer.
  expect(team.lines()).toEqual([...steps, 'user: anything', expect.stringContaining('assistant: ')])
})

test("a draft that exists only on this device reaches a team's agent as a file", async () => {
  const { open } = await openConversations()
  const team = open({ dezarudTarget: () => target })
  const file = { name: 'draft.json', ext: 'json', size: 9, privateStorageUrl: 'https://files.example/draft' }
  team.startNew('echo', [], [file])
  await team.untilIdle()
  expect(team.lines().at(-1)).toContain('- draft.json')
})

test("a question of a team's agent can be answered in the window, and the conversation can be opened again", async () => {
  const { open } = await openConversations()
  const team = open({ dezarudTarget: () => target })
  team.startNew('question')
  // Message 0 is the user's own, so the answer that holds the question is message 1.
  const call = await waitFor('the question', () => team.messages.value[1]?.toolCalls[0])
  // The answer must name the request, whose id is found in the JSON arguments of the call.
  const { request_id: id } = JSON.parse(call.args)
  team.answerQuestion(id, [['Short']])
  await team.untilIdle()
  expect(team.lines().at(-1)).toContain('You answered: Short.')
  const projectId = team.projectId.value ?? ''
  // The first view is closed before the second opens, so the second has to restore the
  // conversation by its project id. The lines of the closed view can still be read for the
  // comparison below.
  team.dispose()

  const again = open()
  await again.resumeProject(projectId)
  await waitFor('the agent', () => again.status.value === 'ready')
  expect(again.lines()).toEqual(team.lines())
})

test('a view that takes back the conversation during a turn also shows the messages from the other view', async () => {
  const { open } = await openConversations()
  const team = open({ dezarudTarget: () => target })
  team.startNew('hello')
  await team.untilIdle()
  // This view gets no target, just the project id, and continues the conversation while `team` is
  // not told of it.
  const other = open()
  await other.resumeProject(team.projectId.value ?? '')
  other.send('anything')
  await other.untilIdle()
  other.send('question')
  // The question keeps the turn open, so `team` catches up in the middle of it, after one complete
  // turn that it has missed as well.
  await waitFor('the question', () => other.messages.value.at(-1)?.toolCalls[0])

  await team.catchUp(() => true)
  await waitFor('the running turn', () => team.canInteract.value)
  expect(team.lines()).toEqual(other.lines())
})

// With status 503 the history cannot supply the messages, so the window has to keep them itself.
// With 200 they are in both places and must not show twice.
test.each([
  ['', 200],
  [', also when the history cannot be read', 503],
])(
  "after a stop, a message that a team's agent has received does not return, and shows once%s",
  async (_, status) => {
    const { backend, open } = await openConversations()
    const team = open({ dezarudTarget: () => target })
    team.startNew('question')
    await waitFor('the question', () => team.messages.value[1]?.toolCalls[0])
    team.send('question, again')
    team.send('question, at last')
    await waitFor('the last one', () => team.lines().filter(line => line.includes('[question]')).length === 2)
    // Counted before the stop, so that the wait below ends with a request made after it and not
    // with an earlier one.
    const { length } = backend.requests.to(HISTORY)
    if (status !== 200) backend.faults.plan(HISTORY, { answer: json({}, status) })
    // Neither the result of `cancel` nor the `returned` list below may hand back a message,
    // because the agent has received all three.
    expect(team.cancel()).toBe('')
    await backend.requests.waitFor(HISTORY, length + 1)
    await waitFor('the agent', () => team.status.value === 'ready')
    expect(team.lines().filter(line => line.startsWith('user'))).toEqual([
      'user: question',
      'user: question, again',
      'user: question, at last',
    ])
    expect(team.returned).toEqual([])
  },
)

test('a message from an earlier stopped turn shows only once, even if its history arrives after the next stop', async () => {
  const { backend, open } = await openConversations()
  const team = open({ dezarudTarget: () => target })
  // Counts the answers that hold a tool call, which shows how far the agent has come.
  const readQuestions = () => team.messages.value.filter(({ toolCalls }) => toolCalls[0])
  const texts = ['question', 'question, again', 'question, at last', 'question, anew']
  team.startNew('question')
  await waitFor('the question', () => readQuestions().length === 1)
  for (const text of texts.slice(1, 3)) team.send(text)
  await waitFor('the last one', () => readQuestions().length === 2)
  // The first stop gets no history, so the messages of its turn are still waiting for one when the
  // next turn is stopped.
  backend.faults.plan(HISTORY, { answer: json({}, 503) })
  team.cancel()
  await waitFor('the agent', () => team.status.value === 'ready')
  team.send('question, anew')
  await waitFor('the new one', () => readQuestions().length === 3)
  team.cancel()
  // The window has seen three questions so far. The fourth shows that the history has arrived,
  // which is when messages could appear twice.
  await waitFor('the history', () => readQuestions().length === 4)
  // Four messages in the order of sending, each once, although they come from two stopped turns.
  expect(team.lines().filter(line => line.startsWith('user'))).toEqual(texts.map(text => `user: ${text}`))
})

test("an unavailable team's agent refuses the prompt with a message for the user", async () => {
  const { backend, open } = await openConversations()
  // Set before the conversation starts, so the very first prompt meets the offline agent.
  backend.store.of(teamAgents).statuses.set(target.agentId, 'offline')
  const team = open({ dezarudTarget: () => target })
  team.startNew('hello')
  // Waits for the error and not for the end of a turn, since the prompt is refused.
  await waitFor('the refusal', () => team.error.value !== '')
  expect(team.error.value).toContain('offline')
})
