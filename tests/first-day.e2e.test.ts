/*
 * Takes one new user from sign-in to daily use, with a Gmail mailbox, an IMAP mailbox, a snoozed
 * conversation and desktop notices. The test plays the surroundings: it follows links as the
 * browser, delivers mail as the servers, and clicks notices as the desktop. The steps build on
 * each other, since the mail that is snoozed and announced goes to the mailbox connected at the
 * start.
 */
import { expect, test } from 'vitest'
import './support/mail-servers/local-names.mjs'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { snoozes } from '#local-backend/mail/snoozes.ts'
import { consentScript } from '#local-backend/oauth/consents.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { imapWizard, wizardEnvironment } from './support/app/imap-wizard.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { startNoticeService } from './support/desktop/notice-service.ts'
import { mailAccount } from './support/mail-servers/mail-account.ts'
import { trustTestAuthority } from './support/mail-servers/mail-credentials.ts'
import { smtpServer } from './support/mail-servers/smtp-server.ts'
import { linkOnPage } from './support/sign-in-page.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const GMAIL = 'ada.park@gmail.com'
const HOUR_MS = 3_600_000

test('a new user connects Gmail and an IMAP mailbox, snoozes a conversation, and gets notices of new mail', async () => {
  trustTestAuthority()
  const imap = mailAccount()
  const smtp = await smtpServer(imap)
  const screen = await createMailScreen({ messagesPerMailbox: 5 }, wizardEnvironment)
  const { app, browser, folder, line, readingPane } = screen
  const page = () => app.page()
  const button = (name: string) => page().getByRole('button', { name, exact: true })
  const desktop = await startNoticeService(`${app.environment.DBUS_SESSION_BUS_ADDRESS}`)
  const user = { name: 'Ada Park', email: GMAIL }
  const store = app.backend.users.addWithoutMailbox(user, { messagesPerMailbox: 5 })
  const mail = store.of(mailboxes)
  const gmail = store.sample && mail.add(store.sample.furtherMailbox('gmail', GMAIL))
  if (!gmail) throw new Error('No sample mailbox to connect')
  // The mailbox is disconnected at once, so the user starts without one. The test keeps its
  // handle, through which it delivers mail after the user has connected it.
  mail.disconnect(gmail.accountId)

  await button('Sign in').click()
  await browser.signIn(app, 'Ada Park')
  await page().getByRole('heading', { name: 'Welcome to Vedovud' }).waitFor()
  store.of(consentScript).losesLink = true
  await button(`Continue with ${GMAIL}`).click()
  const consent = await browser.nextPage()
  // Follows the link with a plain request, resolved against the address of the page. Nothing is
  // handed back to the application here, yet the mail must appear in it.
  await fetch(new URL(await linkOnPage(consent, 'Allow'), consent))
  await screen.lines().first().waitFor()

  const { wizard, button: wizardButton, prepare, fillForm, tryPassword } = imapWizard(app)
  await page().keyboard.press('Control+,')
  await fillForm(imap, { imap, smtp })
  // One character too many makes the password wrong. After the refusal, prepare() has to run again
  // before the right one can be tried.
  await tryPassword(`${imap.password}!`)
  await wizard().getByText('The password was not accepted.').waitFor()
  await prepare()
  await tryPassword(imap.password)
  await wizardButton('Done').click()
  await page().keyboard.press('Escape')
  await folder('Inbox', imap.address).waitFor()

  const { threadId } = gmail.deliver({ subject: 'Lunch at noon?' })
  await line('Lunch at noon?').click()
  await page().getByTitle('Snooze', { exact: true }).first().click()
  await page().getByRole('menu', { name: 'Snooze until' }).getByRole('textbox').fill('in 2 hours')
  await page().keyboard.press('Enter')
  await line('Lunch at noon?').waitFor({ state: 'detached' })
  const waiting = await waitFor('the snooze', () => store.of(snoozes).find(gmail, threadId))
  // Two hours are 7,200,000 ms. The snooze may differ from that by less than 180,000 ms either
  // way, which leaves room for rounding and for the time the steps take.
  expect(Math.abs(waiting.snoozedUntil - Date.now() - 2 * HOUR_MS)).toBeLessThan(3 * 60_000)

  // With the window minimized, the later check that the page is visible again shows that the click
  // on the notice brought it back.
  await page().evaluate(() => vedovudBridge.window.minimize())
  // Ends the snooze with the present time instead of waiting two hours.
  store.of(snoozes).resurface({ ...waiting, snoozedUntil: Date.now() })
  await desktop.waitForNotice('Back from snooze')
  gmail.deliver({ subject: 'Regatta on Sunday' })
  const { id } = await desktop.waitForNotice('Regatta on Sunday')
  // The click must both open the conversation and restore the window, and the next two waits check
  // one each.
  desktop.click(id)
  await readingPane().getByRole('heading', { name: 'Regatta on Sunday' }).waitFor()
  await waitFor('the window', async () => !(await page().evaluate('document.hidden')))
  // The snoozed conversation is back in the list, now marked as a reminder.
  await line('Lunch at noon?').filter({ hasText: 'Reminder' }).waitFor()
})
