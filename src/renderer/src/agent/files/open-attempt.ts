// One attempt to open a file of the agent. Reading the file takes time, and the user may open another one meanwhile.

export const OPEN_FILE_TIMEOUT_MS = 20_000

export type OpenAttempt = {
  /** The attempt has taken too long. */
  cancelled: boolean
  /** The number of the request for which the pane or dialog was reserved. Null until this attempt has reserved it. */
  token: number | null
}

export const newOpenAttempt = (): OpenAttempt => ({ cancelled: false, token: null })

/** Whether the pane or dialog now belongs to another request, or to none. */
export const isStale = ({ cancelled, token }: OpenAttempt, currentNumber: number): boolean =>
  cancelled || token !== currentNumber

export const stillOwnsSurface = ({ token }: OpenAttempt, currentNumber: number): boolean =>
  token !== null && token === currentNumber

/** Limits how long the caller waits. The work itself continues, so cancel it through its attempt. */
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
