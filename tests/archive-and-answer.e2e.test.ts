/*
 * Follows two actions from the window to the mail servers and back: archiving a whole mailbox with
 * one undo, and a reply that is held for an undo, reopened, changed and then cut off by a kill.
 * The tests act mainly through the visible controls, but judge the outcome by what the servers
 * hold, and check the window's lists afterwards. Each builds its own screen, so neither depends on
 * the other.
 */
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { sampleBytesOf } from '#local-backend/sample/attachment-bytes.ts'
import { inlinePicture } from '#local-backend/sample/inline-pictures.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { mailAccount } from './support/mail-servers/mail-account.ts'
import { rawMail } from './support/mail-servers/raw-mail.ts'
import { readMail } from './support/mail-servers/read-mail.ts'
import { waitFor, waitForNumber } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const PICTURE = Buffer.from(sampleBytesOf(inlinePicture('chart', 'chart.png')))

/** Compares the pixels, because the clipboard encodes the same picture in other bytes. */
const pixelsOf = (picture: Buffer) => sharp(picture).removeAlpha().raw().toBuffer()

test('one undo brings back 500 archived messages', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { app, gmail, folder, lines, line, signIn } = screen
  gmail.withoutEvents(() => gmail.messages.map(({ id }) => gmail.remove(id)))
  const now = Date.now()
  // Each message is one second older than the one before it, so "Report 0" is the newest and
  // "Report 499" the oldest, the one to scroll to.
  for (let n = 0; n < 500; n++) gmail.deliver({ subject: `Report ${n}`, date: now - n * 1000 })
  const listInbox = () =>
    gmail.messages.flatMap(({ id, folderIds }) => (folderIds.includes(gmail.folderId('inbox')) ? id : []))
  // Sorted, because the undo may bring the messages back in another order and only the set of ids
  // has to match.
  const before = listInbox().toSorted()
  await signIn()
  await screen.stretchTimers()
  const page = app.page()
  const inboxOfGmail = folder('Inbox', gmail.owner.address)

  await inboxOfGmail.click()
  // The wheel acts on what lies under the pointer, so the pointer must be over the list first.
  await lines().first().hover()
  await waitFor('the oldest message', async () => {
    await page.mouse.wheel(0, 20_000)
    return line('Report 499').isVisible()
  })
  await page.getByRole('checkbox', { name: 'Select all' }).press('Space')
  const selection = page.getByRole('region', { name: '500 messages selected' })
  await selection.getByRole('button', { name: 'Archive' }).click()
  // The undo is pressed only once the server's inbox is empty, so it has to bring all 500 messages
  // back and cannot just drop moves that still wait.
  await waitForNumber('the archive at the server', 0, () => listInbox().length)
  await page.getByRole('button', { name: 'Undo' }).click()
  await waitForNumber('the undo at the server', before.length, () => listInbox().length)
  expect(listInbox().toSorted()).toEqual(before)
  await line('Report 0').waitFor()
  await expect.poll(() => inboxOfGmail.textContent()).toContain('500')
})

test('a reply that was taken back, changed and interrupted by a kill arrives once, with its picture and its file', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1 })
  const { app, folder, line } = screen
  const { page, button, editor, copy, attach, pictureWidths } = composeControls(screen)
  const imap = await screen.addDovecotAccount()
  const ben = mailAccount()
  imap.smtp.deliverTo(ben)
  await imap.otherClient.append(
    'INBOX',
    rawMail(
      ...[`From: Ben <${ben.address}>`, `To: ${imap.address}`, 'Subject: Panel'],
      ...['Message-ID: <panel@mail.test>', '', 'Thursday?'],
    ),
  )
  await screen.signIn()
  const holdFor = (seconds: 10 | 30) =>
    page().evaluate(delay => vedovudBridge.config.setUndoSendDelaySeconds(delay), seconds)
  const undo = page().locator('.toast').filter({ hasText: 'RE: Panel' }).getByRole('button', { name: 'Undo' })

  // A hold of 30 seconds leaves time to press Undo; the later 10 seconds keep the wait for the
  // delivery short.
  await holdFor(30)
  await folder('Inbox', imap.address).click()
  await line('Panel').click()
  await screen.readingPane().getByRole('button', { name: 'Reply', exact: true }).click()
  await waitFor('the signature', async () => (await editor().textContent())?.includes('Kind regards'))
  await editor().press('Control+Home')
  await page().keyboard.type('Thursday suits me. ')
  await copy('image/png', PICTURE.toString('base64'))
  await page().keyboard.press('Control+v')
  await attach({ name: 'Übersicht 予定 📎.txt', buffer: Buffer.from('The plan') })
  await waitFor('the uploads', () => button('Send').isEnabled())
  await button('Send').click()
  await undo.click()

  await folder('Drafts', imap.address).click()
  await line('RE: Panel').click()
  await waitFor('the picture', async () => (await pictureWidths())[0] === 360)
  await holdFor(10)
  await editor().press('Control+Home')
  // Selects the first word, "Thursday", so that the typed "Friday" replaces it.
  await page().keyboard.press('Control+Shift+ArrowRight')
  await page().keyboard.type('Friday')
  await button('Send').click()
  await undo.waitFor()
  await app.process().kill()
  // The kill falls into the ten seconds of the hold, so no mail may have left yet.
  expect(imap.smtp.mails).toEqual([])

  await app.startAgain()
  const [mail] = await waitFor('the delivery', () => imap.smtp.mails.length > 0 && imap.smtp.mails)
  const { headers, to, body, files, faults } = readMail(Buffer.from(mail?.content ?? '', 'latin1'))
  expect(faults).toEqual([])
  expect(to).toEqual([['Ben', ben.address]])
  expect(headers).toMatchObject({
    subject: 'RE: Panel',
    'in-reply-to': '<panel@mail.test>',
    references: '<panel@mail.test>',
  })
  expect(body.replace(/<[^>]*>/g, '')).toMatch(/^\s*Friday suits me\./)
  const [picture, file] = files
  expect(picture).toMatchObject({ disposition: 'inline', type: 'image/png' })
  const received = Buffer.from(picture?.base64 ?? '', 'base64')
  expect((await pixelsOf(received)).equals(await pixelsOf(PICTURE))).toBe(true)
  // The Content-ID header puts its value in angle brackets, but a `cid:` address has none, so
  // `slice(1, -1)` takes them off.
  expect(body).toContain(`src="cid:${picture?.contentId?.slice(1, -1)}"`)
  expect(file).toMatchObject({
    disposition: 'attachment',
    filename: 'Übersicht 予定 📎.txt',
    base64: btoa('The plan'),
  })
  expect(files).toHaveLength(2)

  // Gives null if there is no status for the mailbox, which keeps that apart from an empty one,
  // which gives 0.
  const count = async (name: string) => {
    const status = await imap.otherClient.status(name, { messages: true })
    return status ? status.messages : null
  }
  await waitFor('the copy in Sent', async () => (await count('Sent')) === 1)
  await folder('Sent', imap.address).click()
  await line('RE: Panel').waitFor()
  expect(await screen.lines().count()).toBe(1)
  await folder('Drafts', imap.address).click()
  await page().getByText('No mail here').waitFor()
  // One delivery, one copy in Sent and no draft: the kill has neither doubled the mail nor left
  // its draft behind.
  expect([imap.smtp.mails.length, await count('Sent'), await count('Drafts')]).toEqual([1, 1, 0])
})
