import { beforeAll, expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { openConversationWindow } from './support/app/conversation-window.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

const openWindow = async () => {
  const { app } = await startMailScreen()
  return {
    agent: app.backend.store.of(scriptedAgent),
    conversation: await openConversationWindow(app.page()),
  }
}

let shown: Awaited<ReturnType<typeof openWindow>>

beforeAll(async () => {
  shown = await openWindow()
})

test('a conversation looks the same while it is played and when it is opened again', async () => {
  const { agent, conversation } = shown
  agent.conduct.isLifelike = false
  const scenes = agent.scenes.filter(({ refusal, name }) => !refusal && name !== 'slow')
  for (const { name } of scenes) {
    const projectId = await conversation.play(name)
    const live = await conversation.blocks()
    await conversation.reopen(projectId)
    expect(await conversation.blocks(), name).toEqual(live)
    expect(live.length, name).toBeGreaterThan(1)
  }
})

test('a turn goes on when its view closes, and the next view hears the end of it', async () => {
  const { agent, conversation } = shown
  const [isBegun, isClosed] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  agent.scenes.push({
    name: 'unseen',
    async play(turn) {
      await turn.say('One sentence.')
      isBegun.resolve()
      await isClosed.promise
      await turn.say('And another one.')
    },
  })
  await conversation.start('unseen')
  await isBegun.promise
  const projectId = await waitFor('the project', () => conversation.read<string | null>('projectId.value'))
  await conversation.close()
  isClosed.resolve()
  await waitFor('the end', () => agent.projects.messagesOf(projectId).length === 3)
  await conversation.reopen(projectId)
  expect(await conversation.read('messages.value.map(message => message.content)')).toEqual([
    'unseen',
    expect.stringContaining('One sentence.'),
    expect.stringContaining('And another one.'),
  ])
})
