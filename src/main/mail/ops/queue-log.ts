import { messageOf } from '#shared/outside-values.ts'
import type { Log } from '#shared/types/log.ts'

/** What a listener throws never reaches the queue. */
export const callListener = (log: Log, name: string, call: () => void): void => {
  try {
    call()
  } catch (error) {
    log.warn(`${name} threw msg:${messageOf(error)}`)
  }
}

/** Undefined after a failure, whose message ends the given log line. */
export const tryOrWarn = async <Result>(
  log: Log,
  failureLine: string,
  call: () => Promise<Result> | undefined,
): Promise<Result | undefined> => {
  try {
    return await call()
  } catch (error) {
    log.warn(failureLine + messageOf(error))
    return undefined
  }
}
