/*
 * Lets the agent answer while the user is on another screen, and checks that the rail marks it. A
 * promise holds the answer back until the user has left the conversation, and the mark must then
 * outlast a restart.
 */
import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { json } from '#local-backend/answers.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'

test('the rail marks what the agent has done unseen, also after a restart without the server', async () => {
  const screen = await startMailScreen()
  const { app } = screen
  const isAway = Promise.withResolvers<void>()
  app.backend.store.of(scriptedAgent).scenes.push({
    name: 'patience',
    async play(turn) {
      await isAway.promise
      await turn.say('Here I am.')
    },
  })
  const mark = () =>
    app.page().getByRole('navigation', { name: 'Workspaces' }).getByTitle('New from your agent')
  const { open, ask, transcript } = agentScreen(screen)
  await open()
  await ask('patience')
  await transcript().getByText('patience', { exact: true }).waitFor()
  // The user is still looking at the conversation, so nothing is unseen yet.
  expect(await mark().count()).toBe(0)
  await app.page().getByRole('button', { name: 'Mail', exact: true }).click()
  isAway.resolve()
  await mark().waitFor()

  await app.process().quit()
  // The project list fails during the second start, so the mark has to appear without it.
  app.backend.faults.plan('GET /api/project/my', { answer: json({}, 503) }, 1000)
  await app.startAgain()
  await mark().waitFor()
})
