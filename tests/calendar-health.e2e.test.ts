/*
 * Gives two mailboxes different calendar troubles and checks the notice for each, before and after
 * a reload. Outlook lacks the calendar permission and Gmail needs a new sign-in, both set in the
 * backend's store before the user signs in. Dismissing clears both notices, the reload brings back
 * only Gmail's, and the consent page then removes it.
 */
import { expect, test } from 'vitest'
import { calendarTroubles, missingPermissions } from '#local-backend/mail/accounts.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { reloadPage } from './support/app/reload-page.ts'
import { linkOnPage } from './support/sign-in-page.ts'

test('a calendar that cannot be read is named, and signing in to its mailbox again brings it back', async () => {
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

  await reloadPage(app)
  await openCalendar()
  await noticeOf(gmail).getByRole('button', { name: 'Sign in again' }).click()
  // Only Gmail's notice has returned, so the dismissal of Outlook's has outlasted the reload.
  expect(await notices().count()).toBe(1)
  const consent = await screen.browser.nextPage()
  // Follows the consent link with a plain request, resolved against the page's address in case it
  // is relative.
  await fetch(new URL(await linkOnPage(consent, `Allow ${gmail.owner.address}`), consent))
  await notices().waitFor({ state: 'detached' })
  // One press must start the binding exactly once.
  expect(requests.to('POST /api/oauth/bind/start')).toHaveLength(1)
})
