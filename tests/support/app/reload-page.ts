import { errors } from 'playwright'
import { waitFor } from '../wait-for.ts'
import type { TestApp } from './start-app.ts'

type ReloadedApp = Pick<TestApp, 'page' | 'process'>

/** Settles when the page of the main window has loaded again. Called before whatever reloads it. */
export const untilLoadedAnew = ({ page, process }: ReloadedApp): Promise<unknown> =>
  page()
    .waitForEvent('load')
    .catch(error => {
      if (error instanceof errors.TimeoutError) throw error
      // A page that is too busy to leave is ended, and Playwright gives it up.
      return process().reconnect()
    })

/** The page of the main window starts over, with nothing but what it has stored on the device. */
export const reloadPage = async (app: ReloadedApp): Promise<void> => {
  const loadedAnew = untilLoadedAnew(app)
  await app.page().evaluate('globalThis.isLeft = true, void vedovudBridge.window.reload()')
  await loadedAnew
  // On a busy machine the page before works on for seconds, and its own load can come as late.
  const isNew = () => app.page().evaluate("!('isLeft' in globalThis) && document.readyState === 'complete'")
  await waitFor('the new page', isNew)
}
