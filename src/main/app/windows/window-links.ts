import { getLogger } from '#main/foundation/logger.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'

const WEB_ADDRESS = /^https?:\/\//i

/**
 * Handles a page's request for a new window, which is never opened. A web address is opened in the system's browser
 * instead.
 */
export const openRequestedWindow = async (
  address: string,
  openAddress: (address: string) => Promise<void>,
): Promise<void> => {
  if (!WEB_ADDRESS.test(address)) return
  try {
    await openAddress(address)
  } catch (error) {
    getLogger('main').warn('[WindowLinks] The system opened no browser', { reason: safeMessageOf(error) })
  }
}
