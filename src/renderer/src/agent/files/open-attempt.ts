// An attempt to open a file that the agent has made. Reading it takes time, and meanwhile the user may open another one.

export const OPEN_FILE_TIMEOUT_MS = 20_000

export type OpenAttempt = {
  /** It took too long. */
  cancelled: boolean
  /** The number that the place on screen had when this attempt began to fill it. */
  token: number | null
}

export const newOpenAttempt = (): OpenAttempt => ({ cancelled: false, token: null })

/** Something else is to be shown by now, or nothing. */
export const isStale = ({ cancelled, token }: OpenAttempt, currentNumber: number): boolean =>
  cancelled || token !== currentNumber

export const stillOwnsSurface = ({ token }: OpenAttempt, currentNumber: number): boolean =>
  token !== null && token === currentNumber

/** The work goes on after the time is over: tell it to stop through its attempt. */
export const withOpenTimeout = async <Result, Late>(
  work: Promise<Result>,
  whenLate: Late,
  limitMs = OPEN_FILE_TIMEOUT_MS,
): Promise<Result | Late> => {
  const { promise, resolve } = Promise.withResolvers<Late>()
  const timer = setTimeout(resolve, limitMs, whenLate)
  try {
    return await Promise.race([work, promise])
  } finally {
    clearTimeout(timer)
  }
}
