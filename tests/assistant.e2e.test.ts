/*
 * Drives the desktop window through one long mail session against a Dovecot inbox that the test
 * fills itself. openInbox builds the mailbox and returns screen helpers, the SMTP record and
 * countMail, which the test uses to check effects outside the window. The steps depend on one
 * another: the reply must be written before it can be checked and sent, and the sent mail leads to
 * the notice about its closing. The same inbox is then sorted into two folders and restored, with
 * the counts read over a separate IMAP client.
 */
import { expect, test } from 'vitest'
import { textOfHtml } from '#local-backend/html-text.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { writeBeepingBrowser } from './support/app/beeping-browser.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { rawMail } from './support/mail-servers/raw-mail.ts'
import { readMail } from './support/mail-servers/read-mail.ts'
import { waitFor, waitForNumber } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/**
 * The inbox holds one Welcome, 149 Invoice, 149 Flight and one Panel message, so 1 + 2 * 149 + 1 =
 * 300. The literal 300 further down depends on this value.
 */
const EACH_KIND = 149

/** Returns the lines without empty ones, in which only the window and the source differ. */
const linesOf = (text: string): readonly string[] =>
  text.split('\n').flatMap(line => line.replaceAll('\u00a0', ' ').trim() || [])

/** An inbox of 300 messages on an IMAP server, with one to answer on top, and two folders. */
const openInbox = async () => {
  const screen = await createMailScreen(
    { messagesPerMailbox: 3 },
    { VEDOVUD_BROWSER: writeBeepingBrowser() },
    { aiWriteAutoOpenOnReply: true },
  )
  const { address, smtp, otherClient } = await screen.addDovecotAccount()
  // The order is the order of age: Welcome becomes the oldest message and Panel the newest. The
  // test relies on both ends, answering Panel at the top and scrolling down to Welcome.
  const subjects = [
    'Welcome',
    ...Array.from({ length: EACH_KIND }, () => ['Invoice', 'Flight']).flat(),
    'Panel',
  ]
  // Messages are a second apart, because those of the same second come in any order. None is from another year.
  const newYearMs = new Date(new Date().getFullYear(), 0).getTime()
  // Normally the first message is 300 seconds old. In the first five minutes of a year that would
  // fall into the previous year, so the start moves up to New Year and the "This year" choice
  // still counts 300 messages.
  const startMs = Math.max(newYearMs, Date.now() - subjects.length * 1000)
  for (const [index, subject] of subjects.entries())
    await otherClient.append(
      'INBOX',
      rawMail('From: Ada <ada@mail.test>', `To: ${address}`, `Subject: ${subject}`, '', 'Thursday?'),
      [],
      new Date(startMs + index * 1000),
    )
  // The folders exist before sign-in and start empty, so whatever they hold later came from the
  // tidying.
  for (const name of ['Invoices', 'Travel']) await otherClient.mailboxCreate(name)
  await screen.signIn()
  // Without an undo delay, a message goes out as soon as it passes the check, and an empty SMTP
  // record before that means the check held it back.
  await screen.app.page().evaluate(() => vedovudBridge.config.setUndoSendDelaySeconds(0))
  await screen.stretchTimers(8000)
  await screen.folder('Inbox', address).click()
  return {
    ...screen,
    ...composeControls(screen),
    smtp,
    // Asks the server and not the window, and returns the counts in the order inbox, Invoices,
    // Travel. A folder whose status is refused counts as 0.
    async countMail() {
      const folders = ['INBOX', 'Invoices', 'Travel'].map(path =>
        otherClient.status(path, { messages: true }),
      )
      return (await Promise.all(folders)).map(status => (status ? status.messages : 0))
    },
  }
}

test('the assistant writes, listens, checks, learns and tidies, and leaves no trace in sent mail', async () => {
  const { app, page, button, editor, chips, smtp, countMail, ...screen } = await openInbox()

  await screen.line('Panel').click()
  await screen.readingPane().getByRole('button', { name: 'Reply', exact: true }).click()
  const panel = page().getByRole('region', { name: 'Write with the assistant' })
  const accept = panel.getByRole('button', { name: 'Accept' })
  await panel.getByRole('button', { name: /Decline politely/ }).click()
  await accept.waitFor()
  // The first press starts dictation and the next one ends it. The spoken words have to appear in
  // between, or the recording would stop before anything was heard.
  await panel.getByRole('button', { name: 'Dictate' }).click()
  await panel.getByText('Thank them and say yes').first().waitFor()
  await panel.getByRole('button', { name: 'Dictate' }).click()
  const promptField = panel.getByRole('textbox')
  await waitFor('the spoken prompt', async () => (await promptField.inputValue()).endsWith('say yes'))
  await promptField.press('Enter')
  // Accept was already visible for the declining proposal, so its presence does not show that the
  // spoken prompt was used. The second request does.
  await app.backend.requests.waitFor('POST /api/gmail/draft/proposal', 2)
  await accept.click()
  await panel.waitFor({ state: 'detached' })

  await editor()
    .getByText('Best wishes')
    .click({ position: { x: 10, y: 5 } })
  // Home and Shift+End select the line "Best wishes", so the typing replaces it. The edit adds a
  // sentence that mentions an attachment and changes the closing to "Cheers", which later steps
  // depend on.
  await page().keyboard.press('Home')
  await page().keyboard.press('Shift+End')
  await page().keyboard.type('The plan is attached.')
  await page().keyboard.press('Enter')
  await page().keyboard.type('Cheers')
  await button('Send').click()
  await page()
    .getByRole('dialog', { name: 'Check before sending' })
    .getByText('The plan is attached')
    .waitFor()
  // The dialog about the missing attachment is open, and nothing may have reached the SMTP server
  // yet.
  expect(smtp.mails).toEqual([])
  // The wait starts before the click, because a chooser that opens earlier than the listener would
  // be missed.
  const chooser = page().waitForEvent('filechooser')
  await button('Attach a file').click()
  await (await chooser).setFiles({ name: 'plan.txt', mimeType: 'text/plain', buffer: Buffer.from('Two') })
  // A chip appears while its file is still uploading, so the wait is for one without that class.
  await chips().and(page().locator(':not(.is-uploading)')).waitFor()
  // Read before sending, so that the delivered body can be compared line by line with what the
  // editor showed.
  const shown = linesOf(await editor().innerText())
  await button('Send').click()
  const { content } = await waitFor('the delivery', () => smtp.mails[0])
  // Latin-1 maps each character to one byte, which gives back the raw bytes of the message for
  // parsing.
  const { body, files } = readMail(Buffer.from(content, 'latin1'))
  expect(shown.join('\n')).toMatch(
    /Unfortunately.*\nThe plan is attached\.\nCheers\nMara Ellison\nKind regards/,
  )
  expect(linesOf(textOfHtml(body))).toEqual(shown)
  expect(files.map(({ filename }) => filename)).toEqual(['plan.txt'])
  // The lookaheads let two kinds of attribute through: id="vedovud-x" and data-vdv-sig pass, while
  // id="x" or data-x would fail, as would an HTML comment or contenteditable.
  expect(body).not.toMatch(/<!--|contenteditable| id="(?!vedovud-)| data-(?!vdv-sig)/)

  const toast = page().locator('.toast').filter({ hasText: 'Close with “Cheers”.' })
  await toast.getByRole('button', { name: 'View' }).click()
  await page()
    .getByRole('listitem')
    .filter({ hasText: /^Close with “Cheers”/ })
    .waitFor()
  await button('Mail').click()

  // The mouse wheel acts on what lies under the pointer, so the pointer has to be over the list
  // first.
  await screen.listColumn().getByRole('treegrid').hover()
  // Scrolls with the mouse, because the End key would also open a message on each page.
  await waitFor('the oldest message', async () => {
    await page().mouse.wheel(0, 20_000)
    return screen.line('Welcome').isVisible()
  })
  await screen.listColumn().getByRole('button', { name: 'Tidy the inbox' }).click()
  const tidy = page().getByRole('dialog', { name: 'Tidy the inbox' })
  // Watches the inbox count alone, the first of the three, as the moves progress. The full
  // comparison follows once that number is reached.
  const untilInboxHolds = (count: number) =>
    waitForNumber('the moves at the server', count, async () => (await countMail())[0] ?? 0)
  await tidy.getByRole('radio', { name: 'This year 300 messages' }).check()
  await tidy.getByRole('button', { name: 'Suggest folders' }).click()
  await tidy.getByRole('button', { name: `Move ${2 * EACH_KIND} messages` }).click()
  await tidy.getByText(`${2 * EACH_KIND} messages moved to 2 folders`).waitFor({ timeout: 120_000 })
  await untilInboxHolds(2)
  // Of 300 messages 298 moved, 149 to each folder, and Welcome and Panel stayed.
  await expect.poll(countMail).toEqual([2, EACH_KIND, EACH_KIND])
  await tidy.getByRole('button', { name: 'Undo' }).click()
  await tidy.getByText(`${2 * EACH_KIND} messages moved back`).waitFor({ timeout: 120_000 })
  await untilInboxHolds(300)
  // Undo has to empty both folders again, not just refill the inbox.
  await expect.poll(countMail).toEqual([300, 0, 0])
})
