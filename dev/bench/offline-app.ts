// Starts the application with a signed-in user and a cache that is much larger than the sample, while the
// server cannot be reached.

import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { createSqliteStorageProxy, type SqliteStorageProxy } from '#main/mail/database/store-proxies.ts'
import { DbWorkerClient } from '#main/mail/database/worker-client.ts'
import { startApp, type TestApp } from '#tests/support/app/start-app.ts'
import { createUserBrowser } from '#tests/support/desktop/user-desktop.ts'

type OpenDatabase = Readonly<{
  client: DbWorkerClient
  store: SqliteStorageProxy
  /** The id of the Gmail account. */
  accountId: string
}>

export const startOffline = async (
  fill: (database: OpenDatabase) => Promise<void>,
): Promise<Readonly<{ app: TestApp; accountId: string }>> => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment, sample: { messagesPerMailbox: 5 } })
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, 'Mara Ellison')
  await app.page().locator('.mail-row').first().waitFor()
  const accountId = await app
    .page()
    .evaluate<string>(
      `vedovudBridge.mail.listAccounts().then(({ data }) => data.find(one => one.platform === 'gmail').id)`,
    )
  await app.process().quit()
  // The server does not have the added data, so a sync would remove them.
  await app.backend.close()
  const baseDir = app.userDataFolder
  const client = new DbWorkerClient({
    baseDir,
    logsDir: join(baseDir, 'logs'),
    logger: { ...console, debug() {}, info() {} },
  })
  const store = createSqliteStorageProxy(client)
  await store.open(readdirSync(join(baseDir, 'cache'))[0] ?? '')
  await fill({ client, store, accountId })
  await client.terminate()
  await app.startAgain()
  return { app, accountId }
}
