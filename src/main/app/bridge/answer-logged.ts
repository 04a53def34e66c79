/*
 * Logs a failed handler under its channel's name and then lets `answer` report it. `logFailedCall`
 * can also be called alone, with extra details.
 */
import { getLogger } from '#main/foundation/logger.ts'
import { channelOf } from '#shared/bridge/table.ts'
import type { BridgeTables } from '#shared/bridge/tables.ts'
import { messageOf } from '#shared/outside-values.ts'
import { answer } from './envelope.ts'

const log = getLogger('main')

/** Does the work of a handler. A failure is logged and answered. */
export const answerLogged = <Result>(namespace: keyof BridgeTables, operation: string, work: () => Result) =>
  answer(async () => {
    try {
      // Without the `await`, a rejected promise would skip the log.
      return await work()
    } catch (error) {
      logFailedCall(namespace, operation, error)
      throw error
    }
  })

/** With `details` as "key:value" words. */
export const logFailedCall = (
  namespace: keyof BridgeTables,
  operation: string,
  error: unknown,
  details?: string,
): void => {
  // Missing details are filtered out, leaving "[Bridge] <channel> failed reason:Busy" without a
  // double space.
  const words = [channelOf(namespace, operation), 'failed', details, `reason:${messageOf(error)}`]
  log.error(`[Bridge] ${words.filter(Boolean).join(' ')}`)
}
