import { ImapFlow } from 'imapflow'
import { expect, inject, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { afterUse } from './support/after-use.ts'
import { runBackendProcess } from './support/app/backend-process.ts'
import { startApp } from './support/app/start-app.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'
import { mailAccount } from './support/mail-servers/mail-account.ts'
import { endpointOf, trustTestAuthority } from './support/mail-servers/mail-credentials.ts'
import { smtpServer } from './support/mail-servers/smtp-server.ts'
import { dataOf } from './support/mailbox/open-mail-calls.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

// What the page's own functions see.
declare const vedovudBridge: VedovudBridge

const OWN = 'Your own mail'

test('the own user’s snoozed mail returns when it is due, also when application and backend did not run then', async () => {
  trustTestAuthority()
  const account = mailAccount()
  const { address, password, host, tlsPort: port } = account
  const custom = {
    imap: endpointOf(account, 'implicit'),
    smtp: endpointOf(await smtpServer(account), 'implicit'),
  }
  const client = new ImapFlow({
    host,
    port,
    secure: true,
    auth: { user: address, pass: password },
    logger: false,
  })
  afterUse(() => client.close())
  await client.connect()
  await client.append(
    'INBOX',
    'From: ben@mail.test\r\nSubject: Tea\r\nMessage-ID: <tea@mail.test>\r\n\r\nTea?',
  )

  const trust = { NODE_EXTRA_CA_CERTS: inject('certificates').authority }
  const dataFolder = temporaryFolder()
  const backend = await runBackendProcess(dataFolder, 0, trust)
  const browser = createUserBrowser()
  const app = await startApp({
    environment: { ...browser.environment, ...trust, VEDOVUD_PLATFORM_PORT: String(backend.port) },
  })
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, OWN)
  await app.page().getByRole('button', { name: OWN, exact: true }).waitFor()
  const login = { profile: 'custom', email: address, username: address, password, custom } as const
  const { id: accountId } = await dataOf(
    app.page().evaluate(asked => vedovudBridge.mail.connectImapSmtp(asked), login),
  )

  /** By itself the application asks an IMAP server only every 30 s. */
  const listInbox = async () => {
    const inbox = { accountId, folderId: 'INBOX' }
    await app.page().evaluate(folder => vedovudBridge.mail.updateFolder(folder), inbox)
    return (await dataOf(app.page().evaluate(folder => vedovudBridge.mail.listFromCache(folder), inbox)))
      .emails
  }
  const untilBack = () => waitFor('the mail', async () => (await listInbox())[0])
  const snooze = async (threadId: string, waitMs: number) => {
    const due = Date.now() + waitMs
    const asked = { accountId, platform: 'imap', threadId, snoozedUntil: new Date(due).toISOString() }
    await dataOf(app.page().evaluate(target => vedovudBridge.mail.snoozeThread(target), asked))
    return due
  }
  /** First for a day: a slow machine could not tell in a few seconds that the mail has gone. */
  const snoozeBriefly = async () => {
    const { threadId } = await untilBack()
    await snooze(threadId ?? '', 86_400_000)
    expect(await listInbox()).toEqual([])
    return snooze(threadId ?? '', 4000)
  }
  const due = await snoozeBriefly()
  await untilBack()
  expect(Date.now()).toBeGreaterThan(due)

  const dueWhileStopped = await snoozeBriefly()
  await Promise.all([backend.kill(), app.process().quit()])
  await waitFor('the time of the return', () => Date.now() > dueWhileStopped)
  await runBackendProcess(dataFolder, backend.port, trust)
  await app.startAgain()
  expect(await untilBack()).toMatchObject({ subject: 'Tea' })
})
