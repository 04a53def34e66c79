/*
 * These tests follow a message from the Send button through the check to its delivery. They run
 * against a local backend whose review route can be held, refused or cut off, while the SMTP
 * server and the Gmail mailbox show what was really sent. The first test covers a clean message
 * and one that lacks its file. The second covers a save and an edit during the check, and then a
 * row of failures. `openScreen` leaves the sign-in to the test, so that accounts can be added
 * before it.
 */
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import type { Fault } from '#local-backend/http/faults.ts'
import { isDraft } from '#local-backend/mail/sending/drafts.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const REVIEW_ROUTE = 'POST /api/vu-zodar/send-check'

const openScreen = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const controls = composeControls(screen)
  const { page } = controls
  const dialog = () => page().getByRole('dialog', { name: 'Check before sending' })
  return {
    ...screen,
    ...controls,
    dialog,
    // Standing after the two spreads, this replaces the screen's own `signIn`. The delay is set to
    // 0 because a message that can still be taken back would hold up the deliveries the tests wait
    // for.
    async signIn(): Promise<void> {
      await screen.signIn()
      await page().evaluate(() => vedovudBridge.config.setUndoSendDelaySeconds(0))
    },
  }
}

test('a message without problems is sent once, and one that announces a file is sent when it has one', async () => {
  const screen = await openScreen()
  const { page, button, editor, chips, dialog, write } = screen
  const { smtp, address } = await screen.addDovecotAccount()
  await screen.signIn()
  await screen.folder('Inbox', address).click()
  // A look at the end would miss a dialog that opened and closed again, so an observer watches the
  // body's direct children from before the first send. It counts changes seen while a dialog is
  // there, not dialogs, which is enough for the expected 0.
  await page().evaluate(`{
    globalThis.dialogsSeen = 0
    const look = () => { if (document.querySelector('.dialog')) dialogsSeen += 1 }
    new MutationObserver(look).observe(document.body, { childList: true })
  }`)

  await write('Tomorrow', 'See you at nine.')
  // The second click of the double click must not send again. The list of subjects below would
  // then hold 'Tomorrow' twice.
  await button('Send').dblclick()
  await editor().waitFor({ state: 'detached' })
  await waitFor('the delivery', () => smtp.mails.length > 0)
  expect(await page().evaluate('dialogsSeen')).toBe(0)

  await write('Plan', 'See attached.')
  await page().keyboard.press('Control+Enter')
  await dialog().getByText('See attached.').waitFor()
  // The wait begins before the click and is not awaited yet. Awaiting it here would block the
  // click that opens the chooser, and starting it afterwards could miss the event.
  const chooser = page().waitForEvent('filechooser')
  await button('Attach a file').click()
  await (await chooser).setFiles({ name: 'plan.txt', mimeType: 'text/plain', buffer: Buffer.from('Two') })
  // A chip without `is-uploading` means that the file has arrived, so the send does not race with
  // the upload.
  await chips().and(page().locator(':not(.is-uploading)')).waitFor()
  await button('Send').click()
  await waitFor('the second delivery', () => smtp.mails.length > 1)
  expect(smtp.mails.map(({ content }) => /^Subject: (.*)/im.exec(content)?.[1]?.trim())).toEqual([
    'Tomorrow',
    'Plan',
  ])
  expect(smtp.mails[1]?.content).toContain('plan.txt')
})

test('a save during the check changes nothing, and after any failure of the check the message can still be sent', async () => {
  const { app, gmail, page, button, editor, attach, dialog, write, signIn } = await openScreen()
  await signIn()
  const { faults, requests } = app.backend
  // Filters and maps in one step: `flatMap` drops the empty array of a message that is not in Sent
  // or has another subject.
  const listSent = () =>
    gmail.messages.flatMap(({ subject, folderIds }) =>
      folderIds.includes(gmail.folderId('sent')) && /^(Plan|Later)$/.test(subject) ? subject : [],
    )
  // Presses Send and comes back while the review is still unanswered. The number of reviews is
  // read before the click, so that an earlier one does not end the wait. The caller gets the whole
  // resolver object, because an async function that returned the bare promise would wait for it.
  const holdReview = async () => {
    const held = Promise.withResolvers<void>()
    faults.plan(REVIEW_ROUTE, { heldUntil: held.promise })
    const reviews = requests.to(REVIEW_ROUTE).length
    await button('Send').click()
    await waitFor('the review', () => requests.to(REVIEW_ROUTE).length > reviews)
    return held
  }

  await write('Plan', 'See attached.')
  await attach({ name: 'plan.txt', buffer: Buffer.from('Two') })
  const duringSave = await holdReview()
  // Both the draft in the mailbox and the note in the window must show the save before the review
  // is released. Otherwise it might fall after the check and prove nothing.
  await waitFor('the save', () =>
    gmail.messages.some(message => isDraft(message, gmail) && message.attachments.length > 0),
  )
  await page()
    .getByText(/^Saved /)
    .waitFor()
  duringSave.resolve()
  await editor().waitFor({ state: 'detached' })
  await expect.poll(listSent).toEqual(['Plan'])

  await write('Later', 'Hello')
  const duringEdit = await holdReview()
  // Unlike the save above, this changes the text that is being checked, so the answer no longer
  // fits and the message stays open.
  await editor().press('Control+Home')
  await page().keyboard.type('!')
  duringEdit.resolve()
  await dialog().getByText('The message has changed').waitFor()
  await button('Keep editing').click()

  const refuse = (status: number): Fault => ({ answer: refusal(status, 'refused', 'No') })
  // The status is 200 here, so the failure shows in the body alone.
  const badGateway: Fault = { answer: { status: 200, body: '<html>Bad gateway</html>' } }
  const failures: readonly [fault: Fault, times: number, says: string, canRetry: boolean][] = [
    [refuse(503), 2, 'not available at the moment', true],
    [refuse(429), 2, 'Too many checks', true],
    [refuse(413), 1, 'too long to be checked', false],
    [refuse(403), 1, 'not switched on for your account', false],
    [{ drop: 'before-effect' }, 2, 'could not be reached', true],
    [badGateway, 1, 'The check has failed', true],
  ]
  // The message stays in the editor through the whole loop, as 'Keep editing' leads back to it
  // after a failure.
  for (const [fault, times, says, canRetry] of failures) {
    const endPlan = faults.plan(REVIEW_ROUTE, fault, times)
    await button('Send').click()
    await dialog().getByText(says).waitFor()
    // Comparing the text along with the count names the failing case in the report.
    expect([says, await button('Check again').count()]).toEqual([says, canRetry ? 1 : 0])
    await button('Keep editing').click()
    // Takes back what is left of the plan, so that an unused failure does not meet the next case.
    endPlan()
  }
  expect(listSent()).toEqual(['Plan'])
  // A check that fails once more must not stand in the way of 'Send anyway'. The subjects are
  // sorted because their order in the mailbox does not matter here.
  faults.plan(REVIEW_ROUTE, refuse(413))
  await button('Send').click()
  await button('Send anyway').click()
  await expect.poll(() => listSent().toSorted()).toEqual(['Later', 'Plan'])
})
