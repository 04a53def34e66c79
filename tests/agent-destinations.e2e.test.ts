/*
 * Types prompts that end in `#` or `@` and part of a name, and checks that they reach the chosen
 * channel or member. `write` picks the destination but leaves sending to the test. Results are
 * read both from the transcript and from the posts that the local team chat holds. The second
 * prompt fails at first and is then sent again from the text left in the box.
 */
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { teamChat } from '#local-backend/team-chat/team-chat.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'

const DIRECT_MESSAGES = 'POST /api/digital-employee/servers/{server}/dms'

test('a prompt is posted where the user has addressed it, from the home and in a conversation', async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { app } = screen
  const { store, faults } = app.backend
  const chat = store.of(teamChat)
  const agent = agentScreen(screen)
  const page = app.page()
  const option = (name: RegExp) => page.getByRole('option', { name })
  // Returns once the button that removes the destination is there. Enter pressed earlier could
  // still belong to the list of options.
  const write = async (text: string, destination: RegExp): Promise<void> => {
    await agent.box().focus()
    await page.keyboard.type(text)
    await option(destination).waitFor()
    await page.keyboard.press('ArrowDown')
    await page.keyboard.press('Enter')
    await page.getByRole('button', { name: /^Remove/ }).waitFor()
  }

  await agent.open()
  await write('The model is dry #read', /Reading room/)
  await page.keyboard.press('Enter')
  await agent.transcript().getByText('I have posted it to #Reading room').waitFor()
  expect(chat.channel('reading-room').posts.at(-1)).toMatchObject({
    text: 'The model is dry',
    sender: chat.me,
  })
  await agent.transcript().getByText('The model is dry', { exact: true }).waitFor()
  // A prompt for a running turn cannot be addressed to anybody else.
  await agent.untilAnswered()

  faults.plan(DIRECT_MESSAGES, { answer: refusal(404, 'member_not_found', 'There is no such member') })
  await write('Who has sheet 14? @draw', /Drawing desk/)
  await page.keyboard.press('Enter')
  await page.getByText('Drawing desk cannot be reached').waitFor()
  expect(await agent.box().inputValue()).toBe('Who has sheet 14? ')
  await agent.box().press('Enter')
  await agent.transcript().getByText('I have posted it to Drawing desk').waitFor()
  const [workspace] = chat.workspaces
  const direct = workspace && chat.openDirect(workspace, 'agent', 'agent_drawing_desk')
  expect(direct?.posts.map(({ text }) => text)).toEqual(['Who has sheet 14?'])
})
