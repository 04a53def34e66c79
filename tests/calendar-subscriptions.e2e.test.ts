/*
 * Follows one feed through its whole life in the sidebar, and after each step checks whether its
 * event is in the week. Address and name come from the sample data that the local backend serves,
 * so the test needs no outside feed. The steps build on each other: the row has to exist before it
 * can be hidden, and it is shown again before it is removed.
 */
import { test } from 'vitest'
import { SAMPLE_FEED } from '#local-backend/sample/calendars/sources.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

test('a feed is subscribed to, hidden, shown and removed in the sidebar, and the week follows', async () => {
  const { app, signIn } = await createMailScreen({ messagesPerMailbox: 1, isLifelike: true })
  await signIn()
  const page = app.page()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const market = page.locator('[data-event-id]', { hasText: 'Market on the quay' })

  await button('Calendar').click()
  await button('Subscribe to a calendar').click()
  const dialog = page.getByRole('dialog', { name: 'Subscribe to a calendar' })
  await dialog
    .getByRole('textbox', { name: 'Address' })
    .fill(`https://${SAMPLE_FEED.host}${SAMPLE_FEED.path}`)
  await page.keyboard.press('Enter')
  // Enter only looks the feed up; the dialog then names its host, and the subscription starts with
  // the button.
  await dialog.getByText(`Feed, read only · ${SAMPLE_FEED.host}`).waitFor()
  await dialog.getByRole('button', { name: 'Subscribe' }).click()
  await market.first().waitFor()

  const row = page.getByRole('checkbox', { name: SAMPLE_FEED.name })
  await row.click()
  await market.waitFor({ state: 'detached' })
  await row.click()
  await market.first().waitFor()
  // The button for unsubscribing is reached by pointing at the row, and "Remove" then confirms the
  // step.
  await row.hover()
  await button('Unsubscribe').click()
  await button('Remove').click()
  await row.waitFor({ state: 'detached' })
  await market.waitFor({ state: 'detached' })
})
