import type { MailApi } from '../mail-api.ts'
import { absentMessages } from './absent-messages.ts'
import { messageOpening } from './open-message.ts'
import { messageReads } from './read-message.ts'
import { threadReads } from './read-thread.ts'

/**
 * All functions that read whole messages. They are created together so that a click shares a read that is
 * already running.
 */
export const reading = (api: MailApi) => {
  const reads = { ...messageReads(api), ...threadReads(api) }
  return { ...reads, ...messageOpening(api, reads), ...absentMessages(api, reads) }
}
