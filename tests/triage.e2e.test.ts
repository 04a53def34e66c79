/*
 * Deletes and archives mail on an IMAP account and checks the outcome through a second client, so
 * that a change shown only in the app does not count. `openImapAccount` fills the folders before
 * the sign-in and returns the helpers that both tests share. The server is described by subject
 * and UID together, which shows whether a message was left in place or written anew.
 */
import { expect, test } from 'vitest'
import { createMailScreen } from './support/app/mail-screen.ts'
import { plainMessage } from './support/mail-servers/open-imap.ts'

/** Shows the inbox of an account on Dovecot. `mail` has the subjects of each folder, oldest first. */
const openImapAccount = async (mail: Readonly<Record<string, readonly string[]>>) => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { otherClient, address } = await screen.addDovecotAccount()
  for (const [folder, subjects] of Object.entries(mail))
    for (const subject of subjects)
      await otherClient.append(folder, plainMessage(subject, `About ${subject}.`))
  await screen.signIn()
  await screen.folder('Inbox', address).click()
  const page = screen.app.page()

  return {
    ...screen,
    page,
    address,
    toolbarButton: (name: string) =>
      page.locator('.selection-toolbar').getByRole('button', { name, exact: true }),
    async open(subject: string): Promise<void> {
      await screen.line(subject).click()
      await screen.readingPane().getByRole('heading', { name: subject }).waitFor()
    },
    /** Lists a folder, as another mail program sees it. */
    async readServer(folder: string) {
      const { exists } = await otherClient.mailboxOpen(folder)
      // The range `1:*` has no message to refer to in an empty folder, so that case returns an
      // empty list without a fetch.
      const messages = exists > 0 ? await otherClient.fetchAll('1:*', { envelope: true, uid: true }) : []
      // Closed after each reading, so every poll opens the folder afresh and sees its current
      // state.
      await otherClient.mailboxClose()
      return messages.map(({ envelope, uid }) => `${envelope?.subject}:${uid}`)
    },
  }
}

test('a delete that is undone in time never reaches the IMAP server, and an archive does', async () => {
  const screen = await openImapAccount({ INBOX: ['Larch', 'Oak'] })
  const { page, line, open, toolbarButton, readServer } = screen
  await screen.stretchTimers()
  await open('Oak')
  await toolbarButton('Delete').click()
  await line('Oak').waitFor({ state: 'detached' })
  // Below, Oak must still have UID 2. Had it been removed and put back, the server would have
  // given it a new one.
  await page.getByRole('button', { name: 'Undo' }).click()
  await line('Oak').waitFor()

  await open('Larch')
  await toolbarButton('Archive').click()
  await expect.poll(() => readServer('Archive')).toEqual(['Larch:1'])
  // The server copies the message before it removes the first one.
  await expect.poll(() => readServer('INBOX')).toEqual(['Oak:2'])
})

test("deleting from an IMAP account's trash asks first, and the question closes when the folder changes", async () => {
  const screen = await openImapAccount({ Trash: ['Larch', 'Oak'] })
  const { page, address, open, toolbarButton, readServer } = screen
  const question = page.getByRole('alertdialog', { name: 'Delete this message permanently?' })
  await screen.folder('Trash', address).click()
  await open('Larch')
  await toolbarButton('Delete').click()
  await question.waitFor()
  // The notification belongs to the other account and leads away from the trash, so a question
  // about a message no longer shown must go.
  await screen.clickNotification({ accountId: screen.gmail.accountId })
  await question.waitFor({ state: 'detached' })

  await screen.folder('Trash', address).click()
  await open('Oak')
  await toolbarButton('Delete').click()
  await question.getByRole('button', { name: 'Delete permanently' }).click()
  // Larch is still there, so the question that closed by itself has deleted nothing.
  await expect.poll(() => readServer('Trash')).toEqual(['Larch:1'])
  expect(await page.getByRole('button', { name: 'Undo' }).count()).toBe(0)
})
