/*
 * The menu of a row in the message list is tested by what happens to six messages in an Outlook
 * inbox. The helper opens the inbox and returns a reader for the folders on the server, so each
 * test compares the whole list and also notices a message that moved by mistake.
 */
import { expect, test } from 'vitest'
import { createMailScreen } from './support/app/mail-screen.ts'

const CREATE_FOLDER_ROUTE = 'POST /api/vu-zodar/mailbox/folder/create'

/** Opens an Outlook inbox with six messages, the newest first. */
const openInbox = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { outlook, app, line } = screen
  const now = Date.now()
  // The dates are one second apart, so Plank 1 is the newest and the order of the list is certain.
  const sent = ['Plank 1', 'Plank 2', 'Plank 3', 'Plank 4', 'Plank 5', 'Plank 6'].map((subject, index) =>
    outlook.deliver({ subject, date: now - index * 1000 }),
  )
  await screen.signIn()
  await screen.folder('Inbox', outlook.owner.address).click()
  const page = app.page()
  const item = (name: string) => page.getByRole('menuitem', { name, exact: true })
  return {
    ...screen,
    page,
    item,
    async openMenu(subject: string): Promise<void> {
      await line(subject).click({ button: 'right' })
      await item('Archive').waitFor()
    },
    /** Returns the folder of each message on the server. */
    readFolders: () =>
      sent.map(({ id }) => {
        // A message or folder that is not found gives an empty text, and two folders are joined by
        // a comma. Both differ from the expected single names.
        const folderIds = outlook.find(id)?.folderIds ?? []
        return folderIds
          .map(folderId => outlook.folders.find(({ id: known }) => known === folderId)?.name)
          .join()
      }),
  }
}

test('a right click applies to the selection if the row belongs to it, otherwise to the row alone', async () => {
  const { page, line, item, openMenu, readFolders } = await openInbox()
  for (const subject of ['Plank 1', 'Plank 2', 'Plank 3'])
    await line(subject).click({ modifiers: ['Control'] })
  // Plank 2 is one of the three selected rows, so all three are archived.
  await openMenu('Plank 2')
  await item('Archive').click()
  await expect.poll(readFolders).toEqual(['Archive', 'Archive', 'Archive', 'Inbox', 'Inbox', 'Inbox'])

  for (const subject of ['Plank 4', 'Plank 5']) await line(subject).click({ modifiers: ['Control'] })
  // Plank 6 is outside the selection of 4 and 5, so it is archived alone and the two stay
  // selected.
  await openMenu('Plank 6')
  await item('Archive').click()
  await expect.poll(() => readFolders().slice(3)).toEqual(['Inbox', 'Inbox', 'Archive'])
  await page.getByRole('region', { name: '2 messages selected' }).waitFor()
})

test('mail moves to a new folder, but not if the menu of another row was opened meanwhile', async () => {
  const { app, page, line, item, openMenu, readFolders } = await openInbox()
  const created = Promise.withResolvers<void>()
  // Holds back the answer to the new folder until the test has opened the menu of another row.
  app.backend.faults.plan(CREATE_FOLDER_ROUTE, { heldUntil: created.promise })
  const createFolder = async (name: string): Promise<void> => {
    await item('Move to folder').click()
    await page.getByRole('button', { name: 'New folder' }).click()
    // The line break at the end presses Enter and confirms the name.
    await page.keyboard.type(`${name}\n`)
  }

  await openMenu('Plank 1')
  await createFolder('Slow')
  // Clicks at the edge of the row, because the menu covers its middle.
  await line('Plank 2').click({ button: 'right', position: { x: 4, y: 4 }, force: true })
  created.resolve()
  // The folder in the sidebar shows that the late answer has been handled. Only then does it mean
  // something that no message has moved.
  await page.getByRole('navigation', { name: 'Folders' }).getByTitle('Slow', { exact: true }).waitFor()
  await item('Archive').waitFor()
  expect(readFolders()).toEqual(Array(6).fill('Inbox'))

  // The menu still belongs to Plank 2, so this time the second message moves, and the menu closes.
  await createFolder('Harbour')
  await expect.poll(readFolders).toEqual(['Inbox', 'Harbour', 'Inbox', 'Inbox', 'Inbox', 'Inbox'])
  expect(await item('Archive').count()).toBe(0)
})
