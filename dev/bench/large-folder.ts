// The running application with 100,000 messages in one folder of the sample user's Gmail mailbox.

import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { createSqliteStorageProxy } from '#main/mail/database/store-proxies.ts'
import { DbWorkerClient } from '#main/mail/database/worker-client.ts'
import { startApp, type TestApp } from '#tests/support/app/start-app.ts'
import { createUserBrowser } from '#tests/support/desktop/user-desktop.ts'
import { MESSAGES, messageOf, PAGE } from './sample-mail.ts'

type SampleMessage = ReturnType<typeof messageOf>

/** `toEmail` says what is stored of a message. */
export const startWithLargeFolder = async (
  folderId: string,
  toEmail: (message: SampleMessage) => SampleMessage['email'],
) => {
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
  // The server has none of these messages, and a reconcile would remove them.
  await app.backend.close()
  await fillFolder(app, accountId, folderId, toEmail)
  await app.startAgain()
  return {
    app,
    accountId,
    /** Of the Gmail account, whose folders follow those of all accounts. */
    folderRow: (name: string) => app.page().locator('nav').getByText(name, { exact: true }).nth(1),
  }
}

const fillFolder = async (
  { userDataFolder: baseDir }: TestApp,
  accountId: string,
  folderId: string,
  toEmail: (message: SampleMessage) => SampleMessage['email'],
): Promise<void> => {
  const client = new DbWorkerClient({
    baseDir,
    logsDir: join(baseDir, 'logs'),
    logger: { ...console, debug() {}, info() {} },
  })
  const store = createSqliteStorageProxy(client)
  await store.open(readdirSync(join(baseDir, 'cache'))[0] ?? '')
  const expiresAt = '2100-01-01T00:00:00.000Z'
  for (let first = 0; first < MESSAGES; first += PAGE) {
    const page = Array.from({ length: PAGE }, (_, index) => toEmail(messageOf(first + index)))
    await store.setEmails(
      page.map(email => ({ email: { ...email, accountId, expiresAt }, folders: [folderId] })),
    )
  }
  await client.terminate()
}
