/*
 * Kills the application between sending a prompt and its delivery, and checks that the next start
 * delivers it exactly once. The prompt is followed through a file in the user data folder, then in
 * the agent's own messages.
 */
import { existsSync, globSync, mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

test('a sent prompt reaches the agent once although the application is killed, and unsent text is gone', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { app } = screen
  await screen.signIn()
  const agent = app.backend.store.of(scriptedAgent)
  // The agent refuses while it boots, so the prompt cannot arrive before the kill. The count is
  // set to 0 before the next start.
  agent.conduct.bootingRefusals = 1000
  const view = agentScreen(screen)
  const readUnheard = () =>
    globSync(join(app.userDataFolder, 'agent-unheard/*.json')).map(path => readFileSync(path, 'utf8'))

  await view.open()
  await view.box().fill('Plan my trip')
  await view.box().press('Enter')
  await view.box().fill('And my hotel')
  // The short interval lets the kill follow soon after the prompt is on disk.
  await expect.poll(readUnheard, { interval: 5 }).toEqual([expect.stringContaining('Plan my trip')])
  await app.process().kill()
  const keptByEarlierVersion = join(app.userDataFolder, 'agent-unsent')
  // The folder is made while the application is not running, and the next start must remove it.
  mkdirSync(keptByEarlierVersion)

  agent.conduct.bootingRefusals = 0
  await app.startAgain()
  await view.open()
  await view.openPast('Plan my trip')
  await view.untilAnswered()
  const [project] = agent.projects.all()
  const said = agent.projects.messagesOf(project?.id ?? '').filter(({ role }) => role === 'user')
  expect(said).toHaveLength(1)
  expect(await view.box().inputValue()).toBe('')
  expect(existsSync(keptByEarlierVersion)).toBe(false)
})
