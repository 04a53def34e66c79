/*
 * Checks `saveEmailPdf` with real files in a temporary folder and a real `PreparedPrints`. The
 * file dialog is replaced by `choose`, which each step reassigns to accept a path, cancel, fail or
 * sign out.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { PreparedPrints } from './prepared-prints.ts'
import { saveEmailPdf } from './save-email-pdf.ts'

const PDF = Buffer.from('%PDF-1.4 /Type /Page')

test('a prepared mail is saved once under its title, and removed whatever happens', async () => {
  const folder = temporaryFolder()
  const { window } = createTestWindow()
  const prints = new PreparedPrints(async () => PDF)
  let choose = (path: string): string | null => path
  const fileDialogs = {
    chooseSavePath: async ({ fileName }: { fileName: string }) => choose(join(folder, fileName)),
  }
  // The slashes in the title must not lead out of the folder: "../Offer 10/26" becomes ".._Offer
  // 10_26.pdf".
  const prepare = async () =>
    (await prints.prepareEmailPrint(window, { html: '<p>', title: '../Offer 10/26', pageSize: 'A4' }))
      .artifactId
  const save = (id: string) => saveEmailPdf({ prints, fileDialogs }, window, id)

  const saved = await prepare()
  expect(await save(saved)).toEqual({ saved: true })
  const [name = ''] = readdirSync(folder)
  expect(name).toBe('.._Offer 10_26.pdf')
  expect(readFileSync(join(folder, name))).toEqual(PDF)
  // The first save has removed the print, so the same id cannot be used twice.
  await expect(save(saved)).rejects.toThrow('saveEmailPdf: artifact not found')

  const cancelled = await prepare()
  choose = () => null
  expect(await save(cancelled)).toEqual({ saved: false, canceled: true })
  const failing = await prepare()
  // The folder does not exist, so the write itself fails.
  choose = () => join(folder, 'missing', 'a.pdf')
  await expect(save(failing)).rejects.toThrow('ENOENT')
  const signedOut = await prepare()
  // Signs out while the dialog is open. The path differs from the first file, so a wrong write
  // would show up as a second one.
  choose = path => {
    prints.disposeAll()
    return `${path}.pdf`
  }
  await expect(save(signedOut)).rejects.toThrow('not found')
  for (const id of [cancelled, failing, signedOut]) expect(prints.find(id)).toBeUndefined()
  // None of the later attempts may leave a file behind.
  expect(readdirSync(folder)).toEqual([name])
})
