/*
 * Drives the mail screen through mail that is put off until later, and through the offer to
 * unsubscribe from bulk mail. The first test looks at a snoozed message, snoozes another and
 * cancels a scheduled one, following each as it moves between folders. The second compares the
 * page that the browser receives with the address the sample backend gives for that message.
 */
import { expect, test } from 'vitest'
import { unsubscribeUrl } from '#local-backend/sample/message-body.ts'
import { postponeSampleMail } from '../dev/sample/scheduled-and-snoozed-mail.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

test('scheduled and snoozed mail have their own views, and a scheduled message can be moved back to Drafts', async () => {
  const screen = await createMailScreen({ isLifelike: true, messagesPerMailbox: 30 })
  const { app, gmail, folder, lines, line, listColumn, readingPane, body } = screen
  // Happens before the sign-in, so the postponed mail is already in the store when the application
  // first loads the mailbox.
  postponeSampleMail(app.backend.store, gmail)
  await screen.signIn()

  await folder('Snoozed').click()
  await line('Would you speak at our spring evening?').click()
  await body().getByText('Twenty minutes').click()
  expect(await lines().count()).toBe(1)
  // A scheduled message cannot be archived, so the palette must not offer it.
  await app.page().keyboard.press('Control+k')
  const actions = app.page().getByRole('dialog', { name: 'Command palette' }).getByRole('option')
  // Waits for an action that must be there. Counting at once could find no "Archive" merely
  // because the list was still empty.
  await actions.filter({ hasText: 'Reply' }).waitFor()
  expect(await actions.filter({ hasText: 'Archive' }).count()).toBe(0)
  await app.page().keyboard.press('Escape')
  await actions.first().waitFor({ state: 'detached' })

  await folder('Inbox').click()
  await line('Lunch next week?').click()
  await app.page().getByTitle('Snooze', { exact: true }).first().click()
  await app.page().getByRole('menu', { name: 'Snooze until' }).getByRole('textbox').fill('in 2 days')
  await app.page().keyboard.press('Enter')
  await line('Lunch next week?').waitFor({ state: 'detached' })
  await folder('Snoozed').click()
  // The order counts too: the message just snoozed for two days stands above the one that was
  // there before.
  await expect
    .poll(() => lines().allTextContents())
    .toEqual([
      expect.stringContaining('Lunch next week?'),
      expect.stringContaining('Would you speak at our spring evening?'),
    ])

  await folder('Scheduled').click()
  await line('Happy birthday!').click()
  await readingPane().getByRole('button', { name: 'Cancel sending' }).click()
  await listColumn().getByText('Nothing is scheduled').waitFor()
  // With its last message gone, the folder itself leaves the list.
  await folder('Scheduled').waitFor({ state: 'detached' })
  await folder('Drafts').click()
  await line('Happy birthday!').waitFor()
})

test('a page for unsubscribing opens in the browser', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { app, browser, gmail, line, readingPane } = screen
  // The delivered message is kept, because the address expected at the end is computed from it.
  const offer = gmail.deliver({ subject: 'Everything must go', isBulk: true })
  await screen.signIn()
  await line('Everything must go').click()
  await readingPane().getByRole('button', { name: 'Unsubscribe' }).click()
  // The toast closes by itself.
  await app.page().getByText('Finish unsubscribing in your browser.').waitFor()
  expect(await browser.nextPage()).toBe(unsubscribeUrl(offer))
})
