import { chromium } from 'playwright'
import { expect, test } from 'vitest'
import { calendarTroubles, missingPermissions } from '#local-backend/mail/accounts.ts'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

test('a calendar that cannot be read is named, and a new sign-in for its mailbox brings it back', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { app, gmail, outlook } = screen
  const { requests, store } = app.backend
  store.of(missingPermissions).set(outlook.accountId, ['calendar'])
  store.of(calendarTroubles).set(gmail.accountId, 'reauth_required')

  const notices = () => app.page().locator('.banner[role=alert]')
  const noticeOf = ({ owner }: typeof gmail) => notices().filter({ hasText: owner.address })
  const openCalendar = () => app.page().getByRole('button', { name: 'Calendar', exact: true }).click()
  await screen.signIn()
  await openCalendar()
  await noticeOf(outlook).getByRole('button', { name: 'Allow calendar' }).waitFor()
  for (const mailbox of [gmail, outlook])
    await noticeOf(mailbox).getByRole('button', { name: 'Dismiss' }).click()
  await expect.poll(() => notices().count()).toBe(0)

  await app.process().quit()
  await app.startAgain()
  await openCalendar()
  await noticeOf(gmail).getByRole('button', { name: 'Sign in again' }).click()
  expect(await notices().count()).toBe(1)
  await using browser = await chromium.launch({ executablePath: findBrowser() })
  const tab = await browser.newPage()
  await tab.goto(await screen.browser.nextPage())
  await tab.getByRole('link', { name: `Allow ${gmail.owner.address}` }).click()
  await notices().waitFor({ state: 'detached' })
  expect(requests.to('POST /api/oauth/bind/start')).toHaveLength(1)
})
