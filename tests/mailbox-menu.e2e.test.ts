/*
 * Follows one installation through a restart and a change of user: the first user picks a mailbox
 * in the account menu, finds it marked after the restart and signs out, then a second user signs
 * in.
 */
import { expect, test } from 'vitest'
import { startApp } from './support/app/start-app.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'

const SAMPLE = 'Mara Ellison'
const OWN = 'Your own mail'
const OUTLOOK = 'm.ellison@ellison-partner.example'

test('the mailbox chosen in the rail survives a restart, and the next user sees none of the mailboxes', async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment, sample: { messagesPerMailbox: 5 } })
  const button = (name: string) => app.page().getByRole('button', { name, exact: true })
  const signIn = async (name: string) => {
    await button('Sign in').click()
    await browser.signIn(app, name)
  }
  const menu = () => app.page().getByRole('dialog', { name: 'Account' })
  // Returns a list, so a second mailbox marked as current would fail the comparison too.
  const chosen = () => menu().locator('[aria-current="true"]').allInnerTexts()

  await signIn(SAMPLE)
  await button(SAMPLE).press('Enter')
  await menu().getByRole('button', { name: OUTLOOK, exact: true }).press('Enter')

  await app.process().quit()
  await app.startAgain()
  await button(SAMPLE).click()
  await expect.poll(chosen).toEqual([OUTLOOK])

  await button('Sign out').click()
  await button('Sign in').waitFor()
  // Up to 1000 requests for the accounts are dropped, so no fresh list can cover up what the page
  // may still hold of the first user.
  app.backend.faults.plan('GET /api/vu-zodar/mailbox/accounts', { drop: 'before-effect' }, 1000)
  await signIn(OWN)
  await button(OWN).click()
  await button('Sign out').waitFor()
  // Searches the whole markup, which includes text that is not on display.
  expect(await app.page().content()).not.toContain('ellison')
})
