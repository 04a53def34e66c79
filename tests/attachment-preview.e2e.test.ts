/*
 * Opens the attachments of one IMAP message in the preview window, walks through them with the
 * arrow keys and saves them through the desktop's file dialog. FILES fixes the order for both
 * directions: the way forward checks what is shown for a kind of file, and the way back saves each
 * named file and compares its bytes. The preview therefore has to stand on the nameless attachment
 * when the way back begins. At the end the window is closed from within the PDF viewer.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import MailComposer from 'nodemailer/lib/mail-composer'
import { expect, test } from 'vitest'
import { pngNamed } from '#local-backend/sample/inline-pictures.ts'
import { readSampleFile } from '#local-backend/sample/sample-files.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { startFilePortal } from './support/desktop/file-portal.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

/**
 * The saved file is compared with this exact text, so whatever the preview does to display the
 * drawing must not reach the saved copy.
 */
const DRAWING = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"><use href="#a"/></svg>'

/**
 * The order matches the finders in the test, and the index also serves as the name of the saved
 * file.
 */
const FILES = [
  ['Chart.png', pngNamed('Chart.png')],
  ...[
    'Drawings as built.pdf',
    'Minutes of the handover.docx',
    'Building costs.xlsx',
    'Opening bell.wav',
    'Care of the bridge.md',
  ].map(name => [name, readSampleFile(name)] as const),
  ['Logo.svg', Buffer.from(DRAWING)],
] as const

test('the files of an IMAP message show in a window, one after the other, and are saved whole', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { app } = screen
  const dialogs = await startFilePortal(app.environment.DBUS_SESSION_BUS_ADDRESS ?? '')
  const { otherClient, address } = await screen.addDovecotAccount()
  const attachments = FILES.map(([filename, content]) => ({ filename, content }))
  // A filename of false makes the composer leave the name out, so this part arrives without one.
  // It comes last, as the eighth attachment.
  const nameless = { filename: false as const, content: 'No name', contentType: 'application/octet-stream' }
  const mail = new MailComposer({
    from: 'owen@lumen.example',
    to: address,
    subject: 'The files',
    text: 'All of them',
    attachments: [...attachments, nameless],
  })
  await otherClient.append('INBOX', await mail.compile().build())
  await screen.signIn()
  await screen.folder('Inbox', address).click()
  await screen.line('The files').click()
  await screen.readingPane().getByRole('button', { name: 'Chart.png' }).first().click()
  // The main window is at index 0, and index 1 stays undefined until the preview has opened.
  const preview = await waitFor('the window', () => app.process().windows()[1])

  const shown = [
    () => preview.getByRole('img', { name: 'Chart.png' }),
    () => preview.getByTestId('attachment-preview-pdf-frame'),
    () => preview.getByText('The deck carries its full load'),
    () => preview.getByRole('cell', { name: 'Oak planks for the deck' }),
    () => preview.getByRole('button', { name: 'Play' }),
    () => preview.getByText('Oil the deck'),
    () => preview.locator('iframe').contentFrame().getByRole('img', { name: 'Logo.svg' }),
    () => preview.getByText('No preview for this kind of file'),
  ]
  for (const [index, find] of shown.entries()) {
    // Chart.png is already shown when the window opens, so the first round presses no key.
    if (index > 0) await preview.keyboard.press('ArrowRight')
    await find().waitFor()
  }
  // The preview still stands on the nameless file here, which must not offer to be opened with
  // another program.
  expect(await preview.getByRole('button', { name: 'Open with' }).count()).toBe(0)

  const folder = temporaryFolder()
  // Starts beside the nameless file, so the first ArrowLeft reaches Logo.svg at index 6 and the
  // last one Chart.png at index 0.
  for (const [index, [name, bytes]] of [...FILES.entries()].toReversed()) {
    await preview.keyboard.press('ArrowLeft')
    await preview.getByRole('dialog', { name }).waitFor()
    // Counted before the key press, so that this index belongs to the dialog about to open and not
    // to an earlier one.
    const before = dialogs.length
    await preview.keyboard.press('Control+s')
    const path = join(folder, `${index}`)
    ;(await waitFor('the dialog', () => dialogs[before])).confirm(path)
    await waitFor('the file', () => existsSync(path))
    expect(readFileSync(path).equals(bytes), name).toBe(true)
  }

  // The keys also work inside the browser's viewer, which has the focus after a click, and loses it while it starts.
  await preview.keyboard.press('ArrowRight')
  const viewer = preview.getByTestId('attachment-preview-pdf-frame')
  // Presses Escape only while the frame has the focus. Elsewhere the key would go to the preview
  // itself, and closing it would prove nothing about the viewer.
  const closeFromViewer = async () => {
    await viewer.click()
    if ((await preview.evaluate('document.activeElement.tagName')) === 'IFRAME')
      await preview.keyboard.press('Escape')
  }
  await expect
    .poll(async () => {
      // Once an Escape has closed the window, a further click fails. That error is dropped, so
      // that the poll can go on to count the windows.
      await closeFromViewer().catch(() => undefined)
      return app.process().windows().length
    })
    .toBe(1)
})
