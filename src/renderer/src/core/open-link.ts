import { callMain } from './bridge.ts'
import { getLogger } from './logger.ts'

const log = getLogger('OpenLink')

/** Opens an address from a message, an event or an answer in the browser. The main process refuses unsafe ones. */
export const openBodyLink = async (address: string): Promise<void> => {
  const answer = await callMain(main => main.shell?.openExternal(address))
  if (!answer.success) log.warn('[OpenLink] The link did not open')
}
