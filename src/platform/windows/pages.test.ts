import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { startBrowser } from '../browser/start-browser.ts'
import { openPages } from './pages.ts'

test('a window that a page opens is closed, also while that page never pauses', async () => {
  process.env.VEDOVUD_HEADLESS = '1'
  const browser = await startBrowser(temporaryFolder())
  afterUse(browser.close)
  const { session } = await (await openPages(browser)).open()
  // A page that opens a window before it has come itself crashes the whole browser. No script of a page runs that early.
  const loaded = new Promise(resolve => session.on('Page.loadEventFired', resolve))
  await Promise.all([session.send('Page.enable'), session.send('Runtime.runIfWaitingForDebugger'), loaded])
  const countPages = async () => {
    const { targetInfos } = await browser.session.send('Target.getTargets')
    return targetInfos.filter(({ type }) => type === 'page').length
  }
  const before = await countPages()
  const expressions = [
    "open('about:blank')",
    "open('http://nowhere.invalid', '', 'noopener')",
    "open('about:blank'); for (;;);",
  ]
  for (const expression of expressions) {
    const opened = new Promise(resolve => browser.session.on('Target.attachedToTarget', resolve))
    session.send('Runtime.evaluate', { expression, userGesture: true }).catch(() => undefined)
    await opened
    await expect.poll(countPages).toBe(before)
  }
})
