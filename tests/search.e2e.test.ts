/*
 * Opens the search from the message editor, the calendar and a mail folder, and follows what each
 * search leaves behind. Leaving it must return to the editor with the caret in place, and choosing
 * a result must open the message and narrow the list. A subject made of markup runs through the
 * test to show that it appears only as text.
 */
import { expect, test } from 'vitest'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

/**
 * Would change the window's title if it were inserted as HTML. It ends in the searched word, so it
 * also appears among the results.
 */
const HOSTILE = `<img src=x onerror="document.title='owned'"> timber`

test('mail can be searched from any screen, and a message that is being written stays open', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { app, gmail, outlook } = screen
  const page = app.page()
  gmail.deliver({ subject: HOSTILE, paragraphs: ['The larch has come.'] })
  gmail.deliver({ subject: 'Site visit' })
  // Has the word only in its text and lies in another account, so two results mean that both are
  // covered.
  outlook.deliver({ subject: 'Invoice', paragraphs: ['For the timber.'] })
  await screen.signIn()
  const searchButton = page.getByRole('button', { name: 'Search mail and people' })
  const panel = page.getByRole('dialog', { name: 'Search mail and people' })
  const results = panel.locator('[data-nav-index]')

  await page.getByRole('button', { name: 'New mail', exact: true }).click()
  const text = page.getByRole('textbox', { name: 'Message', exact: true })
  await text.click()
  await page.keyboard.type('Half thought')
  // Seven steps put the caret before "thought". The "a " typed after the search lands there only
  // if focus and caret have both come back.
  for (const _letter of 'thought') await page.keyboard.press('ArrowLeft')
  await searchButton.click()
  await panel.waitFor()
  await page.keyboard.type('timber')
  await expect.poll(() => results.count()).toBe(2)
  await page.keyboard.press('Escape')
  await panel.waitFor({ state: 'detached' })
  await page.keyboard.type('a ')
  await expect.poll(() => text.innerText()).toMatch(/^Half a thought\n/)

  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await searchButton.focus()
  await page.keyboard.press('Enter')
  await page.keyboard.type('timb')
  // Only the typed part of "timber" is marked, and the markup around it is matched as plain text.
  await expect
    .poll(() => results.filter({ hasText: HOSTILE }).locator('mark').allInnerTexts())
    .toEqual(['timb'])
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme })
    const faults = await findAccessibilityFaults(page)
    // The label of a result has only its subject and sender, so that a screen reader does not read each preview.
    expect(
      faults.filter(fault => !fault.startsWith('label-content-name-mismatch')),
      colorScheme,
    ).toEqual([])
  }
  // Moves down until the wanted result is active, so the test does not depend on the order of
  // results.
  while (!(await results.and(page.locator('.is-active')).filter({ hasText: HOSTILE }).count()))
    await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(() => screen.body().innerText()).toContain('The larch has come.')
  // Checked after the subject has been shown in the results and the message has been opened, so
  // the markup has had its chance to run.
  expect(await page.title()).not.toBe('owned')

  // The list shows only matches until the user removes the search.
  await expect.poll(() => screen.lines().count()).toBe(1)
  await screen.listColumn().getByRole('button', { name: 'Show all mail again' }).click()
  await screen.line('Site visit').waitFor()

  await screen.folder('Sent').click()
  await searchButton.click()
  await page.keyboard.type('visit')
  await page.keyboard.press('Enter')
  // The search began in the sent mail, but its list must belong to the inbox.
  await expect
    .poll(async () => [await screen.listTitle().innerText(), await screen.lines().allInnerTexts()])
    .toEqual(['Inbox', [expect.stringContaining('Site visit')]])
})
