// Files that the user attaches to a prompt, until the agent gets them.

import { beforeAll, expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { findStoredFile, readFileBytes } from '#local-backend/mail/files.ts'
import { sampleBytesOf } from '#local-backend/sample/attachment-bytes.ts'
import { inlinePicture } from '#local-backend/sample/inline-pictures.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

/**
 * Equals 20,971,520 bytes, which the composer shows as 20 MB.
 */
const LARGE_BYTES = 20 * 2 ** 20

/**
 * The agent view is opened before page() is read, and open is left out of the result because
 * callers get a window that is ready.
 */
const openWindow = async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { backend } = screen.app
  const { open, ...shown } = agentScreen(screen)
  await open()
  return { ...shown, backend, page: shown.page() }
}

/**
 * Both tests share this window, so the first one has to leave the composer without files. The
 * second counts them.
 */
let world: Awaited<ReturnType<typeof openWindow>>

beforeAll(async () => {
  world = await openWindow()
})

test('a large file reaches the agent unchanged', async () => {
  const { backend, page, box, composer, transcript } = world
  const addresses: string[] = []
  // Listens to what reaches the agent and notes the storage address of each private file. Frames
  // of other types are ignored.
  backend.store.of(scriptedAgent).conduct.onFrame = ({ type, payload }) => {
    if (type !== 'qev.ask') return
    for (const part of payload.parts)
      if (part.type === 'private_file') addresses.push(part.private_file.private_storage_url)
  }
  // The drop is sent to the focused element, so the box needs the focus before the script runs.
  await box().focus()
  // Creates the file in the page, because sending so many bytes through the debugging connection takes long.
  await page.evaluate(`{
    const bytes = Uint8Array.from({ length: ${LARGE_BYTES} }, (_, index) => (index * 7) ^ (index >> 8))
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([bytes], 'Survey.bin'))
    document.activeElement.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  }`)
  // The prompt is typed only after the file appears in the composer. Enter pressed earlier could
  // send the prompt without it.
  await composer().getByText('20 MB').waitFor()
  await page.keyboard.type('echo')
  await page.keyboard.press('Enter')
  await transcript().getByText(`Survey.bin, application/octet-stream, ${LARGE_BYTES} bytes`).waitFor()
  const stored = findStoredFile(backend.store, addresses[0] ?? '')
  // If no file was found, arrived is undefined and an empty buffer is compared instead. The
  // comparison then fails instead of throwing.
  const arrived = stored && (await readFileBytes(backend.store, stored))
  // Must be the same formula as in the page. Each value is cut to eight bits: index 300 gives 2100
  // ^ 1 = 2101, stored as 53. The shift makes neighbouring blocks of 256 bytes differ, so lost or
  // swapped pieces are noticed.
  const bytes = Uint8Array.from({ length: LARGE_BYTES }, (_, index) => (index * 7) ^ (index >> 8))
  expect(Buffer.compare(arrived ?? Buffer.of(), bytes)).toBe(0)
})

test('copied cells are pasted as text, and a screenshot as a picture', async () => {
  const { page, box, composer } = world
  const chips = composer().getByRole('listitem')
  const picture = Buffer.from(sampleBytesOf(inlinePicture('chart', 'chart.png'))).toString('base64')
  // Puts a picture on the clipboard every time and adds the given texts. With no texts, only the
  // picture remains, as after a screenshot.
  const copy = (texts: Readonly<Record<string, string>>) =>
    page.evaluate(`navigator.clipboard.write([new ClipboardItem({
      'image/png': new Blob([Uint8Array.fromBase64('${picture}')], { type: 'image/png' }),
      ...${JSON.stringify(texts)},
    })])`)
  // Writing to the clipboard requires a focused document, so the window comes to the front first.
  await page.bringToFront()
  // Text, HTML and a picture are offered together, as spreadsheets do for copied cells. The text
  // has to win over the picture.
  await copy({ 'text/plain': 'Ada\t3', 'text/html': '<table><tr><td>Ada</td><td>3</td></tr></table>' })
  await box().focus()
  await page.keyboard.press('Control+v')
  await waitFor('the cells', async () => (await box().inputValue()) === 'Ada\t3')
  await copy({})
  await page.keyboard.press('Control+v')
  await chips.waitFor()
  // A single file proves both halves: the screenshot was attached, and the cells before it were
  // not.
  expect(await chips.count()).toBe(1)
  expect(await box().inputValue()).toBe('Ada\t3')
})
