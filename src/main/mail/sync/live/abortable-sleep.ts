/** Ends early when the signal fires, and never fails. Does not hold the process open. */
export const sleepUnlessAborted = (delayMs: number, signal: AbortSignal): Promise<void> => {
  if (delayMs <= 0 || signal.aborted) return Promise.resolve()
  return new Promise(resolve => {
    const end = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', end)
      resolve()
    }
    const timer = setTimeout(end, delayMs).unref()
    signal.addEventListener('abort', end)
  })
}
