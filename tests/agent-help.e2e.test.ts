// The agent helps with a mailbox that could not be connected in the settings.

import { expect, test } from 'vitest'
import './support/mail-servers/local-names.mjs'
import { agentScreen } from './support/app/agent-screen.ts'
import { imapWizard, wizardEnvironment } from './support/app/imap-wizard.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { mailAccount } from './support/mail-servers/mail-account.ts'
import { trustTestAuthority } from './support/mail-servers/mail-credentials.ts'
import { smtpServer } from './support/mail-servers/smtp-server.ts'

// Follows one mailbox through two attempts, the first with a wrong password in the settings and
// the second from the conversation with the right one.
test('the agent gets the details of a failed attempt, and connects the mailbox with the user', async () => {
  trustTestAuthority()
  const account = mailAccount()
  const { app, signIn, folder } = await createMailScreen({ messagesPerMailbox: 1 }, wizardEnvironment)
  await signIn()
  const servers = { imap: account, smtp: await smtpServer(account) }
  const { button, fillForm, prepare, fillServers, tryPassword } = imapWizard(app)
  const { page, transcript } = agentScreen({ app })
  await page().keyboard.press('Control+,')
  await fillForm(account, servers)
  await tryPassword('wrong')
  await button('Let the assistant help').click()

  // The message contains the address from the form, so the details of the attempt have come along
  // without the user typing them again.
  await transcript().getByText(`I could not connect my mailbox ${account.address}`).waitFor()
  await transcript().getByText('Most providers want an app password').waitFor()
  // The count does not wait, but the answer is already in the transcript by now, so the settings
  // should have closed.
  expect(await page().getByRole('dialog', { name: 'Settings' }).count()).toBe(0)
  await page()
    .getByRole('dialog', { name: 'Connect a mailbox' })
    .getByRole('button', { name: 'Connect' })
    .click()
  await prepare()
  await fillServers(servers)
  // The servers are the same as before, so the password is what makes this attempt succeed.
  await tryPassword(account.password)
  await button('Done').click()
  await page().keyboard.press('Escape')
  // The agent learns of the result once the dialog is done.
  await transcript().getByText(`${account.address} is connected.`).waitFor()
  await page().getByRole('button', { name: 'Mail', exact: true }).click()
  // The folder under this address shows that the mail has the mailbox too, and not just the
  // conversation.
  await folder('Inbox', account.address).waitFor()
})
