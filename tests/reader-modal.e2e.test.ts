/*
 * A message opens in a dialog above the calendar, is marked as read on the server, and hands its
 * reply over to the mail screen.
 */
import { expect, test } from 'vitest'
import { startMailScreen } from './support/app/mail-screen.ts'

test('a message opens over the calendar, and a reply to it is written in the mail screen', async () => {
  const { app, gmail } = await startMailScreen({ messagesPerMailbox: 3 })
  const page = app.page()
  const message = gmail.deliver({ subject: 'Tides', unread: true })
  const calendar = page.getByRole('button', { name: 'Calendar', exact: true })
  await calendar.click()

  // Reaches the Pinia stores through the Vue application mounted on the page, because the test
  // opens the dialog by a store call and not by a click.
  const stores = "document.querySelector('#app').__vue_app__.config.globalProperties.$pinia._s"
  const request = JSON.stringify({ emailId: message.id, accountId: gmail.accountId })
  await page.evaluate(`void ${stores}.get('emailReaderModal').open(${request})`)
  const modal = page.getByRole('dialog', { name: 'Tides' })
  await modal.waitFor()
  await expect.poll(() => gmail.find(message.id)?.unread).toBe(false)
  expect(await calendar.getAttribute('aria-current')).toBe('page')

  await modal.getByRole('button', { name: 'Reply', exact: true }).click()
  const text = page.getByRole('textbox', { name: 'Message', exact: true })
  // The reply must have the focus, so the user can type at once.
  await text.and(page.locator(':focus')).waitFor()
  expect(await modal.count()).toBe(0)
})
