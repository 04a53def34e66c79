import type { Page } from 'playwright'

/**
 * Returns a function that gives the processor time of the page's main thread in milliseconds. Other load on
 * the machine changes this less than elapsed time.
 */
export const openTaskClock = async (page: Page): Promise<() => Promise<number>> => {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN)
  }
}

/** Runs in the page. Adds to `delays` the time from each key press until it is drawn. */
export const WATCH_KEYS = `{
  window.delays = []
  addEventListener('keydown', ({ timeStamp }) => {
    requestAnimationFrame(() => setTimeout(() => delays.push(performance.now() - timeStamp)))
  }, true)
}`
