/*
 * The settings dialog is tested with its list of mailboxes: their order, their removal and a
 * permission granted later. `openSettings` starts a screen with three mailboxes and gives locators
 * for the dialog and its rows, but the test has to call `open` itself, again after a restart. The
 * first test changes the order, closes layer after layer with Escape and restarts. The second
 * loses the answer to a removal and checks that the application finds out what happened before it
 * removes again.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { answerConsent } from './support/bind-mailbox.ts'
import { openLink } from './support/desktop/user-desktop.ts'

const ACCOUNTS_ROUTE = 'GET /api/vu-zodar/mailbox/accounts'
const REMOVAL_ROUTE = 'DELETE /api/vu-zodar/mailbox/accounts/{address}'

const openSettings = async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 5 })
  const page = () => screen.app.page()
  const dialog = () => page().getByRole('dialog', { name: 'Settings' })
  const rows = () => dialog().getByRole('list', { name: 'Connected mailboxes' }).getByRole('listitem')
  const open = async () => {
    await page().getByRole('button', { name: 'Mara Ellison', exact: true }).click()
    await page().getByRole('button', { name: 'Settings', exact: true }).click()
    // Waits for the third row, so that `order` does not read a list that is still filling.
    await rows().nth(2).waitFor()
  }
  return {
    ...screen,
    page,
    dialog,
    rows,
    open,
    /** Returns the providers' names in the order of the rows. */
    order: async () =>
      (await rows().allInnerTexts()).map(text => /Gmail|Outlook|IMAP/.exec(text)?.[0] ?? text),
  }
}

test('mailboxes keep their new order, each Escape closes one layer, and a granted permission shows', async () => {
  const { app, browser, page, dialog, rows, open, order } = await openSettings()
  // The composer lies under the dialog with a text in it. An Escape that went through to it would
  // show at the end, when the text is compared.
  await page().getByRole('button', { name: 'New mail', exact: true }).click()
  const composer = page().getByRole('textbox', { name: 'Subject' })
  await composer.fill('Behind the settings')
  await open()
  expect(await order()).toEqual(['Gmail', 'Outlook', 'IMAP'])
  // A drop 4 pixels below the upper edge of the first row puts the dragged row before it: the
  // third row, IMAP, moves to the front.
  await rows()
    .nth(2)
    .dragTo(rows().first(), { targetPosition: { x: 200, y: 4 } })
  await expect.poll(order).toEqual(['IMAP', 'Gmail', 'Outlook'])
  // Row 1 is Gmail after the drag, so one step down swaps it with Outlook.
  await rows().nth(1).getByRole('button', { name: /^Move/ }).press('ArrowDown')
  await expect.poll(order).toEqual(['IMAP', 'Outlook', 'Gmail'])
  // Gmail is now last and cannot move further. The drag and the first key press make two requests,
  // and this press must not add a third.
  await page().keyboard.press('ArrowDown')
  await expect
    .poll(() => app.backend.requests.to('PUT /api/vu-zodar/settings/accounts/order'))
    .toHaveLength(2)

  // The question, the menu and the wizard each lie over the settings. One Escape has to close the
  // upper layer and leave the dialog, so the test waits for the layer to go before it presses the
  // key again.
  const [menu, question] = [
    page().getByRole('menu'),
    page().getByRole('dialog', { name: 'Remove this mailbox?' }),
  ]
  await rows().first().getByRole('button', { name: 'Remove' }).click()
  await question.waitFor()
  await page().keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })
  await dialog().getByRole('button', { name: 'Add mailbox' }).click()
  await menu.waitFor()
  await page().keyboard.press('Escape')
  await menu.waitFor({ state: 'detached' })
  await dialog().getByRole('button', { name: 'Add mailbox' }).press('Enter')
  await menu.getByText('IMAP').press('Enter')
  const wizard = dialog().getByRole('region', { name: 'Connect' })
  await wizard.waitFor()
  await page().keyboard.press('Escape')
  await wizard.waitFor({ state: 'detached' })
  expect(await dialog().isVisible()).toBe(true)
  await page().keyboard.press('Escape')
  await dialog().waitFor({ state: 'detached' })
  expect(await composer.inputValue()).toBe('Behind the settings')
  const opener = page().getByRole('button', { name: 'Mara Ellison', exact: true })
  // Polled, since the focus may return a moment after the dialog has gone.
  await expect.poll(() => opener.evaluate(button => button.matches(':focus'))).toBe(true)

  await app.process().quit()
  await app.startAgain()
  await open()
  await expect.poll(order).toEqual(['IMAP', 'Outlook', 'Gmail'])

  // Row 1 is Outlook in the order just confirmed.
  const allowContacts = rows().nth(1).getByRole('button', { name: 'Allow contacts' })
  await allowContacts.click()
  // The consent is given in the browser, and its link is then handed to the application. The
  // button disappears once the permission has arrived.
  const link = await answerConsent(await browser.nextPage(), 'Allow')
  await openLink(app, link.href)
  await allowContacts.waitFor({ state: 'detached' })
})

test('a mailbox whose removal got no clear answer is listed until it is certain', async () => {
  const { app, page, dialog, rows, open, order, outlook, clickNotification } = await openSettings()
  const { faults, requests } = app.backend
  const removals = () => requests.to(REMOVAL_ROUTE).length
  const question = page().getByRole('dialog', { name: 'Remove this mailbox?' })
  const action = (name: string) => question.getByRole('button', { name, exact: true })
  await open()
  await rows().nth(1).getByRole('button', { name: 'Remove' }).click()

  // Holding the answer keeps the question in its 'Checking…' state for as long as the test needs.
  const held = Promise.withResolvers<void>()
  // A 504 does not tell whether the removal took effect, so the application has to ask.
  const gatewayTimeout = { ...json({}), status: 504 }
  faults.plan(REMOVAL_ROUTE, { heldUntil: held.promise, answer: gatewayTimeout })
  // The list of accounts fails as well, up to 1000 times, so that the application cannot settle
  // the matter by itself before `endOutage`.
  const endOutage = faults.plan(ACCOUNTS_ROUTE, { answer: gatewayTimeout }, 1000)
  await action('Remove mailbox').click()
  await action('Checking…').waitFor()
  // Escape, a click outside and a notification would each be a way out of the question. None may
  // close it while the result is open.
  await page().keyboard.press('Escape')
  await page().mouse.click(5, 5)
  await clickNotification({ accountId: outlook.accountId })
  expect([await question.isVisible(), await dialog().isVisible()]).toEqual([true, true])
  held.resolve()
  await action('Check again').waitFor()

  // The list answers again and still holds the mailbox, so the removal is offered once more. The
  // count of 1 shows that checking sends no removal of its own.
  endOutage()
  await action('Check again').click()
  await action('Remove again').waitFor()
  expect(removals()).toBe(1)
  // The planned failure is used up, so this request goes through, as the second in all.
  await action('Remove again').click()
  await question.waitFor({ state: 'detached' })
  await expect.poll(order).toEqual(['Gmail', 'IMAP'])
  expect(removals()).toBe(2)
  // The same notification left both dialogs open before. Now it closes the settings, although its
  // mailbox is gone.
  await clickNotification({ accountId: outlook.accountId })
  await dialog().waitFor({ state: 'detached' })
})
