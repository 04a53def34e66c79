import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, inject, test } from 'vitest'
import './support/mail-servers/local-names.mjs'
import { accountTroubles } from '#local-backend/mail/accounts.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { composeData } from './support/compose-data.ts'
import { mailAccount } from './support/mail-servers/mail-account.ts'
import { trustTestAuthority } from './support/mail-servers/mail-credentials.ts'
import { smtpServer } from './support/mail-servers/smtp-server.ts'
import { dataOf } from './support/mailbox/open-mail-calls.ts'

// What the page's own functions see.
declare const vedovudBridge: VedovudBridge

/** The form takes no name without a dot. */
const HOST = 'mail.localhost'
const LOCAL_NAMES = new URL('support/mail-servers/local-names.mjs', import.meta.url)
const WRONG_PASSWORDS = ['wrong-the-first-time', 'wrong-once-more']
const NEW_PASSWORD = 'changed-at-the-provider'

test('a mailbox with servers of its own is connected, and once more after its password has changed', async () => {
  trustTestAuthority()
  const account = { ...mailAccount() }
  const { address, password } = account
  const accountId = `imap-${address}`
  const smtp = await smtpServer(account)
  const screen = await createMailScreen(
    { messagesPerMailbox: 5 },
    { NODE_OPTIONS: `--import=${LOCAL_NAMES}` },
  )
  await screen.signIn()
  const { app } = screen
  const wizard = () => app.page().getByRole('region', { name: /^(Connect a mailbox|Sign in again)/ })
  const button = (name: string) => wizard().getByRole('button', { name, exact: true })
  const field = (name: string) => wizard().getByLabel(name, { exact: true })
  const prepare = async () => {
    for (const item of await wizard().getByRole('checkbox').all()) await item.check()
    await button('Continue').click()
  }
  const tryPassword = async (typed: string | undefined) => {
    await field('Password').fill(typed ?? '')
    await app.page().keyboard.press('Enter')
  }
  const openForm = async () => {
    await app.page().getByRole('button', { name: 'Add mailbox' }).click()
    await app.page().getByRole('menuitem', { name: 'Any other mailbox (IMAP)' }).click()
    await wizard().getByRole('button', { name: 'With your own server settings' }).click()
    await prepare()
    await field('Address').fill(address)
    for (const [server, { tlsPort }] of Object.entries({ IMAP: account, SMTP: smtp })) {
      await field(`${server} server`).fill(HOST)
      await field(`${server} port`).fill(`${tlsPort}`)
    }
  }

  await app.page().keyboard.press('Control+,')
  await openForm()
  await tryPassword(WRONG_PASSWORDS[0])
  await wizard().getByText('The password was not accepted.').waitFor()
  await prepare()
  await tryPassword(WRONG_PASSWORDS[1])
  await wizard().getByText('Paused to protect your mailbox').waitFor()
  await button('Close').click()
  await openForm()
  await tryPassword(password)
  await button('Done').click()
  await app.page().keyboard.press('Escape')
  await screen.folder('Inbox', address).click()
  await dataOf(
    app
      .page()
      .evaluate(
        mail => vedovudBridge.mail.send(mail),
        composeData({ accountId, subject: 'From the new mailbox' }),
      ),
  )

  await app.process().quit()
  expect(smtp.mails.map(({ content }) => content)).toEqual([expect.stringContaining('From the new mailbox')])
  const { folder } = inject('imapServer')
  writeFileSync(join(folder, 'passwords', address), `${address}:{PLAIN}${NEW_PASSWORD}\n`)
  account.password = NEW_PASSWORD
  app.backend.store.of(accountTroubles).set(accountId, { needsReauth: true })
  const outputs = [app.process().output()]
  await app.startAgain()
  const review = app.page().getByRole('main').getByRole('button', { name: 'Review' })
  await review.click()
  await prepare()
  expect(await field('IMAP server').inputValue()).toBe(HOST)
  await tryPassword(NEW_PASSWORD)
  await button('Done').click()
  await review.waitFor({ state: 'detached' })

  await app.process().quit()
  const files = readdirSync(app.userDataFolder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => readFileSync(join(entry.parentPath, entry.name), 'latin1'))
  const reports = app.backend.requests.to('POST /api/tracking/').map(({ body }) => body.toString())
  const written = [...files, ...reports, ...outputs, app.process().output()]
  const leaked = [...WRONG_PASSWORDS, password, NEW_PASSWORD].filter(secret =>
    written.some(text => text.includes(secret)),
  )
  expect(written.some(text => text.includes(address))).toBe(true)
  expect(leaked).toEqual([])
}, 180_000)
