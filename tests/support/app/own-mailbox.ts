// Starts "Your own mail" as a user has it: a mailbox on Dovecot, a keychain, and application and backend, each of which
// can be killed.

import { inject } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { dataOf } from '../data-of.ts'
import { startPrivateBus } from '../desktop/private-bus.ts'
import { startSecretService } from '../desktop/secret-service.ts'
import { createUserBrowser } from '../desktop/user-desktop.ts'
import { mailAccount } from '../mail-servers/mail-account.ts'
import { endpointOf, trustTestAuthority } from '../mail-servers/mail-credentials.ts'
import { connectOtherClient } from '../mail-servers/other-client.ts'
import { smtpServer } from '../mail-servers/smtp-server.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { runBackendProcess } from './backend-process.ts'
import { startApp } from './start-app.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

export const OWN = 'Your own mail'

/** Starts both programs, signs in and connects the mailbox. */
export const openOwnMailbox = async () => {
  trustTestAuthority()
  const account = mailAccount()
  const { address, password } = account
  const smtp = await smtpServer(account)
  const otherClient = await connectOtherClient(account)

  const bus = await startPrivateBus()
  await startSecretService(bus.address)
  const surroundings = {
    // Only the system trusts the server's certificate, as with the server of a company.
    SSL_CERT_FILE: inject('certificates').authority,
    SSL_CERT_DIR: '/nowhere',
    DBUS_SESSION_BUS_ADDRESS: bus.address,
  }
  const dataFolder = temporaryFolder()
  let backend = await runBackendProcess(dataFolder, undefined, surroundings)
  const browser = createUserBrowser()
  const app = await startApp({
    environment: { ...browser.environment, ...surroundings, VEDOVUD_PLATFORM_PORT: String(backend.port) },
  })
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, OWN)
  await app.page().getByRole('button', { name: OWN, exact: true }).waitFor()

  const custom = { imap: endpointOf(account, 'implicit'), smtp: endpointOf(smtp, 'implicit') }
  const login = { profile: 'custom', email: address, username: address, password, custom } as const
  const { id: accountId } = await dataOf(
    app.page().evaluate(asked => vedovudBridge.mail.connectImapSmtp(asked), login),
  )
  const outputs: (() => string)[] = []
  return {
    app,
    browser,
    account,
    accountId,
    smtp,
    otherClient,
    dataFolder,
    killBackend: () => backend.kill(),
    /** Starts both programs again after they have ended. */
    async startAgain(): Promise<void> {
      outputs.push(backend.output, app.process().output)
      backend = await runBackendProcess(dataFolder, backend.port, surroundings)
      await app.startAgain()
    },
    /** Returns what both programs have written to the terminal since their first start. */
    terminalOutput: () => [...outputs, backend.output, app.process().output].map(read => read()).join(''),
  }
}
