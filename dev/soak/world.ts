// Starts what every scenario needs: the signed-in application with a Gmail, an Outlook and an IMAP mailbox,
// and another mail program for each of them.

import { randomInt } from 'node:crypto'
import { basename, join } from 'node:path'
import { DatabaseSync, type SQLInputValue } from 'node:sqlite'
import { ImapFlow } from 'imapflow'
import type { Page } from 'playwright'
import { imapAccounts } from '#local-backend/mail/imap/imap-accounts.ts'
import { imapLogins } from '#local-backend/mail/imap/imap-logins.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import type { SampleOptions } from '#local-backend/sample/sample-data.ts'
import { userCacheDir } from '#main/foundation/user-cache-dir.ts'
import type { BridgeNamespaces } from '#shared/bridge/tables.ts'
import { messageOf } from '#shared/outside-values.ts'
import { afterUse, closeAll, interrupted } from '#tests/support/after-use.ts'
import { keepEvidence } from '#tests/support/app/failure-evidence.ts'
import { startApp } from '#tests/support/app/start-app.ts'
import { createUserBrowser } from '#tests/support/desktop/user-desktop.ts'
import { createBackendClient, createImapClient } from '#tests/support/mail-servers/second-client.ts'
import { seededRandom } from '#tests/support/seeded-random.ts'
import { startImapServer } from '../sample/imap-server.ts'
import { startSmtpServer } from '../sample/smtp-server.ts'
import type { ReceivedMail } from '../sample/smtp-session.ts'
import { openServerLine } from './server-line.ts'

export type World = Awaited<ReturnType<typeof openWorld>>

type Namespace = keyof BridgeNamespaces
type Asynchronous = (...args: never[]) => Promise<unknown>
/** The bridge operations that return a promise. */
type OperationOf<Space extends Namespace> = {
  [Name in keyof BridgeNamespaces[Space]]: BridgeNamespaces[Space][Name] extends Asynchronous ? Name : never
}[keyof BridgeNamespaces[Space]] &
  string
type CallOf<Space extends Namespace, Name extends OperationOf<Space>> = Extract<
  BridgeNamespaces[Space][Name],
  Asynchronous
>

/**
 * The folder for pictures and logs of failures. Test runs do not clear it, because a failure may have taken
 * hours to occur.
 */
const FAILURES_FOLDER = join(import.meta.dirname, '../../build/soak-failures')

/** Runs a scenario. When it throws, pictures and logs are kept. Everything that it has started is ended. */
export const runScenario = async (sample: SampleOptions, scenario: (world: World) => Promise<void>) => {
  const seed = Number(process.env.SOAK_SEED ?? randomInt(1_000_000))
  console.log(`SOAK_SEED=${seed}`)
  let world: World | undefined
  try {
    world = await openWorld(sample, seed)
    await world.signIn()
    await scenario(world)
  } catch (error) {
    if (!interrupted.aborted) {
      // The error is printed here, because a failure to close something below would hide it.
      console.error(`Failed. To repeat the same choices, set SOAK_SEED=${seed}`, error)
      const name = basename(process.argv[1] ?? '', '.soak.ts')
      if (world) await keepEvidence(`${name} ${seed}`, world.app, FAILURES_FOLDER)
    }
    throw error
  } finally {
    await closeAll()
  }
}

const openWorld = async (sample: SampleOptions, seed: number) => {
  const imapServer = await startImapServer()
  afterUse(() => imapServer[Symbol.asyncDispose]())
  const { login, certificates, authoritiesFile } = imapServer
  const browser = createUserBrowser()
  const environment = { ...browser.environment, NODE_EXTRA_CA_CERTS: authoritiesFile }
  const app = await startApp({ sample, environment })
  const { store } = app.backend
  const mail = store.of(mailboxes)

  const imapSample = mail.of('imap')
  mail.disconnect(imapSample.accountId)
  await imapServer.createFolders(imapSample.folders.filter(({ wellKnownName }) => !wellKnownName))
  await imapServer.append(imapSample.messages.toReversed())
  const receivedMails: ReceivedMail[] = []
  const smtpServer = await startSmtpServer(login, certificates, async mail => void receivedMails.push(mail))
  afterUse(smtpServer.close)
  const imapLine = await openServerLine(login.imap.port)
  const smtpLine = await openServerLine(smtpServer.port)
  const loginOverLine = {
    ...login,
    imap: { ...login.imap, port: imapLine.port },
    smtp: { host: smtpServer.host, port: smtpLine.port, tls: 'starttls' },
  } as const
  store.of(imapLogins).name(loginOverLine)
  const { accountId } = store.of(imapAccounts).put(loginOverLine)
  const auth = { user: login.username, pass: login.password }
  const imap = new ImapFlow({
    host: login.imap.host,
    port: login.imap.port,
    secure: true,
    auth,
    logger: false,
    // Some scenarios do not use this connection for hours.
    socketTimeout: 2 ** 31 - 1,
  })
  afterUse(() => imap.close())
  await imap.connect()

  const clients = {
    gmail: createBackendClient(mail.of('gmail')),
    outlook: createBackendClient(mail.of('outlook')),
    imap: createImapClient(accountId, imap),
  }

  const loadedPages = new WeakSet<object>()
  /**
   * Waits until the window has loaded. On a busy machine the application may give up a blank window and load
   * it in a new process.
   */
  const waitForWindow = async (): Promise<Page> => {
    const page = app.page()
    try {
      await page.waitForLoadState()
      await page.locator('#app > *').first().waitFor({ state: 'attached' })
    } catch (error) {
      if (!messageOf(error).includes('crashed')) throw error
      await app.process().reconnect()
      return waitForWindow()
    }
    loadedPages.add(page)
    return page
  }
  /** Calls an operation of the bridge, as the window does. */
  const call = async <Space extends Namespace, Name extends OperationOf<Space>>(
    space: Space,
    name: Name,
    ...args: Parameters<CallOf<Space, Name>>
  ): Promise<Awaited<ReturnType<CallOf<Space, Name>>>> => {
    const page = loadedPages.has(app.page()) ? app.page() : await waitForWindow()
    return page.evaluate<Awaited<ReturnType<CallOf<Space, Name>>>>(
      `vedovudBridge.${space}.${name}(...${JSON.stringify(args)})`,
    )
  }
  const databaseFile = join(userCacheDir(app.userDataFolder, store.user.id), 'offline-mail.db')
  return {
    app,
    /** The browser in which the user signs in. */
    browser,
    clients,
    /** Direct access to the servers, for what the other mail programs cannot see. */
    servers: { gmail: mail.of('gmail'), outlook: mail.of('outlook'), imap, smtp: smtpServer, receivedMails },
    imapLine,
    smtpLine,
    databaseFile,
    random: seededRandom(seed),

    async signIn(): Promise<void> {
      const page = await waitForWindow()
      await page.getByRole('button', { name: 'Sign in', exact: true }).click()
      await browser.signIn(app, store.user.name)
      await app.page().locator('.mail-row').first().waitFor()
    },

    call,
    callMail: <Name extends OperationOf<'mail'>>(name: Name, ...args: Parameters<CallOf<'mail', Name>>) =>
      call('mail', name, ...args),

    query<Row>(sql: string, ...values: readonly SQLInputValue[]): readonly Row[] {
      using connection = new DatabaseSync(databaseFile, { timeout: 5000, readOnly: true })
      return connection.prepare(sql).all(...values) as Row[]
    },
  }
}
