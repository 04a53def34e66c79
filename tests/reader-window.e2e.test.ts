/*
 * Messages are opened in windows of their own, and the tests check that these stay in step with
 * the main window and with the server. The windows are told apart by their place in the process's
 * list: the main one is first and the readers follow. Changes go in through either window or
 * straight into the sample mailboxes, and the effect is then polled for, because it arrives some
 * time later.
 */
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { inlinePicture } from '#local-backend/sample/inline-pictures.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

const HOUR_MS = 3_600_000
const CHART = inlinePicture('chart', 'chart.png')
const HTML = `<p>Dear Mara,</p><img src="cid:${CHART.contentId}">`

test('a message in a window of its own is marked as read and answered in the main window; the window closes when the message is gone', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { app, gmail, outlook } = screen
  const message = gmail.deliver({
    subject: 'The chart',
    written: { html: HTML, text: '' },
    attachments: [CHART],
  })
  // Letter 0 goes to Gmail and Letter 1 to Outlook, so the closing of windows is checked for both
  // providers.
  const others = [gmail, outlook].map((mailbox, index) => mailbox.deliver({ subject: `Letter ${index}` }))
  await screen.signIn()
  await screen.folder('Inbox').click()
  const readers = () => app.process().windows().slice(1)
  const open = async (subject: string): Promise<Page> => {
    // The count before the double click is the index of the new reader. With one reader open it is
    // 1, and readers()[1] is the second.
    const before = readers().length
    await screen.line(subject).dblclick()
    const reader = await waitFor('the window', () => readers()[before])
    await expect.poll(() => reader.title()).toBe(subject)
    return reader
  }

  const reader = await open('The chart')
  await reader.locator('.body-frame').contentFrame().locator('img').click({ button: 'right' })
  await expect
    .poll(() => reader.getByRole('menuitem').allInnerTexts())
    .toEqual(['Save picture as…', 'Copy picture'])
  await reader.keyboard.press('Escape')
  await reader.getByRole('menu').waitFor({ state: 'detached' })
  await expect.poll(() => gmail.find(message.id)?.unread).toBe(false)
  // The message already has a window. The count after the reply must still be 1, so this double
  // click may not open another.
  await screen.line('The chart').dblclick()
  await reader.getByRole('button', { name: 'Reply', exact: true }).click()
  await app.page().getByRole('textbox', { name: 'Message', exact: true }).waitFor()
  expect(readers()).toHaveLength(1)

  const [deleted, moved] = others
  if (!deleted || !moved) throw new Error('Nothing was delivered')
  // The window closes before the keys are released.
  await reader.keyboard.press('Control+w').catch(() => undefined)
  await expect.poll(() => readers().length).toBe(0)
  await open('The chart')
  await open('Letter 0')
  await open('Letter 1')
  // Three ways for a message to go: removed from the server, moved to the trash in Outlook, and
  // moved to the trash in Gmail. Each poll ends before the next change, so each change must close
  // exactly one window.
  gmail.remove(deleted.id)
  await expect.poll(() => readers().length).toBe(2)
  outlook.update(moved.id, { folderIds: [outlook.folderId('trash')] })
  await expect.poll(() => readers().length).toBe(1)
  gmail.update(message.id, { folderIds: [gmail.folderId('trash')] })
  await expect.poll(() => readers().length).toBe(0)
})

test('an answer to an invitation shows in both windows, and one from another device when the user returns to the window', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  // A full hour that is 49 to 50 hours ahead. At 10:20 the sum is 59.33 hours, rounded up to 60,
  // which is 12:00 two days later.
  const startsAt = Math.ceil(Date.now() / HOUR_MS + 49) * HOUR_MS
  const invitation = {
    uid: 'review@mail.test',
    summary: 'Design review',
    startsAt,
    endsAt: startsAt + HOUR_MS,
    location: 'Pier 4',
  }
  const message = screen.gmail.deliver({ subject: 'Please come', to: [screen.gmail.owner], invitation })
  await screen.signIn()
  await screen.line('Please come').click()
  const main = screen.app.page()
  await main.keyboard.press('Shift+O')
  const reader = await waitFor('the window', () => screen.app.process().windows()[1])
  const answer = (window: Page, name: string) => window.getByRole('button', { name, exact: true })
  const isPressed = (window: Page, name: string) =>
    expect.poll(() => answer(window, name).getAttribute('aria-pressed')).toBe('true')

  await answer(reader, 'Accept').click()
  await isPressed(main, 'Accept')
  await answer(main, 'Decline').click()
  await isPressed(reader, 'Decline')

  // Changes the answer on the server alone, as another device would. Neither window has caused it,
  // so the reader must ask again when it gets the focus.
  screen.gmail.updateInvitation(message.id, { response: 'TENTATIVE' })
  // Sends the event by hand, because Playwright gives every window the focus.
  await reader.evaluate("dispatchEvent(new Event('focus'))")
  await isPressed(reader, 'Maybe')
})
