/*
 * Saves two attachments of a Gmail message through the desktop's file dialog and compares them
 * with what was delivered. download returns the dialog that a menu choice opens, and the test
 * answers it with a path of its own. One file is a shell script and the other has an unknown
 * extension, and just the second may lead to something being opened after it is saved.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createMailScreen } from './support/app/mail-screen.ts'
import { startFilePortal } from './support/desktop/file-portal.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

/**
 * Builds a file whose content depends on its name, so a mix-up of the two would show. For run.sh
 * the text has 13 + 6 + 3 = 22 characters. The size equals the byte count because the names used
 * are plain ASCII. The zero byte and the CRLF would reveal a conversion to text on the way.
 */
const fileNamed = (filename: string) => {
  const text = `The bytes of ${filename}\0\r\n`
  return { id: filename, filename, mimeType: 'application/octet-stream', size: text.length, text }
}

test('a file is saved where the user chooses, and an attached program is not started', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { app, browser, gmail } = screen
  const dialogs = await startFilePortal(app.environment.DBUS_SESSION_BUS_ADDRESS ?? '')
  gmail.deliver({ subject: 'The files', attachments: [fileNamed('run.sh'), fileNamed('plan.xyz')] })
  await screen.signIn()
  await screen.line('The files').click()

  const folder = temporaryFolder()
  // The number is the index of the expected dialog. It works because one download opens one
  // dialog, so the calls have to run one after the other in the order of the loop.
  const download = async (name: string, number: number) => {
    const strip = screen.readingPane().getByRole('region', { name: 'Attachments' })
    const chip = strip.locator('.attachment-chip').filter({ hasText: name }).first()
    await chip.getByRole('button', { name: 'More' }).click()
    await app.page().getByRole('menuitem', { name: 'Download' }).click()
    return waitFor('the dialog', () => dialogs[number])
  }
  for (const [number, name] of ['run.sh', 'plan.xyz'].entries()) {
    const dialog = await download(name, number)
    expect(dialog).toMatchObject({ title: 'Save attachment', options: { current_name: { value: name } } })
    // Differs from the proposed name, so the file can appear here only if the chosen path was
    // used.
    const path = join(folder, `my ${name}`)
    dialog.confirm(path)
    await waitFor('the file', () => existsSync(path))
    expect(readFileSync(path, 'utf8')).toBe(fileNamed(name).text)
  }
  // The system's way to open files ends in the browser here.
  expect(await browser.nextPage()).toContain('plan.xyz')
  // Nothing but the two chosen files may have been written to the folder.
  expect(readdirSync(folder)).toHaveLength(2)
})
