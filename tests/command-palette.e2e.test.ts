/*
 * Walks through the command palette in one long session, using the keyboard as a user would. The
 * helper openPalette opens it and types, and run also takes the first row and waits until the
 * palette is gone. The steps build on each other: later ones rely on the folder, the open message
 * and the read state that earlier ones leave behind. Results are read from the page or from the
 * sample mailbox on the server side.
 */
import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/**
 * A subject with markup in it. If it were inserted as HTML, the failing image would set the title
 * to 'owned', which is ruled out once the message has been found and opened. The word 'larch'
 * serves as the query.
 */
const HOSTILE = `<img src=x onerror="document.title='owned'"> larch`

test('one key leads to every action, folder and message, and does not disturb typing in the composer', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { app, gmail, outlook } = screen
  for (const mailbox of [gmail, outlook]) for (const { id } of mailbox.messages) mailbox.remove(id)
  // Some of the samples bring files.
  const deliver = (subject: string) => gmail.deliver({ subject, attachments: [] })
  // These two are the inbox of this mailbox, so the list must count 2 lines, and 0 once it is
  // filtered by attachments.
  const [elm, larch] = [deliver('Elm'), deliver(HOSTILE)]
  outlook.deliver({ subject: 'Ash', paragraphs: ['In another mailbox.'] })
  await screen.signIn()
  const page = app.page()
  const palette = page.getByRole('dialog', { name: 'Command palette' })
  const rows = palette.getByRole('option')
  const listTitle = () => screen.listTitle().innerText()
  // Waits for the dialog before typing, because earlier keys would go to whatever has the focus.
  // An empty query types nothing.
  const openPalette = async (query = '') => {
    await page.keyboard.press('Control+k')
    await palette.waitFor()
    await page.keyboard.type(query)
  }
  // Enter takes the first row, so a query has to rank the wanted entry at the top. Waiting for the
  // palette to go keeps the next Control+k from meeting one that is still closing.
  const run = async (query: string) => {
    await openPalette(query)
    await rows.first().waitFor()
    await page.keyboard.press('Enter')
    await palette.waitFor({ state: 'detached' })
  }
  await screen.folder('Inbox', gmail.owner.address).click()
  await screen.line('larch').waitFor()
  await expect.poll(() => screen.lines().count()).toBe(2)

  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme })
    await openPalette()
    // The scheme is passed as the message, so that a failure tells whether light or dark is
    // concerned.
    expect(await findAccessibilityFaults(page), colorScheme).toEqual([])
    await page.keyboard.press('Escape')
    await palette.waitFor({ state: 'detached' })
  }

  // The palette searches the database once, so the other mailbox's message must be there already.
  const isStored = async () => {
    const found = await page.evaluate(() => vedovudBridge.mail.search({ query: 'another mail', limit: 1 }))
    return found.success && found.data.length > 0
  }
  await waitFor('the message in the database', isStored)
  await screen.listColumn().getByRole('button', { name: 'Filter' }).click()
  await page.getByRole('menuitemradio', { name: 'With attachments' }).click()
  await expect.poll(() => screen.lines().count()).toBe(0)
  // The filter has emptied the list, and the wanted message lies in the other mailbox. The palette
  // has to reach it regardless of both.
  await run('another mail')
  await expect.poll(() => screen.body().innerText()).toContain('In another mailbox.')
  await screen.listColumn().getByRole('button', { name: 'Filter' }).waitFor()
  await screen.folder('Inbox', gmail.owner.address).click()
  await run('larch')
  await screen.readingPane().getByRole('heading', { name: 'larch' }).waitFor()
  expect(await page.title()).not.toBe('owned')

  // These are characters with a meaning in full-text queries or LIKE patterns, a text without
  // spaces and one of 10,000 characters. The search has to come to an end for them too. The
  // failure message is cut to 9 characters to stay readable.
  for (const query of ['>', '"', `'"*`, '*', '%_', '中文邮件', 'NEAR(', 'x'.repeat(10_000)]) {
    await openPalette()
    await palette.getByRole('combobox').fill(query)
    await expect.poll(() => palette.getByText('Searching…').count(), { message: query.slice(0, 9) }).toBe(0)
    await page.keyboard.press('Escape')
    await palette.waitFor({ state: 'detached' })
  }

  await run('>star')
  await expect.poll(() => gmail.find(larch.id)?.starred).toBe(true)
  await run('>unread')
  await expect.poll(() => gmail.find(larch.id)?.unread).toBe(true)
  // Elm was not opened, so it is still unread. With larch that makes two messages whose state 'all
  // as read' has to change.
  expect(gmail.find(elm.id)?.unread).toBe(true)
  await run('>reply')
  await page.getByRole('region', { name: 'Reply', exact: true }).waitFor()
  await page.keyboard.press('Escape')
  await run('>all as read')
  const question = page.getByRole('alertdialog', { name: 'Mark everything in “Inbox” as read?' })
  // The locator matches just when Cancel has the focus, so the click also proves that a stray
  // Enter would not confirm the question.
  await question.getByRole('button', { name: 'Cancel' }).and(page.locator(':focus')).click()
  await question.waitFor({ state: 'detached' })
  await run('>all as read')
  await question.getByRole('button', { name: 'Mark as read' }).click()
  await expect.poll(() => [elm, larch].map(({ id }) => gmail.find(id)?.unread)).toEqual([false, false])

  await run('>select')
  await page.getByRole('region', { name: '2 messages selected' }).waitFor()
  await openPalette('>')
  // Two messages are selected, and a reply needs a single one, so the palette must not offer it.
  await expect.poll(() => rows.filter({ hasText: 'Reply' }).count()).toBe(0)
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Cancel', exact: true }).click()
  // Ends with 'Inbox', where the next steps begin.
  for (const name of ['Drafts', 'Sent', 'Trash', 'Inbox']) {
    await openPalette()
    await rows.filter({ hasText: name }).click()
    await expect.poll(listTitle).toBe(name)
  }

  await run('larch')
  await run('>archive')
  await expect.poll(() => gmail.find(larch.id)?.folderIds).not.toContain(gmail.folderId('inbox'))
  await screen.folder('Inbox').click()
  await run('>in all mailboxes')
  await question.getByText('This applies to 3 mailboxes').waitFor()
  await page.keyboard.press('Escape')

  // The focus returns to the line, and the settings replace the palette.
  await screen.line('Elm').focus()
  await openPalette()
  await page.keyboard.press('Escape')
  await screen.line('Elm').and(page.locator(':focus')).waitFor()
  await openPalette()
  await page.keyboard.press('Control+,')
  await page.getByRole('dialog', { name: 'Settings' }).waitFor()
  expect(await palette.count()).toBe(0)
  // The settings are open now. A single Escape must close them, which shows that Control+k put no
  // palette on top.
  await page.keyboard.press('Control+k')
  await page.keyboard.press('Escape')
  await page.getByRole('dialog', { name: 'Settings' }).waitFor({ state: 'detached' })

  // Binds other keys while the application runs. The palette must show them as separate caps:
  // 'mod' as Ctrl, 'shift' as ⇧, then Y.
  await page.evaluate(() => vedovudBridge.keymap.setOne('mail.composeNew', 'mod+shift+y'))
  await openPalette('>new')
  await expect.poll(() => rows.locator('.key').allInnerTexts()).toEqual(['Ctrl', '⇧', 'Y'])
  await page.keyboard.press('Enter')
  await page.getByRole('region', { name: 'New mail', exact: true }).waitFor()
  await page.keyboard.type('ada@mail.test,')
  await page.getByText('ada@mail.test').first().waitFor()
  await page.getByRole('textbox', { name: 'Message', exact: true }).click()
  // In the text of a mail the same keys insert a link, so the palette has to stay closed.
  await page.keyboard.press('Control+k')
  await page.getByRole('dialog', { name: 'Insert link' }).waitFor()
  expect(await palette.count()).toBe(0)
})
