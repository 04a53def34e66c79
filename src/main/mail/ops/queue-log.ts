import type { Log } from '#shared/types/log.ts'

/** What a listener throws never reaches the queue. */
export const callListener = (log: Log, name: string, call: () => void): void => {
  try {
    call()
  } catch (error) {
    log.warn(`${name} threw`, { msg: error })
  }
}

/** Undefined after a failure, which `warn` writes to the log. */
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
