// Operates the composer in the mail screen with mouse, keyboard and clipboard.

import type { MailScreen } from './mail-screen.ts'

type PickedFile = Readonly<{ name: string; buffer: Buffer }>

export const composeControls = ({ app }: Pick<MailScreen, 'app'>) => {
  const page = () => app.page()
  const button = (name: string | RegExp) => page().getByRole('button', { name, exact: true })
  const editor = () => page().getByRole('textbox', { name: 'Message', exact: true })
  return {
    page,
    button,
    editor,
    chips: () => page().locator('.att-chip'),

    /** Writes a new message to an address that exists. */
    async write(subject: string, text: string): Promise<void> {
      await button('New mail').click()
      await page().getByRole('combobox', { name: 'To', exact: true }).fill('ada@post.example')
      await page().getByRole('textbox', { name: 'Subject' }).fill(subject)
      await editor().focus()
      await page().keyboard.type(text)
    },

    /** Returns the natural width of each picture in the text, or 0 if it does not show. */
    pictureWidths: () =>
      editor()
        .locator('img')
        .evaluateAll(pictures => pictures.map(picture => Reflect.get(picture, 'naturalWidth') as number)),

    /** Copies data of one format to the clipboard, as another program would. */
    async copy(format: string, base64: string): Promise<void> {
      await page().bringToFront()
      await page().evaluate(
        `navigator.clipboard.write([new ClipboardItem({ '${format}': new Blob([Uint8Array.fromBase64('${base64}')], { type: '${format}' }) })])`,
      )
    },

    /** Attaches files with the keyboard. Waits until all have uploaded or failed. */
    async attach(...files: readonly PickedFile[]): Promise<void> {
      const chooser = page().waitForEvent('filechooser')
      await button('Attach').press('Enter')
      await page().getByRole('menuitem', { name: 'This computer' }).press('Enter')
      await (await chooser).setFiles(files.map(file => ({ ...file, mimeType: 'text/plain' })))
      for (const { name } of files)
        await page().locator('.att-chip:not(.is-uploading)').filter({ hasText: name }).waitFor()
    },
  }
}
