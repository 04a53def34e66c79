/*
 * Checks what becomes of text for the agent when the application is killed, the user signs out, or
 * the backend ends the session. The tests watch the files that hold the text, stop the application
 * at a chosen moment, start it again and look into the composer. Where a message was really sent,
 * they also count the user's messages in the agent's store, so that a loss and a second delivery
 * both show.
 */
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Scene } from '#local-backend/agent/scene.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { json } from '#local-backend/answers.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen, type MailScreen } from './support/app/mail-screen.ts'

declare const vedovudBridge: VedovudBridge

const atWork: Scene = {
  name: 'at work',
  async play(agent) {
    await agent.say('This takes a while.')
    // The turn stays open until something is added to it, which keeps the agent at work across the
    // kill and the new start.
    await agent.waitForAddition(0)
  },
}

/**
 * The contents are read anew at each call, so that polling can follow the files as they change.
 */
const keptFiles = ({ app }: MailScreen) =>
  globSync(join(app.userDataFolder, 'agent-unsent/*.json')).map(path => readFileSync(path, 'utf8'))

test('what waits for the running turn is in the composer after a kill, once, and gone with the sign-out', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { app } = screen
  await screen.signIn()
  const agent = app.backend.store.of(scriptedAgent)
  agent.scenes.push(atWork)
  // While additions are refused, the second message cannot join the running turn and has to wait
  // in the application. That is the state in which the kill must find it.
  agent.conduct.refusesInjections = true
  const { page, box, transcript, ...view } = agentScreen(screen)

  await view.open()
  await view.ask('at work')
  // Before the agent has taken the first message, the next one does not join its turn.
  await transcript().getByText('This takes a while.').waitFor()
  await view.ask('And my salary?')
  await page().getByText('1 message is waiting').waitFor()
  await app.process().kill()

  await app.startAgain()
  await view.open()
  await view.openPast('at work')
  await expect.poll(() => box().inputValue()).toBe('And my salary?')
  // Before the application knows that the agent is still at work, the message would wait for the end of its turn.
  await view.pastConversation('at work').getByRole('img', { name: 'The agent is working' }).waitFor()
  // Now the message may join the turn, which also lets the scene come to its end.
  agent.conduct.refusesInjections = false
  await box().press('Enter')
  await transcript().getByText('You added: And my salary?').waitFor()
  const [project] = agent.projects.all()
  const said = agent.projects.messagesOf(project?.id ?? '').filter(({ role }) => role === 'user')
  // The two are the first prompt and the addition. Had the waiting message also been sent by
  // itself, there would be three.
  expect(said).toHaveLength(2)
  expect(await box().inputValue()).toBe('')

  await box().fill('And my address?')
  await page().getByRole('button', { name: 'Mail', exact: true }).click()
  // The sign-out must remove the text just written, although the same user signs in again. The
  // transcript is awaited first, so that the empty box is not read before the conversation is
  // there.
  await page().evaluate(() => vedovudBridge.auth.logout())
  await screen.signIn()
  await view.open()
  await view.openPast('at work')
  await transcript().getByText('You added: And my salary?').waitFor()
  expect(await box().inputValue()).toBe('')
})

test('the first prompt of a conversation outlives a kill in the moment when the window no longer keeps it', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { app } = screen
  await screen.signIn()
  const agent = app.backend.store.of(scriptedAgent)
  // The agent does not take the prompt yet, so after the kill it can only come from what the
  // application has kept.
  agent.conduct.bootingRefusals = 1000
  const view = agentScreen(screen)
  const keptByWindow = () => keptFiles(screen)

  await view.open()
  await view.box().fill('Plan my trip')
  await expect.poll(keptByWindow).toEqual([expect.stringContaining('Plan my trip')])
  await view.box().press('Enter')
  // The file must still exist but without the prompt. From this moment the window no longer holds
  // the text, and the kill follows at once to test that something else does.
  await expect.poll(keptByWindow, { interval: 5 }).toEqual([expect.not.stringContaining('Plan my trip')])
  await app.process().kill()

  agent.conduct.bootingRefusals = 0
  await app.startAgain()
  await view.open()
  await view.openPast('Plan my trip')
  await view.untilAnswered()
  const [project] = agent.projects.all()
  const said = agent.projects.messagesOf(project?.id ?? '').filter(({ role }) => role === 'user')
  expect(said).toHaveLength(1)
  expect(await view.box().inputValue()).toBe('')
})

test('what is written to the agent outlives a session that the backend has ended', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { app } = screen
  await screen.signIn()
  const view = agentScreen(screen)
  await view.open()
  await view.box().fill('Plan my trip')
  // Writing to disk takes a moment after typing, so the test waits for the file before it goes on
  // to quit.
  await expect.poll(() => keptFiles(screen)).toEqual([expect.stringContaining('Plan my trip')])
  // The next start shows the same screen, and the sign-in waits for the mail.
  await view.page().getByRole('button', { name: 'Mail', exact: true }).click()
  await app.process().quit()

  // The next start is told that the session is over. The text must stay through that and through
  // the new sign-in, unlike after a sign-out by the user.
  app.backend.faults.plan('GET /api/is_login', { answer: json({ status: 1, data: { is_login: false } }) })
  await app.startAgain()
  await app.page().getByText('Your sign-in has expired. Sign in again.').waitFor()
  await screen.signIn()
  await view.open()
  await expect.poll(() => view.box().inputValue()).toBe('Plan my trip')
})
