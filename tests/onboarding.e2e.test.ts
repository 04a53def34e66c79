/*
 * Drives the application as a signed-in user without a mailbox and checks two ways towards a first
 * one. Both tests begin with the shared helper, which stops at the welcome heading, and then work
 * through the page's buttons. With a Gmail address the way leads out to the browser and back
 * through a link; afterwards the account is dropped in the backend's store and the page has to
 * report it. With a company's address the way stays inside the application and ends at the
 * settings dialog.
 */
import { expect, test } from 'vitest'
import { dropAccount } from '#local-backend/mail/accounts.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { startApp } from './support/app/start-app.ts'
import { answerConsent } from './support/bind-mailbox.ts'
import { createUserBrowser, openLink } from './support/desktop/user-desktop.ts'

/** Starts for a signed-in user who has not connected a mailbox yet. */
const startWithoutMailbox = async (email: string) => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment })
  // The browser signs in under this same name further down, so the user must be in the store
  // first.
  const store = app.backend.users.addWithoutMailbox({ name: 'Ada Park', email }, { messagesPerMailbox: 5 })
  const button = (name: string) => app.page().getByRole('button', { name, exact: true })
  await button('Sign in').click()
  await browser.signIn(app, 'Ada Park')
  await app.page().getByRole('heading', { name: 'Welcome to Vedovud' }).waitFor()
  return { app, browser, store, button }
}

test('a Gmail address needs one click to its inbox, and the user is told when the mailbox is removed', async () => {
  const { app, browser, store, button } = await startWithoutMailbox('ada.park@gmail.com')
  const mail = store.of(mailboxes)
  const gmail = store.sample && mail.add(store.sample.furtherMailbox('gmail', 'ada.park@gmail.com'))
  mail.disconnect(gmail?.accountId ?? '')

  // The account was added and disconnected again above, so the page still offers to connect it.
  await button('Continue with ada.park@gmail.com').click()
  await app.page().getByText('Continue in your browser').waitFor()
  const link = await answerConsent(await browser.nextPage(), 'Allow')
  await openLink(app, link.href)
  await app.page().getByRole('navigation', { name: 'Folders' }).getByText('ada.park@gmail.com').waitFor()
  // The count is read at once, without waiting. It means something because the line before has
  // already waited for the connected mailbox.
  expect(await app.page().getByText('Welcome to Vedovud').count()).toBe(0)

  dropAccount(store, gmail?.accountId ?? '')
  // With void the expression has no value, so evaluate does not wait for the refresh. The next
  // line waits for its visible result.
  await app.page().evaluate('void vedovudBridge.mail.refreshAccounts()')
  await app.page().getByText('Your mailbox is no longer connected').waitFor()
  await button('Continue with ada.park@gmail.com').waitFor()
})

test("with a company's address the user chooses the provider, and connects an IMAP mailbox", async () => {
  const { app, button } = await startWithoutMailbox('ada@ellison-prints.example')
  await app.page().getByText('Where is your mail?').waitFor()
  expect(await findAccessibilityFaults(app.page())).toEqual([])
  await button('IMAP / SMTP').click()
  const settings = app.page().getByRole('dialog', { name: 'Settings' })
  await settings.getByRole('button', { name: /Any other mailbox/ }).waitFor()
})
