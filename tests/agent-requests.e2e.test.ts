// Questions of the agent during a turn, and the answers that reach it.

import { beforeAll, expect, test } from 'vitest'
import type { ClientFrame } from '#local-backend/agent/client-frames.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { reloadPage } from './support/app/reload-page.ts'

/**
 * Both tests share the window and the list made here. The backend hands frames to the handler,
 * which pushes into the very array that is returned, so a test sees later answers without asking
 * again.
 */
const openWindow = async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { app } = screen
  const agent = app.backend.store.of(scriptedAgent)
  agent.conduct.isLifelike = false
  const answers: ClientFrame['payload'][] = []
  agent.conduct.onFrame = ({ type, payload }) => {
    // Only the payloads of these two frame types are kept, so other traffic cannot disturb the
    // exact comparisons at the end of each test.
    if (type === 'qev.answer_question' || type === 'qev.answer_permission') answers.push(payload)
  }
  const shown = agentScreen(screen)
  await shown.open()
  return { ...shown, app, answers }
}

let world: Awaited<ReturnType<typeof openWindow>>

beforeAll(async () => {
  world = await openWindow()
})

test('questions are answered with the keyboard alone, also after a reload', async () => {
  const { app, answers, page, transcript, question, open, openPast, start } = world
  await start('questions')
  await question().getByRole('radio', { name: 'Friday' }).waitFor()
  expect(await findAccessibilityFaults(page())).toEqual([])
  // The reload comes while the first question is still open. The page has to find the conversation
  // again, and the question must still be there to be answered.
  await reloadPage(app)

  await open()
  await openPast('questions')
  const { keyboard } = page()
  // This is the one focus that the test sets itself. From here the focus has to follow from
  // question to question, or the next keys would go nowhere. ArrowDown and Space turn Friday into
  // Saturday.
  await question().getByRole('radio', { name: 'Friday' }).focus()
  await keyboard.press('ArrowDown')
  await keyboard.press('Space')
  await question().getByText('Whom shall I invite?').waitFor()
  // This question takes several answers: Space picks Neighbours, ArrowDown and Space add Builders,
  // and Enter goes on.
  await keyboard.press('Space')
  await keyboard.press('ArrowDown')
  await keyboard.press('Space')
  await keyboard.press('Enter')
  await question().getByText('With which words').waitFor()
  await keyboard.type('Dear neighbours')
  await keyboard.press('Enter')
  await question().getByRole('button', { name: 'Send answers' }).waitFor()
  // Enter is pressed twice, yet the list below may hold one payload only.
  await keyboard.press('Enter')
  await keyboard.press('Enter')
  await transcript().getByText('Guests: Neighbours, Builders').waitFor()
  // Taking the entries out with splice empties the shared array in place, so the next test starts
  // with none.
  expect(answers.splice(0)).toEqual([
    expect.objectContaining({ answers: [['Saturday'], ['Neighbours', 'Builders'], ['Dear neighbours']] }),
  ])
})

test('a permission can be given once, always, or not at all, and two fast clicks send one answer', async () => {
  const { answers, page, transcript, start } = world
  const permission = transcript().getByRole('region', { name: 'Permission' })
  // Names match by substring unless they are exact, and "Reject" would then also find "Reject
  // now".
  const button = (name: string) => permission.getByRole('button', { name, exact: true })
  const told = (text: string) => transcript().getByText(text).waitFor()

  await start('permission')
  await button('Allow once').dblclick()
  await told('You allowed it this time.')
  await start('permission')
  await button('Always allow').click()
  await told('You allowed it for good.')
  await start('permission')
  await button('Reject').click()
  // The first click on Reject only opens a field for a reason, and nothing is sent before "Reject
  // now".
  expect(await findAccessibilityFaults(page())).toEqual([])
  await permission.getByRole('textbox').fill('Only the oldest')
  await button('Reject now').click()
  await told('You refused it. You wrote: Only the oldest')
  await permission.getByText('Rejected').waitFor()
  // Three requests must give exactly three answers in this order. A second answer from the double
  // click would make it four.
  expect(answers.splice(0)).toEqual([
    expect.objectContaining({ reply: 'once' }),
    expect.objectContaining({ reply: 'always' }),
    expect.objectContaining({ reply: 'reject', message: 'Only the oldest' }),
  ])
})
