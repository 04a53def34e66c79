import { expect, test } from 'vitest'
import { isDraft } from '#local-backend/mail/sending/drafts.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { SAVE_ROUTE } from './support/queue/open-composer.ts'
import { waitFor } from './support/wait-for.ts'

test('whatever takes the place of a composer, its draft comes back with the last letter', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { gmail, line, folder, app } = screen
  for (const subject of ['First plan', 'Second plan']) gmail.deliver({ subject })
  gmail.deliver({ subject: 'Old draft', folderIds: [gmail.folderId('drafts')], from: gmail.owner })
  await screen.signIn()
  const page = app.page()
  const { faults, requests } = app.backend
  const editor = page.getByRole('textbox', { name: 'Message', exact: true })
  const closeButton = page.getByRole('button', { name: 'Save draft and close' })
  const open = (name: string) => folder(name, gmail.owner.address).click()

  const waysOut = {
    message: () => line('First plan').click(),
    close: () => closeButton.click(),
    folder: () => open('Sent'),
    selection: () => page.getByRole('checkbox', { name: 'Select all' }).press('Space'),
    draft: () => line('Old draft').click(),
  }
  for (const [way, leave] of Object.entries(waysOut)) {
    await open(way === 'draft' ? 'Drafts' : 'Inbox')
    await page.getByRole('button', { name: 'New mail', exact: true }).click()
    await page.getByRole('textbox', { name: 'Subject' }).fill(`Left by ${way}`)
    await editor.focus()
    await page.keyboard.type('one')
    const uploads = requests.to(SAVE_ROUTE).length
    faults.plan(SAVE_ROUTE, { delayMs: 2000 })
    await waitFor('the first upload', () => requests.to(SAVE_ROUTE).length > uploads)
    await page.keyboard.type(' two')
    await leave()

    await open('Drafts')
    await line(`Left by ${way}`).click()
    await expect.poll(() => editor.textContent(), way).toContain('one two')
    expect(await line(`Left by ${way}`).count(), way).toBe(1)
    await closeButton.click()
  }

  const readDrafts = () =>
    gmail.messages
      .filter(message => isDraft(message, gmail) && message.subject.startsWith('Left by'))
      .map(({ subject, written }) => `${subject}: ${written?.html?.includes('one two')}`)
      .sort()
  const expected = Object.keys(waysOut).map(way => `Left by ${way}: true`)
  await expect.poll(readDrafts).toEqual(expected.sort())
})
