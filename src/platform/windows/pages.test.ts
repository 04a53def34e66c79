/*
 * Checks that windows opened by a page's own script are closed again, and that they send no
 * request before that. Each test starts its own browser with one loaded page, and `openAndWait`
 * opens a window from it and waits until the number of pages is back at its starting value.
 */
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { startWebServer } from '#tests/support/web-server.ts'
import { startBrowser } from '../browser/start-browser.ts'
import { openPages } from './pages.ts'

const openPage = async () => {
  process.env.VEDOVUD_HEADLESS = '1'
  const browser = await startBrowser(temporaryFolder())
  afterUse(browser.close)
  const { session } = await (await openPages(browser)).open()
  // Wait for the page: one that opens a window before it has loaded itself crashes the whole browser. No script of a
  // page runs that early.
  const loaded = new Promise(resolve => session.on('Page.loadEventFired', resolve))
  await Promise.all([session.send('Page.enable'), session.send('Runtime.runIfWaitingForDebugger'), loaded])
  const countPages = async () => {
    const { targetInfos } = await browser.session.send('Target.getTargets')
    return targetInfos.filter(({ type }) => type === 'page').length
  }
  const before = await countPages()
  return {
    /** Settles when the window that the page opens has been closed again. */
    async openAndWait(expression: string): Promise<void> {
      // Listens before the script runs, and is awaited before counting: until the new window has
      // attached, the count still equals `before` and the check would pass too early.
      const opened = new Promise(resolve => browser.session.on('Target.attachedToTarget', resolve))
      // Not awaited, because the expression with the endless loop never returns. The user gesture
      // keeps the popup blocker from stopping `open`.
      session.send('Runtime.evaluate', { expression, userGesture: true }).catch(() => undefined)
      await opened
      await expect.poll(countPages).toBe(before)
    },
  }
}

test('a window that a page opens is closed, also while that page never pauses', async () => {
  const { openAndWait } = await openPage()
  const expressions = [
    "open('about:blank')",
    "open('http://nowhere.invalid', '', 'noopener')",
    "open('about:blank'); for (;;);",
  ]
  for (const expression of expressions) await openAndWait(expression)
})

test('a window that a page opens asks for nothing, so a link that works once still works elsewhere', async () => {
  const asked: (string | undefined)[] = []
  const { origin } = await startWebServer(({ url }, response) => {
    asked.push(url)
    response.end()
  })
  const { openAndWait } = await openPage()
  // Each link has its own path, so a single request that slipped through would show up in `asked`
  // by its number.
  for (let link = 1; link <= 60; link++) await openAndWait(`open('${origin}/${link}')`)
  expect(asked).toEqual([])
})
