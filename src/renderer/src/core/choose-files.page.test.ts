/*
 * Drives the file dialog through the browser's debugging protocol to show that a detached input
 * survives until the user has chosen.
 */
import { expect, onTestFinished, test } from 'vitest'
import { cdp, page, server } from 'vitest/browser'
import { h } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import { chooseFiles } from './choose-files.ts'

test('chosen files arrive even after the dialog was open for a long time', async () => {
  const chosen: string[] = []
  const choose = () => chooseFiles('', files => chosen.push(...files.map(({ name }) => name)))
  showComponent(() => h('button', { onClick: choose }, 'Attach'))
  const browser = cdp()
  await browser.send('Page.enable')
  const intercept = async (enabled: boolean): Promise<void> =>
    void (await browser.send('Page.setInterceptFileChooserDialog', { enabled }))
  // With interception on, the browser reports the dialog as an event and opens no native one,
  // which the test could not operate.
  await intercept(true)
  onTestFinished(() => intercept(false))
  const opened = Promise.withResolvers<{ backendNodeId?: number }>()
  // Listens before the click, or the event could pass unheard.
  browser.on('Page.fileChooserOpened', opened.resolve)
  await page.getByRole('button', { name: 'Attach' }).click()
  const { backendNodeId } = await opened.promise

  // Stands for the long wait: an input that nothing references could be collected here, and the
  // choice would never arrive.
  await browser.send('HeapProfiler.collectGarbage')
  const files = [`${server.config.root}/package.json`]
  await browser.send('DOM.setFileInputFiles', { files, backendNodeId })
  await expect.poll(() => chosen).toEqual(['package.json'])
})
