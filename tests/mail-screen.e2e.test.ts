/*
 * Puts mail into sample accounts, signs in, and checks what the mail screen shows. The first test
 * moves between an Outlook folder, a Dovecot inbox and the Gmail inbox, by click, by a call and by
 * a notification. The second follows the label of the send button while the recipients of a group
 * reply change.
 */
import { expect, test } from 'vitest'
import { GROUP_FOLDER } from '#local-backend/sample/folders.ts'
import { SAMPLE_GROUP } from '#local-backend/sample/identities.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { plainMessage } from './support/mail-servers/open-imap.ts'

const HOUR_MS = 3_600_000
const PROJECTS = { id: 'projects', name: 'Projects', wellKnownName: null, parentId: null }

test('mail of every account opens by click and by a call, and a folder remembers its open message', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { app, gmail, outlook } = screen
  const readSelectedLine = () => screen.lines().and(app.page().locator('[aria-selected="true"]'))
  const readBody = () => screen.body().innerText()
  outlook.addFolder(PROJECTS)
  // The index is also the age in hours, so filed[45] is 'Drawing 45', sent 45 hours ago. With 90
  // messages, it lies far down the folder.
  const filed = Array.from({ length: 90 }, (_, age) =>
    outlook.deliver({
      folderIds: [PROJECTS.id],
      subject: `Drawing ${age}`,
      paragraphs: [`Sheet ${age} is attached.`],
      date: Date.now() - age * HOUR_MS,
    }),
  )
  gmail.deliver({ subject: 'Site visit', paragraphs: ['Friday suits us.'] })
  const dovecot = await screen.addDovecotAccount()
  await dovecot.otherClient.append('INBOX', plainMessage('Timber', 'The larch has come.'))
  await screen.signIn()

  await screen.line('Site visit').click()
  await expect.poll(readBody).toContain('Friday suits us.')

  const request = (age: number) =>
    screen.requestOpenEmail({
      emailId: filed[age]?.id ?? '',
      accountId: outlook.accountId,
      folderId: PROJECTS.id,
    })
  // The second request follows without waiting for the first message to show, and the later one
  // has to win.
  await request(30)
  await request(45)
  await expect.poll(readBody).toContain('Sheet 45 is attached.')
  expect(await screen.listTitle().innerText()).toBe('Projects')
  await expect.poll(() => readSelectedLine().innerText()).toContain('Drawing 45')
  // Being selected is not enough: the list must also have scrolled to the row.
  await expect.poll(() => screen.isInView(readSelectedLine())).toBe(true)

  await screen.folder('Inbox', dovecot.address).click()
  await screen.line('Timber').click()
  await expect.poll(readBody).toContain('The larch has come.')

  // Names an account but no message. Site visit was opened there at the start, and has to come
  // back.
  await screen.clickNotification({ accountId: gmail.accountId })
  await expect.poll(readBody).toContain('Friday suits us.')
  // No row of the Projects folder may be left in the list.
  await expect.poll(() => screen.line('Drawing').count()).toBe(0)
})

test('a reply to a group warns that the whole group will read it, until somebody else is added', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const page = screen.app.page()
  const post = screen.outlook.deliver({ subject: 'Budget', folderIds: [GROUP_FOLDER.id] })
  await screen.signIn()
  await screen.folder(SAMPLE_GROUP.name, screen.outlook.owner.address).click()
  await screen.line('Budget').click()
  await screen.readingPane().getByRole('button', { name: 'Reply', exact: true }).click()
  await page.getByRole('button', { name: post.from.address }).first().waitFor()
  await page.getByRole('button', { name: 'Post to the group', exact: true }).waitFor()
  // The comma ends the address, which makes it a recipient. With somebody outside the group added,
  // the button has to read Send again.
  await page.getByRole('combobox', { name: 'To', exact: true }).fill('eve@mail.test,')
  await page.getByRole('button', { name: 'Send', exact: true }).waitFor()
})
