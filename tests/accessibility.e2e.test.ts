/*
 * Brings the mail screen into two states and runs the same check in each: first with a message
 * open and the filter pressed, then with an empty list. Each check covers the light and the dark
 * scheme, and passing the scheme to expect names the failing one.
 */
import { expect, test } from 'vitest'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { startMailScreen } from './support/app/mail-screen.ts'

test('the mail screen has no serious accessibility problems, in light and dark', async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 30, isLifelike: true })
  const page = screen.app.page()
  const expectNoFaults = async () => {
    for (const colorScheme of ['light', 'dark'] as const) {
      await page.emulateMedia({ colorScheme })
      expect(await findAccessibilityFaults(page), colorScheme).toEqual([])
    }
  }

  await page.setViewportSize({ width: 1024, height: 700 })
  await screen.line('Harbour footbridge').first().click()
  await screen.readingPane().getByRole('button', { name: 'Footbridge, sheets' }).waitFor()
  await screen.listColumn().getByRole('button', { name: 'Filter' }).click()
  await expectNoFaults()

  await page.keyboard.press('Escape')
  // The loop walks a copy, because it removes messages from the very list it reads.
  for (const { id } of [...screen.gmail.messages]) screen.gmail.remove(id)
  await screen.listColumn().getByText('No mail here').waitFor()
  await expectNoFaults()
})
