// What the agent asks of the user in a turn, and the answers that reach it.

import { beforeAll, expect, test } from 'vitest'
import type { ClientFrame } from '#local-backend/agent/client-frames.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { buildAgentCardsHost, openAgentCardsWindow } from './support/app/agent-cards-window.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { reloadPage } from './support/app/reload-page.ts'

const openWindow = async () => {
  const [{ app }, host] = await Promise.all([
    startMailScreen({ messagesPerMailbox: 1 }),
    buildAgentCardsHost(),
  ])
  const agent = app.backend.store.of(scriptedAgent)
  agent.conduct.isLifelike = false
  const answers: ClientFrame['payload'][] = []
  agent.conduct.onFrame = ({ type, payload }) => {
    if (type === 'qev.answer_question' || type === 'qev.answer_permission') answers.push(payload)
  }
  return { app, answers, open: () => openAgentCardsWindow(app.page(), host) }
}

let world: Awaited<ReturnType<typeof openWindow>>

beforeAll(async () => {
  world = await openWindow()
})

test('questions are answered by keyboard alone, also after a reload in the middle', async () => {
  const { app, answers, open } = world
  const before = await open()
  const projectId = await before.start('questions')
  await before.questions.getByRole('radio', { name: 'Friday' }).waitFor()
  expect(await findAccessibilityFaults(app.page())).toEqual([])
  await reloadPage(app)

  const { reopen, questions } = await open()
  await reopen(projectId)
  const { keyboard } = app.page()
  await questions.getByRole('radio', { name: 'Friday' }).focus()
  await keyboard.press('ArrowDown')
  await keyboard.press('Space')
  await questions.getByText('Whom shall I invite?').waitFor()
  await keyboard.press('Space')
  await keyboard.press('ArrowDown')
  await keyboard.press('Space')
  await keyboard.press('Enter')
  await questions.getByText('With which words').waitFor()
  await keyboard.type('Dear neighbours')
  await keyboard.press('Enter')
  await questions.getByRole('button', { name: 'Send answers' }).waitFor()
  await keyboard.press('Enter')
  await keyboard.press('Enter')
  await app.page().getByText('Guests: Neighbours, Builders').waitFor()
  expect(answers.splice(0)).toEqual([
    expect.objectContaining({ answers: [['Saturday'], ['Neighbours', 'Builders'], ['Dear neighbours']] }),
  ])
})

test('a permission is given once, for good, or not, and two fast clicks send one answer', async () => {
  const { app, answers, open } = world
  const { start, permission } = await open()
  const button = (name: string) => permission.getByRole('button', { name, exact: true })
  const told = (text: string) => app.page().getByText(text).waitFor()

  await start('permission')
  await button('Allow once').dblclick()
  await told('You allowed it this time.')
  await start('permission')
  await button('Always allow').click()
  await told('You allowed it for good.')
  await start('permission')
  await button('Reject').click()
  expect(await findAccessibilityFaults(app.page())).toEqual([])
  await permission.getByRole('textbox').fill('Only the oldest')
  await button('Reject now').click()
  await told('You refused it. You wrote: Only the oldest')
  await permission.getByText('Rejected').waitFor()
  expect(answers.splice(0)).toEqual([
    expect.objectContaining({ reply: 'once' }),
    expect.objectContaining({ reply: 'always' }),
    expect.objectContaining({ reply: 'reject', message: 'Only the oldest' }),
  ])
})
