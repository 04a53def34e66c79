import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startApp } from './support/app/start-app.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'
import { waitFor } from './support/wait-for.ts'

// What the page's own functions see.
declare const vedovudBridge: VedovudBridge

test('a hint outlives a reload, and order and removal outlive a killed process', async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment, sample: { messagesPerMailbox: 0 } })
  const mail = app.backend.store.of(mailboxes)
  const [gmail, outlook, imap] = [mail.of('gmail'), mail.of('outlook'), mail.of('imap')]
  for (const { id } of [...gmail.messages]) gmail.remove(id)
  const listIds = async () => {
    const listed = await app.page().evaluate(() => vedovudBridge.mail.listAccounts())
    return listed.success ? listed.data.map(({ id }) => id) : undefined
  }
  const peekHint = async () => {
    const peeked = await app.page().evaluate(() => vedovudBridge.mail.peekMailboxHint())
    return peeked.success ? peeked.data : undefined
  }
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, 'Mara Ellison')

  const hint = await waitFor('a hint', peekHint)
  const readLoadTime = () => app.page().evaluate(() => performance.timeOrigin)
  const loadedAt = await readLoadTime()
  await app.page().evaluate(() => void vedovudBridge.window.reload())
  await waitFor('the page to reload', async () => (await readLoadTime()) > loadedAt)
  expect(await waitFor('the hint', peekHint)).toEqual(hint)
  await app.page().evaluate(id => vedovudBridge.mail.ackMailboxHint(id), hint.deliveryId)
  expect([hint.accountId, await peekHint()]).toEqual([gmail.accountId, null])

  const order = [imap.accountId, gmail.accountId, outlook.accountId]
  await app.page().evaluate(ids => vedovudBridge.mail.reorderAccounts(ids), order)
  expect(await listIds()).toEqual(order)

  const removal = { email: gmail.owner.address, platform: 'gmail' }
  await app.page().evaluate(asked => void vedovudBridge.mail.removeAccount(asked), removal)
  await waitFor('the backend to remove it', () => !mail.find(gmail.accountId))
  await app.process().kill()
  await app.startAgain()
  await waitFor('the mailbox to have left', async () => (await listIds())?.length === 2)
  expect(await listIds()).toEqual([imap.accountId, outlook.accountId])
})
