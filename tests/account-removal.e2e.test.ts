/*
 * Signs in with empty mailboxes, dismisses the notices one after the other, then reorders the
 * accounts, removes one and kills the application. Changes go through the bridge in the page, and
 * the backend's store shows when they have arrived. The second start must list the remaining
 * accounts in the chosen order.
 */
import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startApp } from './support/app/start-app.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

test('a notice names each empty mailbox once, and the order and removal of mailboxes survive a kill', async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment, sample: { messagesPerMailbox: 0 } })
  const mail = app.backend.store.of(mailboxes)
  const [gmail, outlook, imap] = [mail.of('gmail'), mail.of('outlook'), mail.of('imap')]
  for (const mailbox of [gmail, outlook]) for (const { id } of [...mailbox.messages]) mailbox.remove(id)
  const listIds = async () => {
    const listed = await app.page().evaluate(() => vedovudBridge.mail.listAccounts())
    return listed.success ? listed.data.map(({ id }) => id) : undefined
  }
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, 'Mara Ellison')

  const hints = app.page().locator('.toast').filter({ hasText: 'This mailbox is empty' })
  for (const { owner } of [gmail, outlook]) {
    const hint = hints.filter({ hasText: owner.address })
    await hint.waitFor()
    // One notice shows at a time: the count over all notices is 1 while the one for this owner is
    // visible. Dismissing it makes room for the next.
    await expect.poll(() => hints.count()).toBe(1)
    await hint.getByRole('button', { name: 'Dismiss' }).click()
  }
  await expect.poll(() => hints.count()).toBe(0)
  expect(await app.page().evaluate(() => vedovudBridge.mail.peekMailboxHint())).toMatchObject({ data: null })

  const order = [imap.accountId, gmail.accountId, outlook.accountId]
  await app.page().evaluate(ids => vedovudBridge.mail.reorderAccounts(ids), order)
  expect(await listIds()).toEqual(order)

  const removal = { email: gmail.owner.address, platform: 'gmail' }
  // The void drops the promise, so evaluate returns at once and the kill can follow as soon as the
  // backend has removed the mailbox, without waiting for the page to hear of it.
  await app.page().evaluate(asked => void vedovudBridge.mail.removeAccount(asked), removal)
  await waitFor('the backend to remove it', () => !mail.find(gmail.accountId))
  await app.process().kill()
  await app.startAgain()
  // While listing fails, listIds gives undefined, which is not 2, so the wait goes on.
  await waitFor('the mailbox to have left', async () => (await listIds())?.length === 2)
  expect(await listIds()).toEqual([imap.accountId, outlook.accountId])
})
