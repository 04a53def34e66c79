/*
 * Checks the file picker in a real browser page, with the protocol taking the place of the user at
 * the file dialog. The first call is answered with a file, the second is cancelled.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { startBrowser } from '../browser/start-browser.ts'
import { openPages } from './pages.ts'
import { pickFile } from './pick-file.ts'

test('returns the full path of the picked file, and null for a closed dialog', async () => {
  process.env.VEDOVUD_HEADLESS = '1'
  const browser = await startBrowser(temporaryFolder())
  afterUse(browser.close)
  const page = await (await openPages(browser)).open()
  const { session } = page
  const loaded = new Promise(resolve => session.on('Page.loadEventFired', resolve))
  await session.send('Page.enable')
  await session.send('Runtime.runIfWaitingForDebugger')
  await loaded
  // From here on the browser reports a file chooser as an event instead of showing a dialog.
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true })
  const editor = join(temporaryFolder(), 'An Editor.exe')
  writeFileSync(editor, '')

  const choose = async (backendNodeId: number) => {
    // The user may look for the file as long as they like.
    await session.send('HeapProfiler.collectGarbage')
    // The node is named only by its id, so this works only if the input has outlived the garbage
    // collection just before.
    await session.send('DOM.setFileInputFiles', { files: [editor], backendNodeId })
  }
  const stop = session.on('Page.fileChooserOpened', ({ backendNodeId = 0 }) => {
    choose(backendNodeId).catch(console.error)
  })
  expect(await pickFile(page, ['exe'])).toBe(editor)
  // Ends the answering, so that nothing picks a file for the second call.
  stop()
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true, cancel: true })
  expect(await pickFile(page, ['exe'])).toBeNull()
})
