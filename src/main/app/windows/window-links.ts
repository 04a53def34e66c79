import { getLogger } from '#main/foundation/logger.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'

const WEB_ADDRESS = /^https?:\/\//i

/** No page opens a window. What it wanted to show there goes to the system's browser when it is on the web. */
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
