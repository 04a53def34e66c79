// The running application with 100,000 messages in one folder of the sample user's Gmail mailbox.

import { startOffline } from './offline-app.ts'
import { MESSAGES, messageOf, PAGE } from './sample-mail.ts'

type SampleMessage = ReturnType<typeof messageOf>

/** `toEmail` says what is stored of a message. */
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
    /** Of the Gmail account, whose folders follow those of all accounts. */
    folderRow: (name: string) => app.page().locator('nav').getByText(name, { exact: true }).nth(1),
  }
}
