/*
 * Calls the application's bridge from inside the page, to send a mail through an IMAP account and
 * to resume a paused schedule. Functions given to evaluate run in the page and cannot reach the
 * test's variables, so the message and the query are handed over as arguments.
 */
import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { dataOf } from './support/data-of.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

test('a page sends an e-mail by the agent from an IMAP mailbox, and learns which schedules are paused', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { app } = screen
  const { accountId, address } = await screen.addDovecotAccount()
  await screen.signIn()

  const message = {
    email: address,
    accountId,
    to: ['bo@mail.example'],
    subject: 'From the agent',
    body: '<p>Hello</p>',
    contentType: 'html',
  } as const
  const { messageId } = await dataOf(
    app.page().evaluate(given => vedovudBridge.nativeAgent.vedovudSend(given), message),
  )
  expect(messageId).toMatch(/^<vedovud\./)
  const accounts = await dataOf(
    app.page().evaluate(() => vedovudBridge.mail.listAccounts({ includeFolders: true })),
  )
  const folderId = resolveFolderId(
    accounts.find(({ id }) => id === accountId),
    'sent',
  )
  // The list is read from the cache, which may get the sent mail only after the send call has
  // returned, hence the repeated look.
  await waitFor('the sent message', async () => {
    const query = { accountId, folderId: folderId ?? '' }
    const { emails } = await dataOf(
      app.page().evaluate(given => vedovudBridge.mail.listFromCache(given), query),
    )
    return emails.some(({ subject }) => subject === 'From the agent')
  })

  // The sample starts with one paused schedule. Resuming it must bring the count from 1 to 0 and
  // leave the sorting as it was.
  const readState = () => dataOf(app.page().evaluate(() => vedovudBridge.nativeAgent.homeCreditState()))
  expect(await readState()).toEqual({ autoSortEnabled: true, pausedSchedules: 1 })
  await dataOf(
    app.page().evaluate(() => vedovudBridge.nativeAgent.skillResumeSchedule({ slug: 'meeting-notes' })),
  )
  expect(await readState()).toEqual({ autoSortEnabled: true, pausedSchedules: 0 })
})
