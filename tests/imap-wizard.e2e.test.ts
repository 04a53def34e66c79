/*
 * Takes a mailbox with its own IMAP and SMTP servers through its life in the app: two wrong
 * passwords, a successful connection, a sent mail, and a new password after a restart. At the end
 * it searches the app's files, its terminal output and its usage events for the passwords used on
 * the way. The app is stopped before that search, so that nothing is still being written.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, inject, test } from 'vitest'
import { dataOf } from './support/data-of.ts'
import './support/mail-servers/local-names.mjs'
import { accountTroubles } from '#local-backend/mail/accounts.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { imapWizard, wizardEnvironment } from './support/app/imap-wizard.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { composeData } from './support/compose-data.ts'
import { mailAccount } from './support/mail-servers/mail-account.ts'
import { trustTestAuthority } from './support/mail-servers/mail-credentials.ts'
import { smtpServer } from './support/mail-servers/smtp-server.ts'
import { waitFor } from './support/wait-for.ts'
import { findSecrets, readFiles } from './support/written-texts.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const WRONG_PASSWORDS = ['wrong-the-first-time', 'wrong-once-more'] as const
const NEW_PASSWORD = 'changed-at-the-provider'

test('a mailbox with its own servers can be connected, and reconnected after its password has changed', async () => {
  trustTestAuthority()
  // A copy, because the password changes further down. The form helper reads this object when it
  // is called.
  const account = { ...mailAccount() }
  const { address, password } = account
  const accountId = `imap-${address}`
  const smtp = await smtpServer(account)
  const screen = await createMailScreen({ messagesPerMailbox: 5 }, wizardEnvironment)
  await screen.signIn()
  const { app } = screen
  const { wizard, button, field, prepare, fillForm, tryPassword } = imapWizard(app)
  const openForm = () => fillForm(account, { imap: account, smtp })

  await app.page().keyboard.press('Control+,')
  await openForm()
  await tryPassword(WRONG_PASSWORDS[0])
  await wizard().getByText('The password was not accepted.').waitFor()
  await prepare()
  // The second refusal in a row pauses the attempts. The wizard is therefore closed and opened
  // anew before the right password is tried.
  await tryPassword(WRONG_PASSWORDS[1])
  await wizard().getByText('Paused to protect your mailbox').waitFor()
  await button('Close').click()
  await openForm()
  await tryPassword(password)
  await button('Done').click()
  await app.page().keyboard.press('Escape')
  await screen.folder('Inbox', address).click()
  // Without the delay for undoing, the mail leaves at once and the test need not wait for it.
  await app.page().evaluate(() => vedovudBridge.config.setUndoSendDelaySeconds(0))
  await dataOf(
    app
      .page()
      .evaluate(
        mail => vedovudBridge.mail.send(mail),
        composeData({ accountId, subject: 'From the new mailbox' }),
      ),
  )
  const { content } = await waitFor('the delivery', () => smtp.mails[0])
  expect(content).toContain('From the new mailbox')

  await app.process().quit()
  // Quitting must not send the mail a second time.
  expect(smtp.mails).toHaveLength(1)
  const { folder } = inject('imapServer')
  // Changes the password at the mail server while the app is not running. The stored one is then
  // out of date, and the flag below makes the backend report that the account needs a new sign-in.
  writeFileSync(join(folder, 'passwords', address), `${address}:{PLAIN}${NEW_PASSWORD}\n`)
  account.password = NEW_PASSWORD
  app.backend.store.of(accountTroubles).set(accountId, { needsReauth: true })
  // Keeps the output of the first run, because after the restart the process is a different one
  // with its own output.
  const outputs = [app.process().output()]
  await app.startAgain()
  const review = app.page().getByRole('main').getByRole('button', { name: 'Review' })
  await review.click()
  await prepare()
  // The server is already filled in, so the user has to enter just the new password.
  expect(await field('IMAP server').inputValue()).toBe('mail.localhost')
  await tryPassword(NEW_PASSWORD)
  await button('Done').click()
  await review.waitFor({ state: 'detached' })

  await app.process().quit()
  const reports = app.backend.requests.to('POST /api/tracking/').map(({ body }) => body.toString())
  const written = [
    ...readFiles(app.userDataFolder),
    ...[...outputs, app.process().output()].map(text => ({ place: 'terminal', text })),
    ...reports.map(text => ({ place: 'usage events', text })),
  ]
  // Checks the search itself: the address must be found, or else the empty result for the
  // passwords would prove nothing.
  expect(findSecrets(written, [address])).not.toEqual([])
  expect(findSecrets(written, [...WRONG_PASSWORDS, password, NEW_PASSWORD])).toEqual([])
})
