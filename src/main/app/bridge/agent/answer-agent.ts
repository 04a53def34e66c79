import { answer } from '../envelope.ts'
import { logFailedCall } from '../log-failed-call.ts'
import { type KnownWorks, makeHandlers, type WorksOf } from '../make-handlers.ts'

/** Creates handlers that log and return their failures. No work begins before `allow` has resolved. */
export const answerAgent = <Works extends WorksOf<'nativeAgent'>>(
  works: KnownWorks<'nativeAgent', Works>,
  allow?: () => Promise<void>,
) =>
  makeHandlers<'nativeAgent', Works>(works, (operation, work) =>
    answer(async () => {
      try {
        await allow?.()
        return await work()
      } catch (error) {
        logFailedCall('nativeAgent', operation, error)
        throw error
      }
    }),
  )
