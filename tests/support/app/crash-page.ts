import type { TestApp } from './start-app.ts'

/** Crashes the page of the main window, and waits until it is loaded again. */
export const crashPage = async (app: TestApp): Promise<void> => {
  const page = app.page()
  const devtools = await page.context().newCDPSession(page)
  const crashed = page.waitForEvent('crash')
  devtools.send('Page.crash').catch(() => undefined)
  await crashed
  await app.process().reconnect()
}
