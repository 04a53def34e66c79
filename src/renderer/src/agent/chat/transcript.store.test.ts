/*
 * Runs whole conversations against a test agent and checks what `useTranscript` derives from them:
 * the open question, the order of blocks, the progress indicator and the steps that are still
 * awaited. Most tests push a scene, start it by sending its name as the message, and wait for a
 * visible state before they check. Scenes that never resolve keep a turn running for as long as a
 * test needs it.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { afterUse } from '#tests/support/after-use.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { requestIdOf } from '../cards/tool-request.ts'
import { useTranscript } from './transcript.ts'

/**
 * The watcher and computed values of `useTranscript` need an owner outside a component. The scope
 * stops them after the test. `run` may return undefined by its type, hence the `transcript?.` in
 * the tests.
 */
const useTranscriptOf = (conversation: Parameters<typeof useTranscript>[0]) => {
  const scope = effectScope()
  afterUse(() => scope.stop())
  return scope.run(() => useTranscript(conversation))
}

test('if two questions are open, the composer shows the newer one, and the older card says so', async () => {
  const { agent, open } = await openConversations()
  const ask = (header: string) => ({ header, question: `${header}?`, options: [] })
  agent.scenes.push({
    name: 'two things',
    async play(turn) {
      // Both questions have to be open at once. Awaited one after the other, the second would not
      // be asked before the first had its answer.
      await Promise.all([turn.ask([ask('Tone')]), turn.ask([ask('Length')])])
    },
  })
  const conversation = open()
  const transcript = useTranscriptOf(conversation)
  const asked = () => transcript?.question.value?.function.arguments ?? ''
  conversation.startNew('two things')
  await waitFor('the newer question', () => asked().includes('Length'))
  // Marks the question only in this view and sends no answer. `question` then falls back to the
  // older one, which is still live.
  transcript?.markAnswered(transcript.question.value?.id ?? '')
  expect(asked()).toContain('Tone')
})

test('a question can be answered while the next message waits for the end of the turn', async () => {
  const { open } = await openConversations()
  const conversation = open()
  const transcript = useTranscriptOf(conversation)
  const asked = () => transcript?.question.value
  conversation.startNew('question')
  const question = await waitFor('the question', asked)
  // The turn is still waiting for the answer, so this message waits too. It must not close the
  // question.
  conversation.send('hello')
  expect(asked()?.id).toBe(question.id)
  conversation.answerQuestion(requestIdOf(question), [['Short']])
  await conversation.untilIdle()
  expect(conversation.lines().some(line => line.includes('answered: Short.'))).toBe(true)
  // The last line is the reply to this message, so the message has moved behind the answered
  // question.
  expect(conversation.lines().at(-2)).toBe('user: hello')
})

test("the agent's text shows above a message that waits for the end of the turn", async () => {
  const { open } = await openConversations()
  const conversation = open()
  const transcript = useTranscriptOf(conversation)
  conversation.startNew('question')
  // Sent before the question has arrived, so that the agent's block is added while the message is
  // already waiting.
  conversation.send('hello')
  await waitFor('the question', () => transcript?.question.value)
  expect(transcript?.blocks.value.at(-1)).toMatchObject({ type: 'user', content: 'hello' })
})

test('while the sandbox has not reported its first step, the progress indicator stays', async () => {
  const { agent, open } = await openConversations()
  const started = Promise.withResolvers<void>()
  agent.scenes.push({
    name: 'slow start',
    async play(turn) {
      // Reports a cold start without any phase, the state before the first step.
      turn.setField('session_state.qev_boot', { ask_id: turn.askId, mode: 'cold', phases: [] })
      await started.promise
    },
  })
  const conversation = open()
  const transcript = useTranscriptOf(conversation)
  conversation.startNew('slow start')
  await waitFor('the start', () => conversation.boot.value)
  expect(transcript?.progress.value).toBe('dots')
  // Lets the scene finish. Otherwise `untilIdle` would wait for a turn that never ends.
  started.resolve()
  await conversation.untilIdle()
})

const target = {
  ownerId: 'ada',
  agentId: 'agent_studio_computer',
  serverId: 'srv_ellison',
  serverSlug: 'ellison-partner',
}

test("questions of a team's agent can still be answered after another message, the newest first", async () => {
  const { open } = await openConversations()
  const conversation = open({ dezarudTarget: () => target })
  const transcript = useTranscriptOf(conversation)
  const asked = () => transcript?.question.value
  conversation.startNew('question')
  const first = await waitFor('the question', asked)
  conversation.send('question, again')
  // Returns the question itself, not just true, so that `waitFor` passes it on. If no question is
  // open for a moment, the result is null and the wait continues.
  const second = await waitFor('the next question', () => asked()?.id !== first.id && asked())
  conversation.send('hello')
  await waitFor('the answer', () => conversation.lines().at(-1)?.startsWith('assistant: '))
  for (const [question, answer] of [
    [second, 'Short'],
    [first, 'Friendly'],
  ] as const) {
    // The older question appears only after the newer one has been answered, so each round first
    // waits for its own.
    await waitFor(`the question for ${answer}`, () => asked()?.id === question.id)
    conversation.answerQuestion(requestIdOf(question), [[answer]])
    await waitFor('the end', () => conversation.lines().some(line => line.includes(`answered: ${answer}.`)))
  }
})

test("a team's agent that is working on a later message does not receive the answer to an earlier question", async () => {
  const { agent, open } = await openConversations()
  agent.scenes.push({
    name: 'search',
    // The tool never returns, which keeps the agent busy with the later message.
    play: async turn => void (await turn.callTool('search', {}, () => new Promise(() => {}))),
  })
  const conversation = open({ dezarudTarget: () => target })
  conversation.startNew('question')
  await waitFor('the question', () => conversation.lines().at(-1) === 'assistant: [question]')
  conversation.send('search')
  await waitFor('the search', () => conversation.lines().at(-1) === 'assistant: [search]')
  // Closing and reopening drops the state of the first view, so the result depends on the loaded
  // conversation alone.
  conversation.dispose()
  const again = open()
  const transcript = useTranscriptOf(again)
  await again.resumeProject(conversation.projectId.value ?? '')
  // `canInteract` also decides which questions are live. Waiting for it ensures that null does not
  // merely come from a conversation that is not ready yet.
  await waitFor('the running turn', () => again.canInteract.value)
  expect([again.lines().at(-1), transcript?.question.value]).toEqual(['assistant: [search]', null])
})

test('all steps that the agent has started together show as running, including those after a helper', async () => {
  const { agent, open } = await openConversations()
  const work = () => new Promise<string>(() => {})
  agent.scenes.push({
    name: 'look around',
    // The helper stands between two ordinary tool calls and splits them into two step groups. No
    // call ever finishes, so both groups have to count as awaited, not just the last.
    async play(turn) {
      await Promise.all([
        turn.callTool('webfetch', { url: 'https://tides.example' }, work),
        turn.delegate({ description: 'Look', prompt: 'Look for a dry day', helper: 'searcher' }, work),
        turn.callTool('glob', { pattern: '*.md' }, work),
      ])
    },
  })
  const conversation = open()
  const transcript = useTranscriptOf(conversation)
  const groups = () =>
    transcript?.blocks.value.flatMap(({ type, key }) =>
      type === 'step-group' ? transcript.isAwaited(key) : [],
    )
  conversation.startNew('look around')
  await waitFor('both groups', () => groups()?.length === 2)
  expect(groups()).toEqual([true, true])
})

test('a helper of a stopped turn does not show as running in the next one', async () => {
  const { agent, open, relay } = await openConversations()
  agent.scenes.push({
    name: 'delegate',
    async play(turn) {
      const task = { description: 'Look', prompt: 'Look for a dry day', helper: 'searcher' }
      await turn.delegate(task, () => new Promise(() => {}))
    },
  })
  const conversation = open()
  const transcript = useTranscriptOf(conversation)
  /** Whether the agent is waiting for each helper. */
  const helpers = () =>
    transcript?.blocks.value.flatMap(({ type, key }) => (type === 'task' ? transcript.isAwaited(key) : []))
  conversation.startNew('delegate')
  await waitFor('the helper', () => helpers()?.length === 1)
  expect(helpers()).toEqual([true])
  // The cancelled helper never returned a result. It stops being awaited because the next user
  // message moves the start of the turn behind it.
  conversation.cancel()
  conversation.send('delegate')
  await waitFor('the next helper', () => helpers()?.length === 2)
  expect(helpers()).toEqual([false, true])

  conversation.cancel()
  // With the relay frozen, the check sees the state directly after sending: the conversation is
  // already busy, and both helpers lie before the new message.
  const thaw = relay.freeze()
  await conversation.retryConnection()
  conversation.send('hello')
  expect([conversation.busy.value, helpers()]).toEqual([true, [false, false]])
  thaw()
})
