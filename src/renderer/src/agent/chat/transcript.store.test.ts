import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { afterUse } from '#tests/support/after-use.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { requestIdOf } from '../cards/tool-request.ts'
import { useTranscript } from './transcript.ts'

const useTranscriptOf = (conversation: Parameters<typeof useTranscript>[0]) => {
  const scope = effectScope()
  afterUse(() => scope.stop())
  return scope.run(() => useTranscript(conversation))
}

test('of two open questions the user is asked the newer one first, as the card of the other says', async () => {
  const { agent, open } = await openConversations()
  const ask = (header: string) => ({ header, question: `${header}?`, options: [] })
  agent.scenes.push({
    name: 'two things',
    async play(turn) {
      await Promise.all([turn.ask([ask('Tone')]), turn.ask([ask('Length')])])
    },
  })
  const conversation = open()
  const transcript = useTranscriptOf(conversation)
  const asked = () => transcript?.question.value?.function.arguments ?? ''
  conversation.startNew('two things')
  await waitFor('the newer question', () => asked().includes('Length'))
  transcript?.markAnswered(transcript.question.value?.id ?? '')
  expect(asked()).toContain('Tone')
})

test('a question of a team agent can still be answered after another message', async () => {
  const { open } = await openConversations()
  const target = {
    ownerId: 'ada',
    agentId: 'agent_studio_computer',
    serverId: 'srv_ellison',
    serverSlug: 'ellison-partner',
  }
  const conversation = open({ dezarudTarget: () => target })
  const transcript = useTranscriptOf(conversation)
  conversation.startNew('question')
  const asked = await waitFor('the question', () => transcript?.question.value)
  conversation.send('hello')
  await waitFor('the answer', () => conversation.lines().at(-1)?.startsWith('assistant: '))
  const { id } = await waitFor('the question again', () => transcript?.question.value)
  expect(id).toBe(asked.id)
  conversation.answerQuestion(requestIdOf(asked), [['Short']])
  await waitFor('the end', () => conversation.lines().some(line => line.includes('You answered: Short.')))
})

test('a helper of a turn that was stopped does not seem to work again in the next one', async () => {
  const { agent, open } = await openConversations()
  agent.scenes.push({
    name: 'delegate',
    async play(turn) {
      const task = { description: 'Look', prompt: 'Look for a dry day', helper: 'searcher' }
      await turn.delegate(task, () => new Promise(() => {}))
    },
  })
  const conversation = open()
  const transcript = useTranscriptOf(conversation)
  /** Whether the agent waits for them. */
  const helpers = () =>
    transcript?.blocks.value.flatMap(({ type, key }) => (type === 'task' ? transcript.isAwaited(key) : []))
  conversation.startNew('delegate')
  await waitFor('the helper', () => helpers()?.length === 1)
  expect(helpers()).toEqual([true])
  conversation.cancel()
  conversation.send('delegate')
  await waitFor('the next helper', () => helpers()?.length === 2)
  expect(helpers()).toEqual([false, true])
})
