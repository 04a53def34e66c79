/**
 * Returns a function that runs the work, or runs it once more after the run that is under way, which may
 * have missed what has happened since it began. The promise settles when no further run is wanted. The work
 * reports its own failures.
 */
export const repeatWhileAsked = (work: () => Promise<void>): (() => Promise<void>) => {
  let isAsked = false
  let running: Promise<void> | undefined

  const run = async (): Promise<void> => {
    while (isAsked) {
      isAsked = false
      await work()
    }
    running = undefined
  }

  return () => {
    isAsked = true
    running ??= run()
    return running
  }
}
