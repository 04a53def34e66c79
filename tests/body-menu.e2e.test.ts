/*
 * Uses the context menu on a picture and a link in a mail, then in the text field for a new
 * folder's name. The clipboard connects the two halves: the link copied from the mail is what is
 * pasted into the field at the end. In between, a spelling suggestion is applied and undone, and
 * the keyboard alone opens and closes the menu. The closing steps check that focus returns to the
 * field.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { inlinePicture, pngNamed } from '#local-backend/sample/inline-pictures.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

const CHART = inlinePicture('chart', 'chart.png')
/**
 * The picture is referred to by its content id, so it displays from the attachment of the same
 * message.
 */
const HTML = `<p>Dear Mara, here is <a href="https://example.com/plan">the plan</a>.</p><img src="cid:${CHART.contentId}">`

test('a right click saves a picture of a mail, copies its link, and pastes that into a text field', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { app, gmail, outlook } = screen
  gmail.deliver({ subject: 'The chart', written: { html: HTML, text: '' }, attachments: [CHART] })
  await screen.signIn()
  const page = app.page()
  const items = () => page.getByRole('menu').getByRole('menuitem')
  const pick = (name: string) => page.getByRole('menuitem', { name, exact: true }).click()

  await screen.line('The chart').click()
  await screen.body().locator('img').click({ button: 'right' })
  // The exact list also shows that a picture without a link gets no link items.
  await expect.poll(() => items().allInnerTexts()).toEqual(['Save picture as…', 'Copy picture'])
  await pick('Save picture as…')
  // The file is called image.png and not chart.png, the name under which the picture was attached.
  const saved = join(app.environment.HOME ?? '', 'Downloads/image.png')
  const bytes = await waitFor('the file', () => readFileSync(saved))
  expect(bytes.equals(pngNamed('chart.png'))).toBe(true)

  await screen.body().locator('a').click({ button: 'right' })
  await pick('Copy link')

  const section = page.getByRole('group', { name: outlook.owner.address })
  await section.getByRole('button', { name: outlook.owner.address }).click({ button: 'right' })
  await pick('New folder')
  const field = section.getByRole('textbox')
  // Misspelt on purpose, so that the spelling checker has "world" to suggest.
  await field.fill('wrld')
  // The menu does not wait for suggestions that take long, as on a busy machine.
  await waitFor('the suggestion', async () => {
    // The position lies on the word near the left edge of the field, since suggestions belong to
    // the word under the pointer.
    await field.click({ button: 'right', position: { x: 20, y: 10 } })
    await items().first().waitFor()
    if ((await items().allInnerTexts()).includes('world')) return true
    // Closes the menu that came without the suggestion, so that the next attempt opens a new one.
    await page.keyboard.press('Escape')
    return false
  })
  await pick('world')
  await expect.poll(() => field.inputValue()).toBe('world')
  await page.keyboard.press('ContextMenu')
  // A menu opened by the key must have the focus on its first item, so that Enter can choose it at
  // once.
  await expect.poll(() => page.evaluate('document.activeElement.innerText')).toBe('Undo')
  await page.keyboard.press('Enter')
  // Undo takes back the replacement as one step, from "world" to "wrld".
  await expect.poll(() => field.inputValue()).toBe('wrld')
  await page.keyboard.press('ContextMenu')
  // With everything selected, the paste replaces "wrld" instead of adding the link to it.
  await pick('Select all')
  await page.keyboard.press('ContextMenu')
  await pick('Paste')
  await expect.poll(() => field.inputValue()).toBe('https://example.com/plan')
  // The first press only closes the menu.
  await page.keyboard.press('ContextMenu')
  await items().first().waitFor()
  await page.keyboard.press('Escape')
  await items().first().waitFor({ state: 'detached' })
  // Once the menu has gone, the focused element must be the field again with its text intact. The
  // next Escape then ends the naming.
  expect(await page.evaluate('document.activeElement.value')).toBe('https://example.com/plan')
  await page.keyboard.press('Escape')
  await field.waitFor({ state: 'detached' })
})
