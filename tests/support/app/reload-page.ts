import type { TestApp } from './start-app.ts'

/** The page of the main window starts over, with nothing but what it has stored on the device. */
export const reloadPage = async (app: Pick<TestApp, 'page'>): Promise<void> => {
  const loadedAnew = app.page().waitForEvent('load')
  await app.page().evaluate('void vedovudBridge.window.reload()')
  await loadedAnew
}
