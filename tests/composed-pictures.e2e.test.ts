/*
 * Follows pictures in the text of a mail, from pasting to the delivered mail or the stored draft,
 * together with files from disk and from drives. The tests hold back the request for an upload
 * address to catch the composer in the middle of an upload, then send, close, quit or crash. The
 * width of a picture on the page tells that it is displayed, and an attribute on its element that
 * it has been uploaded. Delivered mails are parsed and compared byte by byte, and drafts are read
 * from the sample mailbox or opened again.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { simpleParser } from 'mailparser'
import { expect, test } from 'vitest'
import { isDraft } from '#local-backend/mail/sending/drafts.ts'
import { sampleBytesOf } from '#local-backend/sample/attachment-bytes.ts'
import { createSampleDrives } from '#local-backend/sample/cloud-drives.ts'
import { inlinePicture } from '#local-backend/sample/inline-pictures.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { crashPage } from './support/app/crash-page.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { multipart, rawMail } from './support/mail-servers/raw-mail.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

const CHART = inlinePicture('chart', 'chart.png')
const CHART_BASE64 = Buffer.from(sampleBytesOf(CHART)).toString('base64')
/**
 * Holding this route keeps a pasted picture in the state of uploading, and counting its requests
 * shows whether something was uploaded again.
 */
const UPLOAD_ROUTE = 'GET /api/files/get_upload_url'

const openScreen = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  return { ...screen, ...composeControls(screen) }
}

test('pasted pictures and files from disk and drives arrive unchanged, and nothing is sent before they have uploaded', async () => {
  const screen = await openScreen()
  const { app, page, editor, button, copy, pictureWidths } = screen
  const imap = await screen.addDovecotAccount()
  await screen.signIn()
  await screen.folder('Inbox', imap.address).click()
  await screen.write('Pictures', 'See ')

  const held = Promise.withResolvers<void>()
  app.backend.faults.plan(UPLOAD_ROUTE, { heldUntil: held.promise })
  await copy('image/png', CHART_BASE64)
  await page().keyboard.press('Control+v')
  // The picture already shows at its width of 360 while its upload is held, so the display does
  // not depend on the server.
  await waitFor('the picture', async () => (await pictureWidths())[0] === 360)
  expect(await button('Send').isDisabled()).toBe(true)
  // The keys for sending go past the disabled button. That no mail exists after the upload shows
  // that the attempt was dropped and not kept for later.
  await page().keyboard.press('Control+Enter')
  held.resolve()
  await waitFor('the upload', () => button('Send').isEnabled())
  expect(imap.smtp.mails).toEqual([])

  const fragment = `<p>and <b>this</b> <img alt="chart.png" src="data:image/png;base64,${CHART_BASE64}"></p>`
  await copy('text/html', Buffer.from(fragment).toString('base64'))
  await page().keyboard.press('Control+v')
  // Two uploaded pictures: the one pasted as an image and the one that came as a data URL within
  // the pasted HTML.
  await waitFor('the upload', async () => (await editor().locator('img[data-fw-url]').count()) === 2)
  // Remembers the count for a comparison after the delivery. Resizing, deleting, undoing,
  // attaching files and sending must not add to it.
  const uploads = app.backend.requests.to(UPLOAD_ROUTE).length
  const pasted = editor().locator('img').last()
  await pasted.click()
  await button('Small').click()
  // 'Small' gives a width of 240, and one undo must lead back to 360. Deletion is tested the same
  // way, from 2 pictures to 1 and back to 2.
  expect((await pasted.boundingBox())?.width).toBe(240)
  await page().keyboard.press('Control+z')
  expect((await pasted.boundingBox())?.width).toBe(360)
  await pasted.click()
  await page().keyboard.press('Delete')
  expect(await pictureWidths()).toHaveLength(1)
  await page().keyboard.press('Control+z')
  expect(await pictureWidths()).toHaveLength(2)

  // The pattern runs through all 256 byte values, because 7 and 256 share no factor: 0, 7, 14 up
  // to 252, then 3. A conversion to text would damage such a file visibly.
  const onDisk = Buffer.from(Array.from({ length: 70_000 }, (_, index) => (index * 7) % 256))
  const path = join(temporaryFolder(), 'From disk.bin')
  writeFileSync(path, onDisk)
  const attachFrom = async (source: string) => {
    await button('Attach').click()
    await page().getByRole('menuitem', { name: source }).click()
  }
  // Starts waiting before the click that opens the chooser, because the event would otherwise be
  // over before anyone listens.
  const chooser = page().waitForEvent('filechooser')
  await attachFrom('This computer')
  await (await chooser).setFiles(path)
  // The steps lead from the outside in, and the last one is the file itself. The expected names
  // below are taken from there.
  const picks = {
    Orvisto: ['Letter of engagement.docx'],
    'Google Drive': ['Contractors.xlsx'],
    SharePoint: ['Ellison & Partner', 'Documents', 'Fee scale 2026.pdf'],
  }
  for (const [source, steps] of Object.entries(picks)) {
    await attachFrom(source)
    const dialog = page().getByRole('dialog', { name: source })
    for (const step of steps) await dialog.getByRole('option', { name: step }).click()
    await dialog.getByRole('button', { name: 'Attach' }).click()
  }
  // One chip for the file from disk and one for each of the three drives.
  await waitFor('the uploads', async () => (await page().locator('.att-chip').count()) === 4)
  await waitFor('the uploads', () => button('Send').isEnabled())
  await button('Send').click()

  const mail = await waitFor('the delivery', () => imap.smtp.mails[0])
  // Reading the content as latin1 gives back one byte per character. The option keeps the cid
  // links in the HTML, which the parser would otherwise replace with the pictures' data.
  const { html, attachments } = await simpleParser(Buffer.from(mail.content, 'latin1'), {
    skipImageLinks: true,
  })
  const cited = [...String(html).matchAll(/src="cid:([^"]+)"/g)].map(([, cid]) => `<${cid}>`)
  const inline = attachments.filter(({ contentDisposition }) => contentDisposition === 'inline')
  // Equal lists mean that no link lacks its picture and no inline picture is left without a link.
  expect(inline.map(({ cid }) => `<${cid}>`).sort()).toEqual(cited.sort())
  expect(inline.map(({ content }) => content.toString('base64'))).toContain(CHART_BASE64)
  expect(cited).toHaveLength(2)
  // None of the editor's own marks may reach the recipient. The lookahead makes one exception
  // among the data attributes, for those that begin with data-vdv-sig.
  expect(html).not.toMatch(/blob:|vedovud-attachment|data-(?!vdv-sig)|vdv-inline|is-uploading|\/api\/files\//)
  expect(app.backend.requests.to(UPLOAD_ROUTE)).toHaveLength(uploads)

  const drives = createSampleDrives(0)
  // Builds the sample drives anew to get the expected bytes independently of the application. An
  // unknown name throws, so that it is not mistaken for a wrong content.
  const driveFile = (name: string) => {
    const items = [...drives.orvisto, ...drives.google, ...drives.sharePoint]
    const file = items.find(item => item.name === name)?.file
    if (!file) throw new Error(name)
    return Buffer.from(sampleBytesOf(file))
  }
  const sentFiles = attachments.filter(file => !inline.includes(file))
  expect(sentFiles.map(({ filename }) => filename).sort()).toEqual(
    ['From disk.bin', ...Object.values(picks).map(steps => steps.at(-1))].sort(),
  )
  for (const { filename = '', content } of sentFiles)
    expect(content.equals(filename === 'From disk.bin' ? onDisk : driveFile(filename)), filename).toBe(true)
})

test('a reply shows the pictures of its message, and its draft still shows them after a restart', async () => {
  const screen = await openScreen()
  const { app, gmail, outlook, page, editor, button, copy, pictureWidths } = screen
  const imap = await screen.addDovecotAccount()
  const html = `<p>See</p><img src="cid:${CHART.contentId}">`
  for (const mailbox of [gmail, outlook])
    mailbox.deliver({
      subject: `Sales of ${mailbox.provider}`,
      written: { html, text: 'See' },
      attachments: [CHART],
    })
  const picture = [
    'Content-Type: image/png; name="chart.png"',
    `Content-ID: <${CHART.contentId}>`,
    'Content-Transfer-Encoding: base64',
  ]
  await imap.otherClient.append(
    'INBOX',
    rawMail(
      ...[`To: ${imap.address}`, 'From: Ada <ada@mail.test>', 'Subject: Sales of imap', 'MIME-Version: 1.0'],
      multipart(
        'related',
        rawMail('Content-Type: text/html', '', html),
        rawMail(...picture, '', CHART_BASE64),
      ),
    ),
  )
  gmail.deliver({
    subject: 'Letter',
    attachments: [],
    written: { html: `<p>See <img src="data:image/png;base64,${CHART_BASE64}"></p>`, text: 'See' },
  })
  await screen.signIn()

  await screen.line('Letter').first().click()
  await screen.forwardOpenMessage()
  // Waits until the picture of the forward has been uploaded and then closes without typing
  // anything. No draft of this forward may exist at the end.
  await waitFor('the upload', async () => (await editor().locator('img[data-fw-url]').count()) === 1)
  await button('Save draft and close').click()

  const boxes = Object.entries({
    gmail: gmail.owner.address,
    outlook: outlook.owner.address,
    imap: imap.address,
  })
  for (const [provider, address] of boxes) {
    await screen.folder('Inbox', address).click()
    await screen.line(`Sales of ${provider}`).first().click()
    await screen.readingPane().getByRole('button', { name: 'Reply', exact: true }).first().click()
    await waitFor('the picture', async () => (await pictureWidths())[0] === 360)
    await editor().focus()
    // Typing makes the reply a draft with a change of its own, which is worth saving.
    await page().keyboard.type('Mine: ')
    await copy('image/png', CHART_BASE64)
    await page().keyboard.press('Control+v')
    // Just the pasted picture counts here. The one from the quoted message is displayed as well,
    // but without the mark of an upload.
    await waitFor('the upload', async () => (await editor().locator('img[data-fw-url]').count()) === 1)
    await button('Save draft and close').click()
  }
  // Opens the drafts twice, first in the running application and then after a restart, when
  // nothing can come from the memory of the earlier process.
  for (const isRestarted of [false, true]) {
    if (isRestarted) {
      await app.process().quit()
      await app.startAgain()
      await screen.lines().first().waitFor()
    }
    for (const [provider, address] of boxes) {
      await screen.folder('Drafts', address).click()
      await screen.line(`Sales of ${provider}`).first().click()
      // Both pictures must be back at full width, the pasted one and the quoted one.
      await waitFor('the pictures', async () => (await pictureWidths()).join() === '360,360')
      await button('Save draft and close').click()
    }
  }
  // The upload of a picture is no change of the draft.
  expect(gmail.messages.filter(({ subject }) => subject === 'FW: Letter')).toEqual([])
})

test('a picture that is still uploading when its composer closes gets into the draft, also at a quit', async () => {
  const { app, gmail, page, editor, button, copy, pictureWidths, line, folder, signIn } = await openScreen()
  gmail.deliver({ subject: 'Another' })
  await signIn()
  // Describes a draft by its number of attachments and by whether its HTML links to a picture. [1,
  // true] means that the picture is stored and also has its place in the text.
  const drafts = () =>
    gmail.messages
      .filter(message => isDraft(message, gmail))
      .map(({ attachments, written }) => [attachments.length, written?.html?.includes('src="cid:vdv-')])
  // Both ways leave the composer before the upload ends. Releasing it earlier would let the
  // picture finish in an open composer, and the case would be lost.
  const waysOut = {
    async message(endUpload: () => void): Promise<void> {
      await line('Another').click()
      endUpload()
    },
    /** Quits, and then ends the upload, for which the application waits two seconds at most. */
    async quit(endUpload: () => void): Promise<void> {
      // The quit is started but not awaited yet, since it waits for the upload, which is released
      // on the next line.
      const hasEnded = app.process().quit()
      endUpload()
      await hasEnded
    },
  }
  for (const [way, leave] of Object.entries(waysOut)) {
    await folder('Inbox', gmail.owner.address).click()
    await button('New mail').click()
    await page().getByRole('textbox', { name: 'Subject' }).fill(`Left by ${way}`)
    await editor().focus()
    const held = Promise.withResolvers<void>()
    app.backend.faults.plan(UPLOAD_ROUTE, { heldUntil: held.promise })
    await copy('image/png', CHART_BASE64)
    await page().keyboard.press('Control+v')
    await waitFor('the picture', async () => (await pictureWidths())[0] === 360)
    await leave(held.resolve)
    if (way === 'quit') await app.startAgain()
    await folder('Drafts', gmail.owner.address).click()
    await expect.poll(drafts, { message: way }).toContainEqual([1, true])
    await line(`Left by ${way}`).click()
    await waitFor('the picture', async () => (await pictureWidths()).join() === '360')
    await button('Save draft and close').click()
  }
  // One draft for each way out. Opening and closing them again must neither add a copy nor lose a
  // picture.
  await expect.poll(drafts).toEqual([
    [1, true],
    [1, true],
  ])
})

test('after a crash, a notice names the draft for which a file was uploading', async () => {
  const { app, page, button, copy, editor, pictureWidths, signIn } = await openScreen()
  await signIn()
  await button('New mail').click()
  await page().getByRole('textbox', { name: 'Subject' }).fill('Sales')
  await editor().focus()
  // This promise does not settle, so the upload is still open when the page crashes.
  app.backend.faults.plan(UPLOAD_ROUTE, { heldUntil: new Promise(() => undefined) })
  await copy('image/png', CHART_BASE64)
  await page().keyboard.press('Control+v')
  await waitFor('the picture', async () => (await pictureWidths())[0] === 360)
  // The draft has to be saved before the crash, so that there is one for the notice to name.
  await page().getByText('Saved', { exact: false }).first().waitFor()
  await crashPage(app)
  await page().getByText('is missing from your draft “Sales”').waitFor()
})

test('a quit that cannot wait for a file names its draft at the next start, once', async () => {
  const { app, page, button, copy, editor, pictureWidths, signIn, lines } = await openScreen()
  await signIn()
  await button('New mail').click()
  await page().getByRole('textbox', { name: 'Subject' }).fill('Sales')
  await editor().focus()
  app.backend.faults.plan(UPLOAD_ROUTE, { heldUntil: new Promise(() => undefined) })
  await copy('image/png', CHART_BASE64)
  await page().keyboard.press('Control+v')
  await waitFor('the picture', async () => (await pictureWidths())[0] === 360)
  // The upload cannot end, so this returns only if the application gives up waiting for it.
  await app.process().quit()

  const notice = () => page().getByText('is missing from your draft “Sales”')
  await app.startAgain()
  await notice().waitFor()
  // The notice has been displayed once, and that must be enough: the second start may not repeat
  // it.
  await app.process().quit()
  await app.startAgain()
  // Waits for the list of mail, so that the absence of the notice is checked on a loaded screen
  // and not on an empty one.
  await lines().first().waitFor()
  expect(await notice().count()).toBe(0)
})
