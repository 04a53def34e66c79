// The agent asks for a mailbox, and the user connects it in the settings.

import { expect, test } from 'vitest'
import './support/mail-servers/local-names.mjs'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { imapWizard, wizardEnvironment } from './support/app/imap-wizard.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { type MailAccount, mailAccount } from './support/mail-servers/mail-account.ts'
import { trustTestAuthority } from './support/mail-servers/mail-credentials.ts'
import { smtpServer } from './support/mail-servers/smtp-server.ts'

/**
 * The same key is used to hold this request and to count how often it has come in.
 */
const CONNECT = 'POST /api/vu-zodar/mailbox/imap-smtp/accounts'

// Three rounds end in a failure, a connection and a skipped mailbox. The first two empty the list
// of answers when they check it, so each round sees only its own.
test('the agent learns whether the mailbox was connected, but never the password', async () => {
  trustTestAuthority()
  const [account, later] = [mailAccount(), mailAccount()]
  const screen = await createMailScreen({ messagesPerMailbox: 1 }, wizardEnvironment)
  const { app } = screen
  await screen.signIn()
  const agent = app.backend.store.of(scriptedAgent)
  agent.conduct.isLifelike = false
  const answers: unknown[] = []
  // Only answers to questions are kept. Each entry is the list of answers from one frame, and each
  // answer is itself a list of strings, which explains the nested arrays below.
  agent.conduct.onFrame = frame => {
    if (frame.type === 'qev.answer_question') answers.push(frame.payload.answers)
  }
  const { page, transcript, open, start } = agentScreen(screen)
  const mailbox = page().getByRole('dialog', { name: 'Connect a mailbox' })
  const { wizard, button, field, prepare, fillServers, tryPassword } = imapWizard(app)
  // Goes from a new conversation through the agent's question to the filled server form. The
  // address that the agent named must already be in the form; only the servers are filled in here.
  const openForm = async (owner: MailAccount) => {
    const { address } = owner
    await open()
    await start(`mailbox ${address}`)
    await mailbox.getByRole('button', { name: 'Connect' }).waitFor()
    expect(await findAccessibilityFaults(page())).toEqual([])
    await mailbox.getByRole('button', { name: 'Connect' }).click()
    await prepare()
    expect(await field('Address').inputValue()).toBe(address)
    await fillServers({ imap: owner, smtp: await smtpServer(owner) })
  }
  const told = (text: string) => transcript().getByText(text).waitFor()
  const untilListed = async ({ address }: MailAccount) => {
    await page().getByRole('button', { name: 'Mail', exact: true }).click()
    await screen.folder('Inbox', address).waitFor()
  }

  await openForm(account)
  // The wrong password contains the right one, so the later search for the right one would also
  // find the wrong one if it were passed on.
  await tryPassword(`wrong-${account.password}`)
  await wizard().getByText('The password was not accepted.').waitFor()
  await button('Let the assistant help').click()
  await told('The mailbox could not be connected. I was told:')
  // One frame, with one answer, with two strings: the outcome and the facts about the attempt.
  const [[[outcome, facts]]] = answers.splice(0) as [[[string, string]]]
  expect([outcome, facts]).toEqual([
    'failed:imap_email',
    expect.stringContaining(`address: ${account.address}`),
  ])
  expect(facts).toContain('IMAP: mail.localhost')
  expect(facts).not.toContain(account.password)

  await openForm(account)
  await tryPassword(account.password)
  await button('Done').click()
  await page().keyboard.press('Escape')
  await told('The mailbox is connected. I can read it from now on.')
  await untilListed(account)
  expect(answers.splice(0)).toEqual([[['connected:imap_email']]])

  const held = Promise.withResolvers<void>()
  await openForm(later)
  app.backend.faults.plan(CONNECT, { heldUntil: held.promise })
  await tryPassword(later.password)
  // The first account caused two of these requests, one for the wrong password and one for the
  // right one. The third is therefore the one for the second account, and it is now being held.
  await app.backend.requests.waitFor(CONNECT, 3)
  const settings = page().getByRole('dialog', { name: 'Settings' })
  // The user leaves the settings and skips the question while the server is still connecting the
  // mailbox.
  await settings.getByRole('button', { name: 'Close' }).first().click()
  await mailbox.getByRole('button', { name: 'Skip' }).click()
  await told('Then I go on without this mailbox.')
  // Released only after the agent has been told of the skipping. The mailbox still ends up in the
  // list, but the agent must get no second answer that contradicts the first.
  held.resolve()
  await untilListed(later)
  expect(answers).toEqual([[['skipped:imap_email']]])
})
