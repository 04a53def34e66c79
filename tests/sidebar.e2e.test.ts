/*
 * The sidebar's folders are used with the keyboard and through their menus, and the results are
 * compared with the Outlook mailbox of the local backend. One test opens a folder and marks
 * another as read, the other creates a folder.
 */
import { expect, test } from 'vitest'
import { startMailScreen } from './support/app/mail-screen.ts'

test('a folder can be chosen with the keyboard, and marked as read from its menu', async () => {
  const { app, outlook, listTitle } = await startMailScreen()
  const page = app.page()
  const section = page.getByRole('group', { name: outlook.owner.address })
  const inbox = section.getByTitle('Inbox', { exact: true })
  // Counts in the backend's mailbox, whose first folder is the Inbox. The sidebar has to agree
  // with this number.
  const countUnread = () =>
    outlook.messages.filter(
      ({ unread, folderIds }) => unread && folderIds.includes(outlook.folders[0]?.id ?? ''),
    ).length

  // The arrow moves from Inbox to the folder below it, and Enter opens that one.
  await inbox.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(() => listTitle().innerText()).toBe('Archive')
  // Name and number stand together without a space: three unread messages would give 'Inbox3'.
  await expect.poll(() => inbox.textContent()).toBe(`Inbox${countUnread()}`)

  await inbox.click({ button: 'right', position: { x: 60, y: 10 } })
  // Null while the menu or the row has no box. The click was 60 pixels from the row's left edge,
  // so the menu must start there, to within half a pixel.
  const distance = async () => {
    const [menu, row] = [await page.getByRole('menu').boundingBox(), await inbox.boundingBox()]
    return menu && row && menu.x - row.x
  }
  // The menu moves to its place after it has opened.
  await expect.poll(distance).toBeCloseTo(60, 0)
  await page.keyboard.press('Escape')

  // This key acts on the focused element, so it works only if Escape gave the focus back to the
  // row.
  await page.keyboard.press('ContextMenu')
  await page.getByRole('menuitem', { name: 'Mark all as read' }).press('Enter')
  // The command asks before it acts. Afterwards the row must lose its number and the mailbox its
  // unread messages.
  await page.getByRole('button', { name: 'Mark as read' }).press('Enter')
  await expect.poll(() => inbox.textContent()).toBe('Inbox')
  await expect.poll(countUnread).toBe(0)
})

test('a new folder gets its name in the sidebar, and shows once', async () => {
  const { app, outlook, folder } = await startMailScreen({ messagesPerMailbox: 5 })
  const { address } = outlook.owner
  const page = app.page()
  const section = page.getByRole('group', { name: address })

  await section.getByRole('button', { name: address }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'New folder' }).click()
  await section.getByRole('textbox').fill('Larch')
  await page.keyboard.press('Enter')
  await section.getByRole('textbox').waitFor({ state: 'detached' })
  // A count of exactly one fails for a missing folder as well as for one that is listed twice.
  await expect.poll(() => folder('Larch', address).count()).toBe(1)
})
