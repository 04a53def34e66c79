// The agent's column beside the mail.

import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen, startMailScreen } from './support/app/mail-screen.ts'

// Covers what the column knows about the mail, what it tells the agent, and what stays behind
// after signing out. The two messages are delivered before the sign-in, so both are in the first
// list that the user sees.
test('the column is about the open message, and the next user sees nothing of it', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { app, gmail } = screen
  const agent = app.backend.store.of(scriptedAgent)
  agent.conduct.isLifelike = false
  gmail.deliver({ subject: 'Fence' })
  const railing = gmail.deliver({ subject: 'Railing' })
  await screen.signIn()
  const page = app.page()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const column = page.getByRole('region', { name: 'Assistant', exact: true })
  const conversation = column.getByRole('region', { name: 'Conversation', exact: true })
  const box = column.getByRole('textbox', { name: 'Message to the agent' })
  const widthOf = async () => (await column.boundingBox())?.width

  await screen.line('Fence').click()
  await button('Assistant').click()
  await column.getByText('Fence', { exact: true }).waitFor()
  await screen.line('Railing').click()
  await column.getByText('Railing', { exact: true }).waitFor()
  // The wait for the new subject comes first, since a count does not wait and could still see the
  // old one.
  expect(await column.getByText('Fence', { exact: true }).count()).toBe(0)
  await column.getByRole('button', { name: 'Close the assistant' }).click()
  await column.waitFor({ state: 'detached' })

  await screen.readingPane().getByRole('button', { name: 'More', exact: true }).first().click()
  await page.getByRole('menuitem', { name: 'Summarize' }).click()
  await conversation.getByText('Summarize this email').waitFor()
  await conversation.getByRole('button', { name: 'Copy' }).waitFor()
  const projects = agent.projects.all()
  expect(projects).toHaveLength(1)
  const [prompt] = agent.projects.messagesOf(projects[0]?.id ?? '')
  // The agent gets the message's id twice, in the text of the prompt and as the selected email in
  // the session state. The user must see only the request, so the id may not show up in the
  // conversation.
  expect(prompt).toMatchObject({
    content: [{ text: expect.stringContaining(`message_id=${railing.id}`) }],
    session_state: { extension_prompt: expect.stringContaining(`"selected_email_id":"${railing.id}"`) },
  })
  expect(await conversation.getByText(railing.id).count()).toBe(0)

  // Force skips Playwright's check that the element can be acted on.
  await page.getByTitle('Drag to resize').dragTo(screen.readingPane(), { force: true })
  // The column may still be growing after the drag, so the width is taken as the reference only
  // once it has passed 330.
  await expect.poll(widthOf).toBeGreaterThan(330)
  const width = await widthOf()

  await button('Mara Ellison').click()
  await button('Sign out').click()
  await screen.signIn()
  await screen.line('Fence').click()
  expect(await column.count()).toBe(0)
  await button('Assistant').click()
  await column.getByText('What can I do for you?').waitFor()
  // The width is kept across the sign-out, while the open column, its conversation and the text in
  // the prompt are gone.
  expect([await widthOf(), await box.inputValue()]).toEqual([width, ''])
})

// Four questions are asked in one conversation, by turns in the column and on the agent's screen.
// After each change of place, the earlier answers have to show there before the next question is
// asked.
test("unsent text is kept when the column closes, and a conversation can go on there or on the agent's screen", async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const agent = screen.app.backend.store.of(scriptedAgent)
  agent.conduct.isLifelike = false
  agent.scenes.push({ name: 'tide', play: turn => turn.say('High water at six.') })
  const { page, box, ask, openPast, untilAnswered } = agentScreen(screen)
  const press = (name: string) => page().getByRole('button', { name, exact: true }).click()

  await press('Assistant')
  await box().waitFor()
  // Without the focus in the prompt, each letter would be a shortcut for the open message.
  await page().keyboard.type('ti')
  await press('New conversation')
  await page().keyboard.type('de')
  // The two halves are typed around a press of New conversation, with no click into the prompt
  // between them. Getting the whole word proves that the text stayed and that the focus came back.
  expect(await box().inputValue()).toBe('tide')
  await press('Close the assistant')
  await box().waitFor({ state: 'detached' })
  await press('Assistant')
  await expect.poll(() => box().inputValue()).toBe('tide')
  await box().press('Enter')
  await untilAnswered()
  await press('Vedovud Agent')
  await openPast('tide')
  await untilAnswered()
  await ask('tide')
  await untilAnswered(2)
  await press('Mail')
  await untilAnswered(2)
  await ask('tide')
  await untilAnswered(3)
  await press('Vedovud Agent')
  await untilAnswered(3)
  await ask('tide')
  await untilAnswered(4)
  // Each of the four questions has one answer, so 4 + 4 = 8 messages over all projects. A question
  // that was lost or sent twice would change the sum.
  expect(agent.projects.all().flatMap(({ id }) => agent.projects.messagesOf(id))).toHaveLength(8)
})

// Refusal is tried with both kinds of request, a question with free text and a permission. Each is
// answered once in vain and once more after the agent accepts answers again.
test("the agent asks again when it has refused an answer, and the user's text is still there", async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { conduct } = screen.app.backend.store.of(scriptedAgent)
  conduct.isLifelike = false
  conduct.refusesAnswers = true
  const { page, ask, untilAnswered } = agentScreen(screen)
  const button = (name: string) => page().getByRole('button', { name, exact: true })
  await button('Assistant').click()

  await ask('question')
  const ownWords = page().getByRole('textbox', { name: 'In your own words' })
  await ownWords.fill('Like a pirate')
  await button('Send answer').click()
  await page().getByText('Nobody waits for this answer').waitFor()
  // The text must survive the refusal, because the second press sends it without typing it again.
  expect(await ownWords.inputValue()).toBe('Like a pirate')
  conduct.refusesAnswers = false
  await button('Send answer').click()
  await page().getByText('You answered: Like a pirate.').waitFor()
  await untilAnswered()

  conduct.refusesAnswers = true
  const refused = Promise.withResolvers<void>()
  // Resolves when the agent receives the answer to the permission request.
  conduct.onFrame = ({ type }) => type === 'qev.answer_permission' && refused.resolve()
  await ask('permission')
  await button('Allow once').click()
  // Without this wait, refusesAnswers could be false again before the first answer arrives. That
  // click would then succeed, and no refusal would have been tested.
  await refused.promise
  conduct.refusesAnswers = false
  // This click needs the button to be there again after the refusal.
  await button('Allow once').click()
  await page().getByText('You allowed it this time.').waitFor()
})
