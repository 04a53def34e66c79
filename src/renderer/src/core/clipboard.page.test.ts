/*
 * Covers the three outcomes of copying: written, refused by the browser, and skipped because the
 * text is empty.
 */
import { expect, test, vi } from 'vitest'
import { writeClipboardText } from './clipboard.ts'

test('copying returns whether it has worked', async () => {
  const write = vi
    .spyOn(navigator.clipboard, 'writeText')
    .mockResolvedValueOnce()
    .mockRejectedValueOnce(new Error())
  const answers = [
    await writeClipboardText('ada@example.com'),
    await writeClipboardText('again'),
    await writeClipboardText(''),
  ]
  // Two recorded calls for three answers show that the empty text never reached the clipboard.
  expect([answers, write.mock.calls]).toEqual([
    [true, false, false],
    [['ada@example.com'], ['again']],
  ])
  write.mockRestore()
})
