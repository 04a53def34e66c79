/*
 * Adds mailboxes in two ways. For a consent, the page asks for the account, a real browser follows
 * the address that the application opened, and the application completes the binding, through the
 * link back or without it. For IMAP, the page passes the login over the bridge, and the written
 * files are searched after the application has quit.
 */
import { chromium } from 'playwright'
import { expect, test } from 'vitest'
import { consentScript } from '#local-backend/oauth/consents.ts'
import { findBrowser } from '#platform/browser/find-browser.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { openLink } from './support/desktop/user-desktop.ts'
import { mailAccount } from './support/mail-servers/mail-account.ts'
import { endpointOf, trustTestAuthority } from './support/mail-servers/mail-credentials.ts'
import { smtpServer } from './support/mail-servers/smtp-server.ts'
import { findSecrets, readFiles } from './support/written-texts.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const COMPLETE = 'POST /api/oauth/bind/complete'

test('a consent in the browser adds the mailbox and its mail, also when the link back is lost', async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 5 })
  const { app } = screen
  const { faults, requests, store } = app.backend
  await using browser = await chromium.launch({ executablePath: findBrowser() })
  const outcomes: boolean[] = []
  await app.page().exposeFunction('noteOutcome', (ok: boolean) => outcomes.push(ok))
  // Passed as a string, this code is not type-checked, so noteOutcome needs no declaration here.
  await app.page().evaluate('void vedovudBridge.mail.onOauthReturn(({ ok }) => noteOutcome(ok))')

  const consent = async (provider: 'google' | 'outlook') => {
    await app.page().evaluate(asked => vedovudBridge.mail.addAccount(asked), provider)
    const tab = await browser.newPage()
    await tab.goto(await screen.browser.nextPage())
    await tab.getByRole('link', { name: 'Allow' }).click()
    await tab.getByText('You can close this tab.').waitFor()
    return tab
  }
  const waitForMail = async (address: string) => {
    await screen.folder('Inbox', address).click()
    await screen.lines().first().waitFor()
  }

  // With the status requests dropped, the first consent has to be completed by the link back.
  const endFault = faults.plan('GET /api/oauth/bind/status', { drop: 'before-effect' }, 999)
  const link = await (await consent('google')).getByRole('link').getAttribute('href')
  // The link is opened twice, as a page may do it on load and the user again by the button. The
  // outcomes at the end hold one entry for each consent, so the second opening must not report
  // another.
  for (const _arrival of ['on load', 'by the button']) await (await openLink(app, link ?? '')).ended
  await waitForMail('mara@ellison-prints.example')

  endFault()
  // Now it is the other way round: the link is lost and the status requests get through again.
  store.of(consentScript).losesLink = true
  await consent('outlook')
  await waitForMail('mara@harbour-trust.example')
  expect(outcomes).toEqual([true, true])
  // The completing requests tell the two ways apart: the one after the link has no via in its
  // body, the one without the link has it.
  expect(requests.to(COMPLETE).map(request => 'via' in (request.json() as object))).toEqual([false, true])
})

test('an IMAP mailbox is connected with its password, which is then in no file', async () => {
  trustTestAuthority()
  const account = mailAccount()
  const { address, password } = account
  // The two servers differ in how encryption begins, so one login covers both starttls and
  // implicit.
  const custom = {
    imap: endpointOf(account, 'starttls'),
    smtp: endpointOf(await smtpServer(account), 'implicit'),
  }
  const login = { profile: 'custom', email: address, username: address, password, custom } as const
  const screen = await startMailScreen({ messagesPerMailbox: 5 })
  const { app } = screen
  const connect = (tried: string) =>
    app.page().evaluate(asked => vedovudBridge.mail.connectImapSmtp(asked), { ...login, password: tried })

  // The wrong password differs by one added character. The error has to name the server that
  // refused, and the same login must work right after it.
  expect(await connect(`${password}!`)).toMatchObject({ error: { code: 'auth_failed', server: 'imap' } })
  expect(await connect(password)).toMatchObject({ data: { email: address } })
  await screen.folder('Inbox', address).waitFor()

  await app.process().quit()
  const files = readFiles(app.userDataFolder)
  // Finding the address proves that the search can see stored text. Without this, an empty result
  // for the password would mean little.
  expect(findSecrets(files, [address])).not.toEqual([])
  expect(findSecrets(files, [password])).toEqual([])
  expect(app.process().output()).not.toContain(password)
})
