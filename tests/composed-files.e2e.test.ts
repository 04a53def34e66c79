/*
 * Follows attached files from the composer to where they end up: the sample mailboxes, a draft on
 * the server or a mail delivered over SMTP. The setup joins the mail screen with the compose
 * controls and adds steps for forwarding, attaching and sending. The tests cover forwards that
 * take over the files of their message, changes made while a save is under way, and files that are
 * refused or fail. Slow and failing servers are played by faults planned on the local backend,
 * which also records the requests it gets.
 */
import { mkdirSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { readFileBytes } from '#local-backend/mail/files.ts'
import type { Mailbox } from '#local-backend/mail/mailbox.ts'
import { isDraft } from '#local-backend/mail/sending/drafts.ts'
import { sampleBytesOf } from '#local-backend/sample/attachment-bytes.ts'
import { inlinePicture } from '#local-backend/sample/inline-pictures.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { multipart, rawMail } from './support/mail-servers/raw-mail.ts'
import { SAVE_ROUTE } from './support/queue/open-composer.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

const PICTURE = inlinePicture('chart', 'chart.png')

const openScreen = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const controls = composeControls(screen)
  const { page, button } = controls
  return {
    ...screen,
    ...controls,
    newMail: () => button('New mail').click(),
    // Comes after the spread controls and so replaces their attach, which it calls with a file
    // whose content is its own name.
    attach: (name: string) => controls.attach({ name, buffer: Buffer.from(name) }),
    async forward(subject: string): Promise<void> {
      await screen.line(subject).first().click()
      await screen.forwardOpenMessage()
      // The field for recipients is the sign that the composer has opened.
      await page().getByRole('combobox', { name: 'To', exact: true }).waitFor()
    },
    async send(): Promise<void> {
      const to = page().getByRole('combobox', { name: 'To', exact: true })
      await to.fill('ada@post.example')
      await button('Send').click()
      // Waits until the message is sent, because leaving during the review would keep it from being sent.
      await to.waitFor({ state: 'detached' })
    },
  }
}

/**
 * The zero byte and the line end would reveal a conversion on the way. The names used here are
 * ASCII, so the length of the text is also its size in bytes: 23 for 'one.bin'.
 */
const textFile = (filename: string) => {
  const text = `The bytes of ${filename}\0\r\n`
  return { id: filename, filename, mimeType: 'application/octet-stream', size: text.length, text }
}

const sentFrom = (mailbox: Mailbox) =>
  mailbox.messages.filter(({ folderIds }) => folderIds.includes(mailbox.folderId('sent')))

test('a forward includes the files and pictures of its message, without an upload and without a draft', async () => {
  const screen = await openScreen()
  const { gmail, outlook, app, forward, send, button, chips, signIn } = screen
  const imap = await screen.addDovecotAccount()
  const files = [textFile('one.bin'), textFile('two.bin')]
  const html = `<p>See</p><img src="cid:${PICTURE.contentId}">`
  for (const mailbox of [gmail, outlook])
    mailbox.deliver({
      subject: `Plans of ${mailbox.provider}`,
      written: { html, text: 'See' },
      attachments: [...files, PICTURE],
    })
  // Base64 makes the contents comparable on all three ways. The order is one.bin, two.bin,
  // picture, and the parts of the IMAP mail below pick them by that index.
  const contents = [...files.map(({ text }) => Buffer.from(text)), sampleBytesOf(PICTURE)].map(bytes =>
    Buffer.from(bytes).toString('base64'),
  )
  // Further headers go before the empty string, which becomes the blank line between the headers
  // and the content.
  const partOf = (name: string, content = '', ...headers: string[]) =>
    rawMail(
      `Content-Disposition: attachment; filename="${name}"`,
      ...headers,
      'Content-Transfer-Encoding: base64',
      '',
      content,
    )
  await imap.otherClient.append(
    'INBOX',
    rawMail(
      ...[`To: ${imap.address}`, 'From: Ada <ada@mail.test>', 'Subject: Plans of imap'],
      ...['Message-ID: <plans@mail.test>', 'MIME-Version: 1.0'],
      multipart(
        'mixed',
        rawMail('Content-Type: text/html', '', html),
        partOf('one.bin', contents[0]),
        partOf('two.bin', contents[1]),
        partOf('chart.png', contents[2], 'Content-Type: image/png', `Content-ID: <${PICTURE.contentId}>`),
      ),
    ),
  )
  await signIn()

  const addresses = { gmail: gmail.owner.address, outlook: outlook.owner.address, imap: imap.address }
  for (const [provider, address] of Object.entries(addresses)) {
    await screen.folder('Inbox', address).click()
    await forward(`Plans of ${provider}`)
    // Two chips for three attachments, because the picture belongs in the text and gets none.
    await expect.poll(() => chips().allTextContents()).toHaveLength(2)
    // Closes a forward that nobody has changed, then starts it anew. This must leave no draft
    // behind, which is checked after the loop for the sample mailboxes and for IMAP.
    await button('Save draft and close').click()
    await forward(`Plans of ${provider}`)
    if (provider === 'imap') {
      // Another program moves the message meanwhile.
      await imap.otherClient.mailboxOpen('INBOX')
      // Moves the whole inbox while the forward is open, so the files must still be found although
      // their message has left the folder it was opened from.
      expect(await imap.otherClient.messageMove('1:*', 'Archive')).toBeTruthy()
    }
    await send()
  }
  for (const mailbox of [gmail, outlook]) {
    const sent = await waitFor('the forward', () => sentFrom(mailbox)[0])
    const sentContents = await Promise.all(
      sent.attachments.map(file => readFileBytes(app.backend.store, file)),
    )
    // Both sides are sorted, since the order of the attachments does not matter here. A file
    // without bytes becomes an empty text, which fails the comparison instead of throwing.
    expect(sentContents.map(bytes => Buffer.from(bytes ?? []).toString('base64')).sort()).toEqual(
      contents.toSorted(),
    )
    expect(mailbox.messages.filter(message => isDraft(message, mailbox))).toEqual([])
  }
  // Looks only for uploads of attachments. On a busy machine the application can stall and upload reports about that.
  const paths = app.backend.requests.all.map(({ path }) => path)
  expect(paths.filter(path => /get_upload_url|upload_fallback/.test(path))).toEqual([])

  const received = await waitFor('the delivery', () => imap.smtp.mails[0])
  const lines = received.content.replace(/\r\n/g, '')
  // The line breaks inside the base64 text were removed above. Splitting at a content gives 2
  // pieces if it occurs exactly once; 1 would mean that it is missing, 3 that it was sent twice.
  for (const content of contents) expect(lines.split(content)).toHaveLength(2)
  expect(await imap.otherClient.status('Drafts', { messages: true })).toMatchObject({ messages: 0 })
})

test('what is attached and removed during a slow save stays so, here and on the server', async () => {
  const { gmail, app, page, chips, newMail, attach, signIn } = await openScreen()
  await signIn()
  const { faults, requests } = app.backend
  // Gives undefined while the server has no draft, so a poll simply goes on.
  const draftFiles = () =>
    gmail.messages.find(message => isDraft(message, gmail))?.attachments.map(({ filename }) => filename)
  /** Attaches a file, and delays the save that follows. */
  const attachAndHoldSave = async (name: string) => {
    // The count of saves is taken before attaching, so that the wait ends with a request this file
    // has caused. When the helper returns, that save has reached the server and is still
    // unanswered. It returns the whole object, because returning the promise itself would make the
    // caller's await last until the save is released.
    const held = Promise.withResolvers<void>()
    const saves = requests.to(SAVE_ROUTE).length
    faults.plan(SAVE_ROUTE, { heldUntil: held.promise })
    await attach(name)
    await waitFor('the save', () => requests.to(SAVE_ROUTE).length > saves)
    return held
  }

  await newMail()
  const firstSave = await attachAndHoldSave('one.txt')
  // Attached after the first save has left, so that save cannot contain it. The answer must not
  // drop 'two.txt' from the composer, and another save has to bring it to the server.
  await attach('two.txt')
  firstSave.resolve()
  await expect.poll(draftFiles).toEqual(['one.txt', 'two.txt'])
  expect(await chips().count()).toBe(2)

  const laterSave = await attachAndHoldSave('three.txt')
  // Removes the three files while a save that was caused by 'three.txt' is still open. Its late
  // answer must not bring them back.
  for (const name of ['one.txt', 'two.txt', 'three.txt'])
    await page()
      .getByRole('button', { name: `Remove attachment: ${name}` })
      .click()
  laterSave.resolve()
  // The server still has two files until the last step reaches it.
  await expect.poll(draftFiles).toEqual([])
  expect(await chips().count()).toBe(0)
})

test('for a file that cannot be attached the reason shows, and all others are attached', async () => {
  const { app, page, chips, newMail, attach, button, signIn } = await openScreen()
  await signIn()
  const { faults } = app.backend
  const alert = () => page().locator('.composer').getByRole('alert').textContent()
  await newMail()
  await page().getByRole('textbox', { name: 'Subject' }).fill('Files')

  const folder = temporaryFolder()
  mkdirSync(join(folder, 'Plans'))
  const paths = ['a.txt', 'b.txt'].map(name => join(folder, name))
  for (const path of paths) writeFileSync(path, 'text')
  const editorBox = await page().getByRole('textbox', { name: 'Message', exact: true }).boundingBox()
  // A point 40 pixels inside the editor. The helper drop reads this object when it is called, so
  // changing x later moves the next drop elsewhere.
  const place = { x: (editorBox?.x ?? 0) + 40, y: (editorBox?.y ?? 0) + 40 }
  const devtools = await page().context().newCDPSession(page())
  // Sends the three events in the order of a real drag, with paths on disk, which lets a folder be
  // dropped as well.
  const drop = async (...files: readonly string[]): Promise<void> => {
    const data = { items: [], files: [...files], dragOperationsMask: 1 }
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await devtools.send('Input.dispatchDragEvent', { type, ...place, data })
  }
  // One drop with two files and a folder: the folder is refused with a reason, and the files must
  // not suffer for it.
  await drop(...paths, join(folder, 'Plans'))
  await expect.poll(() => page().locator('.att-chip.is-previewable').count()).toBe(2)
  expect(await alert()).toContain('Folders cannot be attached')

  // Breaks the direct upload and its fallback, since either of them would save the file. The count
  // of 10 leaves room for repeated attempts. Only the fallback is mended afterwards, which gives
  // later files a way through.
  faults.plan('PUT /blob/{id}', { drop: 'before-effect' }, 10)
  const removeFault = faults.plan('POST /api/files/upload_fallback', { drop: 'before-effect' }, 10)
  await attach('cut.txt')
  await expect.poll(() => page().locator('.att-chip.is-failed').textContent()).toContain('Upload failed')
  removeFault()

  // Two files of 12 MiB make 24 together and exceed the limit of 20 that the alert names. The
  // first fits, the second is refused, and the single byte after it still fits. The sizes come
  // from truncateSync, which lengthens an empty file without writing its content.
  const sizes = { 'half.bin': 12 * 2 ** 20, 'other half.bin': 12 * 2 ** 20, 'small.bin': 1 }
  const large = Object.entries(sizes).map(([name, size]) => {
    const path = join(folder, name)
    writeFileSync(path, '')
    truncateSync(path, size)
    return path
  })
  await drop(...large)
  await expect.poll(alert).toMatch(/^\s*other half.bin .*20/)
  // The chips are a.txt, b.txt, the failed cut.txt, half.bin and small.bin.
  await expect.poll(() => chips().count()).toBe(5)

  // Refuses one of the two files picked from the drive. Which of them asks first is open, so the
  // pattern below accepts either name.
  faults.plan('POST /api/get_gdrive_uploaded_url', { answer: refusal(403, 'no_access', 'No access') })
  await button('Attach').click()
  await page().getByRole('menuitem', { name: 'Google Drive' }).click()
  const picker = page().getByRole('dialog')
  for (const name of ['Contractors.xlsx', 'Meeting notes']) await picker.getByRole('option', { name }).click()
  await picker.getByRole('button', { name: 'Attach' }).click()
  await expect.poll(alert).toMatch(/^\s*(?:Contractors.xlsx|Meeting notes): This file could not be attached/)
  // Previewable are a.txt, b.txt, half.bin, small.bin and the one drive file that was accepted.
  await expect.poll(() => page().locator('.att-chip.is-previewable').count()).toBe(5)

  await page().locator('.att-chip-file').first().press('Enter')
  const preview = await waitFor('the preview', () => app.process().windows()[1])
  await expect.poll(() => preview.title()).toBe('a.txt')

  // Drops the file on the list of mail, which does not accept it.
  place.x = 400
  await drop(...paths)
  // The count is 7 with both drive files and the failed chips, and the drop must not raise it to
  // 9. The application's windows must also stay at two, the main one and the preview, so the
  // dropped files were not opened either.
  await expect.poll(() => chips().count()).toBe(7)
  expect(app.process().windows()).toHaveLength(2)
})
