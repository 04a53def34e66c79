import { getLogger } from '#main/foundation/logger.ts'

const log = getLogger('main')

/** Holds an optional handler that may be installed later. Its errors do not affect any request. */
export const createHandlerSlot = <Arguments extends readonly unknown[]>(name: string) => {
  let handler: ((...args: Arguments) => unknown) | undefined
  return {
    install: (given: typeof handler): void => {
      handler = given
    },
    notify: (...args: Arguments): void => {
      Promise.try(() => handler?.(...args)).catch((error: unknown) => {
        log.warn(`[MailApi] ${name} handler threw`, { message: error })
      })
    },
  }
}
