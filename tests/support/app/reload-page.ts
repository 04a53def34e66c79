import { errors } from 'playwright'
import { waitFor } from '../wait-for.ts'
import type { TestApp } from './start-app.ts'

type ReloadedApp = Pick<TestApp, 'page' | 'process'>

/** Resolves when the page of the main window has loaded again. Call it before the reload. */
export const waitForReload = ({ page, process }: ReloadedApp): Promise<unknown> =>
  page()
    .waitForEvent('load')
    .catch(error => {
      if (error instanceof errors.TimeoutError) throw error
      // A page that is too busy to close is killed, and Playwright loses it.
      return process().reconnect()
    })

/** Reloads the page of the main window, which keeps only what it has stored on the device. */
export const reloadPage = async (app: ReloadedApp): Promise<void> => {
  const loadedAnew = waitForReload(app)
  await app.page().evaluate('globalThis.isLeft = true, void vedovudBridge.window.reload()')
  await loadedAnew
  // On a busy machine the old page goes on for seconds, and can even report its own load now.
  const isNew = () => app.page().evaluate("!('isLeft' in globalThis) && document.readyState === 'complete'")
  await waitFor('the new page', isNew)
}
