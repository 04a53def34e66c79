import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { openConversationWindow } from './support/app/conversation-window.ts'
import { startMailScreen } from './support/app/mail-screen.ts'

test('the rail marks what the agent has done unseen, also after a restart without its server', async () => {
  const { app } = await startMailScreen()
  const mark = () => app.page().getByTitle('New from your agent')
  const rail = () => app.page().getByRole('navigation', { name: 'Workspaces' })
  await rail().waitFor()
  expect(await mark().count()).toBe(0)
  const conversation = await openConversationWindow(app.page())
  await conversation.play('hello')
  await mark().waitFor()

  await app.process().quit()
  app.backend.faults.plan('GET /api/project/my', { answer: json({}, 503) }, 1000)
  await app.startAgain()
  await mark().waitFor()
})
