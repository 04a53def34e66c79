// From the start of the application to the first thing that its window shows, beside an empty window of the same browser.

import { startBrowser } from '#platform/browser/start-browser.ts'
import { closeAll } from '#tests/support/after-use.ts'
import { startApp } from '#tests/support/start-app.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { compare } from './compare.ts'
import { tellAppMemory } from './memory.ts'

/** Runs in the page. The time of day in milliseconds. */
const firstPaint = `new Promise(resolve => {
  new PerformanceObserver(list => resolve(performance.timeOrigin + list.getEntries()[0].startTime))
    .observe({ type: 'paint', buffered: true })
})`

const app = await startApp()
// This start is not measured. It leaves an application that has already run once, so `startAgain`
// can be timed from a stopped state.
await app.process().quit()

const startApplication = async (): Promise<number> => {
  const start = Date.now()
  await app.startAgain()
  // Paint entries count from the page's time origin. The script adds that origin, which gives a
  // time comparable with `Date.now()` here. Since it asks for buffered entries, a paint before
  // this call is still reported.
  const paint = await app.page().evaluate<number>(firstPaint)
  await app.process().quit()
  return paint - start
}

process.env.VEDOVUD_HEADLESS = '1'
const profile = temporaryFolder()

const showEmptyPage = async (): Promise<number> => {
  const start = Date.now()
  const browser = await startBrowser(profile)
  const { targetId } = await browser.session.send('Target.createTarget', { url: 'about:blank' })
  const { sessionId } = await browser.session.send('Target.attachToTarget', { targetId, flatten: true })
  const page = browser.session.attached(sessionId)
  await page.send('Page.navigate', { url: 'data:text/html,Empty' })
  // `awaitPromise` holds the answer back until the paint is known, and `returnByValue` sends the
  // number itself instead of a reference.
  const question = { expression: firstPaint, awaitPromise: true, returnByValue: true }
  const { result } = await page.send('Runtime.evaluate', question)
  await browser.close()
  // Closing the browser adds nothing, because the end of the interval is the time of the paint.
  return result.value - start
}

try {
  await compare('From start to first paint', startApplication, 'an empty window', showEmptyPage)
  // Each measured run ends with a quit, so the application must be started once more before its
  // memory can be read.
  await app.startAgain()
  await tellAppMemory(app.process())
} finally {
  await closeAll()
}
