/*
 * Searches the inbox for a word that also occurs in another folder, and checks the top results,
 * the number found elsewhere and the full list behind that number. After the search is entered, a
 * result is reached, opened and removed with the keyboard alone.
 */
import { expect, test } from 'vitest'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

const NAMES = ['Ann', 'Ben', 'Cleo'] as const

test('a searched inbox shows its best matches and the number in other folders, also with the keyboard alone', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { app, gmail } = screen
  const page = app.page()
  // Numbers 0 to 6 go to the inbox and 7 to 11 to the sent mail, which gives the "5 more
  // elsewhere". Each is a minute older than the one before, and the names repeat every three.
  for (let index = 0; index < 12; index++) {
    const name = NAMES[index % NAMES.length] ?? ''
    gmail.deliver({
      subject: `Lantern ${index}`,
      from: { name, address: `${name}@mail.test` },
      folderIds: [index < 7 ? 'INBOX' : 'SENT'],
      date: Date.now() - index * 60_000,
    })
  }
  // Does not match the search. As the oldest message of the inbox, it shows when the list is
  // there.
  gmail.deliver({ subject: 'Site visit', date: Date.now() - 3_600_000 })
  await screen.signIn()
  await screen.line('Site visit').waitFor()
  // Opens the folder first, because the search covers only cached mail.
  await screen.folder('Sent').click()
  await screen.line('Lantern 11').waitFor()
  await screen.folder('Inbox').click()
  await screen.line('Site visit').waitFor()
  const searchButton = page.getByRole('button', { name: 'Search mail and people' })
  const topResults = screen.listColumn().getByRole('region', { name: 'Top results' }).getByRole('button')
  const elsewhere = screen.listColumn().getByRole('button', { name: '5 more elsewhere' })

  await searchButton.click()
  await page.keyboard.type('lantern')
  await page.keyboard.press('Enter')
  await elsewhere.waitFor()
  await expect
    .poll(() => topResults.evaluateAll(lines => lines.map(line => line.getAttribute('aria-label'))))
    .toEqual(['Unread, Ann: Lantern 0', 'Unread, Ben: Lantern 1', 'Unread, Cleo: Lantern 2'])
  const faults = await findAccessibilityFaults(page)
  // The label of a result has only its sender and subject, so that a screen reader does not read each preview.
  expect(faults.filter(fault => !fault.startsWith('label-content-name-mismatch'))).toEqual([])

  // The first Tab reaches "Lantern 0" and the second "Lantern 1", which Enter then opens.
  await elsewhere.focus()
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await screen.readingPane().getByRole('heading', { name: 'Lantern 1' }).waitFor()
  await page.keyboard.press('e')
  await topResults.filter({ hasText: 'Lantern 1' }).waitFor({ state: 'detached' })

  // "Lantern 1" has left the inbox, so the number rises from 5 to 6 once it is counted again.
  // Either state is accepted here.
  await elsewhere.or(screen.listColumn().getByRole('button', { name: '6 more elsewhere' })).click()
  // All twelve are still found, because the message changed its folder and was not deleted.
  await expect.poll(() => page.getByRole('dialog').locator('[data-nav-index]').count()).toBe(12)
})
