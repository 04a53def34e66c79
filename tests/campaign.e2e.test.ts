/*
 * Checks when the campaign dialog opens by itself, when it stays closed, and how often the app
 * asks for the status. The tests change the campaign in the backend's store and reload the window,
 * so that the page learns of the new state. Whether a dialog was already seen has to outlast
 * reloads, restarts and a sign-out, so the order of the steps within a test matters.
 */
import { expect, test } from 'vitest'
import { campaigns } from '#local-backend/campaigns/campaigns.ts'
import { accountTroubles } from '#local-backend/mail/accounts.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { reloadPage } from './support/app/reload-page.ts'

const STATUS = 'GET /api/vu-zodar/promotions/v1/vedovud-august/status'

/** Starts at the login screen, for a user whose plan is free for a while. */
const startWithCampaign = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 5 })
  const { app } = screen
  const { credit, referral } = app.backend.store.of(campaigns)
  credit.state = 'active'
  const button = (name: string) => app.page().getByRole('button', { name, exact: true })
  // Reads the page's Pinia state directly. The field is pasted behind "?.", so a whole comparison
  // such as "status != null" works too and gives false while the store does not exist.
  const readCampaign = (field: string) =>
    app
      .page()
      .evaluate(
        `document.querySelector('#app').__vue_app__.config.globalProperties.$pinia.state.value.augustCampaign?.${field}`,
      )
  return {
    ...screen,
    credit,
    referral,
    button,
    gift: () => button('Your gift'),
    dialog: (title: string | RegExp) => app.page().getByRole('dialog', { name: title }),
    /** Tells whether the dialog is open, after the backend has reported the campaign. */
    async isDialogOpen(): Promise<boolean> {
      // Without this wait, a dialog that is about to open would be taken for one that stays
      // closed.
      await expect.poll(() => readCampaign('status != null')).toBe(true)
      return (await readCampaign('modalOpen')) as boolean
    },
    /** Reloads the window, as after a restart. */
    reload: () => reloadPage(app),
  }
}

test('without a network the gift shows at once and is refreshed once when the network returns, and the dialog opens once', async () => {
  const screen = await startWithCampaign()
  const { app, gift, dialog } = screen
  await screen.signIn()
  await dialog(/^The assistant is free until/).waitFor()
  expect(await findAccessibilityFaults(app.page())).toEqual([])
  await app.page().keyboard.press('Escape')
  await dialog(/^The assistant is free until/).waitFor({ state: 'detached' })

  await app.process().quit()
  const countRequests = () => app.backend.requests.to(STATUS).length
  const before = countRequests()
  const never = new Promise(() => {})
  // The status is held back during the restart, so the gift that appears next must come from what
  // the device has kept. The returned function withdraws the plan for later requests.
  const release = app.backend.faults.plan(STATUS, { heldUntil: never })
  await app.startAgain()
  await gift().waitFor()
  release()

  await expect.poll(countRequests).toBe(before + 1)
  // Reports the network as offline to the page only. Playwright's switch would also block the page's own files.
  await app
    .page()
    .addInitScript("Object.defineProperty(navigator, 'onLine', { value: false, configurable: true })")
  await screen.reload()
  await gift().waitFor()
  // The count has not moved since the restart, so the offline page shows the gift without asking.
  expect(countRequests()).toBe(before + 1)
  // Deleting the page's own property uncovers the browser's real value again. The event is sent by
  // hand, because the network itself never changed.
  await app.page().evaluate("delete navigator.onLine, dispatchEvent(new Event('online'))")
  expect(await screen.isDialogOpen()).toBe(false)
  // Counted after the campaign has been reported, so a second refresh on the return of the network
  // would show up as before + 3.
  expect(countRequests()).toBe(before + 2)
  await gift().click()
  await dialog(/^The assistant is free until/).waitFor()
})

test('the dialog opens again when the credits are spent and when the user can invite others, also after a sign-out', async () => {
  const screen = await startWithCampaign()
  const { app, dialog, button, credit, referral } = screen
  await screen.signIn()
  await dialog(/^The assistant is free until/)
    .getByRole('button', { name: 'Continue' })
    .click()

  // Changes the backend's record; the page sees it with the next reload.
  credit.usage = 'cap_reached'
  await screen.reload()
  await dialog('Your free credits are used up').getByRole('button', { name: 'Close' }).click()
  await screen.reload()
  // The dialog about used-up credits was closed once, so the same state must not open it again.
  expect(await screen.isDialogOpen()).toBe(false)

  referral.state = 'active'
  await screen.reload()
  const offer = dialog('Invite people to get more credits')
  await offer.waitFor()
  await app.page().keyboard.press('Escape')
  await offer.waitFor({ state: 'detached' })

  await button('Mara Ellison').click()
  await button('Sign out').click()
  await screen.signIn()
  // The offer was dismissed before the sign-out, and the new sign-in must still remember that.
  expect(await screen.isDialogOpen()).toBe(false)
})

test("the dialog waits while a mailbox needs the user's attention", async () => {
  const screen = await startWithCampaign()
  const { app, outlook, dialog } = screen
  const troubles = app.backend.store.of(accountTroubles)
  // The trouble is set before the sign-in, so the first list of accounts already contains it.
  troubles.set(outlook.accountId, { needsReauth: true })
  await screen.signIn()
  await app.page().getByRole('button', { name: 'Sign in again' }).first().waitFor()
  // The button above shows that the accounts have loaded, so the missing request means that the
  // app is waiting, not that it is slow.
  expect(app.backend.requests.to(STATUS)).toEqual([])
  troubles.delete(outlook.accountId)
  // "void" drops the promise, so the call returns at once and the wait for the dialog does the
  // checking.
  await app.page().evaluate('void vedovudBridge.mail.refreshAccounts()')
  await dialog(/^The assistant is free until/).waitFor()
})
