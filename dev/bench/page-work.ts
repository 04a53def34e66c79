import type { Page } from 'playwright'

/**
 * Answers how many milliseconds the page's main thread has worked so far: processor time, which a busy machine changes less
 * than the clock's.
 */
export const openTaskClock = async (page: Page): Promise<() => Promise<number>> => {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  return async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN)
  }
}

/** Runs in the page. `delays` gets the time from each press until it is drawn. */
export const WATCH_KEYS = `{
  window.delays = []
  addEventListener('keydown', ({ timeStamp }) => {
    requestAnimationFrame(() => setTimeout(() => delays.push(performance.now() - timeStamp)))
  }, true)
}`
