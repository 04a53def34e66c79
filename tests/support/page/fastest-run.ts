/**
 * Returns the time of the fastest run in milliseconds. The first run also compiles or does a layout, and a busy machine
 * can interrupt any of them.
 */
export const fastestRun = (work: () => unknown): number =>
  Math.min(
    ...Array.from({ length: 4 }, () => {
      const start = performance.now()
      work()
      return performance.now() - start
    }),
  )
