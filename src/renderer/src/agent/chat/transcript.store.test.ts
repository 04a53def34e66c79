import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { afterUse } from '#tests/support/after-use.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useTranscript } from './transcript.ts'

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
  const scope = effectScope()
  afterUse(() => scope.stop())
  const transcript = scope.run(() => useTranscript(conversation))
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
