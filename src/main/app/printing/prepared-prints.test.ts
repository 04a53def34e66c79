/*
 * Checks `PreparedPrints` with a fake renderer that records each document and returns a fixed text
 * as the PDF. The tests follow a print from its preparation through `find` to its removal by the
 * limit, a closed window or a sign-out.
 */
import { expect, test, vi } from 'vitest'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { PreparedPrints } from './prepared-prints.ts'

/**
 * Contains two pages, written with and without a space. The page tree and the page label must not
 * be counted.
 */
const PDF = '<< /Type /Pages >> << /Type /Page >> << /Type/Page /Parent 1 >> << /Type /PageLabel >>'

const openPrints = (pdf = PDF) => {
  const rendered: unknown[] = []
  const prints = new PreparedPrints(async document => {
    rendered.push(document)
    return Buffer.from(pdf)
  })
  const { window } = createTestWindow()
  const prepare = (title = '', pageSize = 'A4', owner = window) =>
    prints.prepareEmailPrint(owner, { html: '<p>', title, pageSize })
  return { prints, rendered, window, prepare }
}

test('a print has a page count and a valid file name', async () => {
  const { prints, rendered, prepare } = openPrints()
  // The size is compared exactly, so "letter" in lower case falls back to A4.
  const { artifactId, pageCount, pdfBase64 } = await prepare('Offer 10/26: "final"', 'letter')
  expect([pageCount, Buffer.from(pdfBase64, 'base64').toString()]).toEqual([2, PDF])
  expect(prints.find(artifactId)?.fileName).toBe('Offer 10_26_ _final_.pdf')
  expect(prints.find((await prepare('', 'Letter')).artifactId)?.fileName).toBe('email.pdf')
  expect(rendered).toMatchObject([
    { title: 'Offer 10/26: "final"', paper: 'A4' },
    { title: 'email.pdf', paper: 'Letter' },
  ])
  // A PDF without a recognizable page still counts as one.
  expect((await openPrints('').prepare()).pageCount).toBe(1)
})

test('the newest five prints are kept, but not after their window has closed or their user has signed out', async () => {
  const { prints, window, prepare } = openPrints()
  const listening = vi.spyOn(window, 'on')
  const ids: string[] = []
  // Prepared one after another, so the ids are in order of age and the first is the one dropped.
  for (const _ of Array(6)) ids.push((await prepare()).artifactId)
  const kept = () => ids.map(id => prints.find(id) !== undefined)
  expect(kept()).toEqual([false, true, true, true, true, true])
  // A preview prepares a new print after each change, and a window can be open for days.
  expect(listening).toHaveBeenCalledTimes(1)

  // Belongs to another window, so it has to survive the closing of the first one.
  const other = await prepare('', 'A4', createTestWindow().window)
  await window.close()
  expect(kept()).not.toContain(true)
  await expect(prepare()).rejects.toThrow('no longer wanted')

  // Not awaited yet: the sign-out below has to happen while this print is being rendered.
  const late = prepare('', 'A4', createTestWindow().window)
  // Taken before `disposeAll`, after which `find` no longer returns the print.
  const unwanted = prints.find(other.artifactId)?.unwanted
  prints.disposeAll()
  expect(unwanted?.aborted).toBe(true)
  await expect(late).rejects.toThrow('no longer wanted')
  expect(prints.find(other.artifactId)).toBeUndefined()
})
