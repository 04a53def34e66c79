/** Sleeps, but ends early when the signal fires. Never fails, and does not hold the process open. */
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
