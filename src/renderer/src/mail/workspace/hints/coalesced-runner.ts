// Runs a refresh once for all changes within a moment, and never twice at a time.

type StopTimer = () => void

type RunnerOptions = Readonly<{
  delayMs: number
  /** After this time a run counts as ended, whether it still runs or not. */
  maxRunMs: number
  /** How many times in a row a run that has taken too long is repeated. */
  maxTimeoutRetries?: number
  startTimer?: (delayMs: number, fire: () => void) => StopTimer
}>

/** `refresh` reports its own failures. */
export const createCoalescedRunner = (refresh: () => Promise<void>, options: RunnerOptions) => {
  const { delayMs, maxRunMs, maxTimeoutRetries = 2, startTimer = startWindowTimer } = options
  /** Stops the present timer: that of the delay before a run, or of the run's time limit. */
  let stopTimer: StopTimer | null = null
  let isRunning = false
  let isDirty = false
  let isDisposed = false
  let runId = 0
  let timeoutsInARow = 0

  const cancelTimer = (): void => {
    stopTimer?.()
    stopTimer = null
  }

  const run = (): void => {
    cancelTimer()
    isRunning = true
    isDirty = false
    const id = ++runId
    const end = (hasTimedOut: boolean): void => {
      if (id !== runId || !isRunning || isDisposed) return
      cancelTimer()
      isRunning = false
      timeoutsInARow = hasTimedOut ? timeoutsInARow + 1 : 0
      const isTriedAgain = hasTimedOut && timeoutsInARow <= maxTimeoutRetries
      if (isDirty || isTriedAgain) run()
    }
    stopTimer = startTimer(maxRunMs, () => end(true))
    void refresh().finally(() => end(false))
  }

  return {
    /** A run begins `delayMs` after the first of several calls. */
    schedule(): void {
      if (isDisposed) return
      if (isRunning) isDirty = true
      else stopTimer ??= startTimer(delayMs, run)
    },

    runNow(): void {
      if (isDisposed) return
      if (isRunning) isDirty = true
      else run()
    },

    dispose(): void {
      isDisposed = true
      isDirty = false
      cancelTimer()
    },
  }
}

const startWindowTimer = (delayMs: number, fire: () => void): StopTimer => {
  const timer = setTimeout(fire, delayMs)
  return () => clearTimeout(timer)
}
