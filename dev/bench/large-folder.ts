// Starts the application with 100,000 messages in one folder of the sample user's Gmail mailbox.

import { startOffline } from './offline-app.ts'
import { MESSAGES, messageOf, PAGE } from './sample-mail.ts'

type SampleMessage = ReturnType<typeof messageOf>

/** `toEmail` chooses what is stored for each message. */
export const startWithLargeFolder = async (
  folderId: string,
  toEmail: (message: SampleMessage) => SampleMessage['email'],
) => {
  const { app, accountId } = await startOffline(async database => {
    for (let first = 0; first < MESSAGES; first += PAGE) {
      const page = Array.from({ length: PAGE }, (_, index) => toEmail(messageOf(first + index)))
      await database.store.setEmails(
        page.map(email => ({ email: { ...email, accountId: database.accountId }, folders: [folderId] })),
      )
    }
  })
  return {
    app,
    accountId,
    /** Finds a folder of the Gmail account in the sidebar. The folders of all accounts come before it. */
    folderRow: (name: string) => app.page().locator('nav').getByText(name, { exact: true }).nth(1),
  }
}
