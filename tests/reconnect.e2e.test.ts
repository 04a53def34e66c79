/*
 * A mailbox loses its sign-in on the server, and the test follows it from the notice to the
 * consent in a separate browser. Meanwhile a message is archived, which the server cannot take
 * over yet. The number of messages in the server's inbox shows when that change gets through: it
 * stays the same before the consent and falls after it.
 */
import { chromium } from 'playwright'
import { expect, test } from 'vitest'
import { accountTroubles } from '#local-backend/mail/accounts.ts'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

test('a mailbox that needs a new sign-in is named at once, and one click and a consent reconnect it', async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 5 })
  const { app, gmail } = screen
  const page = app.page()
  const { requests, store } = app.backend
  const countInInbox = () =>
    gmail.messages.filter(({ folderIds }) => folderIds.includes(gmail.folderId('inbox'))).length
  const countBefore = countInInbox()
  await screen.folder('Inbox', gmail.owner.address).click()
  await screen.line('Lucy Penrose').first().click()
  await screen.body().waitFor()

  store.of(accountTroubles).set(gmail.accountId, { needsReauth: true })
  const signInAgain = page.getByRole('main').getByRole('button', { name: 'Sign in again' })
  const toast = page.locator('.toast').getByRole('button', { name: 'Sign in again' })
  // Repeated, because one refusal can be a mistake of the server, and is not enough.
  await waitFor('the mailbox to be named', async () => {
    await screen.listColumn().getByRole('button', { name: 'Check for new mail' }).click()
    return signInAgain.isVisible()
  })
  // The notice is expected in two places, in the main area and as a toast, and both must vanish
  // after the consent.
  await toast.waitFor()
  await page.getByRole('button', { name: 'Archive', exact: true }).first().click()
  await page.getByText('Archived').waitFor()

  // Waits until the button no longer moves.
  await signInAgain.hover()
  const { x = 0, y = 0 } = (await signInAgain.boundingBox()) ?? {}
  // Clicks a point and not the button, because a locator would wait if the button were disabled or
  // gone. The five quick clicks must start one sign-in, which the last line counts.
  for (let click = 0; click < 5; click++) await page.mouse.click(x + 10, y + 10, { delay: 30 })
  // Plays the user's own browser, and is closed when the test's scope ends.
  await using browser = await chromium.launch({ executablePath: findBrowser() })
  const tab = await browser.newPage()
  await tab.goto(await screen.browser.nextPage())
  expect(countInInbox()).toBe(countBefore)
  await tab.getByRole('link', { name: 'Allow' }).click()
  await tab.getByText('You can close this tab.').waitFor()
  for (const button of [signInAgain, toast]) await button.waitFor({ state: 'detached' })
  await expect.poll(countInInbox).toBeLessThan(countBefore)
  expect(requests.to('POST /api/oauth/bind/start')).toHaveLength(1)
})
