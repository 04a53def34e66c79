import type { Log } from '#shared/types/log.ts'

/** Calls a listener and logs what it throws, so that no listener disturbs the queue. */
export const callListener = (log: Log, name: string, call: () => void): void => {
  try {
    call()
  } catch (error) {
    log.warn(`${name} threw`, { msg: error })
  }
}

/** Returns undefined after a failure, which it hands to `warn`. */
export const tryOrWarn = async <Result>(
  warn: (error: unknown) => void,
  call: () => Promise<Result> | undefined,
): Promise<Result | undefined> => {
  try {
    return await call()
  } catch (error) {
    warn(error)
    return undefined
  }
}
