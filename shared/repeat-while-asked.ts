/**
 * Answers a function that does the work now, or once more after the run that is under way: that one may have missed what
 * has happened since it began. It settles when nothing more was asked for. The work reports its own failures.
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
