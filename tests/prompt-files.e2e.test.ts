// What the user attaches to a prompt, on its way to the agent.

import { beforeAll, expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { findStoredFile, readFileBytes } from '#local-backend/mail/files.ts'
import { sampleBytesOf } from '#local-backend/sample/attachment-bytes.ts'
import { inlinePicture } from '#local-backend/sample/inline-pictures.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { buildPromptHost, openPromptWindow } from './support/app/prompt-window.ts'
import { waitFor } from './support/wait-for.ts'

const LARGE_BYTES = 20 * 2 ** 20

const openWindow = async () => {
  const [screen, host] = await Promise.all([createMailScreen({ messagesPerMailbox: 1 }), buildPromptHost()])
  await screen.signIn()
  const { app } = screen
  app.backend.store.of(scriptedAgent).conduct.isLifelike = false
  return { backend: app.backend, page: app.page(), prompt: await openPromptWindow(app.page(), host) }
}

let world: Awaited<ReturnType<typeof openWindow>>

beforeAll(async () => {
  world = await openWindow()
})

test('a large file reaches the agent unchanged', async () => {
  const { backend, page, prompt } = world
  await prompt.open()
  await prompt.box.focus()
  // Made in the page: the browser's debugging connection takes long for so many bytes.
  await page.evaluate(`{
    const bytes = Uint8Array.from({ length: ${LARGE_BYTES} }, (_, index) => (index * 7) ^ (index >> 8))
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File([bytes], 'Survey.bin'))
    document.activeElement.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
  }`)
  await prompt.main.getByText('20 MB').waitFor()
  await page.keyboard.type('echo')
  await page.keyboard.press('Enter')
  await prompt.main.getByText(`Survey.bin, application/octet-stream, ${LARGE_BYTES} bytes`).waitFor()
  const [payload] = await prompt.takeSubmitted()
  const stored = findStoredFile(backend.store, payload?.files[0]?.privateStorageUrl ?? '')
  const arrived = stored && (await readFileBytes(backend.store, stored))
  const bytes = Uint8Array.from({ length: LARGE_BYTES }, (_, index) => (index * 7) ^ (index >> 8))
  expect(Buffer.compare(arrived ?? Buffer.of(), bytes)).toBe(0)
})

test('copied cells are pasted as text, and a screenshot as a picture', async () => {
  const { page, prompt } = world
  await prompt.open()
  const picture = Buffer.from(sampleBytesOf(inlinePicture('chart', 'chart.png'))).toString('base64')
  const copy = (texts: Readonly<Record<string, string>>) =>
    page.evaluate(`navigator.clipboard.write([new ClipboardItem({
      'image/png': new Blob([Uint8Array.fromBase64('${picture}')], { type: 'image/png' }),
      ...${JSON.stringify(texts)},
    })])`)
  await page.bringToFront()
  await copy({ 'text/plain': 'Ada\t3', 'text/html': '<table><tr><td>Ada</td><td>3</td></tr></table>' })
  await prompt.box.focus()
  await page.keyboard.press('Control+v')
  await waitFor('the cells', async () => (await prompt.box.inputValue()) === 'Ada\t3')
  await copy({})
  await page.keyboard.press('Control+v')
  await prompt.main.getByRole('listitem').waitFor()
  expect(await prompt.main.getByRole('listitem').count()).toBe(1)
  expect(await prompt.box.inputValue()).toBe('Ada\t3')
})
