/*
 * What happens to a message between the Send button and the provider is tested here with kills,
 * quits, lost answers and a missing network. `startSending` drives the mail queue over the bridge,
 * without the composer. It offers two views of the result: what the provider's mailbox holds and
 * what the application's own cache shows. The fixed subject ties the two together. Comparing them
 * with the number of send requests tells a message that was sent twice from one that is shown
 * twice.
 */
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { outlookSends } from '#local-backend/mail/sending/outlook-sends.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { composeData } from './support/compose-data.ts'
import { dataOf } from './support/data-of.ts'
import { SAVE_ROUTE, SEND_ROUTE } from './support/queue/open-composer.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const SUBJECT = 'Written by a test'

const startSending = async (provider: 'gmail' | 'outlook') => {
  const screen = await startMailScreen({ messagesPerMailbox: 5 })
  const { app } = screen
  const box = screen[provider]
  const { accountId } = box
  const message = (emailId?: string) => composeData({ accountId, subject: SUBJECT, emailId })
  return {
    app,
    // The message goes in as an argument, because the function runs in the page and cannot see the
    // variables around it. The returned id lets a later save or send refer to the same draft.
    save: async (emailId?: string) =>
      (await dataOf(app.page().evaluate(draft => vedovudBridge.mail.upsertDraft(draft), message(emailId))))
        .emailId,
    send: (emailId?: string) =>
      dataOf(app.page().evaluate(sent => vedovudBridge.mail.send(sent), message(emailId))),
    outbox: () => dataOf(app.page().evaluate(() => vedovudBridge.mail.opsListOutbox())),
    // Reads the local backend and not the application, so it also works after a quit or a kill.
    countDelivered: () =>
      box.messages.filter(
        ({ subject, folderIds }) => subject === SUBJECT && folderIds.includes(box.folderId('sent')),
      ).length,
    // Asks the application for its cached list, which can lag behind the mailbox. Callers
    // therefore wait for the number they expect.
    async countShown(key: 'drafts' | 'sent'): Promise<number> {
      const folder = { accountId, folderId: box.folderId(key) }
      const page = await dataOf(app.page().evaluate(shown => vedovudBridge.mail.listFromCache(shown), folder))
      return page.emails.filter(({ subject }) => subject === SUBJECT).length
    },
  }
}

test('a message that could still be taken back is sent once after a kill, and before a quit ends', async () => {
  const { app, save, send, countDelivered, countShown } = await startSending('gmail')
  const holdFor = (seconds: 10 | 30) =>
    app.page().evaluate(delay => vedovudBridge.config.setUndoSendDelaySeconds(delay), seconds)

  // With 30 seconds to take the message back, nothing may have been delivered right after the
  // send. The quit must not drop it or leave it for later: the count is 1 as soon as `quit`
  // returns.
  await holdFor(30)
  await send(await save())
  expect(countDelivered()).toBe(0)
  await app.process().quit()
  expect(countDelivered()).toBe(1)

  await app.startAgain()
  // Setting the delay also shows that the page answers again after the start.
  await waitFor('the bridge', () => holdFor(10))
  await send(await save())
  // A kill leaves no time to send, so the count stays at 1. The second message can go out only
  // after the next start, from what was stored before.
  await app.process().kill()
  expect(countDelivered()).toBe(1)
  await app.startAgain()
  await waitFor('both in Sent', async () => (await countShown('sent')) === 2)
  // Two messages, two requests, no draft left. A repeated send would raise the second number even
  // if the mailbox showed no extra copy.
  expect([countDelivered(), app.backend.requests.to(SEND_ROUTE).length, await countShown('drafts')]).toEqual([
    2, 2, 0,
  ])
})

test.for(['gmail', 'outlook'] as const)(
  '%s: if the application is killed before the answer to a send, it does not send again, and Sent shows the message',
  async provider => {
    const { app, save, send, outbox, countDelivered, countShown } = await startSending(provider)
    const { faults, requests, store } = app.backend
    store.of(outlookSends).outcome = 'copy with the same id'
    const emailId = await save()
    // The first upload has to be through before the refusal is planned, or the refusal would hit
    // this save instead of the next one.
    await waitFor('the upload', async () => (await outbox()).every(({ status }) => status === 'confirmed'))
    // A refused save leaves its snapshot, like a save that was replaced by the send.
    faults.plan(SAVE_ROUTE, { answer: refusal(422, 'refused', 'No', { retryable: false }) })
    await save(emailId)
    // One request is the first save and the other the refused one, so the refusal is used up
    // before the send.
    await requests.waitFor(SAVE_ROUTE, 2)
    // The backend carries out the send but gives no byte of an answer. The message is delivered
    // while the application cannot know it, and the kill falls into that gap.
    faults.plan(SEND_ROUTE, { silentAfterBytes: 0 })
    await send(emailId)
    await waitFor('the delivery', () => countDelivered() === 1)
    await app.process().kill()

    await app.startAgain()
    // Waits for the queue, before whose start the outbox is empty.
    await expect
      .poll(async () => (await outbox()).filter(({ opType }) => opType === 'send'))
      .toMatchObject([{ status: 'dead', lastErrorCode: 'send_outcome_unknown' }])
    // The answer was lost, so the copy in Sent has to come from the mailbox itself. The single
    // request afterwards shows that the restart did not try again.
    await waitFor('the Sent copy', async () => (await countShown('sent')) === 1)
    expect([countDelivered(), requests.to(SEND_ROUTE).length]).toEqual([1, 1])
  },
)

test('a sign-out without a network asks about a message that is not sent yet', async () => {
  const { app, save, send, countDelivered } = await startSending('gmail')
  const page = app.page()
  const draftId = await save()
  // Being offline keeps the message in the queue, which is what the sign-out asks about.
  await page.evaluate(() => vedovudBridge.developer.forceOffline(true))
  await send(draftId)
  // Waits for the question before it answers, so both calls prove that it appears. 'Cancel' must
  // leave the person signed in, or the second call would not find the menu.
  const signOut = async (answer: 'Cancel' | 'Sign out') => {
    await page.getByRole('button', { name: 'Mara Ellison', exact: true }).click()
    await page.getByRole('button', { name: 'Sign out', exact: true }).click()
    const question = page.locator('[data-message-box]')
    await question.getByText('At least one message is still waiting').waitFor()
    await question.getByRole('button', { name: answer }).click()
  }
  await signOut('Cancel')
  await signOut('Sign out')
  await page.getByRole('button', { name: 'Sign in', exact: true }).waitFor()
  expect(countDelivered()).toBe(0)
})
