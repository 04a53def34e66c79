/** In milliseconds. The first run also compiles or lays out, and a busy machine can interrupt any of them. */
export const fastestRun = (work: () => unknown): number =>
  Math.min(
    ...Array.from({ length: 4 }, () => {
      const start = performance.now()
      work()
      return performance.now() - start
    }),
  )
